/*
 * Gives byte buffers shared ownership and links windows onto them into rings that read as one
 * sequence. An element points to a storage record; clones raise its count, and the last reference
 * frees the buffer first and the record second, because the record says how the buffer is freed.
 * Heap blocks count the parts living in them separately, so an IOBuf and a record in one block may
 * end in either order. Apart from the realloc() path in reserveRoom(), methods that replace a
 * buffer allocate and copy before they drop the old reference, so a failed allocation leaves the
 * chain as it was.
 */
#include "tavrin/io/IOBuf.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <stdexcept>

#include "tavrin/Exceptions.h"
#include "tavrin/hash/SpookyHash.h"
#include "tavrin/io/Cursor.h"
#include "tavrin/logging/Log.h"
#include "tavrin/memory/Malloc.h"

namespace tavrin {

// Stands in front of every IOBuf on the heap. A block holds the IOBuf and often, behind it, a storage record and data
// bytes. Either may be gone first; the block goes with the second. One from a memory resource has the resource's
// address in front of the prefix.
struct HeapPrefix {
  static constexpr uint16_t kHeapMagic = 0xA5A5;

  // A size beyond 32 bits is stored as 0, on which freeAllocation() falls back to std::free().
  HeapPrefix(uint8_t parts, size_t allocated, bool fromResource = false)
      : uses(parts), hasResource(fromResource), size(allocated <= UINT32_MAX ? static_cast<uint32_t>(allocated) : 0) {}

