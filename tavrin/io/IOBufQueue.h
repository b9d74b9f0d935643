#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string>
#include <utility>

#include "tavrin/io/IOBuf.h"

namespace tavrin {

namespace io {
class QueueWriter;
}

// One chain that grows at its end and gives bytes off its front. Writers fill the last buffer's free room through a
// cached range; every operation of the queue first makes those bytes part of it.
class IOBufQueue {
 public:
  struct Options {
    bool cacheChainLength = false;
  };
  static Options cacheChainLength() { return {true}; }

  // The free room behind the data, lent to the writer in charge.
  struct TailCache {
    uint8_t* cachedBegin = nullptr;
    uint8_t* cachedEnd = nullptr;
    bool attached = false;
  };

  IOBufQueue() : IOBufQueue(Options()) {}
  explicit IOBufQueue(Options options);
  IOBufQueue(IOBufQueue&& other) noexcept;
  IOBufQueue& operator=(IOBufQueue&& other) noexcept;
  ~IOBufQueue();

  // Throws std::invalid_argument unless the option cacheChainLength is set.
  size_t chainLength() const {
    if (!options_.cacheChainLength) [[unlikely]]
      throwLengthNotCached();
    return chainLength_ + uncommitted();
  }
  bool empty() const { return uncommitted() == 0 && (!head_ || head_->isChainEmpty()); }
  // The committed chain; null when there is none.
  const IOBuf* front() const {
    flushCache();
    return head_.get();
  }
  // Takes everything out; null when there is nothing.
  std::unique_ptr<IOBuf> move();

  // `pack` copies small data into the last buffer's free room; `reuseTail` keeps that room for what follows.
  void append(std::unique_ptr<IOBuf>&& chain, bool pack = false, bool reuseTail = false);
  // What is packed shows in the chain that front() gave after the queue's next operation.
  void append(const IOBuf& chain, bool pack = false, bool reuseTail = false);
  void append(IOBuf&& chain, bool pack = false, bool reuseTail = false);
  void append(IOBufQueue&& other, bool pack = false, bool reuseTail = false);
  void appendBytes(const void* data, size_t length) {
    if (length <= room()) [[likely]] {
      if (length) std::memcpy(cachePtr_->cachedBegin, data, length);
      cachePtr_->cachedBegin += length;
    } else {
      appendBytesSlow(static_cast<const uint8_t*>(data), length);
    }
  }
  void appendBytes(std::string_view text) { appendBytes(text.data(), text.size()); }
  // Looks at the caller's bytes, copies none.
  void appendWrapped(const void* data, size_t length, size_t largestPiece = size_t{1} << 31);

  // Room of at least `min` bytes to write into, reported as at most `max`; postallocate() commits what was written.
  std::pair<void*, size_t> preallocate(size_t min, size_t newAllocationSize, size_t max = SIZE_MAX) {
    if (cachePtr_->cachedBegin && room() >= min) [[likely]]
      return {cachePtr_->cachedBegin, std::min(room(), max)};
    return preallocateNewTail(min, newAllocationSize, max);
  }
  void postallocate(size_t n) { cachePtr_->cachedBegin += n; }

  // Room in front of the data. A shared buffer offers none.
  std::pair<void*, size_t> headroom();
  void markPrepended(size_t n);
  void prepend(const void* data, size_t length);

  // The first n bytes. With fewer there: std::underflow_error, or what there is.
  std::unique_ptr<IOBuf> split(size_t n, bool throwOnUnderflow = true);
  std::unique_ptr<IOBuf> splitAtMost(size_t n) { return split(n, false); }
  void trimStart(size_t n);
  void trimEnd(size_t n);
  size_t trimStartAtMost(size_t n);
  size_t trimEndAtMost(size_t n);
  std::unique_ptr<IOBuf> popFront();
  void coalesceFront(size_t n);
  void clear() { move(); }
  void clearKeepingLargestBuffer();
  void appendToString(std::string& out) const;

  const Options& options() const { return options_; }

 private:
  friend class io::QueueWriter;

  class Update;

  size_t room() const { return static_cast<size_t>(cachePtr_->cachedEnd - cachePtr_->cachedBegin); }
  size_t uncommitted() const { return static_cast<size_t>(cachePtr_->cachedBegin - tailStart_); }
  [[noreturn]] static void throwLengthNotCached();

  void appendBytesSlow(const uint8_t* data, size_t length);
  std::pair<void*, size_t> preallocateNewTail(size_t min, size_t newAllocationSize, size_t max);
  void link(std::unique_ptr<IOBuf>&& chain) noexcept;
  bool packElement(const IOBuf& element, size_t& budget) noexcept;
  void appendToChain(std::unique_ptr<IOBuf>&& chain, bool pack) noexcept;
  void reuseOldTailroom(IOBuf* oldTail);

  // First step of every operation: what was written through the cache becomes part of the chain.
  void flushCache() const {
    if (size_t written = uncommitted()) {
      head_->prev()->extendData(written);
      chainLength_ += written;
      tailStart_ = cachePtr_->cachedBegin;
    }
  }
  // Last step: the cache covers the free room of the last buffer, if nobody else sees that buffer.
  void refreshTailCache() {
    IOBuf* tail = head_ ? head_->prev() : nullptr;
    if (tail && !tail->isSharedSingle()) {
      tailStart_ = cachePtr_->cachedBegin = tail->writableTail();
      cachePtr_->cachedEnd = tailStart_ + tail->tailroom();
    } else {
      tailStart_ = cachePtr_->cachedBegin = cachePtr_->cachedEnd = nullptr;
    }
  }
  void lendCacheTo(TailCache& cache) {
    cache = std::exchange(*cachePtr_, TailCache());
    cachePtr_ = &cache;
  }
  void takeCacheBack() {
    if (cachePtr_ != &localCache_) lendCacheTo(localCache_);
  }

  Options options_;
  mutable size_t chainLength_ = 0;  // committed bytes; kept only with the option, without it a running difference
  std::unique_ptr<IOBuf> head_;
  mutable uint8_t* tailStart_ = nullptr;  // up to here the tail's bytes are committed
  TailCache* cachePtr_ = &localCache_;    // the queue's own, or the one of the writer in charge
  TailCache localCache_;
};

}  // namespace tavrin
