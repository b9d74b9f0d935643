#pragma once

#include <cstdint>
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
  size_t chainLength() const;
  bool empty() const;
  // The committed chain; null when there is none.
  const IOBuf* front() const;
  // Takes everything out; null when there is nothing.
  std::unique_ptr<IOBuf> move();

  // `pack` copies small data into the last buffer's free room; `reuseTail` keeps that room for what follows.
  void append(std::unique_ptr<IOBuf>&& chain, bool pack = false, bool reuseTail = false);
  void append(const IOBuf& chain, bool pack = false, bool reuseTail = false);
  void append(IOBuf&& chain, bool pack = false, bool reuseTail = false);
  void append(IOBufQueue&& other, bool pack = false, bool reuseTail = false);
  void appendBytes(const void* data, size_t length);
  void appendBytes(std::string_view text) { appendBytes(text.data(), text.size()); }
  // Looks at the caller's bytes, copies none.
  void appendWrapped(const void* data, size_t length, size_t largestPiece = size_t{1} << 31);

  // Room of at least `min` bytes to write into, reported as at most `max`; postallocate() commits what was written.
  std::pair<void*, size_t> preallocate(size_t min, size_t newAllocationSize, size_t max = SIZE_MAX);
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

  std::pair<void*, size_t> preallocateNewTail(size_t min, size_t newAllocationSize, size_t max);
  void flushCache() const;
  void refreshTailCache();
  void takeCacheBack();

  Options options_;
  mutable size_t chainLength_ = 0;
  std::unique_ptr<IOBuf> head_;
  mutable uint8_t* tailStart_ = nullptr;
  TailCache* cachePtr_ = &localCache_;
  TailCache localCache_;
};

}  // namespace tavrin
