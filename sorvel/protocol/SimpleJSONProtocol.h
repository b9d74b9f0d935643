#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <string>
#include <string_view>

#include "sorvel/protocol/ProtocolBase.h"
#include "tavrin/SmallVector.h"

// Records as plain JSON without white space.
//   struct     an object keyed by field names; the reader leaves out fields that are null
//   list, set  an array
//   map        an object; keys that aren't texts stand in quotes
//   binary     its base64 text, without padding
//   numbers    the shortest form that reads back to the same value; "Infinity", "-Infinity" and "NaN" in quotes
//   message    [1,"name",type,sequence id,body]
namespace sorvel {
namespace protocol {

// The object or array in which values are written or read.
struct JSONContext {
  char close = 0;      // '}' or ']'; 0 outside of both
  char separator = 0;  // what stands in front of the next value; 0 for nothing

  bool isAtKey() const { return close == '}' && separator != ':'; }
  void advance() {
    if (close) separator = isAtKey() ? ':' : ',';
  }
};

}  // namespace protocol

class SimpleJSONProtocolWriter : public protocol::WriterBase {
 public:
  using TType = protocol::TType;

  // What records add up to guess their size. Names, escapes and the text of binary data aren't counted.
  static constexpr uint32_t kFieldHeaderSize = 16;
  static constexpr uint32_t kMapHeaderSize = 3;
  static constexpr uint32_t kStopSize = 3;
  static constexpr uint32_t kBoolSize = 8;
  static constexpr uint32_t kByteSize = 7;
  static constexpr uint32_t kI16Size = 9;
  static constexpr uint32_t kI32Size = 14;
  static constexpr uint32_t kI64Size = 23;
  static constexpr uint32_t kFloatSize = 18;
  static constexpr uint32_t kDoubleSize = 27;
  static constexpr uint32_t kLengthSize = 3;
  static constexpr uint32_t kNoChainSize = 3;

  explicit SimpleJSONProtocolWriter(tavrin::IOBufQueue* queue, uint64_t growth = kWriterGrowth,
                                    ExternalBufferSharing sharing = ExternalBufferSharing::COPY)
      : WriterBase(queue, growth, sharing) {}
  explicit SimpleJSONProtocolWriter(tavrin::io::QueueWriter&& out,
                                    ExternalBufferSharing sharing = ExternalBufferSharing::COPY)
      : WriterBase(std::move(out), sharing) {}

  uint32_t writeMessageBegin(std::string_view name, MessageType type, int32_t sequenceId);
  uint32_t writeMessageEnd() { return end(); }

  uint32_t writeStructBegin(std::string_view) { return begin('{', '}'); }
  uint32_t writeStructEnd() { return end(); }
  uint32_t writeFieldBegin(std::string_view name, TType, int16_t) { return writeString(name); }
  uint32_t writeFieldStop() { return 0; }
  uint32_t writeListBegin(TType, uint32_t) { return begin('[', ']'); }
  uint32_t writeListEnd() { return end(); }
  uint32_t writeSetBegin(TType, uint32_t) { return begin('[', ']'); }
  uint32_t writeSetEnd() { return end(); }
  uint32_t writeMapBegin(TType, TType, uint32_t) { return begin('{', '}'); }
  uint32_t writeMapEnd() { return end(); }

  uint32_t writeBool(const bool& value) { return writeScalar(checkedBool(value) ? "true" : "false"); }
  uint32_t writeByte(int8_t value) { return writeI64(value); }
  uint32_t writeI16(int16_t value) { return writeI64(value); }
  uint32_t writeI32(int32_t value) { return writeI64(value); }
  uint32_t writeI64(int64_t value);
  uint32_t writeFloat(float value) { return writeFloating(value); }
  uint32_t writeDouble(double value) { return writeFloating(value); }
  uint32_t writeString(std::string_view text);
  uint32_t writeBinary(std::string_view bytes);
  uint32_t writeBinary(const tavrin::IOBuf& chain);
  uint32_t writeStringMap(const StringMap& map) { return protocol::writeTextMap(*this, map); }

 private:
  uint32_t writeRaw(char character) { return out_.write(character), 1; }
  uint32_t writeSeparator();
  uint32_t begin(char open, char close);
  uint32_t end();
  // In quotes when it is a map's key.
  uint32_t writeScalar(std::string_view literal, bool quoted = false);
  template <typename T>
  uint32_t writeFloating(T value);

  protocol::JSONContext context_;
  tavrin::small_vector<protocol::JSONContext, 10> outerContexts_;
};

class SimpleJSONProtocolReader : public protocol::ReaderBase {
 public:
  using TType = protocol::TType;
  // Fields arrive with a name in place of id and type, and containers without a size: read on until atContainerEnd().
  static constexpr bool kNamesFields = true;

