#pragma once

#include <bit>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>

#include "sorvel/protocol/ProtocolBase.h"

// The wire form of fixed widths, everything big-endian.
//   field     type byte, 2-byte id
//   struct    fields, then a 0 byte
//   string    4-byte length, bytes
//   list, set element type byte, 4-byte size
//   map       key type byte, value type byte, 4-byte size
//   message   0x80010000 | type, name as a string, 4-byte sequence id
// Older peers start a message with the name and send the type, one byte, behind it.
namespace sorvel {

class BinaryProtocolWriter : public protocol::WriterBase {
 public:
  using TType = protocol::TType;

  // A message's first word, but for the type in its last byte.
  static constexpr uint32_t kVersion = 0x80010000;
  static constexpr uint32_t kVersionMask = 0xffff0000;

  // What records add up to know their size.
  static constexpr uint32_t kFieldHeaderSize = 3;
  static constexpr uint32_t kMapHeaderSize = 6;
  static constexpr uint32_t kStopSize = 1;
  static constexpr uint32_t kBoolSize = 1;
  static constexpr uint32_t kByteSize = 1;
  static constexpr uint32_t kI16Size = 2;
  static constexpr uint32_t kI32Size = 4;
  static constexpr uint32_t kI64Size = 8;
  static constexpr uint32_t kFloatSize = 4;
  static constexpr uint32_t kDoubleSize = 8;
  static constexpr uint32_t kLengthSize = 4;
  static constexpr uint32_t kNoChainSize = 4;

  explicit BinaryProtocolWriter(tavrin::IOBufQueue* queue, uint64_t growth = kWriterGrowth,
                                ExternalBufferSharing sharing = ExternalBufferSharing::COPY)
      : WriterBase(queue, growth, sharing) {}
  explicit BinaryProtocolWriter(tavrin::io::QueueWriter&& out,
                                ExternalBufferSharing sharing = ExternalBufferSharing::COPY)
      : WriterBase(std::move(out), sharing) {}

  uint32_t writeMessageBegin(std::string_view name, MessageType type, int32_t sequenceId) {
    uint32_t size = writeI32(static_cast<int32_t>(kVersion | static_cast<uint32_t>(type)));
    size += writeString(name);
    return size + writeI32(sequenceId);
  }

  uint32_t writeStructBegin(std::string_view) { return enterLevel(), 0; }
  uint32_t writeStructEnd() { return leaveLevel(); }
  uint32_t writeFieldBegin(std::string_view, TType type, int16_t id) {
    writeType(type);
    writeI16(id);
    return 3;
  }
  uint32_t writeFieldStop() { return writeType(TType::STOP); }

  uint32_t writeListBegin(TType elementType, uint32_t size) {
    enterLevel();
    writeType(elementType);
    writeI32(static_cast<int32_t>(size));
    return 5;
  }
  uint32_t writeSetBegin(TType elementType, uint32_t size) { return writeListBegin(elementType, size); }
  uint32_t writeMapBegin(TType keyType, TType valueType, uint32_t size) {
    enterLevel();
    writeType(keyType);
    writeType(valueType);
    writeI32(static_cast<int32_t>(size));
    return 6;
  }

  uint32_t writeBool(const bool& value) { return out_.write(checkedBool(value)), 1; }
  uint32_t writeByte(int8_t value) { return out_.write(value), 1; }
  uint32_t writeI16(int16_t value) { return out_.writeBE(value), 2; }
  uint32_t writeI32(int32_t value) { return out_.writeBE(value), 4; }
  uint32_t writeI64(int64_t value) { return out_.writeBE(value), 8; }
  uint32_t writeFloat(float value) { return writeI32(std::bit_cast<int32_t>(value)); }
  uint32_t writeDouble(double value) { return writeI64(std::bit_cast<int64_t>(value)); }

