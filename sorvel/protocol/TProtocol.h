/*
 * Lays down the calls by which typed values are written and read one piece at a time, with a begin
 * and an end around messages, structs, fields and containers. A struct is a run of fields closed
 * by a field stop; a container tells its types and size first and then holds bare elements. What a
 * concrete protocol must supply is pure; the rest falls back to doing nothing, to a related
 * operation or to throwing.
 */
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "sorvel/protocol/Protocol.h"

namespace sorvel::protocol {

// A protocol over a byte transport, for code that learns only while it runs which one it speaks. Every operation
// answers the bytes it read or wrote. What a protocol doesn't have throws TProtocolException, NOT_IMPLEMENTED.
class TProtocol {
 public:
  virtual ~TProtocol() = default;

  virtual void setVersion(uint8_t version);
  virtual void setStructType(uint64_t type);

  virtual uint32_t writeMessageBegin(std::string_view name, MessageType type, int32_t sequenceId) = 0;
  virtual uint32_t writeMessageEnd() { return 0; }
  virtual uint32_t writeStructBegin(std::string_view name) = 0;
  // Comes after writeFieldStop(). A protocol may keep state for each open struct, so every begin
  // needs its end even where neither writes a byte.
  virtual uint32_t writeStructEnd() = 0;
  virtual uint32_t writeFieldBegin(std::string_view name, TType type, int16_t id) = 0;
  virtual uint32_t writeFieldEnd() { return 0; }
  virtual uint32_t writeFieldStop() = 0;
  virtual uint32_t writeMapBegin(TType keyType, TType valueType, uint32_t size) = 0;
  virtual uint32_t writeMapEnd() { return 0; }
  virtual uint32_t writeListBegin(TType elementType, uint32_t size) = 0;
  virtual uint32_t writeListEnd() { return 0; }
  // By default a set has the same bytes as a list; only the type told beforehand, such as in a
  // field header, sets the two apart.
  virtual uint32_t writeSetBegin(TType elementType, uint32_t size) { return writeListBegin(elementType, size); }
  virtual uint32_t writeSetEnd() { return 0; }
  virtual uint32_t writeBool(bool value) = 0;
  virtual uint32_t writeByte(int8_t value) = 0;
  virtual uint32_t writeI16(int16_t value) = 0;
  virtual uint32_t writeI32(int32_t value) = 0;
  virtual uint32_t writeI64(int64_t value) = 0;
  virtual uint32_t writeDouble(double value) = 0;
  virtual uint32_t writeFloat(float value) = 0;
  virtual uint32_t writeString(std::string_view text) = 0;
  virtual uint32_t writeBinary(std::string_view bytes) { return writeString(bytes); }

  virtual uint32_t readMessageBegin(std::string& name, MessageType& type, int32_t& sequenceId) = 0;
  virtual uint32_t readMessageEnd() { return 0; }
  virtual uint32_t readStructBegin(std::string& name) = 0;
  virtual uint32_t readStructEnd() = 0;
  virtual uint32_t readFieldBegin(std::string& name, TType& type, int16_t& id) = 0;
  virtual uint32_t readFieldEnd() { return 0; }
  // Where the size isn't known, peekMap() and its like tell whether another element follows.
  virtual uint32_t readMapBegin(TType& keyType, TType& valueType, uint32_t& size, bool& sizeUnknown) = 0;
  // Throws by default, so a protocol that ever reports an unknown size must override the peek for
  // that container.
  virtual bool peekMap();
  virtual uint32_t readMapEnd() { return 0; }
  virtual uint32_t readListBegin(TType& elementType, uint32_t& size, bool& sizeUnknown) = 0;
  virtual bool peekList();
  virtual uint32_t readListEnd() { return 0; }
  virtual uint32_t readSetBegin(TType& elementType, uint32_t& size, bool& sizeUnknown) {
    return readListBegin(elementType, size, sizeUnknown);
  }
  virtual bool peekSet();
  virtual uint32_t readSetEnd() { return 0; }
  virtual uint32_t readBool(bool& value) = 0;
  // Elements of a vector<bool> are proxies that can't bind to bool&, so the value goes through a
  // local. A subclass that overrides the other readBool() hides this one unless it has a using
  // declaration.
  uint32_t readBool(std::vector<bool>::reference value) {
    bool read;
    uint32_t size = readBool(read);
    value = read;
    return size;
  }
  virtual uint32_t readByte(int8_t& value) = 0;
  virtual uint32_t readI16(int16_t& value) = 0;
  virtual uint32_t readI32(int32_t& value) = 0;
  virtual uint32_t readI64(int64_t& value) = 0;
  virtual uint32_t readDouble(double& value) = 0;
  virtual uint32_t readFloat(float& value) = 0;
  virtual uint32_t readString(std::string& text) = 0;
  virtual uint32_t readBinary(std::string& bytes) { return readString(bytes); }

  // Reads over a value, nested at most as deeply as the depth limit allows.
  uint32_t skip(TType type);

 private:
  // The outermost value has depth 0. All levels share the one scratch text, whose content means
  // nothing afterwards.
  uint32_t skip(TType type, int depth, std::string& scratch);
};

}  // namespace sorvel::protocol
