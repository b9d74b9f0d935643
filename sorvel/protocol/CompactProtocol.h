#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "sorvel/protocol/ProtocolBase.h"
#include "sorvel/util/Varint.h"
#include "tavrin/SmallVector.h"

// The main wire form. Integers are zigzag varints, other numbers big-endian; a string is a varint length and its bytes.
//   field     (id - id of the field before) << 4 | code, when that difference is 1 to 15; else the code and a zigzag id
//   struct    fields, then a 0 byte; the first field counts from id 0
//   list, set size << 4 | code; from 15 elements on 0xf0 | code and a varint size
//   map       varint size; unless empty, key code << 4 | value code
//   bool      in a field its header's code, 1 true and 2 false; elsewhere a byte, 1 or 2
//   message   0x82, type << 5 | 2, varint sequence id, name
namespace sorvel {
namespace protocol {

// A message's first byte. The second one has the version in these bits.
inline constexpr uint8_t kCompactMessageId = 0x82;
inline constexpr uint8_t kCompactVersionMask = 0x1f;

inline constexpr uint8_t kCompactTrue = 1;
inline constexpr uint8_t kCompactFalse = 2;

// Type codes of the compact protocol, by TType. Types without one are written as 0.
inline constexpr std::array<uint8_t, 20> kCompactCodes = {0, 0, 1,  3,  7,  0, 4, 0, 5, 0,
                                                          6, 8, 12, 11, 10, 9, 0, 0, 0, 13};
constexpr uint8_t compactCode(TType type) {
  auto index = static_cast<size_t>(type);
  return index < kCompactCodes.size() ? kCompactCodes[index] : 0;
}
// The types, by code.
inline constexpr std::array<TType, 14> kCompactTypes = {
    TType::STOP,   TType::BOOL,   TType::BOOL, TType::BYTE, TType::I16, TType::I32,    TType::I64,
    TType::DOUBLE, TType::STRING, TType::LIST, TType::SET,  TType::MAP, TType::STRUCT, TType::FLOAT};

}  // namespace protocol

class CompactProtocolWriter : public protocol::WriterBase {
 public:
  using TType = protocol::TType;

  // Upper bounds that records add up; a bool's is what comes on top of its field header.
  static constexpr uint32_t kFieldHeaderSize = 4;
  static constexpr uint32_t kMapHeaderSize = 7;
  static constexpr uint32_t kStopSize = 1;
  static constexpr uint32_t kBoolSize = 1;
  static constexpr uint32_t kByteSize = 1;
  static constexpr uint32_t kI16Size = 3;
  static constexpr uint32_t kI32Size = 5;
  static constexpr uint32_t kI64Size = 10;
  static constexpr uint32_t kFloatSize = 4;
  static constexpr uint32_t kDoubleSize = 8;
  static constexpr uint32_t kLengthSize = 5;
  static constexpr uint32_t kNoChainSize = 0;  // its length byte fits what a field header is counted for

  explicit CompactProtocolWriter(tavrin::IOBufQueue* queue, uint64_t growth = kWriterGrowth,
                                 ExternalBufferSharing sharing = ExternalBufferSharing::COPY)
      : WriterBase(queue, growth, sharing) {}
  explicit CompactProtocolWriter(tavrin::io::QueueWriter&& out,
                                 ExternalBufferSharing sharing = ExternalBufferSharing::COPY)
      : WriterBase(std::move(out), sharing) {}

  uint32_t writeMessageBegin(std::string_view name, MessageType type, int32_t sequenceId);

  uint32_t writeStructBegin(std::string_view) {
    enterLevel();
    outerFieldIds_.push_back(lastFieldId_);
    lastFieldId_ = 0;
    return 0;
  }
  uint32_t writeStructEnd() {
    lastFieldId_ = outerFieldIds_.back();
    outerFieldIds_.pop_back();
    return leaveLevel();
  }

  // The header of a bool field is written together with its value.
  uint32_t writeFieldBegin(std::string_view, TType type, int16_t id) {
    if (type != TType::BOOL) return writeFieldHeader(protocol::compactCode(type), id);
    boolFieldPending_ = true;
    boolFieldId_ = id;
    return 0;
  }
  uint32_t writeFieldStop() { return writeRaw(0); }

