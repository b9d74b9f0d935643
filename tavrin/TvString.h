#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <functional>
#include <iosfwd>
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

  size_t size() const noexcept;
  size_t length() const noexcept { return size(); }
  size_t capacity() const noexcept;
  bool empty() const noexcept { return size() == 0; }

  const char* data() const noexcept;
  const char* c_str() const noexcept { return data(); }
  // Every access that allows a change first gives a shared string a buffer of its own.
  char* data();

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
  void push_back(char value) { appendChars(&value, 1); }
  void pop_back() { shrinkBy(1); }
  // Here and in appendChars() the text may be a piece of this string.
  basic_tvstring& assign(const char* text, size_t length);
  basic_tvstring& append(std::string_view text) { return appendChars(text.data(), text.size()); }
  basic_tvstring& operator+=(std::string_view text) { return append(text); }
  basic_tvstring& operator+=(char value) { return appendChars(&value, 1); }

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
  bool isSmall() const noexcept;
  bool isLarge() const noexcept;
  // By another string too.
  bool isShared() const noexcept;
  void setSize(size_t size) noexcept;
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
