/*
 * Writes and reads records as JSON text, one value at a time and without building a tree. Writer
 * and reader alike keep the innermost open object or array in context_ and the enclosing ones in
 * outerContexts_. A value first deals with the separator that context_ names, which also moves
 * context_ on to what follows. Begin and end calls must pair up, since end takes its closing
 * character from context_. Text that the reader rejects goes to the raise functions at the bottom,
 * which throw TProtocolException.
 */
#include "sorvel/protocol/SimpleJSONProtocol.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <stdexcept>

#include <double-conversion/double-conversion.h>
#include <fmt/format.h>

#include "sorvel/util/Base64.h"
#include "tavrin/Conv.h"
#include "tavrin/Exceptions.h"
#include "tavrin/String.h"
#include "tavrin/json/StringScan.h"
#include "tavrin/json/json.h"

namespace sorvel {

using protocol::TProtocolException;

namespace {

constexpr int32_t kMessageVersion = 1;

// The character behind the backslash; 0 when only a \u escape will do.
constexpr char shortEscape(char c) {
  switch (c) {
    case '"':
    case '\\':
      return c;
    case '\b':
      return 'b';
    case '\t':
      return 't';
    case '\n':
      return 'n';
    case '\f':
      return 'f';
    case '\r':
      return 'r';
    default:
      return 0;
  }
}

}  // namespace

// The message is an array whose last element, the body, is left to the caller, as is
// writeMessageEnd behind it. writeListBegin makes no use of its arguments, so STOP and 0 will do.
uint32_t SimpleJSONProtocolWriter::writeMessageBegin(std::string_view name, MessageType type, int32_t sequenceId) {
  uint32_t size = writeListBegin(TType::STOP, 0);
  size += writeI32(kMessageVersion);
  size += writeString(name);
  size += writeI32(static_cast<int32_t>(type));
  return size + writeI32(sequenceId);
}

// In {"a":1,"b" the three values are preceded by nothing, ':' and ',', because advance switches an
// object between key and value. Outside of any container the separator stays 0.
uint32_t SimpleJSONProtocolWriter::writeSeparator() {
  uint32_t size = context_.separator ? writeRaw(context_.separator) : 0;
  context_.advance();
  return size;
}

// The separator belongs to the enclosing container, so it is written before that context is put
// aside. Otherwise the saved copy wouldn't know of this element, and the next one would lack its
// comma.
uint32_t SimpleJSONProtocolWriter::begin(char open, char close) {
  enterLevel();
  uint32_t size = writeSeparator();
  outerContexts_.push_back(context_);
  context_ = {close};
  return size + writeRaw(open);
}

// Needs a matching begin, as outerContexts_ must not be empty here. The restored context has
// already moved past this container.
uint32_t SimpleJSONProtocolWriter::end() {
  writeRaw(context_.close);
  context_ = outerContexts_.back();
  outerContexts_.pop_back();
  leaveLevel();
  return 1;
}

uint32_t SimpleJSONProtocolWriter::writeScalar(std::string_view literal, bool quoted) {
  // Must come before writeSeparator, which advances context_ and so changes the answer.
  quoted = quoted || context_.isAtKey();
  uint32_t size = writeSeparator();
  if (quoted) size += writeRaw('"');
  writeBytes(literal);
  if (quoted) size += writeRaw('"');
  return size + static_cast<uint32_t>(literal.size());
}

uint32_t SimpleJSONProtocolWriter::writeI64(int64_t value) {
  // digits10 is 18, but the longest value, -9223372036854775808, has 19 digits and a sign: 20
  // characters. to_chars adds no terminator.
  char text[std::numeric_limits<int64_t>::digits10 + 2];
  char* end = std::to_chars(text, std::end(text), value).ptr;
  return writeScalar({text, end});
}

template <typename T>
uint32_t SimpleJSONProtocolWriter::writeFloating(T value) {
  using double_conversion::DoubleToStringConverter;
  // Plain decimals from 1e-6 up to just below 1e21, exponents beyond: 1e20 is written out, 1e21
  // becomes 1E21 and 1.5e-7 becomes 1.5E-7. Without flags an exponent gets no plus sign and
  // negative zero keeps its minus.
  static const DoubleToStringConverter kConverter(DoubleToStringConverter::NO_FLAGS, "Infinity", "NaN", 'E', -6, 21, 6,
                                                  1);
  char text[32];
  double_conversion::StringBuilder builder(text, sizeof text);
  // A float needs its own search for the shortest digits. Widened to double, 0.1f would come out
  // as 0.10000000149011612.
  if constexpr (sizeof(T) == sizeof(float)) {
    kConverter.ToShortestSingle(value, &builder);
  } else {
    kConverter.ToShortest(value, &builder);
  }
  // The builder can't tell its position any more once Finalize has run.
  auto size = static_cast<size_t>(builder.position());
  builder.Finalize();
  return writeScalar({text, size}, !std::isfinite(value));
}
// The header's inline methods call this template, whose body only this source file has, so the
// types they use are instantiated here.
template uint32_t SimpleJSONProtocolWriter::writeFloating(float);
template uint32_t SimpleJSONProtocolWriter::writeFloating(double);

uint32_t SimpleJSONProtocolWriter::writeString(std::string_view text) {
  requireWireSize(text.size());
  uint64_t size = writeSeparator() + 2;
  writeRaw('"');
  while (true) {
    // Each turn copies the bytes up to the next special one and then writes its escape. For a"b
    // the first turn writes a\" and the second b, where the run reaches the end and the loop
    // stops.
    auto plain = static_cast<size_t>(tavrin::json::findSpecial(text.begin(), text.end()) - text.begin());
    writeBytes(text.substr(0, plain));
    size += plain;
    if (plain == text.size()) break;
    char c = text[plain];
    text.remove_prefix(plain + 1);
    if (char escape = shortEscape(c)) {
      const char escaped[] = {'\\', escape};
      writeBytes({escaped, 2});
      size += 2;
    } else {
      const char* digits = "0123456789abcdef";
      const char escaped[] = {'\\', 'u', '0', '0', digits[c >> 4], digits[c & 0xf]};
      writeBytes({escaped, sizeof escaped});
      size += sizeof escaped;
    }
  }
  writeRaw('"');
  requireWireSize(size);
  return static_cast<uint32_t>(size);
}

uint32_t SimpleJSONProtocolWriter::writeBinary(std::string_view bytes) {
  // Must be a multiple of three. Then a full piece gives exactly 4096 characters, and only the
  // last piece can end in a short group; a short group further in would garble what follows.
  constexpr size_t kPiece = 3072;
  // Four characters for three bytes, rounded up, and two quotes: 4 bytes give 18 / 3 = 6, and 8
  // with the quotes. The size is thus checked before anything is written.
  uint64_t size = (uint64_t{bytes.size()} * 4 + 2) / 3 + 2;
  requireWireSize(size);
  size += writeSeparator();
  writeRaw('"');
  while (!bytes.empty()) {
    tavrin::ByteRange piece = tavrin::TextRange(bytes.substr(0, kPiece)).bytes();
    // Room for whole groups of four, though the last piece may commit less: 4 bytes reserve 8
    // characters and fill 6.
    out_.ensureWritable((piece.size() + 2) / 3 * 4);
    out_.commit(util::base64EncodeTo(piece, reinterpret_cast<char*>(out_.writableData())));
    bytes.remove_prefix(piece.size());
  }
  writeRaw('"');
  return static_cast<uint32_t>(size);
}

uint32_t SimpleJSONProtocolWriter::writeBinary(const tavrin::IOBuf& chain) {
  // Buffers may end in the middle of a group of three bytes, so a chain is joined before it is
  // encoded.
  tavrin::IOBuf whole = chain.isChained() ? chain.cloneIntoContiguousValue(0, 0) : chain.cloneSingleAsValue();
  return writeBinary(std::string_view(reinterpret_cast<const char*>(whole.data()), whole.length()));
}

void SimpleJSONProtocolReader::readMessageBegin(std::string& name, MessageType& type, int32_t& sequenceId) {
  begin('[', ']');
  int32_t version, typeCode;
  readI32(version);
  // Checked before the other elements are read, so their layout may depend on the version.
  if (version != kMessageVersion) raiseBadMessageVersion();
  readString(name);
  readI32(typeCode);
  type = static_cast<MessageType>(typeCode);
  readI32(sequenceId);
}

// White space is consumed for good, across as many buffers as it fills. A zero byte in the input
// gives 0 too.
char SimpleJSONProtocolReader::peek() {
  while (true) {
    tavrin::ByteRange bytes = in_.length() ? tavrin::ByteRange(in_.data(), in_.length()) : in_.peekBytes();
    if (bytes.empty()) return 0;
    for (size_t i = 0; i < bytes.size(); ++i) {
      uint8_t next = bytes[i];
      // The first comparison settles nearly every byte. It relies on next being unsigned, so that
      // bytes from 0x80 up count as greater.
      if (next > ' ' || (next != ' ' && next != '\t' && next != '\n' && next != '\r')) {
        in_.skip(i);
        return static_cast<char>(next);
      }
    }
    in_.skip(bytes.size());
  }
}

void SimpleJSONProtocolReader::expect(char character) {
  // Called for the white space it skips. At the end of the input the read below throws.
  peek();
  char read = in_.read<char>();
  if (read != character) raiseUnexpectedChar(read, character);
}

bool SimpleJSONProtocolReader::readSeparator() {
  // readFieldBegin and skip take the separator early to see the value behind it. When that value
  // is then read, the separator must not be expected again, nor context_ advanced twice. The
  // assignment clears the flag, so it holds for one value.
  if (separatorRead_) return separatorRead_ = false;
  bool isKey = context_.isAtKey();
  if (context_.separator) expect(context_.separator);
  context_.advance();
  return isKey;
}

void SimpleJSONProtocolReader::begin(char open, char close) {
  enterLevel();
  // Works on the enclosing context, and so comes before that is put aside.
  readSeparator();
  expect(open);
  outerContexts_.push_back(context_);
  context_ = {close};
}

void SimpleJSONProtocolReader::end() {
  expect(context_.close);
  context_ = outerContexts_.back();
  outerContexts_.pop_back();
  leaveLevel();
}

// {"a":null,"b":1} passes over a and returns b. At STOP, name may still hold the key of a null
// field.
void SimpleJSONProtocolReader::readFieldBegin(std::string& name, TType& type, int16_t& id) {
  while (!atContainerEnd()) {
    readString(name);
    // Takes the ':' so that the first byte of the value can be seen.
    readSeparator();
    separatorRead_ = true;
    // No other JSON value starts with 'n', so one byte decides. A different word fails in
    // readNull.
    if (peek() != 'n') {
      type = static_cast<TType>(1);
      id = INT16_MIN;
      return;
    }
    readNull();
  }
  type = TType::STOP;
  id = 0;
}

void SimpleJSONProtocolReader::readListBegin(TType& elementType, uint32_t& size) {
  begin('[', ']');
  elementType = TType::STOP;
  size = 0;
}

void SimpleJSONProtocolReader::readMapBegin(TType& keyType, TType& valueType, uint32_t& size) {
  begin('{', '}');
  keyType = valueType = TType::STOP;
  size = 0;
}

template <typename Belongs>
std::string_view SimpleJSONProtocolReader::readRun(Belongs belongs, std::string& spill) {
  peek();
  spill.clear();
  while (true) {
    const char* start = reinterpret_cast<const char*>(in_.data());
    const char* end = std::find_if_not(start, start + in_.length(), belongs);
    auto size = static_cast<size_t>(end - start);
    // A run that touches the end of its buffer may go on in the next, so it counts as unfinished
    // and moves to spill: "12" and "34," give 1234. A run that ends inside the first buffer is
    // returned without a copy.
    bool ended = size < in_.length();
    in_.skip(size);
    if (ended && spill.empty()) return {start, size};
    spill.append(start, size);
    if (ended || in_.peekBytes().empty()) return spill;
  }
}

std::string_view SimpleJSONProtocolReader::readWord(std::string& spill) {
  return readRun([](char c) { return c >= 'a' && c <= 'z'; }, spill);
}

std::string_view SimpleJSONProtocolReader::readNumberText(std::string& spill) {
  // Only gathers characters, without checking their order: 1- is taken whole and left for the
  // parser to reject. Setting bit 0x20 turns 'E' into 'e'.
  return readRun([](char c) { return (c >= '0' && c <= '9') || c == '.' || c == '-' || c == '+' || (c | 0x20) == 'e'; },
                 spill);
}

void SimpleJSONProtocolReader::readNull() {
  readSeparator();
  std::string spill;
  std::string_view word = readWord(spill);
  if (word != "null") raiseInvalidJson(word);
}

void SimpleJSONProtocolReader::readBool(bool& value) {
  std::string spill;
  std::string_view text = readSeparator() ? readQuoted(spill) : readWord(spill);
  // Text that is neither word leaves value false when the exception is thrown.
  value = text == "true";
  if (!value && text != "false") raiseInvalidBool(text);
}

template <typename T>
void SimpleJSONProtocolReader::readInteger(T& value, const char* typeName) {
  std::string spill;
  std::string_view text = readSeparator() ? readQuoted(spill) : readNumberText(spill);
  tavrin::TextRange rest = text;
  // Moves rest behind the digits, and only white space may remain there. 1.5 leaves .5 and fails;
  // 128 doesn't fit an int8_t and fails too. In both cases value stays as it was.
  auto parsed = tavrin::detail::consumeInteger<T>(&rest);
  if (!parsed || !tavrin::detail::skipSpace(rest).empty()) raiseInvalidNumber(text, typeName);
  value = *parsed;
}
template void SimpleJSONProtocolReader::readInteger(int8_t&, const char*);
template void SimpleJSONProtocolReader::readInteger(int16_t&, const char*);
template void SimpleJSONProtocolReader::readInteger(int32_t&, const char*);
template void SimpleJSONProtocolReader::readInteger(int64_t&, const char*);

template <typename T>
void SimpleJSONProtocolReader::readFloating(T& value, const char* typeName) {
  std::string spill;
  std::string_view text;
  bool isKey = readSeparator();
  if (isKey || peek() == '"') {
    text = readQuoted(spill);
    // A key is always in quotes and is parsed as a number below. A value in quotes may only be
    // Infinity or NaN with an optional minus, so "1" is rejected.
    if (!isKey) {
      using Limits = std::numeric_limits<T>;
      bool negative = text.starts_with('-');
      // The bool counts as 0 or 1 and so drops the minus.
      std::string_view word = text.substr(negative);
      if (word != "Infinity" && word != "NaN") raiseInvalidFloat(text);
      value = std::copysign(word == "NaN" ? Limits::quiet_NaN() : Limits::infinity(), negative ? T{-1} : T{1});
      return;
    }
  } else {
    text = readNumberText(spill);
  }
  tavrin::TextRange rest = text;
  auto parsed = tavrin::detail::consumeFloating<T>(&rest);
  if (!parsed || !tavrin::detail::skipSpace(rest).empty()) {
    isKey ? raiseInvalidNumber(text, typeName) : raiseInvalidFloat(text);
  }
  value = *parsed;
}
template void SimpleJSONProtocolReader::readFloating(float&, const char*);
template void SimpleJSONProtocolReader::readFloating(double&, const char*);

void SimpleJSONProtocolReader::readString(std::string& text) {
  readSeparator();
  readQuoted(text);
}

char SimpleJSONProtocolReader::readPlain(std::string& text) {
  while (true) {
    const char* start = reinterpret_cast<const char*>(in_.data());
    auto plain = static_cast<size_t>(tavrin::json::findSpecial<false>(start, start + in_.length()) - start);
    text.append(start, plain);
    in_.skip(plain);
    // Without a special byte in this buffer, plain reaches its end and this takes a byte from the
    // next one, which may itself be a quote or backslash. At the end of the input it throws, so an
    // open string never passes for a whole one.
    char next = in_.read<char>();
    if (next == '"' || next == '\\') return next;
    text += next;  // the first byte of the next buffer
  }
}

std::string_view SimpleJSONProtocolReader::readQuoted(std::string& text) {
  // The two strings match by position: 't' is at index 7 in the first, the tab at index 7 in the
  // second.
  constexpr std::string_view kEscapes = "\"\\/bfnrt";
  constexpr std::string_view kEscaped = "\"\\/\b\f\n\r\t";
  expect('"');
  text.clear();
  while (readPlain(text) == '\\') {
    char c = in_.read<char>();
    if (c == 'u') {
      // The call also consumes the closing quote, so the loop must not go on. What was decoded
      // before the escape stays in front.
      if (unicodeEscapes_) return readRestAsJson(text), text;
      text += readByteEscape();
    } else {
      size_t escape = kEscapes.find(c);
      if (escape == std::string_view::npos) raiseExpectedControlChar(c);
      text += kEscaped[escape];
    }
  }
  return text;
}

char SimpleJSONProtocolReader::readByteEscape() {
  for (int i = 0; i < 2; ++i) {
    char zero = in_.read<char>();
    if (zero != '0') raiseUnexpectedChar(zero, '0');
  }
  int value = 0;
  for (int i = 0; i < 2; ++i) {
    char digit = in_.read<char>();
    if (tavrin::hexDigitValue(digit) < 0) raiseExpectedHexDigit(digit);
    value = value << 4 | tavrin::hexDigitValue(digit);
  }
  return static_cast<char>(value);
}

// Characters may take two escapes, which the JSON parser puts together.
void SimpleJSONProtocolReader::readRestAsJson(std::string& text) {
  // Puts back the escape's start, already consumed, behind a new opening quote. The rest is copied
  // undecoded, and the parser gets a complete JSON string.
  std::string json = "\"\\u";
  while (readPlain(json) == '\\') {
    json += '\\';
    // Copied without a look, so that an escaped quote isn't taken for the end of the string.
    json += in_.read<char>();
  }
  json += '"';
  try {
    text += tavrin::parseJsonText(json).asString();
  } catch (const std::runtime_error& exception) {
    raiseInvalidJsonString(json, exception);
  }
}

void SimpleJSONProtocolReader::readBinary(std::string& bytes) {
  readString(bytes);
  // With nothing but '=', or nothing at all, the search gives npos, and adding 1 wraps around to a
  // length of 0.
  std::string_view text(bytes.data(), bytes.find_last_not_of('=') + 1);
  // Decodes in place: three bytes replace four characters, so the result fits, and resize cuts off
  // the rest.
  auto size = util::base64DecodeTo(text, bytes.data());
  if (!size) raiseInvalidBase64();
  bytes.resize(*size);
}

void SimpleJSONProtocolReader::readBinary(tavrin::IOBuf& chain) {
  std::string bytes;
  readBinary(bytes);
  chain = tavrin::IOBuf(tavrin::IOBuf::CopyBuffer(), bytes.data(), bytes.size());
}

void SimpleJSONProtocolReader::readBinary(std::unique_ptr<tavrin::IOBuf>& chain) {
  if (!chain) chain = std::make_unique<tavrin::IOBuf>();
  readBinary(*chain);
}

void SimpleJSONProtocolReader::readStringMap(StringMap& map) {
  begin('{', '}');
  for (std::string key; !atContainerEnd();) {
    readString(key);
    // A repeated key finds its old entry, whose text readQuoted clears first.
    readString(map[key]);
  }
  end();
}

void SimpleJSONProtocolReader::skip(TType, int depth) {
  const size_t outside = outerContexts_.size();
  std::string text;
  bool yes;
  double number;
  // One value or key per turn, with outerContexts_ in place of recursion. Behind each, all
  // containers that end there are closed: [1,[ ]] takes three turns, and the last closes both
  // arrays. The loop ends when no container opened here is left.
  do {
    requireSkipDepth(depth + static_cast<int>(outerContexts_.size() - outside));
    readSeparator();
    // Set again even if readFieldBegin had already set it, as readSeparator has just cleared it.
    // The read chosen below relies on it.
    separatorRead_ = true;
    char first = peek();
    switch (first) {
      case '"':
        readString(text);
        break;
      case '[':
        begin('[', ']');
        break;
      case '{':
        begin('{', '}');
        break;
      case 't':
      case 'f':
        readBool(yes);
        break;
      case 'n':
        readNull();
        break;
      default:
        // The end of the input also lands here, with first being 0.
        if (first != '+' && first != '-' && (first < '0' || first > '9')) raiseInvalidFieldStart(first);
        readDouble(number);
    }
    while (outerContexts_.size() > outside && atContainerEnd()) end();
  } while (outerContexts_.size() > outside);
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
  // The casts show a byte such as 0xe9 as e9, where a signed char would be negative.
  raiseInvalid(fmt::format("expected '{}' (hex {:#02x}), read '{}' (hex {:#02x})", expected,
                           static_cast<uint8_t>(expected), read, static_cast<uint8_t>(read)));
}
void SimpleJSONProtocolReader::raiseInvalidBase64() {
  raiseInvalid("A character that isn't part of base64 stands in a binary value");
}
void SimpleJSONProtocolReader::raiseExpectedControlChar(char character) {
  raiseInvalid(fmt::format("Expected control char, got '{}'.", escaped({&character, 1})));
}
void SimpleJSONProtocolReader::raiseExpectedHexDigit(char character) {
  raiseInvalid(fmt::format("Expected hex val ([0-9a-f]); got '{}'.", escaped({&character, 1})));
}

}  // namespace sorvel
