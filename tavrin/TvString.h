#pragma once

#include <atomic>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <functional>
#include <iosfwd>
#include <new>
#include <string>
#include <string_view>

#include <fmt/format.h>

namespace tavrin {

// A 24-byte string. Up to 23 characters lie in the object, up to 254 in a buffer of its own; longer texts are shared
// between copies until one of them is changed. Always followed by a zero byte.
class basic_tvstring {
 public:
  using value_type = char;
  using iterator = char*;
  using const_iterator = const char*;
  static constexpr size_t npos = static_cast<size_t>(-1);

  basic_tvstring() noexcept;
  // Throws std::logic_error for a null pointer.
  basic_tvstring(const char* text);
  basic_tvstring(const char* text, size_t length);
  basic_tvstring(size_t count, char value);
  explicit basic_tvstring(std::string_view text);
  explicit basic_tvstring(const std::string& text) : basic_tvstring(std::string_view(text)) {}
  basic_tvstring(const basic_tvstring& other);
  basic_tvstring(basic_tvstring&& other) noexcept;
  ~basic_tvstring();

  basic_tvstring& operator=(const basic_tvstring& other);
  basic_tvstring& operator=(basic_tvstring&& other) noexcept;
  basic_tvstring& operator=(std::string_view text) { return assign(text.data(), text.size()); }
  basic_tvstring& operator=(const char* text) { return assign(text, lengthOrThrow(text)); }

  // Takes over a malloc()ed buffer that holds `length` characters and a zero byte in `allocated` bytes.
  static basic_tvstring adoptMalloced(char* buffer, size_t length, size_t allocated);

  size_t size() const noexcept { return isSmall() ? kMaxSmall - small_[kMaxSmall] : heap_.size; }
  size_t length() const noexcept { return size(); }
  // Of a shared string its size: any growth gives it a buffer of its own.
  size_t capacity() const noexcept {
    if (isSmall()) return kMaxSmall;
    return isShared() ? heap_.size : heap_.capacity & kCapacityMask;
  }
  bool empty() const noexcept { return size() == 0; }

  const char* data() const noexcept { return isSmall() ? small_ : heap_.data; }
  const char* c_str() const noexcept { return data(); }
  // Every access that allows a change first gives a shared string a buffer of its own.
  char* data() {
    if (isShared()) reserveLarge(heap_.size);
    return ownData();
  }

  const_iterator begin() const noexcept { return data(); }
  const_iterator end() const noexcept { return data() + size(); }
  iterator begin() { return data(); }
  iterator end() { return data() + size(); }
  const char& operator[](size_t index) const noexcept { return data()[index]; }
  char& operator[](size_t index) { return data()[index]; }

  operator std::string_view() const noexcept { return {data(), size()}; }
  std::string toStdString() const { return {data(), size()}; }

  void reserve(size_t capacity);
  void resize(size_t size, char value = '\0');
  void clear() noexcept;
  void swap(basic_tvstring& other) noexcept;
  void push_back(char value) {
    if (isSmall() || heap_.size >= (heap_.capacity & kCapacityMask) || isShared()) return appendByte(value);
    char* end = heap_.data + heap_.size++;
    end[0] = value;
    end[1] = '\0';
  }
  void pop_back() { shrinkBy(1); }
  // Here and in appendChars() the text may be a piece of this string.
  basic_tvstring& assign(const char* text, size_t length);
  basic_tvstring& append(std::string_view text) { return appendChars(text.data(), text.size()); }
  basic_tvstring& operator+=(std::string_view text) { return append(text); }
  basic_tvstring& operator+=(char value) { return push_back(value), *this; }

  basic_tvstring& appendChars(const char* text, size_t length);
  // Grows by `delta` characters that the caller then writes; returns the first of them.
  char* expandUninitialized(size_t delta, bool expGrowth = false, bool disableSmall = false);
  void shrinkBy(size_t count);

  friend bool operator==(const basic_tvstring& a, const basic_tvstring& b) noexcept {
    return std::string_view(a) == std::string_view(b);
  }
  friend bool operator==(const basic_tvstring& a, std::string_view b) noexcept { return std::string_view(a) == b; }
  friend bool operator==(const basic_tvstring& a, const char* b) noexcept { return std::string_view(a) == b; }
  friend std::strong_ordering operator<=>(const basic_tvstring& a, const basic_tvstring& b) noexcept {
    return std::string_view(a) <=> std::string_view(b);
  }

 private:
  static constexpr size_t kMaxSmall = 23;
  static constexpr size_t kMediumFlag = size_t{1} << 63;
  static constexpr size_t kLargeFlag = size_t{1} << 62;
  static constexpr size_t kCapacityMask = kLargeFlag - 1;

  // How many strings use a shared text; it stands before the characters.
  using Count = std::atomic<uint64_t>;
  static Count& countOf(char* characters) noexcept {
    return *std::launder(reinterpret_cast<Count*>(characters - sizeof(Count)));
  }

  bool isSmall() const noexcept { return !(small_[kMaxSmall] & 0xc0); }
  bool isLarge() const noexcept { return small_[kMaxSmall] & 0x40; }
  // By another string too.
  bool isShared() const noexcept { return isLarge() && countOf(heap_.data).load() > 1; }
  // Only for a string that isn't shared.
  char* ownData() noexcept { return isSmall() ? small_ : heap_.data; }
  void setSize(size_t size) noexcept {
    if (isSmall()) {
      small_[size] = '\0';
      small_[kMaxSmall] = static_cast<char>(kMaxSmall - size);
    } else {
      heap_.size = size;
      heap_.data[size] = '\0';
    }
  }
  [[gnu::noinline]] void appendByte(char value) { appendChars(&value, 1); }
  static char* allocateSharedBlock(size_t* capacity);
  static void releaseSharedBlock(char* characters) noexcept;
  static size_t lengthOrThrow(const char* text);
  void initSmall(const char* text, size_t length) noexcept;
  void initMedium(const char* text, size_t length);
  void initLarge(const char* text, size_t length);
  void copyMedium(const basic_tvstring& other);
  void copyLarge(const basic_tvstring& other) noexcept;
  void freeHeapStorage() noexcept;
  void reserveStorage(size_t minCapacity, bool disableSmall);
  void reserveFromSmall(size_t minCapacity, bool disableSmall);
  void reserveMedium(size_t minCapacity);
  void reserveLarge(size_t minCapacity);

  union {
    char small_[24];  // characters, then 23 - size in the last byte
    struct {
      char* data;
      size_t size;
      size_t capacity;  // the two top bits tell the class
    } heap_;
  };
};

// Ignores the stream's width and fill.
std::ostream& operator<<(std::ostream& out, const basic_tvstring& text);

}  // namespace tavrin

template <>
struct std::hash<tavrin::basic_tvstring> {
  size_t operator()(const tavrin::basic_tvstring& text) const noexcept { return std::hash<std::string_view>()(text); }
};

template <>
struct fmt::formatter<tavrin::basic_tvstring> : fmt::formatter<std::string_view> {
  template <typename Context>
  auto format(const tavrin::basic_tvstring& text, Context& context) const {
    return fmt::formatter<std::string_view>::format(text, context);
  }
};