  explicit SimpleJSONProtocolReader(const tavrin::IOBuf* input,
                                    ExternalBufferSharing sharing = ExternalBufferSharing::COPY)
      : SimpleJSONProtocolReader(tavrin::io::Cursor(input), sharing) {}
  explicit SimpleJSONProtocolReader(const tavrin::io::Cursor& input,
                                    ExternalBufferSharing sharing = ExternalBufferSharing::COPY)
      : ReaderBase(input, sharing) {}

  void readMessageBegin(std::string& name, MessageType& type, int32_t& sequenceId);
  void readMessageEnd() { end(); }

  void readStructBegin(std::string&) { begin('{', '}'); }
  void readStructEnd() { end(); }
  // STOP at the object's end; otherwise an id and a type that no field has. Fields that are null are passed over.
  void readFieldBegin(std::string& name, TType& type, int16_t& id);

  // Whether the innermost object or array ends here. False at the end of the input, where reading on throws.
  bool atContainerEnd() { return peek() == context_.close && context_.close != 0 && context_.separator != ':'; }
  // Size and types aren't known: 0 and STOP.
  void readListBegin(TType& elementType, uint32_t& size);
  void readListEnd() { end(); }
  void readSetBegin(TType& elementType, uint32_t& size) { readListBegin(elementType, size); }
  void readSetEnd() { end(); }
  void readMapBegin(TType& keyType, TType& valueType, uint32_t& size);
  void readMapEnd() { end(); }

  void readBool(bool& value);
  void readByte(int8_t& value) { readInteger(value, "signed char"); }
  void readI16(int16_t& value) { readInteger(value, "short"); }
  void readI32(int32_t& value) { readInteger(value, "int"); }
  void readI64(int64_t& value) { readInteger(value, "long long"); }
  void readFloat(float& value) { readFloating(value, "float"); }
  void readDouble(double& value) { readFloating(value, "double"); }
  void readString(std::string& text);
  void readBinary(std::string& bytes);
  void readBinary(tavrin::IOBuf& chain);
  void readBinary(std::unique_ptr<tavrin::IOBuf>& chain);
  // The last of equal keys wins.
  void readStringMap(StringMap& map);
  // Whatever value comes next; the type plays no part.
  void skip(TType type, int depth);

  // Whether \u escapes are characters, as in JSON. Otherwise each is one byte, \u0000 to \u00ff.
  void setUnicodeEscapes(bool enabled) { unicodeEscapes_ = enabled; }

  [[noreturn]] static void raiseBadMessageVersion();
  [[noreturn]] static void raiseInvalidBool(std::string_view text);
  [[noreturn]] static void raiseInvalidNumber(std::string_view text, std::string_view typeName);
  [[noreturn]] static void raiseInvalidFloat(std::string_view text);
  [[noreturn]] static void raiseInvalidJsonString(std::string_view text, const std::exception& cause);
  [[noreturn]] static void raiseInvalidJson(std::string_view text);
  [[noreturn]] static void raiseInvalidFieldStart(char character);
  [[noreturn]] static void raiseUnexpectedChar(char read, char expected);
  [[noreturn]] static void raiseInvalidBase64();
  [[noreturn]] static void raiseExpectedControlChar(char character);
  [[noreturn]] static void raiseExpectedHexDigit(char character);

 private:
  void begin(char open, char close);
  void end();
  // Reads what stands in front of the next value. True when that value is a map's key, and so in quotes.
  bool readSeparator();
  // The next byte that isn't white space, left in place; 0 at the end of the input.
  char peek();
  void expect(char character);
  // The bytes that belong to a number or a word. They lie in the input, or in `spill` where buffers meet.
  template <typename Belongs>
  std::string_view readRun(Belongs belongs, std::string& spill);
  std::string_view readWord(std::string& spill);
  std::string_view readNumberText(std::string& spill);
  void readNull();
  template <typename T>
  void readInteger(T& value, const char* typeName);
  template <typename T>
  void readFloating(T& value, const char* typeName);
  // Into `text`, which the answer looks at.
  std::string_view readQuoted(std::string& text);
  // Appends the bytes that stand for themselves; answers the quote or backslash behind them.
  char readPlain(std::string& text);
  // After a backslash and 'u'.
  char readByteEscape();
  void readRestAsJson(std::string& text);

  bool separatorRead_ = false;  // already, for the next value
  bool unicodeEscapes_ = true;
  protocol::JSONContext context_;
  tavrin::small_vector<protocol::JSONContext, 10> outerContexts_;
};

}  // namespace sorvel
