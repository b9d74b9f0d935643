#pragma once

#include <atomic>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <memory>
#include <memory_resource>
#include <string>
#include <utility>
#include <vector>

#include <sys/uio.h>

#include "tavrin/TextRange.h"

namespace tavrin {

struct HeapPrefix;

// A window onto a byte buffer: headroom, data, tailroom. Several IOBufs may look into one buffer, which goes with the
// last of them. IOBufs link into rings, chains, whose head owns the others; a chain's data is what its elements hold,
// one after another, and empty elements may stand anywhere.
//
// One thread at a time uses a chain. Clones share their bytes and may be used on different threads.
class IOBuf {
 public:
  using FreeFunction = void (*)(void* buffer, void* userData);
  enum class StorageKind : uint8_t { OwnAllocation = 1, HeapBlock = 2, BufferTail = 3 };
  enum class SizeOption { Default, Combined, Separate };
  struct SharedInfo;
  class StorageObserver;
  class ChainIterator;

  // Tags that choose a constructor.
  struct Create {};
  struct CopyBuffer {};
  struct Adopt {};
  struct WrapBuffer {};
  struct WrapRange {};

  // Heap elements. The capacity is at least what was asked for.
  static std::unique_ptr<IOBuf> create(size_t capacity);
  static std::unique_ptr<IOBuf> createWithInlineStorage(size_t capacity);
  static std::unique_ptr<IOBuf> createWithSeparateStorage(size_t capacity);
  static std::unique_ptr<IOBuf> createChainOfCapacity(size_t totalCapacity, size_t largestBuffer);
  static std::unique_ptr<IOBuf> copyBufferWithRoom(ByteRange bytes, size_t headroom = 0, size_t minTailroom = 0);
  static std::unique_ptr<IOBuf> copyBuffer(const void* data, size_t size, size_t headroom = 0, size_t minTailroom = 0) {
    return copyBufferWithRoom({static_cast<const uint8_t*>(data), size}, headroom, minTailroom);
  }
  static std::unique_ptr<IOBuf> copyBuffer(std::string_view text, size_t headroom = 0, size_t minTailroom = 0) {
    return copyBuffer(text.data(), text.size(), headroom, minTailroom);
  }
  // Takes over a buffer: freeFunction, or free() where there is none, releases it. userData is for the function;
  // without one it is null, or the exact size that malloc() was asked for. When the call fails, the buffer is released
  // too unless freeOnError is false.
  static std::unique_ptr<IOBuf> adoptBuffer(void* buffer, size_t capacity, size_t offset, size_t length,
                                            FreeFunction freeFunction = nullptr, void* userData = nullptr,
                                            bool freeOnError = true, SizeOption option = SizeOption::Default,
                                            std::pmr::memory_resource* resource = nullptr);
  static std::unique_ptr<IOBuf> adoptString(std::unique_ptr<std::string> text);
  static std::unique_ptr<IOBuf> adoptString(std::string text) {
    return adoptString(std::make_unique<std::string>(std::move(text)));
  }
  // Looks at bytes that the caller keeps alive for as long as any IOBuf does.
  static std::unique_ptr<IOBuf> makeWrapped(const void* buffer, size_t capacity);
  static std::unique_ptr<IOBuf> wrapIoVectors(const iovec* vectors, size_t count);
  static std::unique_ptr<IOBuf> adoptIoVectors(const iovec* vectors, size_t count, FreeFunction freeFunction = nullptr,
                                               void* userData = nullptr, bool freeOnError = true);
  // What create() would give for a request.
  static size_t usableCapacityFor(size_t minCapacity, SizeOption option = SizeOption::Default);

  IOBuf() noexcept;
  IOBuf(Create, size_t capacity);
  IOBuf(CopyBuffer, ByteRange bytes, size_t headroom = 0, size_t minTailroom = 0);
  IOBuf(CopyBuffer, const void* data, size_t size, size_t headroom = 0, size_t minTailroom = 0);
  IOBuf(Adopt, void* buffer, size_t capacity, size_t offset, size_t length, FreeFunction freeFunction = nullptr,
        void* userData = nullptr, bool freeOnError = true);
  IOBuf(WrapBuffer, const void* buffer, size_t capacity) noexcept;
  IOBuf(WrapRange, ByteRange bytes) noexcept;
  // Copies share the bytes. Moving takes the whole chain and leaves an empty element.
  IOBuf(const IOBuf& other);
  IOBuf(IOBuf&& other) noexcept;
  IOBuf& operator=(const IOBuf& other);
  IOBuf& operator=(IOBuf&& other) noexcept;
  ~IOBuf();

