#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "sorvel/StringMap.h"
#include "tavrin/io/async/fdsock/SocketFds.h"

namespace sorvel {

class InteractionId;

// How many elements a stream's consumer lets the server send ahead.
struct BufferOptions {
  int32_t chunkSize = 100;
  uint64_t memSize = 0;
  int32_t maxChunks = INT32_MAX;
};

// What a caller may say about one call. A value; its setters chain.
class RpcOptions {
 public:
  using milliseconds = std::chrono::milliseconds;
  static constexpr uint8_t kNoPriority = 5;

  // Durations are clamped to 0 … 2^32-1 ms. A timeout of 0 leaves it to the channel.
  RpcOptions& setTimeout(milliseconds timeout);
  milliseconds getTimeout() const { return milliseconds(timeout_); }
  RpcOptions& setChunkTimeout(milliseconds timeout);
  milliseconds getChunkTimeout() const { return milliseconds(chunkTimeout_); }
  RpcOptions& setQueueTimeout(milliseconds timeout);
  milliseconds getQueueTimeout() const { return milliseconds(queueTimeout_); }

  RpcOptions& setPriority(uint8_t priority) { return priority_ = priority, *this; }
  uint8_t getPriority() const { return priority_; }
  RpcOptions& setClientOnlyTimeouts(bool value) { return clientOnlyTimeouts_ = value, *this; }
  bool getClientOnlyFlag() const { return clientOnlyTimeouts_; }
  RpcOptions& setEnableChecksum(bool value) { return enableChecksum_ = value, *this; }
  bool getChecksumEnabled() const { return enableChecksum_; }

  RpcOptions& setChunkBufferSize(int32_t chunkSize);
  // ClientBufferedStream::subscribe() can't be used then.
  RpcOptions& setMemoryBufferSize(uint64_t targetBytes, int32_t initialChunks, int32_t maxChunks = INT32_MAX);
  int32_t getChunkBufferSize() const { return bufferOptions_.chunkSize; }
  const BufferOptions& getBufferOptions() const { return bufferOptions_; }

  RpcOptions& setInteractionId(const InteractionId& id);
  RpcOptions& copyInteractionId(const RpcOptions& other) { return interactionId_ = other.interactionId_, *this; }
  int64_t getInteractionId() const { return interactionId_; }
  RpcOptions& setFrameworkMetadataMask(uint8_t mask) { return frameworkMetadataMask_ = mask, *this; }
  uint8_t getFrameworkMetadataMask() const { return frameworkMetadataMask_; }

  RpcOptions& setWriteHeader(const std::string& key, std::string value);
  // Takes the headers out.
  StringMap getWriteHeaders();
  const StringMap& peekWriteHeaders() const;
  RpcOptions& setReadHeaders(StringMap&& headers);
  const StringMap& getReadHeaders() const;

  RpcOptions& setFdsToSend(tavrin::SocketFds::ToSend&& files) { return fdsToSend_ = std::move(files), *this; }
  tavrin::SocketFds copyFdsToSend() const { return tavrin::SocketFds(fdsToSend_); }
  RpcOptions& setChecksumAlgorithm(uint8_t algorithm) { return checksumAlgorithm_ = algorithm, *this; }
  uint8_t getChecksumAlgorithm() const { return checksumAlgorithm_; }
  // A call made on a fiber of the channel's loop suspends it until the answer is there. See sendAndWait() for what that
  // asks of the fiber.
  RpcOptions& setSyncOnFiber(bool value) { return syncOnFiber_ = value, *this; }
  bool getSyncOnFiber() const { return syncOnFiber_; }

 private:
  uint32_t timeout_ = 0;
  uint32_t chunkTimeout_ = 0;
  uint32_t queueTimeout_ = 0;
  uint8_t priority_ = kNoPriority;
  bool clientOnlyTimeouts_ = false;
  bool enableChecksum_ = false;
  BufferOptions bufferOptions_;
  int64_t interactionId_ = 0;
  uint8_t frameworkMetadataMask_ = 255;
  std::optional<StringMap> writeHeaders_;
  std::optional<StringMap> readHeaders_;
  tavrin::SocketFds::ToSend fdsToSend_;
  uint8_t checksumAlgorithm_ = 0;
  bool syncOnFiber_ = false;
};

}  // namespace sorvel
