/*
 * Holds the parts of the call options that need more than an assignment: clamping, checks and
 * headers. The two buffering setters exclude each other, and each recognises the other's use by
 * the values in bufferOptions_, as there is no separate flag. Misuse ends the process rather than
 * throwing.
 */
#include "sorvel/async/RpcOptions.h"

#include <algorithm>
#include <utility>

#include "sorvel/async/MethodMetadata.h"
#include "tavrin/logging/Log.h"

namespace sorvel {

namespace {
// Compares as signed 64-bit numbers before narrowing: -5 becomes 0, and 5000000000 becomes
// 4294967295 instead of wrapping around.
uint32_t clampedMilliseconds(RpcOptions::milliseconds duration) {
  return static_cast<uint32_t>(std::clamp<int64_t>(duration.count(), 0, UINT32_MAX));
}

// Never deleted, so that references to it hold even while the process exits.
const StringMap& emptyHeaders() {
  static const StringMap* headers = new StringMap();
  return *headers;
}
}  // namespace

RpcOptions& RpcOptions::setTimeout(milliseconds timeout) { return timeout_ = clampedMilliseconds(timeout), *this; }
RpcOptions& RpcOptions::setChunkTimeout(milliseconds timeout) {
  return chunkTimeout_ = clampedMilliseconds(timeout), *this;
}
RpcOptions& RpcOptions::setQueueTimeout(milliseconds timeout) {
  return queueTimeout_ = clampedMilliseconds(timeout), *this;
}

RpcOptions& RpcOptions::setChunkBufferSize(int32_t chunkSize) {
  TAVRIN_CHECK_EQ(bufferOptions_.memSize, 0)
      << "Only one of setMemoryBufferSize and setChunkBufferSize should be called";
  bufferOptions_.chunkSize = chunkSize;
  return *this;
}

RpcOptions& RpcOptions::setMemoryBufferSize(uint64_t targetBytes, int32_t initialChunks, int32_t maxChunks) {
  // 100 has to match the default in BufferOptions, or this would fail on fresh options. An earlier
  // setChunkBufferSize(100) therefore passes unnoticed.
  TAVRIN_CHECK_EQ(bufferOptions_.chunkSize, 100)
      << "Only one of setMemoryBufferSize and setChunkBufferSize should be called";
  TAVRIN_CHECK_GT(targetBytes, 0);
  TAVRIN_CHECK_LE(0, initialChunks);
  TAVRIN_CHECK_LE(initialChunks, maxChunks);
  bufferOptions_ = {initialChunks, targetBytes, maxChunks};
  return *this;
}

RpcOptions& RpcOptions::setInteractionId(const InteractionId& id) { return interactionId_ = id.value(), *this; }

RpcOptions& RpcOptions::setWriteHeader(const std::string& key, std::string value) {
  if (!writeHeaders_) writeHeaders_.emplace();
  (*writeHeaders_)[key] = std::move(value);
  return *this;
}
StringMap RpcOptions::getWriteHeaders() {
  // The exchange leaves nullopt behind, so a second call returns an empty map.
  return writeHeaders_ ? *std::exchange(writeHeaders_, std::nullopt) : emptyHeaders();
}
const StringMap& RpcOptions::peekWriteHeaders() const { return writeHeaders_ ? *writeHeaders_ : emptyHeaders(); }

RpcOptions& RpcOptions::setReadHeaders(StringMap&& headers) { return readHeaders_ = std::move(headers), *this; }
const StringMap& RpcOptions::getReadHeaders() const { return readHeaders_ ? *readHeaders_ : emptyHeaders(); }

}  // namespace sorvel
