#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <string_view>
#include <utility>

#include "tavrin/io/IOBuf.h"

namespace sorvel::rocket {

// How arriving bytes are kept until their frame is whole:
//   STRATEGY     in a queue of buffers that neighbouring frames share
//   ALLOCATING   in one buffer for each frame, from a given memory resource
//   ALIGNED      metadata and data of answers and payloads in buffers of their own, each sized for its part
enum class ParserMode : uint8_t { STRATEGY = 0, ALLOCATING = 1, ALIGNED = 2 };
// "strategy", "allocating" or "aligned"; anything else is logged and gives the first.
ParserMode stringToMode(std::string_view name);

// Cuts frames out of a stream of bytes. What throws is the peer's fault, and the stream is out of step then.
class ParserStrategy {
 public:
  virtual ~ParserStrategy() = default;
  // Where the next bytes go. Empty only after a failure.
  virtual std::pair<void*, size_t> readBuffer() = 0;
  virtual void onDataRead(size_t length) = 0;
  virtual bool canTakeBuffers() const { return false; }
  virtual void append(std::unique_ptr<tavrin::IOBuf> chain) = 0;
  // Without its length. Null when more bytes must come first.
  virtual std::unique_ptr<tavrin::IOBuf> takeFrame() = 0;
};

// The memory resource is for ALLOCATING. Null: the process's.
std::unique_ptr<ParserStrategy> makeParserStrategy(ParserMode mode, std::shared_ptr<std::pmr::memory_resource> memory);

}  // namespace sorvel::rocket
