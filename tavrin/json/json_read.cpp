/*
 * Reads JSON text into a dynamic by recursive descent. ParseInput keeps the unread text, the line
 * and the depth; readDocument() calls readValue(), which picks a reader by the next character, and
 * the readers for arrays and objects call it again for what they contain. Errors leave through
 * fail() as exceptions that tell the line and the text ahead. The line map is keyed by address, so
 * entries are made once a value has reached the place where it will stay. stripJsonComments() is a
 * separate pass that the reader doesn't call.
 */
#include <algorithm>
#include <limits>
#include <utility>

#include "tavrin/Conv.h"
#include "tavrin/Exceptions.h"
#include "tavrin/String.h"
#include "tavrin/Unicode.h"
#include "tavrin/json/StringScan.h"
#include "tavrin/json/json.h"

namespace tavrin {
namespace json {
namespace {

// Takes an int so that the -1 from current() at the end of the text counts as no digit.
bool isDigit(int c) { return c >= '0' && c <= '9'; }

// Where the reader stands. After a failure it is of no more use.
class ParseInput {
 public:
  ParseInput(TextRange text, const SerializeOptions& options, LineMap* lines)
      : text_(text), options_(options), lines_(lines) {}

  dynamic readDocument();

 private:
  dynamic readValue();
  dynamic readValueAtCursor();
  dynamic readArray();
  dynamic readObject();
  dynamic readObjectKey();
  void addMember(dynamic::Object& members, dynamic key, dynamic value, ValueLines lines);
  std::string readString();
  void readEscape(std::string& out);
  uint32_t readHex4();
  dynamic readNumber();
  dynamic numberWord(TextRange word, double value) const {
    return options_.numbersAsText ? dynamic(word) : dynamic(value);
  }

  // The character here, -1 at the end.
  int current() const { return text_.empty() ? -1 : text_.front(); }
  // Doesn't check the count; the caller must know that this many characters are left.
  void skip(size_t count = 1) { text_ = TextRange(text_.begin() + count, text_.end()); }
  void skipDigits() {
    while (isDigit(current())) skip();
  }
  void skipBlanks();
  // Nothing is consumed unless the whole word matches, so the caller can go on to try something
  // else.
  bool skipIf(std::string_view word) {
    if (!text_.startsWith(word)) return false;
    skip(word.size());
    return true;
  }
  bool skipIf(char c) {
    if (current() != c) return false;
    skip();
    return true;
  }
  void expectChar(char c) {
    if (!skipIf(c)) fail(std::string("expected '") + c + "'");
  }
  // The values inside this one are about to go.
  void forgetLinesInside(const dynamic& value);
  [[noreturn]] void fail(const std::string& message) const;