  uint32_t writeListBegin(TType elementType, uint32_t size);
  uint32_t writeSetBegin(TType elementType, uint32_t size) { return writeListBegin(elementType, size); }
  uint32_t writeMapBegin(TType keyType, TType valueType, uint32_t size);

  uint32_t writeBool(const bool& value) {
    uint8_t code = checkedBool(value) ? protocol::kCompactTrue : protocol::kCompactFalse;
    if (!boolFieldPending_) return writeRaw(code);
    boolFieldPending_ = false;
    return writeFieldHeader(code, boolFieldId_);
  }
  uint32_t writeByte(int8_t value) { return writeRaw(static_cast<uint8_t>(value)); }
  uint32_t writeI16(int16_t value) { return writeI32(value); }
  uint32_t writeI32(int32_t value) { return writeVarint(util::zigzagEncode(value)); }
  uint32_t writeI64(int64_t value) { return writeVarint(util::zigzagEncode(value)); }
  uint32_t writeFloat(float value) { return out_.writeBE(std::bit_cast<uint32_t>(value)), 4; }
  uint32_t writeDouble(double value) { return out_.writeBE(std::bit_cast<uint64_t>(value)), 8; }

  uint32_t writeString(std::string_view text) {
    requireWireSize(text.size());
    uint32_t header = writeVarint(static_cast<uint32_t>(text.size()));
    writeBytes(text);
    return header + static_cast<uint32_t>(text.size());
  }
  uint32_t writeBinary(std::string_view bytes) { return writeString(bytes); }
  uint32_t writeBinary(const tavrin::IOBuf& chain);
  uint32_t writeStringMap(const StringMap& map) { return protocol::writeTextMap(*this, map); }

 private:
  uint32_t writeRaw(uint8_t byte) {
    out_.ensureWritable(1);
    // Unlike a uint8_t, this can't alias the writer's own members, which then stay in registers.
    *reinterpret_cast<char8_t*>(out_.writableData()) = byte;
    out_.commit(1);
    return 1;
  }
  uint32_t writeFieldHeader(uint8_t code, int16_t id) {
    int distance = id - lastFieldId_;
    lastFieldId_ = id;
    if (distance >= 1 && distance <= 15) [[likely]]
      return writeRaw(static_cast<uint8_t>(distance << 4 | code));
    writeRaw(code);
    return 1 + writeI16(id);
  }
  template <typename T>
  uint32_t writeVarint(T value) {
    return value < 0x80 ? writeRaw(static_cast<uint8_t>(value)) : writeLongVarint(value);
  }
  template <typename T>
  uint32_t writeLongVarint(T value) {
    out_.ensureWritable(sizeof(T) == 4 ? 8 : util::kMaxVarint64);
    size_t size = util::writeVarintWide(value, out_.writableData());
    out_.commit(size);
    return static_cast<uint32_t>(size);
  }

  bool boolFieldPending_ = false;
  int16_t boolFieldId_ = 0;
  int16_t lastFieldId_ = -1;
  tavrin::small_vector<int16_t, 10> outerFieldIds_;  // of the structs around the open one
};

class CompactProtocolReader : public protocol::ReaderOperations<CompactProtocolReader> {
 public:
  using TType = protocol::TType;
  static constexpr uint32_t kMinStringSize = 1;

  explicit CompactProtocolReader(const tavrin::IOBuf* input,
                                 ExternalBufferSharing sharing = ExternalBufferSharing::COPY)
      : CompactProtocolReader(tavrin::io::Cursor(input), sharing) {}
  explicit CompactProtocolReader(const tavrin::io::Cursor& input,
                                 ExternalBufferSharing sharing = ExternalBufferSharing::COPY)
      : ReaderOperations(input, sharing) {}

  void readMessageBegin(std::string& name, MessageType& type, int32_t& sequenceId);

  void readStructBegin(std::string&) {
    outerFieldIds_.push_back(lastFieldId_);
    lastFieldId_ = 0;
  }
  void readStructEnd() {
    lastFieldId_ = outerFieldIds_.back();
    outerFieldIds_.pop_back();
  }
  void readFieldBegin(std::string&, TType& type, int16_t& id) {
    readFieldBeginAfter(lastFieldId_, type, id);
    if (type == TType::STOP) {
      id = 0;
    } else {
      lastFieldId_ = id;
    }
  }

