/*
 * Declares two wire formats over one base that holds the transport, the big-endian numbers and the
 * size limits. The binary format maps most values straight to their fixed width. The compact one
 * adds numbers of variable length and field ids relative to the one before, and so has state. That
 * state serves both reading and writing, so a struct begun in one direction must be finished
 * before the other direction starts one.
 */
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "sorvel/protocol/TProtocol.h"
#include "sorvel/transport/TBufferTransports.h"
#include "tavrin/io/Cursor.h"

// The binary and the compact protocol over a byte transport; BinaryProtocol.h and CompactProtocol.h tell the bytes.
// Writers check no lengths here.
namespace sorvel::protocol {

// What both protocols do alike. A limit of 0 is none.
class TransportProtocol : public TProtocol {
 protected:
  // Negative limits act like 0, as the checks ask for a limit above 0. The string limit counts
  // bytes, the container limit elements.
  TransportProtocol(std::shared_ptr<transport::TBufferBase> transport, int32_t stringLimit, int32_t containerLimit)
      : transport_(std::move(transport)), stringLimit_(stringLimit), containerLimit_(containerLimit) {}

  // The width sent is that of T, so the type of the argument matters: a plain 0 would go out as
  // four bytes, hence writeBE<uint8_t>(0) for a single one.
  template <typename T>
  uint32_t writeBE(T value) {
    value = tavrin::io::byteSwap(value);
    transport_->write(reinterpret_cast<const uint8_t*>(&value), sizeof value);
    return sizeof value;
  }
  template <typename T>
  uint32_t readBE(T& value) {
    transport_->readAll(reinterpret_cast<uint8_t*>(&value), sizeof value);
    value = tavrin::io::byteSwap(value);
    return sizeof value;
  }
  uint32_t writeBytes(std::string_view bytes);
  // Makes room only as the bytes arrive: the length may be a lie.
  uint32_t readBytes(std::string& bytes, int32_t length);
  // The readers call this before they hand a count to their caller.
  void requireContainerSize(int32_t size) const;

  std::shared_ptr<transport::TBufferBase> transport_;

 private:
  int32_t stringLimit_;
  int32_t containerLimit_;
};

// Structs leave no trace but the stop byte after their last field, so nothing has to be remembered
// from one call to the next.
class TBinaryProtocolT final : public TransportProtocol {
 public:
  // Strict: messages start with a version. Older peers neither send nor understand it.
  explicit TBinaryProtocolT(std::shared_ptr<transport::TBufferBase> transport, int32_t stringLimit = 0,
                            int32_t containerLimit = 0, bool strictRead = false, bool strictWrite = true)
      : TransportProtocol(std::move(transport), stringLimit, containerLimit),
        strictRead_(strictRead),
        strictWrite_(strictWrite) {}

  uint32_t writeMessageBegin(std::string_view name, MessageType type, int32_t sequenceId) override;
  uint32_t writeStructBegin(std::string_view) override { return 0; }
  uint32_t writeStructEnd() override { return 0; }
  uint32_t writeFieldBegin(std::string_view name, TType type, int16_t id) override;
  uint32_t writeFieldStop() override { return writeBE<uint8_t>(0); }
  uint32_t writeMapBegin(TType keyType, TType valueType, uint32_t size) override;
  uint32_t writeListBegin(TType elementType, uint32_t size) override;
  uint32_t writeBool(bool value) override { return writeBE<uint8_t>(value); }
  uint32_t writeByte(int8_t value) override { return writeBE(value); }
  uint32_t writeI16(int16_t value) override { return writeBE(value); }
  uint32_t writeI32(int32_t value) override { return writeBE(value); }
  uint32_t writeI64(int64_t value) override { return writeBE(value); }
  uint32_t writeDouble(double value) override { return writeBE(value); }
  uint32_t writeFloat(float value) override { return writeBE(value); }
  uint32_t writeString(std::string_view text) override;

  uint32_t readMessageBegin(std::string& name, MessageType& type, int32_t& sequenceId) override;
  // Struct names aren't sent, so the caller gets an empty one instead of whatever the text held
  // before.
  uint32_t readStructBegin(std::string& name) override { return name.clear(), 0; }
  uint32_t readStructEnd() override { return 0; }
  uint32_t readFieldBegin(std::string& name, TType& type, int16_t& id) override;
  uint32_t readMapBegin(TType& keyType, TType& valueType, uint32_t& size, bool& sizeUnknown) override;
  uint32_t readListBegin(TType& elementType, uint32_t& size, bool& sizeUnknown) override;
  using TProtocol::readBool;
  uint32_t readBool(bool& value) override;
  uint32_t readByte(int8_t& value) override { return readBE(value); }
  uint32_t readI16(int16_t& value) override { return readBE(value); }
  uint32_t readI32(int32_t& value) override { return readBE(value); }
  uint32_t readI64(int64_t& value) override { return readBE(value); }
  uint32_t readDouble(double& value) override { return readBE(value); }
  uint32_t readFloat(float& value) override { return readBE(value); }
  uint32_t readString(std::string& text) override;

