#pragma once

#include <memory>
#include <utility>

#include "tavrin/TextRange.h"
#include "tavrin/io/Cursor.h"
#include "tavrin/io/IOBuf.h"
#include "tavrin/io/IOBufQueue.h"

namespace sorvel::rocket {

// Collects frames that leave in one write, each with its length: std::move(frame).writeInto(serializer).
// Small payloads are copied together, larger ones linked.
class FrameSerializer {
 public:
  FrameSerializer() : writer_(&queue_, kGrowth) {}
  FrameSerializer(const FrameSerializer&) = delete;
  FrameSerializer& operator=(const FrameSerializer&) = delete;

  void write(tavrin::ByteRange bytes) { writer_.push(bytes.data(), bytes.size()); }
  // May be null.
  void writeChain(std::unique_ptr<tavrin::IOBuf> chain) {
    if (chain && !chain->isChainEmpty()) writer_.insert(std::move(chain));
  }

  // Everything written; null when that is nothing.
  std::unique_ptr<tavrin::IOBuf> move() && { return queue_.move(); }

 private:
  static constexpr size_t kGrowth = 512;

  tavrin::IOBufQueue queue_;
  tavrin::io::QueueWriter writer_;
};

}  // namespace sorvel::rocket
