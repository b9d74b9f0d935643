/*
 * A pair of pointers that views text without owning or copying it, so the text must outlive the
 * range. Strings and literals convert to it implicitly, and it converts to std::string_view, which
 * also does the comparing, hashing and formatting. Parsers shorten a range from the front with
 * advance, while subpiece returns a new one; both check their bounds.
 */
#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <functional>
#include <ostream>
#include <span>
#include <string>
#include <string_view>

#include <fmt/format.h>

#include "tavrin/Exceptions.h"

namespace tavrin {

using ByteRange = std::span<const uint8_t>;

// Text that somebody else owns. Parsers move its begin forward as they read.
class TextRange {
 public:
  constexpr TextRange() = default;
  constexpr TextRange(const char* begin, const char* end) : begin_(begin), end_(end) {}
  constexpr TextRange(const char* begin, size_t size) : begin_(begin), end_(begin + size) {}
  // Measures up to the first null character, so `text` must not be a null pointer. Text with nulls
  // inside needs the size or the end given.
  constexpr TextRange(const char* text) : TextRange(std::string_view(text)) {}
  constexpr TextRange(std::string_view text) : begin_(text.data()), end_(text.data() + text.size()) {}
  // The range dangles once the string is destroyed or reallocates its buffer.
  TextRange(const std::string& text) : TextRange(std::string_view(text)) {}
  TextRange(const basic_tvstring& text) : TextRange(std::string_view(text)) {}

  constexpr const char* begin() const { return begin_; }
  constexpr const char* end() const { return end_; }
  constexpr const char* data() const { return begin_; }
  constexpr size_t size() const { return static_cast<size_t>(end_ - begin_); }
  constexpr bool empty() const { return begin_ == end_; }
  // Unchecked, as are front and back, which need a range that isn't empty.
  constexpr const char& operator[](size_t index) const { return begin_[index]; }
  constexpr const char& front() const { return *begin_; }
  constexpr const char& back() const { return end_[-1]; }

  // Throws std::out_of_range "index out of range" beyond the end.
  void advance(size_t count) {
    if (count > size()) throwException<std::out_of_range>("index out of range");
    begin_ += count;
  }
  // At most `length` characters from `first` on.
  TextRange subpiece(size_t first, size_t length = std::string_view::npos) const {
    // `first` equal to the size is allowed and gives an empty range at the end.
    if (first > size()) throwException<std::out_of_range>("index out of range");
    // The min also handles the default npos: from 3 on in a text of 5, it leaves 2 characters.
    return TextRange(begin_ + first, std::min(length, size() - first));
  }
  constexpr bool startsWith(std::string_view prefix) const { return view().starts_with(prefix); }

  constexpr std::string_view view() const { return {begin_, size()}; }
  constexpr operator std::string_view() const { return view(); }
  std::string str() const { return std::string(view()); }
  ByteRange bytes() const { return {reinterpret_cast<const uint8_t*>(begin_), size()}; }

  // Compares characters, not addresses, so ranges into different buffers can be equal.
  friend constexpr bool operator==(TextRange a, TextRange b) { return a.view() == b.view(); }
  friend constexpr std::strong_ordering operator<=>(TextRange a, TextRange b) { return a.view() <=> b.view(); }
  friend std::ostream& operator<<(std::ostream& out, TextRange text) { return out << text.view(); }

 private:
  // Both null by default, which counts as empty with size 0.
  const char* begin_ = nullptr;
  const char* end_ = nullptr;
};

}  // namespace tavrin

template <>
struct std::hash<tavrin::TextRange> {
  // Hashes the characters, as operator== compares them, so equal ranges get equal hashes.
  size_t operator()(tavrin::TextRange text) const noexcept { return std::hash<std::string_view>()(text.view()); }
};

// Inherits the parsing of format specifications, so width and alignment work as for
// std::string_view.
template <>
struct fmt::formatter<tavrin::TextRange> : fmt::formatter<std::string_view> {
  template <typename Context>
  auto format(tavrin::TextRange text, Context& context) const {
    return fmt::formatter<std::string_view>::format(text.view(), context);
  }
};
