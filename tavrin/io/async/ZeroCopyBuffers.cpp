/*
 * Tracks sends in two maps: an id leads to its buffer, and the buffer to its count of unfinished
 * sends and the chain kept for it. add() raises the count, release() lowers it and hands back the
 * chain with the last send.
 */
#include "tavrin/io/async/ZeroCopyBuffers.h"

#include "tavrin/logging/Log.h"

namespace tavrin {

void ZeroCopyBuffers::add(const IOBuf* buffer) {
  ids_[nextId_++] = buffer;
  ++buffers_[buffer].sends;
}

void ZeroCopyBuffers::keep(std::unique_ptr<IOBuf> chain, ReleaseBufferCallback* releaseCallback) {
  Buffer& buffer = buffers_[chain.get()];
  if (buffer.chain) TAVRIN_LOG(FATAL) << "Check failed: p.buf_.get() == nullptr ";
  buffer.chain = std::move(chain);
  buffer.releaseCallback = releaseCallback;
}

ZeroCopyBuffers::Held ZeroCopyBuffers::release(uint32_t id) {
  const auto send = ids_.find(id);
  if (send == ids_.end()) TAVRIN_LOG(FATAL) << "Check failed: iter != idZeroCopyBufPtrMap_.end() ";
  const auto buffer = buffers_.find(send->second);
  ids_.erase(send);
  if (buffer == buffers_.end()) TAVRIN_LOG(FATAL) << "Check failed: iter1 != idZeroCopyBufInfoMap_.end() ";
  // With two sends of one buffer, the first completion leaves 1 and returns nothing.
  if (--buffer->second.sends > 0) return {};
  Held held = std::move(buffer->second);
  buffers_.erase(buffer);
  return held;
}

// Ids go on from where they were; the release callbacks are dropped, not called.
std::vector<std::unique_ptr<IOBuf>> ZeroCopyBuffers::takeAll() {
  std::vector<std::unique_ptr<IOBuf>> chains;
  for (auto& [head, buffer] : buffers_) {
    if (buffer.chain) chains.push_back(std::move(buffer.chain));
  }
  ids_.clear();
  buffers_.clear();
  return chains;
}

}  // namespace tavrin