  static void* operator new(size_t size);
  static void* operator new(size_t, void* place) noexcept { return place; }
  static void operator delete(void* pointer) noexcept;
  static void operator delete(void*, void*) noexcept {}

  // This element's window.
  const uint8_t* data() const noexcept { return data_; }
  uint8_t* writableData() noexcept { return data_; }
  const uint8_t* tail() const noexcept { return data_ + length_; }
  uint8_t* writableTail() noexcept { return data_ + length_; }
  size_t length() const noexcept { return length_; }
  bool empty() const noexcept { return length_ == 0; }
  const uint8_t* buffer() const noexcept { return buf_; }
  uint8_t* writableBuffer() noexcept { return buf_; }
  const uint8_t* bufferEnd() const noexcept { return buf_ + capacity_; }
  size_t capacity() const noexcept { return capacity_; }
  size_t headroom() const noexcept { return static_cast<size_t>(data_ - buf_); }
  size_t tailroom() const noexcept { return static_cast<size_t>(bufferEnd() - tail()); }
  ByteRange bytes() const noexcept { return {data_, length_}; }

  // Move the window's borders. The caller has checked n against the room, or against the length.
  void advanceData(size_t n) noexcept;  // moves the data along
  void extendData(size_t n) noexcept { length_ += n; }
  void extendDataBack(size_t n) noexcept {
    data_ -= n;
    length_ += n;
  }
  void trimDataStart(size_t n) noexcept {
    data_ += n;
    length_ -= n;
  }
  void trimDataEnd(size_t n) noexcept { length_ -= n; }
  void clearData() noexcept {
    data_ = buf_;
    length_ = 0;
  }

  // The ring.
  IOBuf* next() noexcept { return next_; }
  const IOBuf* next() const noexcept { return next_; }
  IOBuf* prev() noexcept { return prev_; }
  const IOBuf* prev() const noexcept { return prev_; }
  bool isChained() const noexcept { return next_ != this; }
  // Links the chain in front of this element: called on a head, at the chain's end. Returns the other chain's head.
  IOBuf* appendChainAtTail(std::unique_ptr<IOBuf>&& chain) noexcept;
  // Takes this element out of its ring; the caller owns it then.
  [[nodiscard]] std::unique_ptr<IOBuf> unlinkSingle() noexcept;
  // Takes the head out of its ring and returns the rest, null when there is none.
  std::unique_ptr<IOBuf> popHead() noexcept;

  bool isChainEmpty() const noexcept;
  size_t countChainElements() const noexcept;
  size_t totalChainLength() const noexcept;
  size_t totalChainCapacity() const noexcept;

  // Share the bytes, copy none.
  std::unique_ptr<IOBuf> clone(std::pmr::memory_resource* resource = nullptr) const;
  std::unique_ptr<IOBuf> cloneSingle(std::pmr::memory_resource* resource = nullptr) const;
  IOBuf cloneSingleAsValue() const;
  IOBuf cloneChainAsValue() const;

  // Copy the chain's bytes into one buffer.
  std::unique_ptr<IOBuf> cloneIntoContiguous() const;
  std::unique_ptr<IOBuf> cloneIntoContiguousWithRoom(size_t headroom, size_t tailroom) const;
  IOBuf cloneIntoContiguousValue(size_t headroom, size_t tailroom) const;
  IOBuf cloneIntoContiguousSameRoomValue() const;
  ByteRange coalesceChain();
  // Merges elements from this one on until it holds that many bytes. std::overflow_error when the chain has fewer.
  void coalesceAtLeast(size_t length);