  TextRange text_;  // still to be read
  // A reference, so the options must outlive the reader.
  const SerializeOptions& options_;
  // Null when the caller wants no lines.
  LineMap* lines_;
  uint32_t line_ = 0;
  // The number of containers around the value to be read next.
  uint32_t depth_ = 0;
};

void ParseInput::fail(const std::string& message) const {
  std::string where = "json parse error on line " + std::to_string(line_);
  // A zero byte would hide the message behind it.
  const std::string_view next = text_.view().substr(0, std::min<size_t>(16, text_.view().find('\0')));
  if (!next.empty()) where.append(" near `").append(next).append("'");
  throwException<parse_error>(where + ": " + message);
}

// Newlines are counted here and in readString(). Other code that skips one would have to count it
// too, or later errors would name the wrong line.
void ParseInput::skipBlanks() {
  for (; !text_.empty(); skip()) {
    const char c = text_.front();
    if (c == '\n') {
      ++line_;
    } else if (c != ' ' && c != '\t' && c != '\r') {
      return;
    }
  }
}

dynamic ParseInput::readDocument() {
  dynamic value = readValue();
  skipBlanks();
  // A zero byte ends the document too.
  if (!text_.empty() && text_.front() != '\0') fail("parsing didn't consume all input");
  return value;
}

dynamic ParseInput::readValue() {
  // Tested before counting up: with a limit of 100, a value with 100 containers around it passes
  // and one with 101 fails.
  if (depth_ > options_.recursionLimit) fail("recursion limit exceeded");
  ++depth_;
  skipBlanks();
  dynamic value = readValueAtCursor();
  --depth_;
  return value;
}

dynamic ParseInput::readValueAtCursor() {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  const int first = current();
  if (isDigit(first)) return readNumber();
  switch (first) {
    case '"':
      return readString();
    case '{':
      return readObject();
    case '[':
      return readArray();
    case '-':
      // The word has to be tried first, because readNumber() would take the '-' and then fail for
      // want of digits, as it does for "-Inf".
      return skipIf("-Infinity") ? numberWord("-Infinity", -kInfinity) : readNumber();
    case 't':
      if (skipIf("true")) return true;
      break;
    case 'f':
      if (skipIf("false")) return false;
      break;
    case 'n':
      if (skipIf("null")) return nullptr;
      break;
    case 'I':
      if (skipIf("Infinity")) return numberWord("Infinity", kInfinity);
      break;
    case 'N':
      if (skipIf("NaN")) return numberWord("NaN", std::numeric_limits<double>::quiet_NaN());
      break;
  }
  fail("expected json value");
}

dynamic ParseInput::readArray() {
  expectChar('[');
  dynamic::Array elements;
  std::vector<uint32_t> elementLines;
  skipBlanks();
  if (skipIf(']')) return elements;
  do {
    skipBlanks();
    // Reached with ']' here only after a comma, since an empty array has returned above. The
    // bracket is left for expectChar() below.
    if (options_.trailingCommas && current() == ']') break;
    elements.push_back(readValue());
    // Noted after reading, so an element that spans several lines gets the last of them.
    if (lines_) elementLines.push_back(line_);
    skipBlanks();
  } while (skipIf(','));
  // Only now do the elements stay where they are.
  for (size_t i = 0; i < elementLines.size(); ++i) lines_->insert({&elements[i], {0, elementLines[i]}});
  expectChar(']');
  // The array must be moved into the result, not copied, or the addresses just entered in the map
  // would belong to the wrong elements.
  return elements;
}

dynamic ParseInput::readObject() {
  expectChar('{');
  dynamic::Object members;
  skipBlanks();
  if (skipIf('}')) return members;
  do {
    skipBlanks();
    if (options_.trailingCommas && current() == '}') break;
    dynamic key = readObjectKey();
    const uint32_t keyLine = line_;
    skipBlanks();
    expectChar(':');
    // The blanks are skipped before the line is noted, so a value on the line after its colon gets
    // its own line.
    skipBlanks();
    const uint32_t valueLine = line_;
    dynamic value = readValue();
    addMember(members, std::move(key), std::move(value), {keyLine, valueLine});
    skipBlanks();
  } while (skipIf(','));
  expectChar('}');
  return members;
}

dynamic ParseInput::readObjectKey() {
  // A key is read like a value of any kind and judged afterwards. With numbersAsText a number is
  // already a text by then and passes as a key.
  dynamic key = readValue();
  if (options_.intKeysAsText && key.isInt64()) return key.readAsText();
  if (!key.isString() && !options_.nonStringKeys) {
    fail(options_.intKeysAsText ? "expected string or integer for object key" : "expected string for object key");
  }
  return key;
}

void ParseInput::addMember(dynamic::Object& members, dynamic key, dynamic value, ValueLines lines) {
  // The code below counts on try_emplace() leaving both arguments unmoved when the key is there
  // already.
  auto [member, added] = members.try_emplace(std::move(key), std::move(value));
  if (!added) {
    // Integer keys as texts can make two different keys equal: 1 and "1" would silently become one
    // member.
    if (options_.rejectDuplicateKeys || options_.intKeysAsText) fail("duplicate key inserted");
    if (lines_) {
      // The second key is dropped, and if it is a container, the values inside it have entries of
      // their own.
      forgetLinesInside(key);
      forgetLinesInside(member->second);
    }
    member->second = std::move(value);
  }
  // insert() leaves an existing entry alone, so a replaced value keeps the lines of its first
  // appearance. The address has to stay valid while further members are added.
  if (lines_) lines_->insert({&member->second, lines});
}

// The entry of the value itself is left in place; those of the values it contains go, at every
// depth.
void ParseInput::forgetLinesInside(const dynamic& value) {
  auto forget = [&](const dynamic& inner) {
    lines_->erase(&inner);
    forgetLinesInside(inner);
  };
  if (value.isArray()) {
    for (const dynamic& element : value.asArray()) forget(element);
  } else if (value.isObject()) {
    for (const auto& [key, inner] : value.asObject()) {
      forget(inner);
      forgetLinesInside(key);
    }
  }
}

std::string ParseInput::readString() {
  std::string result;
  expectChar('"');
  while (true) {
    const char* end = findSpecial(text_.begin(), text_.end());
    // Raw control characters belong to the text and the scan goes on behind them. A zero byte
    // fails the test and stops the loop, to be refused below.
    while (end != text_.end() && *end > 0 && *end < 0x20) {
      line_ += *end == '\n';
      end = findSpecial(end + 1, text_.end());
    }
    result.append(text_.begin(), end);
    skip(end - text_.begin());
    if (text_.empty()) fail("unterminated string");
    if (skipIf('"')) return result;
    if (!skipIf('\\')) fail("null byte in string");
    readEscape(result);
  }
}

void ParseInput::readEscape(std::string& out) {
  // The two tables go together by position: 'n' is at index 5 in the first, the newline at index 5
  // in the second.
  static constexpr std::string_view kEscapes = "\"/\\bfnrt";
  static constexpr std::string_view kEscaped = "\"/\\\b\f\n\r\t";
  if (!skipIf('u')) {
    const size_t escape = text_.empty() ? std::string_view::npos : kEscapes.find(text_.front());
    if (escape == std::string_view::npos) fail("unknown escape " + std::to_string(current()) + " in string");
    skip();
    out += kEscaped[escape];
    return;
  }
  uint32_t code = readHex4();
  if (code >= 0xd800 && code < 0xdc00) {
    if (!skipIf("\\u")) fail("expected another unicode escape for second half of surrogate pair");
    const uint32_t low = readHex4();
    if (low < 0xdc00 || low > 0xdfff) fail("second character in surrogate pair is invalid");
    code = 0x10000 + ((code & 0x3ff) << 10) + (low & 0x3ff);
  } else if (code >= 0xdc00 && code < 0xe000) {
    fail("invalid unicode code point (in range [0xdc00,0xdfff])");
  }
  appendUtf8(code, out);
}

uint32_t ParseInput::readHex4() {
  if (text_.size() < 4) fail("expected 4 hex digits");
  uint32_t value = 0;
  for (size_t i = 0; i < 4; ++i) {
    const int digit = hexDigitValue(text_[i]);
    if (digit < 0) fail("invalid hex digit");
    value = value << 4 | static_cast<uint32_t>(digit);
  }
  // Skipped only after all four digits are good, so an error quotes them from the first one on.
  skip(4);
  return value;
}

// Integers of 19 digits may be too large, those with more are.
bool fitsInt64(TextRange digits, bool negative) {
  // With equal lengths, comparing the texts is comparing the numbers. The negative limit is one
  // higher, so 9223372036854775808 fits only behind a minus sign.
  return digits.size() < 19 ||
         (digits.size() == 19 && digits <= (negative ? "9223372036854775808" : "9223372036854775807"));
}

dynamic ParseInput::readNumber() {
  const char* begin = text_.begin();
  const bool negative = skipIf('-');
  const char* digits = text_.begin();
  skipDigits();
  const TextRange magnitude(digits, text_.begin());
  // The caller comes here on a digit or a '-', so digits can be missing only after the sign.
  if (magnitude.empty()) fail("expected digits after `-'");

  bool isDouble = skipIf('.');
  if (isDouble) skipDigits();
  if (skipIf('e') || skipIf('E')) {
    isDouble = true;
    if (!skipIf('+')) skipIf('-');
    skipDigits();
  }
  const TextRange number(begin, text_.begin());
  // Returned before any conversion, so 1.50 keeps its zero and a number too large for int64_t is
  // no error.
  if (options_.numbersAsText) return number;
  if (isDouble) return parseNumber<double>(number);

  // For the line map: an integer in an array counts as standing where the blanks behind it end.
  skipBlanks();
  if (options_.bigIntegersAsDouble && !fitsInt64(magnitude, negative)) return parseNumber<double>(number);
  return parseNumber<int64_t>(number);
}

}  // namespace

std::string stripJsonComments(TextRange text) {
  std::string result;
  result.reserve(text.size());
  bool inString = false;
  while (!text.empty()) {
    size_t copied = 1;
    if (inString) {
      if (text.front() == '\\') {
        if (text.size() == 1) throwException<std::logic_error>("Invalid JSONC: string is not terminated");
        // The backslash and the character behind it are copied together, so an escaped quote isn't
        // taken for the end of the string.
        copied = 2;
      }
      inString = text.front() != '"';
    } else if (text.startsWith("//")) {
      // Stops in front of the newline, which the next round copies. Without one, the comment
      // reaches to the end of the text.
      text.advance(std::min(text.view().find('\n'), text.size()));
      continue;
    } else if (text.startsWith("/*")) {
      const size_t end = text.view().find("*/", 2);
      const TextRange comment = text.subpiece(0, end);
      result.append(std::count(comment.begin(), comment.end(), '\n'), '\n');
      text.advance(end == std::string_view::npos ? text.size() : end + 2);
      continue;
    } else {
      inString = text.front() == '"';
    }
    result.append(text.begin(), copied);
    text.advance(copied);
  }
  return result;
}

}  // namespace json

dynamic parseJsonText(TextRange text) { return parseJsonText(text, json::SerializeOptions()); }

dynamic parseJsonText(TextRange text, const json::SerializeOptions& options) {
  return parseJsonTextWithLines(text, options, nullptr);
}

dynamic parseJsonTextWithLines(TextRange text, json::LineMap* lines) {
  return parseJsonTextWithLines(text, json::SerializeOptions(), lines);
}

dynamic parseJsonTextWithLines(TextRange text, const json::SerializeOptions& options, json::LineMap* lines) {
  dynamic value = json::ParseInput(text, options, lines).readDocument();
  // This is where the caller gets it, not a copy.
  if (lines) lines->insert({&value, {0, 0}});
  return value;
}

}  // namespace tavrin
