/*
 * Turns protocol calls into bytes on a transport and back, in a fixed-width binary format and a
 * denser compact one. A begin handles no more than a header; the caller then goes through the
 * contents with further calls. The binary side remembers nothing between calls, but the compact
 * side carries the last field id, a stack of outer ids and a half-done bool field along, so its
 * calls must come in protocol order. String lengths and container sizes that are read get checked
 * against the limits before use.
 */
#include "sorvel/protocol/TransportProtocols.h"

#include <algorithm>
#include <bit>

#include "sorvel/Exceptions.h"
#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/util/Varint.h"
#include "tavrin/Exceptions.h"

namespace sorvel::protocol {
namespace {

TType compactType(uint8_t code) {
  if (code >= kCompactTypes.size()) {
    tavrin::throwException<TLibraryException>("don't know what type: " + std::to_string(code));
  }
  return kCompactTypes[code];
}

}  // namespace

uint32_t TransportProtocol::writeBytes(std::string_view bytes) {
  auto size = static_cast<uint32_t>(bytes.size());
  transport_->write(reinterpret_cast<const uint8_t*>(bytes.data()), size);
  return size;
}

uint32_t TransportProtocol::readBytes(std::string& bytes, int32_t length) {
  constexpr uint32_t kPiece = 1 << 20;
  if (length < 0) TProtocolException::raiseNegativeSize();
  if (stringLimit_ > 0 && length > stringLimit_) {
    TProtocolException::raiseSizeLimitExceeded(static_cast<uint64_t>(length), static_cast<uint64_t>(stringLimit_));
  }
  bytes.clear();
  auto size = static_cast<uint32_t>(length);
  uint32_t lent = size;
  // A null means that the transport can't lend so many bytes in one stretch, and the loop below
  // reads them instead. More may be lent than was asked for, so size counts here and not lent. The
  // copy comes before consume(), after which the pointer may be stale.
  if (const uint8_t* data = size ? transport_->borrow(nullptr, &lent) : nullptr) {
    bytes.assign(reinterpret_cast<const char*>(data), size);
    transport_->consume(size);
  }
  // A length of 2.5 MiB is read in pieces of 1, 1 and 0.5 MiB. The loop takes bytes.size() as the
  // count of bytes already read, which is why the text was cleared first.
  while (bytes.size() < size) {
    size_t have = bytes.size();
    auto piece = static_cast<uint32_t>(std::min<size_t>(size - have, kPiece));
    bytes.resize(have + piece);
    transport_->readAll(reinterpret_cast<uint8_t*>(bytes.data() + have), piece);
  }
  return size;
}

void TransportProtocol::requireContainerSize(int32_t size) const {
  if (size < 0) TProtocolException::raiseNegativeSize();
  if (containerLimit_ > 0 && size > containerLimit_) {
    TProtocolException::raiseSizeLimitExceeded(static_cast<uint64_t>(size), static_cast<uint64_t>(containerLimit_));
  }
}

// With a name of four letters, the strict form takes 4 + 8 + 4 = 16 bytes. The other has no
// version word but a type byte after the name: 8 + 1 + 4 = 13 bytes.
uint32_t TBinaryProtocolT::writeMessageBegin(std::string_view name, MessageType type, int32_t sequenceId) {
  uint32_t size = strictWrite_ ? writeBE(BinaryProtocolWriter::kVersion | static_cast<uint32_t>(type)) : 0;
  size += writeString(name);
  if (!strictWrite_) size += writeBE(static_cast<uint8_t>(type));
  return size + writeI32(sequenceId);
}

uint32_t TBinaryProtocolT::writeFieldBegin(std::string_view, TType type, int16_t id) {
  writeBE(static_cast<uint8_t>(type));
  writeI16(id);
  return 3;
}

uint32_t TBinaryProtocolT::writeMapBegin(TType keyType, TType valueType, uint32_t size) {
  writeBE(static_cast<uint8_t>(keyType));
  return 1 + writeListBegin(valueType, size);
}

uint32_t TBinaryProtocolT::writeListBegin(TType elementType, uint32_t size) {
  writeBE(static_cast<uint8_t>(elementType));
  writeBE(size);
  return 5;
}

uint32_t TBinaryProtocolT::writeString(std::string_view text) {
  writeBE(static_cast<uint32_t>(text.size()));
  return 4 + writeBytes(text);
}

uint32_t TBinaryProtocolT::readMessageBegin(std::string& name, MessageType& type, int32_t& sequenceId) {
  int32_t word;
  uint32_t size = readI32(word);
  // The sign tells the two forms apart: a version word has its top bit set, which the length of a
  // name can't have.
  if (word < 0) {
    if ((static_cast<uint32_t>(word) & BinaryProtocolWriter::kVersionMask) != BinaryProtocolWriter::kVersion) {
      BinaryProtocolReader::raiseBadVersionIdentifier(word);
    }
    type = static_cast<MessageType>(word & 0xff);
    size += readString(name);
  } else {
    if (strictRead_) BinaryProtocolReader::raiseMissingVersionIdentifier(word);
    uint8_t code;
    // The word just read already is the length of the name, so readString() would wrongly take
    // four more bytes for it.
    size += readBytes(name, word);
    size += readBE(code);
    type = static_cast<MessageType>(code);
  }
  return size + readI32(sequenceId);
}

uint32_t TBinaryProtocolT::readType(TType& type) {
  uint8_t code;
  readBE(code);
  type = static_cast<TType>(code);
  return 1;
}

uint32_t TBinaryProtocolT::readSize(uint32_t& size) {
  readBE(size);
  // Seen as signed, a count of 2^31 or more is negative and is refused.
  requireContainerSize(static_cast<int32_t>(size));
  return 4;
}

uint32_t TBinaryProtocolT::readFieldBegin(std::string&, TType& type, int16_t& id) {
  readType(type);
  id = 0;
  // A stop is a lone type byte. Reading an id after it would eat the bytes that follow the struct.
  return type == TType::STOP ? 1 : 1 + readI16(id);
}

uint32_t TBinaryProtocolT::readMapBegin(TType& keyType, TType& valueType, uint32_t& size, bool& sizeUnknown) {
  readType(keyType);
  return 1 + readListBegin(valueType, size, sizeUnknown);
}

uint32_t TBinaryProtocolT::readListBegin(TType& elementType, uint32_t& size, bool& sizeUnknown) {
  sizeUnknown = false;
  readType(elementType);
  return 1 + readSize(size);
}

uint32_t TBinaryProtocolT::readBool(bool& value) {
  uint8_t byte;
  readBE(byte);
  value = byte != 0;
  return 1;
}

uint32_t TBinaryProtocolT::readString(std::string& text) {
  int32_t length;
  readI32(length);
  return 4 + readBytes(text, length);
}

// Field ids are sent as distances within one struct, so a nested struct must count from 0 and the
// outer id has to wait.
uint32_t TCompactProtocolT::enterStruct() {
  outerFieldIds_.push_back(lastFieldId_);
  lastFieldId_ = 0;
  return 0;
}

// Needs an enterStruct() before it, as an empty vector has no back(). After a struct in field 7,
// field 8 is at distance 1 again.
uint32_t TCompactProtocolT::leaveStruct() {
  lastFieldId_ = outerFieldIds_.back();
  outerFieldIds_.pop_back();
  return 0;
}

uint32_t TCompactProtocolT::writeVarint(uint64_t value) {
  uint8_t bytes[util::kMaxVarint64];
  auto size = static_cast<uint32_t>(util::writeVarint64(value, bytes));
  transport_->write(bytes, size);
  return size;
}

uint32_t TCompactProtocolT::readVarint(uint64_t& value) {
  constexpr uint32_t kMaxSize = 10;
  uint32_t lent = kMaxSize;
  // Near the end of the input there may be fewer than ten bytes to lend although the number itself
  // is shorter, so without a loan it is read byte by byte.
  const uint8_t* bytes = transport_->borrow(nullptr, &lent);
  value = 0;
  for (uint32_t i = 0; i < kMaxSize; ++i) {
    uint8_t byte;
    if (bytes) {
      byte = bytes[i];
    } else {
      readBE(byte);
    }
    // The lowest 7 bits come first: 0xac 0x02 gives 0x2c | 2 << 7 = 44 + 256 = 300.
    value |= uint64_t{byte & 0x7fu} << (7 * i);
    if (byte < 0x80) {
      // Takes only this number's bytes; the rest of the loan belongs to later reads.
      if (bytes) transport_->consume(i + 1);
      return i + 1;
    }
  }
  tavrin::throwException<TProtocolException>(TProtocolException::INVALID_DATA, "Variable-length int over 10 bytes.");
}

uint32_t TCompactProtocolT::readSize(int32_t& size) {
  uint64_t value;
  uint32_t read = readVarint(value);
  // 0xffffffff becomes -1, which is a valid sequence id but is refused as a length or a count.
  size = static_cast<int32_t>(value);
  return read;
}

uint32_t TCompactProtocolT::writeMessageBegin(std::string_view name, MessageType type, int32_t sequenceId) {
  uint32_t size = writeBE(kCompactMessageId);
  // The type has the upper three bits: type 1 in version 2 gives 1 << 5 | 2 = 0x22.
  size += writeBE(static_cast<uint8_t>(static_cast<int32_t>(type) << 5 | (version_ & kCompactVersionMask)));
  // Made unsigned at 32 bits first, so that a negative id takes five bytes and not ten.
  size += writeVarint(static_cast<uint32_t>(sequenceId));
  return size + writeString(name);
}

uint32_t TCompactProtocolT::writeStructBegin(std::string_view) { return enterStruct(); }

uint32_t TCompactProtocolT::writeFieldBegin(std::string_view, TType type, int16_t id) {
  if (type != TType::BOOL) return writeFieldHeader(compactCode(type), id);
  // The answer is 0 for now. writeBool() must be the next write, and it counts the header in its
  // own answer.
  boolFieldPending_ = true;
  boolFieldId_ = id;
  return 0;
}

uint32_t TCompactProtocolT::writeFieldHeader(uint8_t code, int16_t id) {
  int distance = id - lastFieldId_;
  lastFieldId_ = id;
  // After id 3, id 5 with code 5 gives 2 << 4 | 5 = 0x25. Id 20 would be 17 away, so the code goes
  // alone, with 0 in its upper half, and the whole id follows. Ids that fall or repeat take this
  // longer way, too.
  if (distance >= 1 && distance <= 15) return writeBE(static_cast<uint8_t>(distance << 4 | code));
  writeBE(code);
  return 1 + writeI16(id);
}

uint32_t TCompactProtocolT::writeMapBegin(TType keyType, TType valueType, uint32_t size) {
  if (size == 0) return writeBE<uint8_t>(0);
  uint32_t header = writeVarint(size);
  return header + writeBE(static_cast<uint8_t>(compactCode(keyType) << 4 | compactCode(valueType)));
}

uint32_t TCompactProtocolT::writeListBegin(TType elementType, uint32_t size) {
  uint8_t code = compactCode(elementType);
  if (size < 15) return writeBE(static_cast<uint8_t>(size << 4 | code));
  // An upper half of 15 says that the size follows: 20 elements of code 5 start with 0xf5 0x14.
  writeBE(static_cast<uint8_t>(0xf0 | code));
  return 1 + writeVarint(size);
}

uint32_t TCompactProtocolT::writeBool(bool value) {
  uint8_t code = value ? kCompactTrue : kCompactFalse;
  // The flag is cleared as it is tested, so that bools in a later container get bytes of their
  // own.
  return std::exchange(boolFieldPending_, false) ? writeFieldHeader(code, boolFieldId_) : writeBE(code);
}

// Zigzag turns 0, -1, 1, -2 into 0, 1, 2, 3, which keeps small negative numbers short as well.
uint32_t TCompactProtocolT::writeI32(int32_t value) { return writeVarint(util::zigzagEncode(value)); }
uint32_t TCompactProtocolT::writeI64(int64_t value) { return writeVarint(util::zigzagEncode(value)); }

uint32_t TCompactProtocolT::writeDouble(double value) {
  auto bits = std::bit_cast<uint64_t>(value);
  // writeBE() swaps once more, so in version 1 the two swaps cancel out: 1.0 ends in f0 3f there,
  // but starts with 3f f0 in version 2.
  return writeBE(version_ < 2 ? tavrin::io::byteSwap(bits) : bits);
}

uint32_t TCompactProtocolT::writeString(std::string_view text) {
  uint32_t size = writeVarint(static_cast<uint32_t>(text.size()));
  return size + writeBytes(text);
}

uint32_t TCompactProtocolT::readMessageBegin(std::string& name, MessageType& type, int32_t& sequenceId) {
  uint8_t id, versionAndType;
  readBE(id);
  if (id != kCompactMessageId) throwBadProtocolIdentifier();
  readBE(versionAndType);
  // Lasts beyond this call: it decides the byte order of doubles from here on and goes into
  // messages written later.
  version_ = versionAndType & kCompactVersionMask;
  if (version_ != 1 && version_ != 2) throwBadProtocolVersion();
  type = static_cast<MessageType>(versionAndType >> 5);
  uint32_t size = 2 + readSize(sequenceId);
  return size + readString(name);
}

uint32_t TCompactProtocolT::readStructBegin(std::string& name) {
  name.clear();
  return enterStruct();
}

uint32_t TCompactProtocolT::readFieldBegin(std::string&, TType& type, int16_t& id) {
  uint8_t header;
  uint32_t size = readBE(header);
  uint8_t code = header & 0x0f;
  if (code == 0) {
    type = TType::STOP;
    id = 0;
    return size;
  }
  if (header >> 4 != 0) {
    id = static_cast<int16_t>(lastFieldId_ + (header >> 4));
  } else {
    size += readI16(id);
  }
  type = compactType(code);
  // True and false have separate codes but one TType, so the code must be kept until readBool()
  // asks for the value.
  if (type == TType::BOOL) readBoolCode_ = code;
  lastFieldId_ = id;
  return size;
}

uint32_t TCompactProtocolT::readMapBegin(TType& keyType, TType& valueType, uint32_t& size, bool& sizeUnknown) {
  sizeUnknown = false;
  int32_t count;
  uint8_t codes = 0;
  uint32_t read = readSize(count);
  // An empty map is a single 0 byte without types. Both types then come from code 0 and tell
  // nothing.
  if (count != 0) read += readBE(codes);
  requireContainerSize(count);
  keyType = compactType(codes >> 4);
  valueType = compactType(codes & 0x0f);
  size = static_cast<uint32_t>(count);
  return read;
}

uint32_t TCompactProtocolT::readListBegin(TType& elementType, uint32_t& size, bool& sizeUnknown) {
  sizeUnknown = false;
  uint8_t header;
  uint32_t read = readBE(header);
  int32_t count = header >> 4;
  if (count == 15) read += readSize(count);
  requireContainerSize(count);
  elementType = compactType(header & 0x0f);
  size = static_cast<uint32_t>(count);
  return read;
}

uint32_t TCompactProtocolT::readBool(bool& value) {
  uint8_t code = std::exchange(readBoolCode_, 0);
  // A kept code can't be 0, as readFieldBegin() takes that for a stop. So 0 means that the value,
  // such as a list element, has its own byte.
  uint32_t size = code ? 0 : readBE(code);
  value = code == kCompactTrue;
  return size;
}

uint32_t TCompactProtocolT::readI16(int16_t& value) {
  int32_t wide;
  uint32_t size = readI32(wide);
  value = static_cast<int16_t>(wide);
  return size;
}

uint32_t TCompactProtocolT::readI32(int32_t& value) {
  uint64_t encoded;
  uint32_t size = readVarint(encoded);
  value = util::zigzagDecode(static_cast<uint32_t>(encoded));
  return size;
}

uint32_t TCompactProtocolT::readI64(int64_t& value) {
  uint64_t encoded;
  uint32_t size = readVarint(encoded);
  value = util::zigzagDecode(encoded);
  return size;
}

uint32_t TCompactProtocolT::readDouble(double& value) {
  uint64_t bits;
  readBE(bits);
  value = std::bit_cast<double>(version_ < 2 ? tavrin::io::byteSwap(bits) : bits);
  return sizeof bits;
}

uint32_t TCompactProtocolT::readString(std::string& text) {
  int32_t length;
  uint32_t size = readSize(length);
  return size + readBytes(text, length);
}

}  // namespace sorvel::protocol
