#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <stdexcept>
#include <string>
#include <unordered_map>

#include "tavrin/TextRange.h"
#include "tavrin/json/dynamic.h"

namespace tavrin {
namespace json {

struct SerializeOptions {
  bool nonStringKeys = false;        // both: keys of any kind, written as they are
  bool intKeysAsText = false;        // both: integer keys become texts; reading refuses duplicates then
  bool jsSafeIntegers = false;       // writing refuses integers that a double can't hold
  bool prettyPrint = false;          // writing: a line for each value
  uint32_t indentWidth = 2;          // writing
  bool escapeNonAscii = false;       // writing: \u escapes from 0x80 up
  bool checkUtf8 = false;            // writing refuses texts that aren't UTF-8
  bool rejectDuplicateKeys = false;  // reading; otherwise the last one wins
  bool trailingCommas = false;       // reading allows them
  bool sortKeys = false;             // writing
  // Writing: tells whether the first key goes before the second. Implies sorting.
  std::function<bool(const dynamic&, const dynamic&)> keyOrder;
  bool replaceInvalidUtf8 = false;  // writing: U+FFFD in place of bytes that aren't UTF-8
  bool allowNanInf = false;         // writing: NaN, Infinity and -Infinity; reading always takes them
  // Writing: how appendDouble() writes doubles.
  int32_t doubleMode = 0;
  uint32_t doubleDigits = 0;
  int32_t doubleFlags = 0;
  bool bigIntegersAsDouble = false;           // reading; otherwise integers beyond 64 bits are refused
  bool numbersAsText = false;                 // reading: numbers become texts as they stand
  uint32_t recursionLimit = 100;              // reading: containers around a value
  std::array<uint64_t, 2> extraEscapes = {};  // writing: more characters as \u escapes, from makeEscapeSet()
};

class parse_error : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

class print_error : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// Lines count from 0. An element of an array has no key: its keyLine is 0.
struct ValueLines {
  uint32_t keyLine;
  uint32_t valueLine;
};
// By the address of a value in the result, as long as nobody changes or moves that.
using LineMap = std::unordered_map<const dynamic*, ValueLines>;

// The text without // and /* */ comments, line for line.
std::string stripJsonComments(TextRange text);

std::string writeJson(const dynamic& value, const SerializeOptions& options);
// For people: any keys, NaN and infinities.
void streamJson(const dynamic& value, std::ostream& stream);

// Appends the text quoted and escaped.
void escapeJsonString(TextRange text, std::string& out, const SerializeOptions& options);
// For extraEscapes: the characters from 0x20 to 0x7f among these.
std::array<uint64_t, 2> makeEscapeSet(TextRange chars);

}  // namespace json

// Read one value. Throw json::parse_error, or ConversionError for a number that doesn't fit.
dynamic parseJsonText(TextRange text);
dynamic parseJsonText(TextRange text, const json::SerializeOptions& options);
// Also tell where each value stands; `lines` may be null.
dynamic parseJsonTextWithLines(TextRange text, json::LineMap* lines);
dynamic parseJsonTextWithLines(TextRange text, const json::SerializeOptions& options, json::LineMap* lines);

// In one line. Throws json::print_error for what JSON can't say.
std::string toJson(const dynamic& value);
// A line for each value, the keys sorted.
std::string toIndentedJson(const dynamic& value);
// Like toIndentedJson(), with any keys, NaN and infinities.
void printDynamicTo(const dynamic& value, std::ostream& stream);

}  // namespace tavrin