 private:
  uint32_t readType(TType& type);
  uint32_t readSize(uint32_t& size);

  // With the defaults, messages are read in both forms and written with a version. Setting this
  // refuses those that come without one.
  bool strictRead_;
  bool strictWrite_;
};

// Begins and ends of structs must pair up here although they have no bytes, since field ids depend
// on them. The begin of a bool field must be followed directly by its value.
class TCompactProtocolT final : public TransportProtocol {
 public:
  explicit TCompactProtocolT(std::shared_ptr<transport::TBufferBase> transport, int32_t stringLimit = 0,
                             int32_t containerLimit = 0)
      : TransportProtocol(std::move(transport), stringLimit, containerLimit) {}

  // 1 or 2; a message that is read sets it, too. Doubles of version 1 are little-endian.
  void setVersion(uint8_t version) override { version_ = version; }

  uint32_t writeMessageBegin(std::string_view name, MessageType type, int32_t sequenceId) override;
  uint32_t writeStructBegin(std::string_view name) override;
  uint32_t writeStructEnd() override { return leaveStruct(); }
  uint32_t writeFieldBegin(std::string_view name, TType type, int16_t id) override;
  uint32_t writeFieldStop() override { return writeBE<uint8_t>(0); }
  uint32_t writeMapBegin(TType keyType, TType valueType, uint32_t size) override;
  uint32_t writeListBegin(TType elementType, uint32_t size) override;
  uint32_t writeBool(bool value) override;
  // Goes out unchanged, always one byte; as a zigzag varint, 64 would become 128 and take two.
  uint32_t writeByte(int8_t value) override { return writeBE(value); }
  // Takes one byte from -64 to 63 and at most three: -32768 becomes 65535 in zigzag.
  uint32_t writeI16(int16_t value) override { return writeI32(value); }
  uint32_t writeI32(int32_t value) override;
  uint32_t writeI64(int64_t value) override;
  uint32_t writeDouble(double value) override;
  // Big-endian in both versions, unlike doubles.
  uint32_t writeFloat(float value) override { return writeBE(value); }
  uint32_t writeString(std::string_view text) override;

  uint32_t readMessageBegin(std::string& name, MessageType& type, int32_t& sequenceId) override;
  uint32_t readStructBegin(std::string& name) override;
  uint32_t readStructEnd() override { return leaveStruct(); }
  uint32_t readFieldBegin(std::string& name, TType& type, int16_t& id) override;
  uint32_t readMapBegin(TType& keyType, TType& valueType, uint32_t& size, bool& sizeUnknown) override;
  uint32_t readListBegin(TType& elementType, uint32_t& size, bool& sizeUnknown) override;
  using TProtocol::readBool;
  uint32_t readBool(bool& value) override;
  uint32_t readByte(int8_t& value) override { return readBE(value); }
  uint32_t readI16(int16_t& value) override;
  uint32_t readI32(int32_t& value) override;
  uint32_t readI64(int64_t& value) override;
  uint32_t readDouble(double& value) override;
  uint32_t readFloat(float& value) override { return readBE(value); }
  uint32_t readString(std::string& text) override;

 private:
  uint32_t enterStruct();
  uint32_t leaveStruct();
  uint32_t writeFieldHeader(uint8_t code, int16_t id);
  // Each byte holds 7 bits: one is enough up to 127, two up to 16383, and 64 bits may need ten.
  uint32_t writeVarint(uint64_t value);
  uint32_t readVarint(uint64_t& value);
  // The low 32 bits.
  uint32_t readSize(int32_t& size);

  // Since reading a message sets this, an answer written afterwards goes out in the version of the
  // request.
  uint8_t version_ = 2;
  // The base for the next distance in the struct now open. It starts at 0, so a first field with
  // id 1 has distance 1.
  int16_t lastFieldId_ = 0;
  // One entry for each open struct, the innermost last. Inside a struct in field 7 of the
  // outermost one, it holds 0 and 7.
  std::vector<int16_t> outerFieldIds_;
  // A bool field's header and value are one: written with the value, and read with the header.
  bool boolFieldPending_ = false;
  // Has a meaning only while boolFieldPending_ is set.
  int16_t boolFieldId_ = 0;
  // Is 0 unless a bool field's header was read and its value not yet fetched. Such a field must be
  // read or skipped, or the next readBool() would answer with its value.
  uint8_t readBoolCode_ = 0;
};

}  // namespace sorvel::protocol
