#include "sorvel/protocol/SimpleJSONProtocol.h"

#include <stdexcept>

#include <fmt/format.h>

#include "tavrin/Conv.h"
#include "tavrin/Exceptions.h"
#include "tavrin/String.h"

namespace sorvel {

using protocol::TProtocolException;

uint32_t SimpleJSONProtocolWriter::writeSeparator() {
  uint32_t size = separator_ ? writeRaw({&separator_, 1}) : 0;
  separator_ = separator_ == ':' ? ',' : ':';
  return size;
}

uint32_t SimpleJSONProtocolWriter::beginObject() {
  enterLevel();
  uint32_t size = writeSeparator() + writeRaw("{");
  separator_ = 0;
  return size;
}

uint32_t SimpleJSONProtocolWriter::endObject() {
  separator_ = ',';
  return writeRaw("}") + leaveLevel();
}

uint32_t SimpleJSONProtocolWriter::writeString(std::string_view text) {
  std::string quoted = "\"";
  for (char c : text) {
    switch (c) {
      case '"':
      case '\\':
        quoted += {'\\', c};
        break;
      case '\b':
        quoted += "\\b";
        break;
      case '\t':
        quoted += "\\t";
        break;
      case '\n':
        quoted += "\\n";
        break;
      case '\f':
        quoted += "\\f";
        break;
      case '\r':
        quoted += "\\r";
        break;
      default:
        if (static_cast<uint8_t>(c) < 0x20) {
          quoted += fmt::format("\\u{:04x}", static_cast<unsigned>(c));
        } else {
          quoted += c;
        }
    }
  }
  quoted += '"';
  requireWireSize(quoted.size());
  return writeSeparator() + writeRaw(quoted);
}

char SimpleJSONProtocolReader::peek() {
  while (!in_.isAtEnd()) {
    char next = static_cast<char>(in_.peekBytes()[0]);
    if (next != ' ' && next != '\t' && next != '\n' && next != '\r') return next;
    in_.skip(1);
  }
  return 0;
}

void SimpleJSONProtocolReader::expect(char character) {
  peek();
  char read = in_.read<char>();
  if (read != character) raiseUnexpectedChar(read, character);
}

void SimpleJSONProtocolReader::beginObject() {
  enterLevel();
  expect('{');
  atStart_ = true;
}

void SimpleJSONProtocolReader::endObject() {
  expect('}');
  atStart_ = false;
  leaveLevel();
}

bool SimpleJSONProtocolReader::readKey(std::string& key) {
  if (peek() == '}') return false;
  if (!atStart_) expect(',');
  atStart_ = false;
  readString(key);
  expect(':');
  return true;
}

void SimpleJSONProtocolReader::readFieldBegin(std::string& name, TType& type, int16_t& id) {
  while (readKey(name)) {
    if (peek() != 'n') {
      type = static_cast<TType>(1);
      id = INT16_MIN;
      return;
    }
    skip(TType::STOP, 0);
  }
  type = TType::STOP;
  id = 0;
}

void SimpleJSONProtocolReader::readString(std::string& text) {
  static constexpr std::string_view kEscapes = "\"\\/bfnrt";
  static constexpr std::string_view kEscaped = "\"\\/\b\f\n\r\t";
  text.clear();
  expect('"');
  for (char c; (c = in_.read<char>()) != '"';) {
    if (c != '\\') {
      text += c;
    } else if (c = in_.read<char>(); c == 'u') {
      readUnicodeEscape(text);
    } else {
      size_t escape = kEscapes.find(c);
      if (escape == std::string_view::npos) raiseExpectedControlChar(c);
      text += kEscaped[escape];
    }
  }
}

uint32_t SimpleJSONProtocolReader::readHexUnit() {
  uint32_t unit = 0;
  for (int i = 0; i < 4; ++i) {
    char digit = in_.read<char>();
    char lower = static_cast<char>(digit | 0x20);
    if (digit >= '0' && digit <= '9') {
      unit = unit << 4 | static_cast<uint32_t>(digit - '0');
    } else if (lower >= 'a' && lower <= 'f') {
      unit = unit << 4 | static_cast<uint32_t>(lower - 'a' + 10);
    } else {
      raiseExpectedHexDigit(digit);
    }
  }
  return unit;
}

// The character as UTF-8. Those beyond 0xffff come as two escapes.
void SimpleJSONProtocolReader::readUnicodeEscape(std::string& text) {
  uint32_t code = readHexUnit();
  if (code >= 0xd800 && code < 0xe000) {
    uint32_t low = 0;
    if (code < 0xdc00 && in_.read<char>() == '\\' && in_.read<char>() == 'u') low = readHexUnit();
    if (low < 0xdc00 || low >= 0xe000) raiseInvalidJsonString(text, std::runtime_error("unpaired surrogate"));
    code = 0x10000 + ((code - 0xd800) << 10) + (low - 0xdc00);
  }
  auto append = [&](uint32_t byte) { text += static_cast<char>(byte); };
  auto appendTail = [&](unsigned shift) { append(0x80 | (code >> shift & 0x3f)); };
  if (code < 0x80) return append(code);
  if (code < 0x800) {
    append(0xc0 | code >> 6);
  } else {
    if (code < 0x10000) {
      append(0xe0 | code >> 12);
    } else {
      append(0xf0 | code >> 18);
      appendTail(12);
    }
    appendTail(6);
  }
  appendTail(0);
}

void SimpleJSONProtocolReader::readStringMap(StringMap& map) {
  beginObject();
  for (std::string key; readKey(key);) readString(map[key]);
  endObject();
}

std::string SimpleJSONProtocolReader::readRun(std::string_view characters) {
  std::string run;
  while (!in_.isAtEnd() && characters.find(static_cast<char>(in_.peekBytes()[0])) != std::string_view::npos) {
    run += in_.read<char>();
  }
  return run;
}

void SimpleJSONProtocolReader::skip(TType, int depth) {
  requireSkipDepth(depth);
  std::string text;
  switch (char first = peek()) {
    case '"':
      return readString(text);
    case '{':
      beginObject();
      while (readKey(text)) skip(TType::STOP, depth + 1);
      return endObject();
    case '[':
      enterLevel();
      expect('[');
      for (bool first = true; peek() != ']'; first = false) {
        if (!first) expect(',');
        skip(TType::STOP, depth + 1);
      }
      expect(']');
      return leaveLevel();
    case 't':
    case 'f':
      text = readRun("abcdefghijklmnopqrstuvwxyz");
      if (text != "true" && text != "false") raiseInvalidBool(text);
      return;
    case 'n':
      text = readRun("abcdefghijklmnopqrstuvwxyz");
      if (text != "null") raiseInvalidJson(text);
      return;
    default:
      text = readRun("0123456789+-.eE");
      if (text.empty() || std::string_view(".eE").find(first) != std::string_view::npos) raiseInvalidFieldStart(first);
      try {
        tavrin::convertStringToDouble(text);
      } catch (const tavrin::ConversionError&) {
        raiseInvalidFloat(text);
      }
  }
}

namespace {

std::string escaped(std::string_view text) {
  std::string result;
  tavrin::escapeCString(text, result);
  return result;
}

[[noreturn]] void raiseInvalid(std::string message) {
  tavrin::throwException<TProtocolException>(TProtocolException::INVALID_DATA, std::move(message));
}

[[noreturn]] void raiseInvalid(std::string_view quoted, std::string_view what) {
  raiseInvalid(fmt::format("\"{}\"{}", escaped(quoted), what));
}

}  // namespace

void SimpleJSONProtocolReader::raiseBadMessageVersion() {
  tavrin::throwException<TProtocolException>(TProtocolException::INVALID_VERSION, "Message contained bad version.");
}
void SimpleJSONProtocolReader::raiseInvalidBool(std::string_view text) { raiseInvalid(text, " is not a valid bool"); }
void SimpleJSONProtocolReader::raiseInvalidNumber(std::string_view text, std::string_view typeName) {
  raiseInvalid(text, fmt::format(" is not a valid {}", typeName));
}
void SimpleJSONProtocolReader::raiseInvalidFloat(std::string_view text) {
  raiseInvalid(text, " is not a valid float/double");
}
void SimpleJSONProtocolReader::raiseInvalidJsonString(std::string_view text, const std::exception& cause) {
  raiseInvalid(text, fmt::format(" is not a valid JSON string: {}", cause.what()));
}
void SimpleJSONProtocolReader::raiseInvalidJson(std::string_view text) { raiseInvalid(text, " is not valid JSON"); }
void SimpleJSONProtocolReader::raiseInvalidFieldStart(char character) {
  raiseInvalid({&character, 1}, " is not a valid start to a JSON field");
}
void SimpleJSONProtocolReader::raiseUnexpectedChar(char read, char expected) {
  raiseInvalid(fmt::format("expected '{0}' (hex {0:#02x}), read '{1}' (hex {1:#02x})", expected, read));
}
void SimpleJSONProtocolReader::raiseExpectedControlChar(char character) {
  raiseInvalid(fmt::format("Expected control char, got '{}'.", escaped({&character, 1})));
}
void SimpleJSONProtocolReader::raiseExpectedHexDigit(char character) {
  raiseInvalid(fmt::format("Expected hex val ([0-9a-f]); got '{}'.", escaped({&character, 1})));
}

}  // namespace sorvel
