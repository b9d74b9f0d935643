#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "tavrin/TextRange.h"

namespace tavrin {

TextRange trimLeadingSpace(TextRange text);
TextRange trimTrailingSpace(TextRange text);

// printf into strings; std::runtime_error for a bad format, the string then unchanged.
// The arguments may point into the string that is written.
[[gnu::format(printf, 1, 2)]] std::string printfToString(const char* format, ...);
std::string vprintfToString(const char* format, va_list args);
[[gnu::format(printf, 2, 3)]] std::string& appendPrintf(std::string* out, const char* format, ...);
std::string& vappendPrintf(std::string* out, const char* format, va_list args);
[[gnu::format(printf, 2, 3)]] void assignPrintf(std::string* out, const char* format, ...);
void vassignPrintf(std::string* out, const char* format, va_list args);

// The pieces point into the text.
void splitByDelimiter(TextRange delimiter, TextRange text, std::vector<TextRange>& out, bool ignoreEmpty = false);
void splitByDelimiter(char delimiter, TextRange text, std::vector<TextRange>& out, bool ignoreEmpty = false);
std::string joinWithDelimiter(const char* delimiter, const TextRange* first, const TextRange* last);

// The last byte equal to c, or null.
const char* memrchr(const char* begin, int c, size_t size);
// Appends the text as it would stand in a C string literal.
void escapeCString(TextRange text, std::string& out);
void lowercaseAsciiInPlace(char* text, size_t length);

// 0 to 15, in either case; -1 for other characters.
constexpr int hexDigitValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  const int lower = c | 0x20;
  return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}
// "0a1b…", two digits a byte.
std::string hexlify(ByteRange bytes);
void hexlify(ByteRange bytes, std::string& out);

// The C library's text for an error number; errno stays as it is.
std::string errnoDescription(int error);

// Lines of offset, 16 bytes in hexadecimal, and their characters.
std::string renderHexDump(const void* data, size_t size);
// Hands each line, without its end, to sink(const std::string&).
template <typename Sink>
void renderHexDump(const void* data, size_t size, Sink&& sink);

// For raw string literals: takes off the blank first line and the indent that all others share.
std::string stripCommonIndent(std::string text);

// Which suffixes numbers with units have.
enum class UnitScale {
  Seconds,
  HoursMinutesSeconds,
  BytesDecimal,
  BytesBinary,
  BytesIec,
  CountDecimal,
  CountBinary,
  CountIec,
  SiPrefixes,
};
// "1.5 kB": four digits and the largest suffix that leaves at least 1.
std::string formatWithUnit(double value, UnitScale scale, bool addSpace = true);
// The first form moves the text behind the number and its suffix; the second wants the whole text used.
double parseWithUnit(TextRange* text, UnitScale scale);
double parseWithUnit(TextRange text, UnitScale scale);

namespace detail {

void appendPrintfCore(std::string& out, const char* format, va_list args);

// Puts the line for the bytes from `offset` on into `line`; returns how many bytes it shows.
size_t renderHexDumpLine(const void* data, size_t offset, size_t size, std::string& line);

}  // namespace detail

template <typename Sink>
void renderHexDump(const void* data, size_t size, Sink&& sink) {
  std::string line;
  for (size_t offset = 0; offset < size;) {
    offset += detail::renderHexDumpLine(data, offset, size, line);
    sink(std::as_const(line));
  }
}

}  // namespace tavrin
