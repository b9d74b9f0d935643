#pragma once

#include <cstdint>
#include <exception>
#include <string>
#include <string_view>

#include "sorvel/protocol/ProtocolBase.h"

// Records as JSON objects keyed by field names. So far only records of texts and text maps have this form.
namespace sorvel {

class SimpleJSONProtocolWriter : public protocol::WriterBase {
 public:
  using TType = protocol::TType;

  explicit SimpleJSONProtocolWriter(tavrin::IOBufQueue* queue, uint64_t growth = kWriterGrowth)
      : WriterBase(queue, growth, ExternalBufferSharing::COPY) {}

  uint32_t writeStructBegin(std::string_view) { return beginObject(); }
  uint32_t writeStructEnd() { return endObject(); }
  uint32_t writeFieldBegin(std::string_view name, TType, int16_t) { return writeString(name); }
  uint32_t writeFieldStop() { return 0; }
  uint32_t writeMapBegin(TType, TType, uint32_t) { return beginObject(); }
  uint32_t writeMapEnd() { return endObject(); }
  uint32_t writeString(std::string_view text);

 private:
  uint32_t writeRaw(std::string_view text) {
    return out_.push(text.data(), text.size()), static_cast<uint32_t>(text.size());
  }
  uint32_t writeSeparator();
  uint32_t beginObject();
  uint32_t endObject();

  char separator_ = 0;  // what the next key or value needs in front of it
};

class SimpleJSONProtocolReader : public protocol::ReaderBase {
 public:
  using TType = protocol::TType;
  // Fields arrive with a name in place of id and type.
  static constexpr bool kNamesFields = true;

  explicit SimpleJSONProtocolReader(const tavrin::IOBuf* input)
      : ReaderBase(tavrin::io::Cursor(input), ExternalBufferSharing::COPY) {}

  void readStructBegin(std::string&) { beginObject(); }
  void readStructEnd() { endObject(); }
  // STOP at the object's end; otherwise an id and a type that no field has. Fields that are null are passed over.
  void readFieldBegin(std::string& name, TType& type, int16_t& id);
  void readString(std::string& text);
  // The last of equal keys wins.
  void readStringMap(StringMap& map);
  void skip(TType type, int depth);

  [[noreturn]] static void raiseBadMessageVersion();
  [[noreturn]] static void raiseInvalidBool(std::string_view text);
  [[noreturn]] static void raiseInvalidNumber(std::string_view text, std::string_view typeName);
  [[noreturn]] static void raiseInvalidFloat(std::string_view text);
  [[noreturn]] static void raiseInvalidJsonString(std::string_view text, const std::exception& cause);
  [[noreturn]] static void raiseInvalidJson(std::string_view text);
  [[noreturn]] static void raiseInvalidFieldStart(char character);
  [[noreturn]] static void raiseUnexpectedChar(char read, char expected);
  [[noreturn]] static void raiseExpectedControlChar(char character);
  [[noreturn]] static void raiseExpectedHexDigit(char character);

 private:
  void beginObject();
  void endObject();
  // Reads the next key and its colon; false at the object's end.
  bool readKey(std::string& key);
  // The next byte that isn't white space, left in place; 0 at the end of the input.
  char peek();
  void expect(char character);
  uint32_t readHexUnit();
  void readUnicodeEscape(std::string& text);
  std::string readRun(std::string_view characters);

  bool atStart_ = false;  // of an object or array: no comma comes before its first element
};

}  // namespace sorvel