  // Whose bytes they are. An element without a storage record counts as shared: its bytes are somebody else's.
  bool isManaged() const noexcept { return sharedInfo_ != nullptr; }
  bool isChainManaged() const noexcept;
  bool isSharedSingle() const noexcept;
  bool isSharedChain() const noexcept;
  uint32_t shareCount() const noexcept;
  void markChainExternallyShared() noexcept;

  // Told once when the storage goes. Registered before the storage is shared with another thread; none without a
  // storage record.
  void observeStorage(std::unique_ptr<StorageObserver> observer);

  // Give shared bytes a buffer of their own: of this element, or of the chain, which becomes one element.
  void makeSingleUnshared();
  void unshareChain();
  // Copies the bytes that somebody else keeps alive.
  void makeChainManaged();
  // Makes room around the data, which may move to another buffer.
  void reserveRoom(size_t minHeadroom, size_t minTailroom);
  // The tailroom as an element of its own, which keeps the whole buffer alive. Null when the buffer is shared.
  std::unique_ptr<IOBuf> splitOffTailroom();
  // Gives the chain's bytes to a string, which takes over the buffer where it can.
  basic_tvstring moveToTvString();
  std::string toString() const;

  ChainIterator chainBegin() const;
  ChainIterator chainEnd() const;
  ChainIterator begin() const;
  ChainIterator end() const;

  // One entry for each element with data.
  std::vector<iovec> ioVectors() const;
  void appendIoVectors(std::vector<iovec>& vectors) const;
  // Count and bytes; (0, 0) when they don't fit.
  std::pair<size_t, size_t> fillIoVectors(iovec* vectors, size_t size) const;

  // Both look at the bytes only, however they are split.
  static uint64_t hashContents(const IOBuf& chain);
  static std::strong_ordering compareContents(const IOBuf& a, const IOBuf& b);

 private:
  friend class IOBufQueue;
  struct Internal {};
  IOBuf(Internal, SharedInfo* info, uint8_t* buffer, size_t capacity, uint8_t* data, size_t length) noexcept;

  struct SeparateBuffer;
  static size_t separateAllocationSize(size_t minCapacity);
  static SeparateBuffer allocateSeparateBuffer(size_t minCapacity);
  static SeparateBuffer placeStorageAtEnd(uint8_t* buffer, size_t allocationSize) noexcept;
  static void releaseHeapStorage(HeapPrefix* prefix) noexcept;
  static void freeHeapBlock(HeapPrefix* prefix) noexcept;
  static void freeNothing(void*, void*) noexcept {}
  static void destroyHolder(void*, void* holder) noexcept;
  static void deleteAdoptedString(void*, void* text) noexcept;

  void takeOver(IOBuf& other) noexcept;
  void deleteOtherElements() noexcept;
  void releaseStorageReference() noexcept {
    if (sharedInfo_) releaseStorage();
  }
  void releaseStorage() noexcept;
  void freeBuffer() noexcept;
  void releaseRecord(StorageKind kind) noexcept;
  // Puts the data of this element and those up to `end` into one buffer; `end` = this means all the others.
  void coalesceIntoNewBuffer(size_t headroom, size_t length, IOBuf* end, size_t tailroom);

  size_t length_ = 0;
  uint8_t* data_ = nullptr;
  size_t capacity_ = 0;
  uint8_t* buf_ = nullptr;
  IOBuf* next_ = this;
  IOBuf* prev_ = this;
  SharedInfo* sharedInfo_ = nullptr;
};

// The chain without its first n bytes. Null only when the chain was: of one used up, an empty element stays.
std::unique_ptr<IOBuf> dropFront(std::unique_ptr<IOBuf> chain, size_t n) noexcept;

// Told when a buffer goes (freed), or leaves its storage record for another owner (released). Destroyed right after.
class IOBuf::StorageObserver {
 public:
  virtual ~StorageObserver() = default;
  virtual void onBufferFreed() noexcept = 0;
  virtual void onBufferReleased() noexcept = 0;

