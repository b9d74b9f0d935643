/*
 * Stores a string in one of three layouts and moves it between them as it grows. Constructors pick
 * the layout by length; later growth goes through expandUninitialized() or reserve() to the
 * reserve functions, which allocate, copy and set the flag bits. Shrinking in place keeps the
 * layout. Shared blocks are counted, and code that writes must first make sure that the block is
 * used by this string alone. No layout holds a pointer into the object itself, so moves and swaps
 * just copy its 24 bytes.
 */
#include "tavrin/TvString.h"

#include <algorithm>
#include <atomic>
#include <new>
#include <ostream>

#include "tavrin/Exceptions.h"
#include "tavrin/memory/Malloc.h"

// The last byte tells where the characters lie. It is the top byte of the third word, on a little-endian machine.
//   00......  in the object; the byte is 23 - size, so that a full object ends in its own zero
//   10......  in a buffer of this string's own
//   01......  in a shared block: a count of the strings that use it, then the characters
namespace tavrin {
namespace {

constexpr size_t kMaxMedium = 254;
constexpr size_t kBlockOverhead = sizeof(std::atomic<uint64_t>) + 1;  // the count and the terminating zero

size_t addSizes(size_t a, size_t b) {
  size_t sum;
  // A wrapped sum would ask for too small a buffer.
  if (__builtin_add_overflow(a, b, &sum)) throwException<std::length_error>("");
  return sum;
}

// The size to ask the allocator for. The capacity it gives is that less `overhead`.
size_t blockSize(size_t capacity, size_t overhead) {
  size_t size = addSizes(capacity, overhead);
  // The two top bits of the capacity word are flags, so a capacity has to fit below them.
  if (size > SIZE_MAX >> 2) throwException<std::length_error>("");
  return roundToAllocationSize(size);
}

}  // namespace

static_assert(sizeof(basic_tvstring) == 24);

basic_tvstring::basic_tvstring() noexcept { initSmall("", 0); }

basic_tvstring::basic_tvstring(const char* text) : basic_tvstring(text, lengthOrThrow(text)) {}

basic_tvstring::basic_tvstring(const char* text, size_t length) {
  if (length <= kMaxSmall) {
    initSmall(text, length);
  } else if (length <= kMaxMedium) {
    initMedium(text, length);
  } else {
    initLarge(text, length);
  }
}

basic_tvstring::basic_tvstring(std::string_view text) : basic_tvstring(text.data(), text.size()) {}

// The delegated constructor leaves a valid empty string, which the expansion then grows to exactly
// `count`.
basic_tvstring::basic_tvstring(size_t count, char value) : basic_tvstring() {
  std::memset(expandUninitialized(count), value, count);
}

basic_tvstring::basic_tvstring(const basic_tvstring& other) {
  if (other.isSmall()) {
    std::memcpy(small_, other.small_, sizeof small_);
  } else if (other.isLarge()) {
    copyLarge(other);
  } else {
    copyMedium(other);
  }
}

basic_tvstring::basic_tvstring(basic_tvstring&& other) noexcept {
  std::memcpy(small_, other.small_, sizeof small_);
  // The bytes, with any pointer in them, now belong to this string; the other must turn small or
  // both would free the same storage.
  other.initSmall("", 0);
}

basic_tvstring::~basic_tvstring() {
  if (!isSmall()) freeHeapStorage();
}

basic_tvstring& basic_tvstring::operator=(const basic_tvstring& other) {
  // The copy is made before anything changes, so this string stays as it was if memory runs out.
  // The temporary takes the old storage with it.
  if (this != &other) basic_tvstring(other).swap(*this);
  return *this;
}

basic_tvstring& basic_tvstring::operator=(basic_tvstring&& other) noexcept {
  if (this != &other) basic_tvstring(std::move(other)).swap(*this);
  return *this;
}

basic_tvstring basic_tvstring::adoptMalloced(char* buffer, size_t length, size_t allocated) {
  basic_tvstring result;
  if (length) {
    // One byte is kept for the zero: 64 allocated bytes give a capacity of 63. The string gets the
    // medium flag whatever its length, so it may be shorter than 24 or longer than kMaxMedium.
    result.heap_ = {buffer, length, (allocated - 1) | kMediumFlag};
  } else {
    std::free(buffer);
  }
  return result;
}

size_t basic_tvstring::lengthOrThrow(const char* text) {
  if (!text) throwException<std::logic_error>("basic_tvstring: null pointer initializer not valid");
  return std::strlen(text);
}

void basic_tvstring::reserve(size_t capacity) { reserveStorage(capacity, false); }

void basic_tvstring::resize(size_t size, char value) {
  size_t old = this->size();
  if (size <= old) {
    shrinkBy(old - size);
  } else {
    // Grows with room to spare, so that repeated small steps don't reallocate each time.
    std::memset(expandUninitialized(size - old, true), value, size - old);
  }
}

// Needs no memory even when the text is shared: the empty string that replaces it lies in the
// object.
void basic_tvstring::clear() noexcept { shrinkBy(size()); }

void basic_tvstring::swap(basic_tvstring& other) noexcept {
  char held[sizeof small_];
  std::memcpy(held, small_, sizeof small_);
  std::memcpy(small_, other.small_, sizeof small_);
  std::memcpy(other.small_, held, sizeof small_);
}

basic_tvstring& basic_tvstring::assign(const char* text, size_t length) {
  if (isShared() || length > capacity()) {
    // The new string is complete before the old storage is let go, so the text may lie in that
    // storage.
    basic_tvstring(text, length).swap(*this);
  } else {
    // The text may be a piece of this string.
    if (length) std::memmove(ownData(), text, length);
    setSize(length);
  }
  return *this;
}

basic_tvstring& basic_tvstring::appendChars(const char* text, size_t length) {
  if (!length) return *this;
  // Noted before the growth, which may move or free the characters. The const access doesn't make
  // a shared string copy itself.
  const char* oldData = std::as_const(*this).data();
  size_t oldSize = size();
  char* place = expandUninitialized(length, true);
  // Text from inside this string is found again at the same offset in the new place. std::less
  // gives an order even for pointers into unrelated arrays, where the plain operators promise
  // none.
  if (std::less_equal<>()(oldData, text) && std::less<>()(text, oldData + oldSize)) {
    text = std::as_const(*this).data() + (text - oldData);
  }
  std::memcpy(place, text, length);
  return *this;
}

// With expGrowth a full small string that gets one more character asks for max(24, 46) = 46, and a
// capacity of 100 grows to max(101, 151) = 151. A shared string reports its size as capacity, so
// any added character leads to reserveStorage() and a block of its own.
char* basic_tvstring::expandUninitialized(size_t delta, bool expGrowth, bool disableSmall) {
  size_t oldSize = size();
  size_t newSize = addSizes(oldSize, delta);
  if (isSmall()) {
    if (newSize > kMaxSmall || disableSmall) {
      reserveFromSmall(expGrowth ? std::max(newSize, 2 * kMaxSmall) : newSize, disableSmall);
    }
  } else if (size_t available = capacity(); newSize > available) {
    reserveStorage(expGrowth ? std::max(newSize, available + available / 2 + 1) : newSize, disableSmall);
  }
  setSize(newSize);
  return ownData() + oldSize;
}

// `count` must not exceed size(), as the subtraction isn't checked. Others still read a shared
// block, so it isn't cut short; the rest is copied instead. 300 shared characters less 290 become
// a small string of 10.
void basic_tvstring::shrinkBy(size_t count) {
  if (!isShared()) {
    setSize(size() - count);
  } else if (count) {
    basic_tvstring(heap_.data, heap_.size - count).swap(*this);
  }
}

// `capacity` goes in as the least wanted and comes out as what the block holds. 300 asks for 309
// bytes; if that is rounded to 320, the result is 311. The pointer returned is past the count, so
// it must never go to free() as it is.
char* basic_tvstring::allocateSharedBlock(size_t* capacity) {
  size_t size = blockSize(*capacity, kBlockOverhead);
  auto* block = static_cast<char*>(detail::mallocOrThrow(size));
  new (block) Count(1);
  *capacity = size - kBlockOverhead;
  return block + sizeof(Count);
}

void basic_tvstring::releaseSharedBlock(char* characters) noexcept {
  // fetch_sub() returns the count before, so 1 means that this was the last user.
  if (countOf(characters).fetch_sub(1) == 1) std::free(characters - sizeof(Count));
}

void basic_tvstring::initSmall(const char* text, size_t length) noexcept {
  if (length) std::memcpy(small_, text, length);
  // Must come before setSize(), which reads this byte to learn the layout and would otherwise see
  // leftover bytes. For 5 characters it ends as 23 - 5 = 18.
  small_[kMaxSmall] = 0;
  setSize(length);
}

void basic_tvstring::initMedium(const char* text, size_t length) {
  size_t size = blockSize(length, 1);
  heap_ = {static_cast<char*>(detail::mallocOrThrow(size)), length, (size - 1) | kMediumFlag};
  std::memcpy(heap_.data, text, length);
  heap_.data[length] = '\0';
}

void basic_tvstring::initLarge(const char* text, size_t length) {
  size_t capacity = length;
  char* characters = allocateSharedBlock(&capacity);
  std::memcpy(characters, text, length);
  characters[length] = '\0';
  heap_ = {characters, length, capacity | kLargeFlag};
}

// The copy's capacity follows from the length, not from the other's capacity.
void basic_tvstring::copyMedium(const basic_tvstring& other) { initMedium(other.heap_.data, other.heap_.size); }

void basic_tvstring::copyLarge(const basic_tvstring& other) noexcept {
  heap_ = other.heap_;
  // The other string holds a count of its own meanwhile, so the block can't go away before this
  // one is added.
  countOf(heap_.data).fetch_add(1);
}

void basic_tvstring::freeHeapStorage() noexcept {
  if (isLarge()) {
    releaseSharedBlock(heap_.data);
  } else {
    std::free(heap_.data);
  }
}

void basic_tvstring::reserveStorage(size_t minCapacity, bool disableSmall) {
  if (isSmall()) {
    reserveFromSmall(minCapacity, disableSmall);
  } else if (isLarge()) {
    reserveLarge(minCapacity);
  } else {
    reserveMedium(minCapacity);
  }
}

void basic_tvstring::reserveFromSmall(size_t minCapacity, bool disableSmall) {
  if (minCapacity <= kMaxSmall && !disableSmall) return;
  size_t length = size();
  // With disableSmall the wanted capacity may be below the length, and the characters must still
  // fit.
  size_t capacity = std::max(minCapacity, length);
  char* characters;
  size_t flag;
  if (capacity > kMaxMedium) {
    characters = allocateSharedBlock(&capacity);
    flag = kLargeFlag;
  } else {
    size_t size = blockSize(capacity, 1);
    characters = static_cast<char*>(detail::mallocOrThrow(size));
    capacity = size - 1;
    flag = kMediumFlag;
  }
  // Has to come before heap_ is written, as both use the same bytes. The zero is copied too; for
  // 23 characters it is the last byte, 23 - 23 = 0.
  std::memcpy(characters, small_, length + 1);
  heap_ = {characters, length, capacity | flag};
}

void basic_tvstring::reserveMedium(size_t minCapacity) {
  size_t capacity = heap_.capacity & kCapacityMask;
  if (minCapacity <= capacity) return;
  // A shared block has its count in front of the characters, so the old buffer can't simply be
  // enlarged. It is freed after the copy, and a failed allocation leaves the string unchanged.
  if (minCapacity > kMaxMedium) {
    size_t newCapacity = minCapacity;
    char* characters = allocateSharedBlock(&newCapacity);
    std::memcpy(characters, heap_.data, heap_.size + 1);
    std::free(heap_.data);
    heap_.data = characters;
    heap_.capacity = newCapacity | kLargeFlag;
  } else {
    size_t size = blockSize(minCapacity, 1);
    heap_.data = static_cast<char*>(detail::reallocateWithSlackCheck(heap_.data, heap_.size + 1, capacity + 1, size));
    heap_.capacity = (size - 1) | kMediumFlag;
  }
}

void basic_tvstring::reserveLarge(size_t minCapacity) {
  size_t capacity = heap_.capacity & kCapacityMask;
  if (isShared()) {
    // Never less than before, so a copy forced by a write keeps the room once reserved.
    size_t newCapacity = std::max(minCapacity, capacity);
    char* characters = allocateSharedBlock(&newCapacity);
    std::memcpy(characters, heap_.data, heap_.size + 1);
    // Other users may have let go since isShared() was asked, in which case this frees the old
    // block.
    releaseSharedBlock(heap_.data);
    heap_.data = characters;
    heap_.capacity = newCapacity | kLargeFlag;
  } else if (minCapacity > capacity) {
    size_t size = blockSize(minCapacity, kBlockOverhead);
    // The block is resized from its real start, so the count, still 1, moves along with the
    // characters.
    auto* block = static_cast<char*>(detail::reallocateWithSlackCheck(
        heap_.data - sizeof(Count), heap_.size + kBlockOverhead, capacity + kBlockOverhead, size));
    heap_.data = block + sizeof(Count);
    heap_.capacity = (size - kBlockOverhead) | kLargeFlag;
  }
}

std::ostream& operator<<(std::ostream& out, const basic_tvstring& text) {
  return out.write(text.data(), static_cast<std::streamsize>(text.size()));
}

}  // namespace tavrin