  // The same for callers that keep the id of the field before themselves. At the stop marker `id` stays as it is.
  void readFieldBeginAfter(int16_t lastId, TType& type, int16_t& id) {
    if (in_.length() > 1) [[likely]] {
      const uint8_t header = *in_.data();
      const uint8_t code = header & 0x0f;
      // All but the rare headers: an id that follows separately, or a type that doesn't exist.
      if (header == 0 || (header >> 4 != 0 && code - 1u < protocol::kCompactTypes.size() - 1)) [[likely]] {
        in_.skip(1);
        type = protocol::kCompactTypes[code];
        if (header == 0) return;
        id = static_cast<int16_t>(lastId + (header >> 4));
        if (type == TType::BOOL) pendingBool_ = code;
        return;
      }
    }
    readRareFieldBegin(lastId, type, id);
  }
  // Takes the next header if it lies at hand and is that of this field.
  template <TType type>
  bool matchFieldBegin(int16_t lastId, int16_t id) {
    int distance = id - lastId;
    if (distance < 1 || distance > 15 || in_.length() == 0) return false;
    int code = *in_.data() - (distance << 4);
    if constexpr (type == TType::BOOL) {
      if (code != protocol::kCompactTrue && code != protocol::kCompactFalse) return false;
      pendingBool_ = static_cast<uint8_t>(code);
    } else {
      if (code != protocol::compactCode(type)) return false;
    }
    in_.skip(1);
    return true;
  }

  void readListBegin(TType& elementType, uint32_t& size);
  void readSetBegin(TType& elementType, uint32_t& size) { readListBegin(elementType, size); }
  void readMapBegin(TType& keyType, TType& valueType, uint32_t& size);

  void readBool(bool& value) {
    uint8_t code = pendingBool_ ? std::exchange(pendingBool_, 0) : in_.read<uint8_t>();
    value = code == protocol::kCompactTrue;
  }
  void readI16(int16_t& value) { value = static_cast<int16_t>(util::zigzagDecode(readVarint<uint32_t>())); }
  void readI32(int32_t& value) { value = util::zigzagDecode(readVarint<uint32_t>()); }
  void readI64(int64_t& value) { value = util::zigzagDecode(readVarint<uint64_t>()); }

  // `count` values of one kind: int8_t, int16_t, int32_t, int64_t, float or double.
  template <typename T>
  void readElements(T* out, size_t count);

  [[noreturn]] static void raiseUnknownCompactType(uint8_t code);

 private:
  friend ReaderOperations;

  static size_t fixedSize(TType type);
  void skipScalar(TType type);

  void readRareFieldBegin(int16_t lastId, TType& type, int16_t& id);

  template <typename T>
  T readVarint() {
    if (in_.length() > 1 && *in_.data() < 0x80) [[likely]] {
      T value = *in_.data();
      in_.skip(1);
      return value;
    }
    constexpr size_t kMaxSize = (sizeof(T) * 8 + 6) / 7;
    if (in_.length() > kMaxSize) [[likely]] {
      const uint8_t* bytes = in_.data();
      T value = 0;
#pragma GCC unroll 10
      for (size_t i = 0; i < kMaxSize; ++i) {
        value |= static_cast<T>(bytes[i] & 0x7f) << (7 * i);
        if (bytes[i] < 0x80) {
          in_.skip(i + 1);
          return value;
        }
      }
    }
    return readVarintNearEnd<T>();
  }
  // Byte by byte, wherever the input may end.
  template <typename T>
  T readVarintNearEnd();
  // Of a string; checked against the reader's limit.
  size_t readLength() {
    auto length = static_cast<int32_t>(readVarint<uint32_t>());
    requireStringLength(length);
    return static_cast<size_t>(length);
  }

  uint8_t pendingBool_ = 0;  // the code of a bool field's header until the value is asked for
  int16_t lastFieldId_ = -1;
  tavrin::small_vector<int16_t, 10> outerFieldIds_;
};

}  // namespace sorvel