 private:
  friend class IOBuf;
  std::unique_ptr<StorageObserver> next_;
};

// What the IOBufs that look into one buffer share: how many they are and how to free it. The record lies on the heap,
// in the block of the IOBuf it was made with, or behind the data in the buffer itself.
struct IOBuf::SharedInfo {
  SharedInfo(FreeFunction freeFunction, void* data, StorageKind storageKind) noexcept
      : freeFn(freeFunction), userData(data), kind(storageKind) {}

  FreeFunction freeFn;  // free() where there is none
  void* userData;
  StorageObserver* observers = nullptr;
  std::atomic<uint32_t> refcount{1};
  std::atomic<bool> externallyShared{false};  // counts as shared for ever
  StorageKind kind;
};

// Gives the bytes of one element after another.
class IOBuf::ChainIterator {
 public:
  using value_type = ByteRange;
  using difference_type = std::ptrdiff_t;
  using iterator_category = std::forward_iterator_tag;

  ChainIterator() = default;
  ChainIterator(const IOBuf* current, const IOBuf* head) : current_(current), head_(head) {}
  ByteRange operator*() const { return current_->bytes(); }
  ChainIterator& operator++() {
    current_ = current_->next() == head_ ? nullptr : current_->next();
    return *this;
  }
  ChainIterator operator++(int) {
    ChainIterator before = *this;
    ++*this;
    return before;
  }
  friend bool operator==(const ChainIterator& a, const ChainIterator& b) { return a.current_ == b.current_; }

 private:
  const IOBuf* current_ = nullptr;
  const IOBuf* head_ = nullptr;
};

inline IOBuf::IOBuf() noexcept = default;

inline IOBuf::IOBuf(Internal, SharedInfo* info, uint8_t* buffer, size_t capacity, uint8_t* data, size_t length) noexcept
    : length_(length), data_(data), capacity_(capacity), buf_(buffer), sharedInfo_(info) {}

inline IOBuf::IOBuf(IOBuf&& other) noexcept { takeOver(other); }

inline IOBuf::~IOBuf() {
  if (next_ != this) deleteOtherElements();
  releaseStorageReference();
}

inline void IOBuf::takeOver(IOBuf& other) noexcept {
  length_ = std::exchange(other.length_, 0);
  data_ = std::exchange(other.data_, nullptr);
  capacity_ = std::exchange(other.capacity_, 0);
  buf_ = std::exchange(other.buf_, nullptr);
  sharedInfo_ = std::exchange(other.sharedInfo_, nullptr);
  if (other.next_ != &other) {
    next_ = std::exchange(other.next_, &other);
    prev_ = std::exchange(other.prev_, &other);
    next_->prev_ = this;
    prev_->next_ = this;
  }
}

inline IOBuf* IOBuf::appendChainAtTail(std::unique_ptr<IOBuf>&& chain) noexcept {
  IOBuf* other = chain.release();
  IOBuf* otherTail = other->prev_;
  prev_->next_ = other;
  other->prev_ = prev_;
  otherTail->next_ = this;
  prev_ = otherTail;
  return other;
}

inline std::unique_ptr<IOBuf> IOBuf::unlinkSingle() noexcept {
  next_->prev_ = prev_;
  prev_->next_ = next_;
  next_ = prev_ = this;
  return std::unique_ptr<IOBuf>(this);
}

inline std::unique_ptr<IOBuf> IOBuf::popHead() noexcept {
  IOBuf* rest = next_;
  if (rest == this) return nullptr;
  rest->prev_ = prev_;
  prev_->next_ = rest;
  next_ = prev_ = this;
  return std::unique_ptr<IOBuf>(rest);
}

inline bool IOBuf::isSharedSingle() const noexcept {
  // Acquire: the last other user is done with the bytes before this one may write.
  return !sharedInfo_ || sharedInfo_->refcount.load(std::memory_order_acquire) > 1 ||
         sharedInfo_->externallyShared.load(std::memory_order_relaxed);
}

inline IOBuf::ChainIterator IOBuf::chainBegin() const { return {this, this}; }
inline IOBuf::ChainIterator IOBuf::chainEnd() const { return {}; }
inline IOBuf::ChainIterator IOBuf::begin() const { return chainBegin(); }
inline IOBuf::ChainIterator IOBuf::end() const { return {}; }

}  // namespace tavrin