  uint32_t writeString(std::string_view text) {
    requireWireSize(text.size());
    writeI32(static_cast<int32_t>(text.size()));
    writeBytes(text);
    return static_cast<uint32_t>(kLengthSize + text.size());
  }
  uint32_t writeBinary(std::string_view bytes) { return writeString(bytes); }
  uint32_t writeBinary(const tavrin::IOBuf& chain) {
    size_t length = chain.totalChainLength();
    requireWireSize(length);
    writeI32(static_cast<int32_t>(length));
    writeChain(chain, length);
    return static_cast<uint32_t>(kLengthSize + length);
  }
  uint32_t writeStringMap(const StringMap& map) { return protocol::writeTextMap(*this, map); }

 private:
  uint32_t writeType(TType type) { return out_.write(static_cast<uint8_t>(type)), 1; }
};

class BinaryProtocolReader : public protocol::ReaderOperations<BinaryProtocolReader> {
 public:
  using TType = protocol::TType;
  static constexpr uint32_t kMinStringSize = 4;

  explicit BinaryProtocolReader(const tavrin::IOBuf* input, ExternalBufferSharing sharing = ExternalBufferSharing::COPY)
      : BinaryProtocolReader(tavrin::io::Cursor(input), sharing) {}
  explicit BinaryProtocolReader(const tavrin::io::Cursor& input,
                                ExternalBufferSharing sharing = ExternalBufferSharing::COPY)
      : ReaderOperations(input, sharing) {}

  // Whether messages of the older form are refused. They are, unless told otherwise.
  void setStrictRead(bool strict) { strictRead_ = strict; }
  void readMessageBegin(std::string& name, MessageType& type, int32_t& sequenceId);

  void readStructBegin(std::string&) {}
  void readStructEnd() {}
  // At the stop marker `id` stays as it is.
  void readFieldBegin(std::string&, TType& type, int16_t& id) { readFieldBeginAfter(0, type, id); }
  // The same as the compact protocol's; the id before plays no part here.
  void readFieldBeginAfter(int16_t, TType& type, int16_t& id) {
    type = readType();
    if (type != TType::STOP) readI16(id);
  }
  // Takes the next header if it lies at hand and is that of this field.
  template <TType type>
  bool matchFieldBegin(int16_t, int16_t id) {
    if (in_.length() < 3) return false;
    const uint8_t* next = in_.data();
    if (next[0] != static_cast<uint8_t>(type) || next[1] != static_cast<uint8_t>(id >> 8) ||
        next[2] != static_cast<uint8_t>(id)) {
      return false;
    }
    in_.skip(3);
    return true;
  }

  void readListBegin(TType& elementType, uint32_t& size) {
    enterLevel();
    elementType = readType();
    size = readSize();
  }
  void readSetBegin(TType& elementType, uint32_t& size) { readListBegin(elementType, size); }
  void readMapBegin(TType& keyType, TType& valueType, uint32_t& size) {
    enterLevel();
    keyType = readType();
    valueType = readType();
    size = readSize();
  }

  void readBool(bool& value) {
    auto byte = in_.read<uint8_t>();
    if (byte > 1) [[unlikely]]
      protocol::TProtocolException::raiseInvalidBoolValue(byte);
    value = byte != 0;
  }
  void readI16(int16_t& value) { value = in_.readBE<int16_t>(); }
  void readI32(int32_t& value) { value = in_.readBE<int32_t>(); }
  void readI64(int64_t& value) { value = in_.readBE<int64_t>(); }

  // A message that starts with this word.
  [[noreturn]] static void raiseBadVersionIdentifier(int32_t word);
  [[noreturn]] static void raiseMissingVersionIdentifier(int32_t word);

 private:
  friend ReaderOperations;

  static size_t fixedSize(TType type);
  void skipScalar(TType type);

  TType readType() { return static_cast<TType>(in_.read<uint8_t>()); }
  uint32_t readSize() {
    auto size = in_.readBE<int32_t>();
    requireContainerSize(size);
    return static_cast<uint32_t>(size);
  }
  size_t readLength() {
    auto length = in_.readBE<int32_t>();
    requireStringLength(length);
    return static_cast<size_t>(length);
  }

  bool strictRead_ = true;
};

}  // namespace sorvel