  uint16_t magic = kHeapMagic;
  // Counts the parts of the block still in use, not the references to the bytes: 2 at first where
  // a record lies behind the IOBuf, 1 where the IOBuf is alone.
  std::atomic<uint8_t> uses;
  bool hasResource;
  uint32_t size;
};

namespace {

using SharedInfo = IOBuf::SharedInfo;

constexpr size_t kLargestCombined = 1024;
constexpr size_t kHeaderSize = sizeof(HeapPrefix) + sizeof(IOBuf) + sizeof(SharedInfo);
static_assert(sizeof(HeapPrefix) == 8 && kHeaderSize % 16 == 0, "data behind the header keeps malloc's alignment");

constexpr size_t roundUpTo8(size_t n) { return (n + 7) & ~size_t{7}; }

// Half the address range as the limit lets callers add header sizes and round up afterwards
// without overflow.
void checkCapacity(size_t capacity) {
  if (capacity > SIZE_MAX / 2) throwException<std::bad_alloc>();
}

size_t addOrThrow(size_t a, size_t b) {
  size_t sum;
  if (__builtin_add_overflow(a, b, &sum)) throwException<std::bad_alloc>();
  return sum;
}

// An empty element may hold null, which memcpy() must not get even for 0 bytes.
void copyBytes(void* to, const void* from, size_t n) {
  if (n) std::memcpy(to, from, n);
}

// A size of 0 stands for one that nobody recorded.
void freeAllocation(void* place, size_t size) noexcept {
  if (size) {
    freeSized(place, size);
  } else {
    std::free(place);
  }
}

size_t combinedAllocationSize(size_t capacity) {
  return capacity ? roundToAllocationSize(kHeaderSize + capacity) : kHeaderSize;
}

// The size of a buffer without a record, or 0 to leave the record in the buffer. It goes to the IOBuf only where it
// would push the buffer into the allocator's next size.
size_t bareAllocationSize(size_t capacity) {
  if (!detectSizedFree()) return 0;
  // For 4096 bytes, an allocator size of 4096 is below 4096 + 32, so the record goes elsewhere.
  // For 5000, a size of 5120 is not below 5032: the record fits into the slack and stays in the
  // buffer.
  size_t size = roundToAllocationSize(capacity);
  return size < roundUpTo8(capacity) + sizeof(SharedInfo) ? size : 0;
}

// Returns the place for the IOBuf.
void* allocateBlock(size_t size, uint8_t parts, std::pmr::memory_resource* resource = nullptr) {
  if (!resource) return new (detail::mallocOrThrow(size)) HeapPrefix(parts, size) + 1;
  // The slot belongs to the allocation, so the prefix records a size that includes it;
  // freeHeapBlock() gives the resource the same address and size back.
  size += sizeof(resource);
  auto** slot = static_cast<std::pmr::memory_resource**>(resource->allocate(size, 8));
  *slot = resource;
  return new (slot + 1) HeapPrefix(parts, size, true) + 1;
}

HeapPrefix* prefixOf(const void* element) { return static_cast<HeapPrefix*>(const_cast<void*>(element)) - 1; }

// Where the storage record of the element's own block lies, if it has one.
SharedInfo* recordBehind(IOBuf* element) {
  return reinterpret_cast<SharedInfo*>(reinterpret_cast<uintptr_t>(element) + sizeof(IOBuf));
}

void freeCallersBuffer(void* buffer, IOBuf::FreeFunction freeFunction, void* userData) noexcept {
  if (freeFunction) {
    freeFunction(buffer, userData);
  } else {
    // Without a function, userData is a number, the allocation's size, and null reads as 0.
    freeAllocation(buffer, reinterpret_cast<size_t>(userData));
  }
}

}  // namespace

struct IOBuf::SeparateBuffer {
  uint8_t* buffer;
  SharedInfo* info;
  size_t capacity;
};

// ---- Storage

void* IOBuf::operator new(size_t size) { return allocateBlock(sizeof(HeapPrefix) + size, 1); }

void IOBuf::operator delete(void* pointer) noexcept {
  if (pointer) releaseHeapStorage(prefixOf(pointer));
}

void IOBuf::releaseHeapStorage(HeapPrefix* prefix) noexcept {
  if (prefix->magic != HeapPrefix::kHeapMagic) [[unlikely]] {
    TAVRIN_LOG(FATAL) << "Check failed: storage->prefix.magic == HeapPrefix::kHeapMagic (" << prefix->magic << " vs. "
                      << HeapPrefix::kHeapMagic << ") ";
  }
  // A sole user sees 1 and skips the atomic write. When two users see 2 at once, fetch_sub()
  // returns 2 to one, which leaves, and 1 to the other, which frees the block.
  if (prefix->uses.load(std::memory_order_acquire) > 1 && prefix->uses.fetch_sub(1, std::memory_order_acq_rel) > 1) {
    return;
  }
  freeHeapBlock(prefix);
}

void IOBuf::freeHeapBlock(HeapPrefix* prefix) noexcept {
  prefix->magic = 0;
  if (prefix->hasResource) {
    auto** slot = reinterpret_cast<std::pmr::memory_resource**>(prefix) - 1;
    (*slot)->deallocate(slot, prefix->size, 8);
  } else {
    freeAllocation(prefix, prefix->size);
  }
}

// Has to take the same branches as create(). A request for 100 bytes makes a block of 96 + 100 =
// 196; if the allocator rounds that to 224, the capacity is 128.
size_t IOBuf::usableCapacityFor(size_t minCapacity, SizeOption option) {
  bool combined = option == SizeOption::Combined || (option == SizeOption::Default && minCapacity <= kLargestCombined);
  if (combined) return combinedAllocationSize(minCapacity) - kHeaderSize;
  if (size_t size = option == SizeOption::Default ? bareAllocationSize(minCapacity) : 0) return size;
  return separateAllocationSize(minCapacity) - sizeof(SharedInfo);
}

// The check precedes the sum, which could wrap otherwise. Rounding to 8 keeps the record at the
// end aligned: a capacity of 100 gives 132, then 136 to round to an allocation size.
size_t IOBuf::separateAllocationSize(size_t minCapacity) {
  checkCapacity(minCapacity);
  return roundToAllocationSize(roundUpTo8(minCapacity + sizeof(SharedInfo)));
}

IOBuf::SeparateBuffer IOBuf::allocateSeparateBuffer(size_t minCapacity) {
  size_t size = separateAllocationSize(minCapacity);
  SeparateBuffer separate = placeStorageAtEnd(static_cast<uint8_t*>(detail::mallocOrThrow(size)), size);
  separate.info->userData = reinterpret_cast<void*>(size);
  return separate;
}

// The record takes the last bytes of the allocation and the capacity is what precedes it. userData
// stays null, so the buffer goes to std::free() unless the caller stores a size there.
IOBuf::SeparateBuffer IOBuf::placeStorageAtEnd(uint8_t* buffer, size_t allocationSize) noexcept {
  size_t capacity = allocationSize - sizeof(SharedInfo);
  return {buffer, new (buffer + capacity) SharedInfo(nullptr, nullptr, StorageKind::BufferTail), capacity};
}

// Needs a record. Afterwards sharedInfo_ may dangle, so a caller other than the destructor must
// replace it at once.
void IOBuf::releaseStorage() noexcept {
  if (sharedInfo_->refcount.load(std::memory_order_acquire) > 1 &&
      sharedInfo_->refcount.fetch_sub(1, std::memory_order_acq_rel) > 1) {
    return;
  }
  StorageKind kind = sharedInfo_->kind;  // the record may lie in the buffer
  freeBuffer();
  releaseRecord(kind);
}

void IOBuf::freeBuffer() noexcept {
  // The observers leave the record before the free, since the record may lie in the buffer. They
  // are told afterwards, the latest registered first.
  std::unique_ptr<StorageObserver> observers(std::exchange(sharedInfo_->observers, nullptr));
  freeCallersBuffer(std::exchange(buf_, nullptr), sharedInfo_->freeFn, sharedInfo_->userData);
  for (; observers; observers = std::move(observers->next_)) observers->onBufferFreed();
}

// The buffer may be gone by now, so sharedInfo_ is followed only for the kinds whose record lies
// outside it.
void IOBuf::releaseRecord(StorageKind kind) noexcept {
  switch (kind) {
    case StorageKind::OwnAllocation:
      delete sharedInfo_;
      break;
    case StorageKind::HeapBlock:
      if (sharedInfo_ == recordBehind(this)) {
        // This element is the block's only other user.
        prefixOf(this)->uses.store(1, std::memory_order_relaxed);
      } else {
        // The record lies in another element's block. That IOBuf may be gone, or may live on with
        // other storage; dropping one use is right for both.
        releaseHeapStorage(prefixOf(reinterpret_cast<IOBuf*>(sharedInfo_) - 1));
      }
      break;
    case StorageKind::BufferTail:
      break;
  }
}

void IOBuf::observeStorage(std::unique_ptr<StorageObserver> observer) {
  if (!sharedInfo_) throwException<std::logic_error>("IOBuf: an unmanaged buffer can't be observed");
  observer->next_.reset(sharedInfo_->observers);
  sharedInfo_->observers = observer.release();
}

// An element without a record gives 1 here although isSharedSingle() counts it as shared, so a
// count of 1 does not mean that the bytes may be written.
uint32_t IOBuf::shareCount() const noexcept {
  return sharedInfo_ ? sharedInfo_->refcount.load(std::memory_order_acquire) : 1;
}

void IOBuf::markChainExternallyShared() noexcept {
  IOBuf* element = this;
  do {
    if (element->sharedInfo_) element->sharedInfo_->externallyShared.store(true, std::memory_order_relaxed);
    element = element->next_;
  } while (element != this);
}

// ---- Creation

std::unique_ptr<IOBuf> IOBuf::create(size_t capacity) {
  checkCapacity(capacity);
  // Small requests share one block with the IOBuf. Larger ones get a buffer of their own, with the
  // record beside the IOBuf or at the buffer's end, as bareAllocationSize() decides.
  if (capacity <= kLargestCombined) return createWithInlineStorage(capacity);
  if (size_t size = bareAllocationSize(capacity)) {
    return adoptBuffer(detail::mallocOrThrow(size), size, 0, 0, nullptr, reinterpret_cast<void*>(size));
  }
  return createWithSeparateStorage(capacity);
}

std::unique_ptr<IOBuf> IOBuf::createWithInlineStorage(size_t capacity) {
  checkCapacity(capacity);
  size_t size = combinedAllocationSize(capacity);
  // Two parts: the IOBuf, and the record with its data. The release function is freeNothing
  // because the data goes with the block; a null function would send a pointer into the block's
  // middle to std::free().
  void* place = allocateBlock(size, 2);
  auto* info = new (recordBehind(static_cast<IOBuf*>(place))) SharedInfo(freeNothing, nullptr, StorageKind::HeapBlock);
  auto* data = reinterpret_cast<uint8_t*>(info + 1);
  return std::unique_ptr<IOBuf>(new (place) IOBuf(Internal(), info, data, size - kHeaderSize, data, 0));
}

std::unique_ptr<IOBuf> IOBuf::createWithSeparateStorage(size_t capacity) {
  return std::unique_ptr<IOBuf>(new IOBuf(Create(), capacity));
}

std::unique_ptr<IOBuf> IOBuf::createChainOfCapacity(size_t totalCapacity, size_t largestBuffer) {
  if (totalCapacity > 0 && largestBuffer == 0) {
    throwException<std::invalid_argument>("IOBuf: a chain with capacity needs buffers of at least 1 byte");
  }
  auto chain = create(std::min(largestBuffer, totalCapacity));
  // Counts real capacities, which may exceed the requests. For 5000 bytes in buffers of 2000, if
  // create(2000) yields 2016, the third request is 5000 - 4032 = 968.
  for (size_t allocated = chain->capacity(); allocated < totalCapacity; allocated += chain->prev()->capacity()) {
    chain->appendChainAtTail(create(std::min(largestBuffer, totalCapacity - allocated)));
  }
  return chain;
}

std::unique_ptr<IOBuf> IOBuf::copyBufferWithRoom(ByteRange bytes, size_t headroom, size_t minTailroom) {
  size_t capacity;
  // A sum that overflows ends in std::length_error, one that fits but exceeds half the address
  // range in create()'s std::bad_alloc.
  if (__builtin_add_overflow(bytes.size(), headroom, &capacity) ||
      __builtin_add_overflow(capacity, minTailroom, &capacity)) {
    throwException<std::length_error>("");
  }
  auto copy = create(capacity);
  copy->data_ += headroom;
  copyBytes(copy->data_, bytes.data(), bytes.size());
  copy->length_ = bytes.size();
  return copy;
}

std::unique_ptr<IOBuf> IOBuf::adoptBuffer(void* buffer, size_t capacity, size_t offset, size_t length,
                                          FreeFunction freeFunction, void* userData, bool freeOnError, SizeOption,
                                          std::pmr::memory_resource* resource) {
  // The capacity check is inside the try so that a refused capacity releases the buffer too.
  // Nothing throws after allocateBlock(), so the handler has no block to give back.
  try {
    checkCapacity(capacity);
    void* place = allocateBlock(kHeaderSize, 2, resource);
    auto* info =
        new (recordBehind(static_cast<IOBuf*>(place))) SharedInfo(freeFunction, userData, StorageKind::HeapBlock);
    auto* begin = static_cast<uint8_t*>(buffer);
    return std::unique_ptr<IOBuf>(new (place) IOBuf(Internal(), info, begin, capacity, begin + offset, length));
  } catch (...) {
    if (freeOnError) freeCallersBuffer(buffer, freeFunction, userData);
    throw;
  }
}

std::unique_ptr<IOBuf> IOBuf::adoptString(std::unique_ptr<std::string> text) {
  // The string object stays where it is on the heap, so even characters stored inside it keep
  // their address. If the call throws, text still owns the string, hence the false for
  // freeOnError; release() must wait for success.
  auto result = adoptBuffer(text->data(), text->size(), 0, text->size(), deleteAdoptedString, text.get(), false);
  text.release();
  return result;
}

void IOBuf::deleteAdoptedString(void*, void* text) noexcept { delete static_cast<std::string*>(text); }

std::unique_ptr<IOBuf> IOBuf::makeWrapped(const void* buffer, size_t capacity) {
  return std::unique_ptr<IOBuf>(new IOBuf(WrapBuffer(), buffer, capacity));
}

IOBuf::IOBuf(Create, size_t capacity) {
  SeparateBuffer separate = allocateSeparateBuffer(capacity);
  data_ = buf_ = separate.buffer;
  capacity_ = separate.capacity;
  sharedInfo_ = separate.info;
}

IOBuf::IOBuf(CopyBuffer, ByteRange bytes, size_t headroom, size_t minTailroom)
    : IOBuf(Create(), addOrThrow(addOrThrow(headroom, bytes.size()), minTailroom)) {
  data_ += headroom;
  copyBytes(data_, bytes.data(), bytes.size());
  length_ = bytes.size();
}

IOBuf::IOBuf(CopyBuffer, const void* data, size_t size, size_t headroom, size_t minTailroom)
    : IOBuf(CopyBuffer(), ByteRange(static_cast<const uint8_t*>(data), size), headroom, minTailroom) {}

IOBuf::IOBuf(Adopt, void* buffer, size_t capacity, size_t offset, size_t length, FreeFunction freeFunction,
             void* userData, bool freeOnError)
    : length_(length),
      data_(static_cast<uint8_t*>(buffer) + offset),
      capacity_(capacity),
      buf_(static_cast<uint8_t*>(buffer)) {
  // The destructor does not run for a constructor that throws, so the buffer has to be released
  // here.
  try {
    checkCapacity(capacity);
    sharedInfo_ = new SharedInfo(freeFunction, userData, StorageKind::OwnAllocation);
  } catch (...) {
    if (freeOnError) freeCallersBuffer(buffer, freeFunction, userData);
    throw;
  }
}

IOBuf::IOBuf(WrapBuffer, const void* buffer, size_t capacity) noexcept
    : IOBuf(WrapRange(), ByteRange(static_cast<const uint8_t*>(buffer), capacity)) {}

// With no record the element counts as shared, so makeSingleUnshared() and reserveRoom() change to
// a new buffer rather than write through the cast pointer.
IOBuf::IOBuf(WrapRange, ByteRange bytes) noexcept
    : length_(bytes.size()), data_(const_cast<uint8_t*>(bytes.data())), capacity_(bytes.size()), buf_(data_) {}

// ---- Chains

IOBuf::IOBuf(const IOBuf& other) : IOBuf(other.cloneChainAsValue()) {}

// The clone is complete before anything old is dropped, so a failure changes nothing and other may
// even be an element of this chain.
IOBuf& IOBuf::operator=(const IOBuf& other) {
  if (this != &other) *this = other.cloneChainAsValue();
  return *this;
}

// takeOver() overwrites the fields and relinks only if other is chained, so this element must be
// alone and without its reference first. Unlike in the copying version, other must not be in this
// chain: it would be deleted before it is read.
IOBuf& IOBuf::operator=(IOBuf&& other) noexcept {
  if (this != &other) {
    if (isChained()) deleteOtherElements();
    releaseStorageReference();
    takeOver(other);
  }
  return *this;
}

// Elements are unlinked before deletion, so their destructors find a ring of one and do not
// recurse. This takes them to be heap elements; only a head may be a plain value.
void IOBuf::deleteOtherElements() noexcept {
  while (next_ != this) next_->unlinkSingle().reset();
}

void IOBuf::advanceData(size_t n) noexcept {
  if (length_) std::memmove(data_ + n, data_, length_);
  data_ += n;
}

bool IOBuf::isChainEmpty() const noexcept {
  return std::all_of(begin(), end(), [](ByteRange bytes) { return bytes.empty(); });
}

size_t IOBuf::countChainElements() const noexcept {
  size_t count = 1;
  for (const IOBuf* element = next_; element != this; element = element->next_) ++count;
  return count;
}

size_t IOBuf::totalChainLength() const noexcept {
  size_t total = length_;
  for (const IOBuf* element = next_; element != this; element = element->next_) total += element->length_;
  return total;
}

size_t IOBuf::totalChainCapacity() const noexcept {
  size_t total = capacity_;
  for (const IOBuf* element = next_; element != this; element = element->next_) total += element->capacity_;
  return total;
}

std::unique_ptr<IOBuf> IOBuf::cloneSingle(std::pmr::memory_resource* resource) const {
  // Allocated before the count goes up, so a failure here leaves no stray reference. A resource
  // has to outlive the clone, whose block returns to it.
  void* place = allocateBlock(sizeof(HeapPrefix) + sizeof(IOBuf), 1, resource);
  return std::unique_ptr<IOBuf>(new (place) IOBuf(cloneSingleAsValue()));
}

std::unique_ptr<IOBuf> IOBuf::clone(std::pmr::memory_resource* resource) const {
  auto chain = cloneSingle(resource);
  for (const IOBuf* element = next_; element != this; element = element->next_) {
    chain->appendChainAtTail(element->cloneSingle(resource));
  }
  return chain;
}

IOBuf IOBuf::cloneSingleAsValue() const {
  // Relaxed is enough: this element's own reference keeps the record alive meanwhile.
  if (sharedInfo_) sharedInfo_->refcount.fetch_add(1, std::memory_order_relaxed);
  return IOBuf(Internal(), sharedInfo_, buf_, capacity_, data_, length_);
}

IOBuf IOBuf::cloneChainAsValue() const {
  IOBuf head = cloneSingleAsValue();
  for (const IOBuf* element = next_; element != this; element = element->next_) {
    head.appendChainAtTail(element->cloneSingle());
  }
  return head;
}

std::unique_ptr<IOBuf> IOBuf::cloneIntoContiguous() const {
  return cloneIntoContiguousWithRoom(headroom(), prev_->tailroom());
}

std::unique_ptr<IOBuf> IOBuf::cloneIntoContiguousWithRoom(size_t headroom, size_t tailroom) const {
  return std::unique_ptr<IOBuf>(new IOBuf(cloneIntoContiguousValue(headroom, tailroom)));
}

IOBuf IOBuf::cloneIntoContiguousSameRoomValue() const {
  return cloneIntoContiguousValue(headroom(), prev_->tailroom());
}

IOBuf IOBuf::cloneIntoContiguousValue(size_t headroom, size_t tailroom) const {
  size_t total = totalChainLength();
  size_t needed = addOrThrow(addOrThrow(total, headroom), tailroom);
  if (!isChained() && this->headroom() == headroom) {
    // Sharing is allowed where a copy would end up with at least as much tailroom. With 100 bytes
    // and no room requested, an allocation of 160 leaves 160 - 32 - 100 = 28: an element with
    // tailroom 20 is shared, one with 40 is copied. The result may therefore be shared.
    size_t tailroomOfCopy = separateAllocationSize(needed) - sizeof(SharedInfo) - total - headroom;
    if (this->tailroom() == tailroom || (this->tailroom() > tailroom && tailroomOfCopy >= this->tailroom())) {
      return cloneSingleAsValue();
    }
  }
  IOBuf copy(Create(), needed);
  copy.data_ += headroom;
  for (ByteRange bytes : *this) {
    copyBytes(copy.writableTail(), bytes.data(), bytes.size());
    copy.length_ += bytes.size();
  }
  return copy;
}

ByteRange IOBuf::coalesceChain() {
  if (isChained()) coalesceIntoNewBuffer(headroom(), totalChainLength(), this, prev_->tailroom());
  return bytes();
}

void IOBuf::coalesceAtLeast(size_t length) {
  if (length_ >= length) return;
  // With lengths 3, 4, 5 and a request for 6, sum goes from 3 to 7 and end stops at the third
  // element, which stays separate. Running out of elements throws before anything has changed.
  size_t sum = length_;
  IOBuf* end = next_;
  for (; sum < length; end = end->next_) {
    if (end == this) throwException<std::overflow_error>("attempted to coalesce more data than available");
    sum += end->length_;
  }
  coalesceIntoNewBuffer(headroom(), sum, end, end->prev_->tailroom());
}

// length must be the sum of the merged elements' lengths, as it sizes the buffer. The do-while
// matters where end is this element: a loop testing first would copy nothing.
void IOBuf::coalesceIntoNewBuffer(size_t headroom, size_t length, IOBuf* end, size_t tailroom) {
  SeparateBuffer separate = allocateSeparateBuffer(addOrThrow(addOrThrow(length, headroom), tailroom));
  uint8_t* to = separate.buffer + headroom;
  IOBuf* element = this;
  do {
    copyBytes(to, element->data_, element->length_);
    to += element->length_;
    element = element->next_;
  } while (element != end);

  releaseStorageReference();
  sharedInfo_ = separate.info;
  capacity_ = separate.capacity;
  buf_ = separate.buffer;
  data_ = separate.buffer + headroom;
  length_ = length;
  while (next_ != end) next_->unlinkSingle().reset();
}

bool IOBuf::isChainManaged() const noexcept {
  const IOBuf* element = this;
  do {
    if (!element->isManaged()) return false;
    element = element->next_;
  } while (element != this);
  return true;
}

bool IOBuf::isSharedChain() const noexcept {
  const IOBuf* element = this;
  do {
    if (element->isSharedSingle()) return true;
    element = element->next_;
  } while (element != this);
  return false;
}

// ---- Buffer maintenance

void IOBuf::makeSingleUnshared() {
  if (!isSharedSingle()) return;
  // The new buffer holds at least capacity_ bytes, so capacity_ can stay as it is and the headroom
  // is kept.
  SeparateBuffer separate = allocateSeparateBuffer(capacity_);
  uint8_t* data = separate.buffer + headroom();
  copyBytes(data, data_, length_);
  releaseStorageReference();
  sharedInfo_ = separate.info;
  buf_ = separate.buffer;
  data_ = data;
}

void IOBuf::unshareChain() {
  if (isSharedChain()) coalesceIntoNewBuffer(headroom(), totalChainLength(), this, prev_->tailroom());
}

void IOBuf::makeChainManaged() {
  IOBuf* element = this;
  do {
    // An unmanaged element counts as shared, so makeSingleUnshared() does copy it; elements with a
    // record go on sharing.
    if (!element->isManaged()) element->makeSingleUnshared();
    element = element->next_;
  } while (element != this);
}

// Tries in turn: enough room already, sliding the data inside an unshared buffer, growing a
// malloc() buffer, copying to a new one. Observers rule out growing, since realloc() would take
// their buffer without telling them. Free room is small up to half the length: capacity 1200 with
// 1000 bytes qualifies, as 2 * 200 <= 1000.
void IOBuf::reserveRoom(size_t minHeadroom, size_t minTailroom) {
  if (headroom() >= minHeadroom && tailroom() >= minTailroom) return;
  size_t needed = addOrThrow(addOrThrow(length_, minHeadroom), minTailroom);
  checkCapacity(needed);
  bool own = !isSharedSingle();

  // With capacity 100, length 50 and requests of 10 and 20, needed is 80: the data moves to offset
  // 10 and 40 bytes of tailroom remain.
  if (own && capacity_ >= needed) {
    if (length_) std::memmove(buf_ + minHeadroom, data_, length_);
    data_ = buf_ + minHeadroom;
    return;
  }

  // Growing the allocation saves the copy when the free room, which would be copied too, is small.
  bool grow = own && !sharedInfo_->freeFn && !sharedInfo_->observers && length_ > 0 && headroom() >= minHeadroom &&
              2 * (capacity_ - length_) <= length_;
  SeparateBuffer separate;
  size_t newHeadroom = minHeadroom;
  if (grow) {
    // realloc() keeps bytes at their offsets, so the present headroom stays. If it is 16 where 10
    // were requested, the size grows by the 6 extra bytes.
    newHeadroom = headroom();
    size_t size = separateAllocationSize(needed + newHeadroom - minHeadroom);
    // Read before realloc(), which may free the memory that the record lies in. If realloc()
    // fails, the old buffer and this element are still intact.
    StorageKind kind = sharedInfo_->kind;
    auto* buffer = static_cast<uint8_t*>(std::realloc(buf_, size));
    if (!buffer) throwException<std::bad_alloc>();
    releaseRecord(kind);
    separate = placeStorageAtEnd(buffer, size);
  } else {
    separate = allocateSeparateBuffer(needed);
    copyBytes(separate.buffer + minHeadroom, data_, length_);
    releaseStorageReference();
  }
  sharedInfo_ = separate.info;
  capacity_ = separate.capacity;
  buf_ = separate.buffer;
  data_ = separate.buffer + newHeadroom;
}

std::unique_ptr<IOBuf> IOBuf::splitOffTailroom() {
  if (isSharedSingle()) return nullptr;
  // The new block keeps a reference to the storage in an IOBuf of its own. Holders never nest.
  const IOBuf* source = sharedInfo_->freeFn == destroyHolder ? static_cast<const IOBuf*>(sharedInfo_->userData) : this;
  void* place = allocateBlock(kHeaderSize + sizeof(IOBuf), 2);
  SharedInfo* info = recordBehind(static_cast<IOBuf*>(place));
  auto* holder = new (info + 1) IOBuf(source->cloneSingleAsValue());
  new (info) SharedInfo(destroyHolder, holder, StorageKind::HeapBlock);
  size_t room = tailroom();
  std::unique_ptr<IOBuf> rest(new (place) IOBuf(Internal(), info, writableTail(), room, writableTail(), 0));
  // Ends this window where the new one begins, so the two never overlap. With capacity 1000, no
  // headroom and 300 bytes of data, 700 go to the new element and 300 stay.
  capacity_ -= room;
  return rest;
}

// Runs just the destructor, which drops the reference to the original storage. The holder's memory
// is part of the block that releaseRecord() gives up afterwards.
void IOBuf::destroyHolder(void*, void* holder) noexcept { static_cast<IOBuf*>(holder)->~IOBuf(); }

basic_tvstring IOBuf::moveToTvString() {
  // The string can take a buffer that came from malloc(), starts with the data and has a spare
  // byte for the terminating zero. Otherwise the bytes move to a new buffer with exactly these
  // properties.
  bool takeBuffer = !isChained() && !isSharedSingle() && !sharedInfo_->freeFn && headroom() == 0 && tailroom() > 0;
  if (!takeBuffer) coalesceIntoNewBuffer(0, totalChainLength(), this, 1);

  data_[length_] = 0;
  // Kind and observers are read before the string gets the buffer, in which the record may lie.
  StorageKind kind = sharedInfo_->kind;
  std::unique_ptr<StorageObserver> observers(std::exchange(sharedInfo_->observers, nullptr));
  auto text = basic_tvstring::adoptMalloced(reinterpret_cast<char*>(buf_), length_, capacity_);
  for (; observers; observers = std::move(observers->next_)) observers->onBufferReleased();
  releaseRecord(kind);
  sharedInfo_ = nullptr;
  buf_ = data_ = nullptr;
  length_ = capacity_ = 0;
  return text;
}

std::string IOBuf::toString() const {
  std::string text;
  text.reserve(totalChainLength());
  for (ByteRange bytes : *this) text.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  return text;
}

// ---- Vectored I/O

std::vector<iovec> IOBuf::ioVectors() const {
  std::vector<iovec> vectors;
  vectors.reserve(countChainElements());
  appendIoVectors(vectors);
  return vectors;
}

void IOBuf::appendIoVectors(std::vector<iovec>& vectors) const {
  for (ByteRange bytes : *this) {
    if (!bytes.empty()) vectors.push_back({const_cast<uint8_t*>(bytes.data()), bytes.size()});
  }
}

std::pair<size_t, size_t> IOBuf::fillIoVectors(iovec* vectors, size_t size) const {
  size_t count = 0;
  size_t total = 0;
  const IOBuf* element = this;
  while (count < size) {
    if (element->length_ > 0) {
      vectors[count++] = {element->data_, element->length_};
      total += element->length_;
    }
    element = element->next_;
    // Tested right after the step, so a chain whose last element fills the final entry still
    // returns its counts.
    if (element == this) return {count, total};
  }
  return {0, 0};
}

namespace {

// Entries of length 0 make no element. If none is made, an empty element is returned, so the
// result is never null.
template <typename MakeElement>
std::unique_ptr<IOBuf> chainOf(const iovec* vectors, size_t count, MakeElement makeElement) {
  std::unique_ptr<IOBuf> chain;
  for (const iovec* vector = vectors; vector != vectors + count; ++vector) {
    if (vector->iov_len == 0) continue;
    std::unique_ptr<IOBuf> element = makeElement(*vector);
    if (chain) {
      chain->appendChainAtTail(std::move(element));
    } else {
      chain = std::move(element);
    }
  }
  return chain ? std::move(chain) : IOBuf::createWithInlineStorage(0);
}

}  // namespace

std::unique_ptr<IOBuf> IOBuf::wrapIoVectors(const iovec* vectors, size_t count) {
  return chainOf(vectors, count, [](const iovec& vector) { return makeWrapped(vector.iov_base, vector.iov_len); });
}

// The buffers are released one by one, so freeFunction is called for each of them with the same
// userData.
std::unique_ptr<IOBuf> IOBuf::adoptIoVectors(const iovec* vectors, size_t count, FreeFunction freeFunction,
                                             void* userData, bool freeOnError) {
  return chainOf(vectors, count, [&](const iovec& vector) {
    return adoptBuffer(vector.iov_base, vector.iov_len, 0, vector.iov_len, freeFunction, userData, freeOnError);
  });
}

std::unique_ptr<IOBuf> dropFront(std::unique_ptr<IOBuf> chain, size_t n) noexcept {
  if (!chain) return nullptr;
  // With lengths 3, 4, 5 and n = 5, the first element goes, n becomes 2 and the second is trimmed
  // to 2 bytes. The last element is never popped, and the min() below stops an n beyond the
  // chain's end.
  while (n >= chain->length() && chain->isChained()) {
    n -= chain->length();
    chain = chain->popHead();
  }
  chain->trimDataStart(std::min(n, chain->length()));
  return chain;
}

// ---- Contents

uint64_t IOBuf::hashContents(const IOBuf& chain) {
  SpookyHasher hasher;
  hasher.init(0, 0);
  for (ByteRange bytes : chain) hasher.update(bytes.data(), bytes.size());
  uint64_t hash1, hash2;
  hasher.finish(&hash1, &hash2);
  return hash1;
}

std::strong_ordering IOBuf::compareContents(const IOBuf& a, const IOBuf& b) {
  io::Cursor left(&a);
  io::Cursor right(&b);
  for (;;) {
    ByteRange x = left.peekBytes();
    ByteRange y = right.peekBytes();
    size_t common = std::min(x.size(), y.size());
    // Relies on peekBytes() being empty only at a chain's end. The side with bytes left is then
    // the greater, so a prefix sorts before the longer chain.
    if (common == 0) return x.size() <=> y.size();
    if (int order = std::memcmp(x.data(), y.data(), common)) return order <=> 0;
    left.skip(common);
    right.skip(common);
  }
}

}  // namespace tavrin
