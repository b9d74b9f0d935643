#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

#include "tavrin/io/IOBuf.h"
#include "tavrin/io/async/AsyncTransport.h"

namespace tavrin {

// Buffers that the system still reads after sends that copied nothing. Each such send has an id, and the system tells
// which ids are complete. A chain counts as the buffer at its head, whoever owns it.
class ZeroCopyBuffers {
 public:
  using ReleaseBufferCallback = AsyncWriter::ReleaseBufferCallback;
  struct Held {
    std::unique_ptr<IOBuf> chain;
    ReleaseBufferCallback* releaseCallback = nullptr;
  };

  explicit ZeroCopyBuffers(uint32_t nextId) : nextId_(nextId) {}

  // Another send reads the buffer.
  void add(const IOBuf* buffer);
  // Keeps the chain until all sends that read it are complete. Ends the process when one is kept for it already.
  void keep(std::unique_ptr<IOBuf> chain, ReleaseBufferCallback* releaseCallback);
  bool contains(const IOBuf* buffer) const { return !buffers_.empty() && buffers_.contains(buffer); }
  // The send is complete: what nobody reads any more, if anything was kept. Ends the process for an id that isn't
  // there.
  Held release(uint32_t id);
  // Forgets everything.
  std::vector<std::unique_ptr<IOBuf>> takeAll();

  size_t pendingIds() const { return ids_.size(); }
  uint32_t anyPendingId() const { return ids_.begin()->first; }
  uint32_t nextId() const { return nextId_; }

 private:
  struct Buffer : Held {
    uint32_t sends = 0;
  };

  uint32_t nextId_;
  std::unordered_map<uint32_t, const IOBuf*> ids_;
  std::unordered_map<const IOBuf*, Buffer> buffers_;
};

}  // namespace tavrin
