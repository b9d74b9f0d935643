/*
 * Encodes and decodes the compact wire form, in which sizes are varints and small values share a
 * byte with a type code. Writer and reader mirror each other, so a change to a header on one side
 * needs the same on the other. Types leave through protocol::compactCode and come back through
 * typeOf. Lists and maps enter a level before their header is handled.
 */
#include "sorvel/protocol/CompactProtocol.h"

#include "tavrin/Exceptions.h"

namespace sorvel {

using protocol::TProtocolException;
using protocol::TType;

namespace {

constexpr uint8_t kVersion = 2;

TType typeOf(uint8_t code) {
  // Codes taken from half a byte go up to 15 and may lie past the end of the table.
  if (code >= protocol::kCompactTypes.size()) [[unlikely]]
    CompactProtocolReader::raiseUnknownCompactType(code);
  return protocol::kCompactTypes[code];
}

}  // namespace

uint32_t CompactProtocolWriter::writeMessageBegin(std::string_view name, MessageType type, int32_t sequenceId) {
  uint32_t size = writeRaw(protocol::kCompactMessageId);
  // The type takes the upper three bits and the version the lower five: type 1 gives 0x22.
  size += writeRaw(static_cast<uint8_t>(static_cast<int32_t>(type) << 5 | kVersion));
  // Without zigzag: -1 goes out as 0xffffffff in five bytes, and the reader's cast restores it.
  size += writeVarint(static_cast<uint32_t>(sequenceId));
  return size + writeString(name);
}

uint32_t CompactProtocolWriter::writeListBegin(TType elementType, uint32_t size) {
  enterLevel();
  uint8_t code = protocol::compactCode(elementType);
  // Up to 14, the size shares the byte with the type code: 14 elements of code 5 give e5. A 15
  // there announces a varint, so 15 elements give f5 0f.
  if (size <= 14) return writeRaw(static_cast<uint8_t>(size << 4 | code));
  writeRaw(0xf0 | code);
  return 1 + writeVarint(size);
}

uint32_t CompactProtocolWriter::writeMapBegin(TType keyType, TType valueType, uint32_t size) {
  enterLevel();
  // An empty map is a single 0 without types, so readMapBegin looks for the type byte only if the
  // size is not 0.
  if (size == 0) return writeRaw(0);
  uint32_t header = writeVarint(size);
  return header +
         writeRaw(static_cast<uint8_t>(protocol::compactCode(keyType) << 4 | protocol::compactCode(valueType)));
}

uint32_t CompactProtocolWriter::writeBinary(const tavrin::IOBuf& chain) {
  size_t length = chain.totalChainLength();
  requireWireSize(length);
  uint32_t header = writeVarint(static_cast<uint32_t>(length));
  writeChain(chain, length);
  return header + static_cast<uint32_t>(length);
}

void CompactProtocolReader::raiseUnknownCompactType(uint8_t code) {
  tavrin::throwException<TProtocolException>(TProtocolException::UNKNOWN,
                                             "don't know what type: " + std::to_string(code));
}

void CompactProtocolReader::readMessageBegin(std::string& name, MessageType& type, int32_t& sequenceId) {
  if (in_.read<uint8_t>() != protocol::kCompactMessageId) protocol::throwBadProtocolIdentifier();
  auto versionAndType = in_.read<uint8_t>();
  if ((versionAndType & protocol::kCompactVersionMask) != kVersion) protocol::throwBadProtocolVersion();
  type = static_cast<MessageType>(versionAndType >> 5);
  sequenceId = static_cast<int32_t>(readVarint<uint32_t>());
  readString(name);
}

// At the stop marker id stays as it was. Otherwise the upper half of the header is the step from
// lastId: after id 3, the byte 15 means id 4 with type code 5. A step of 0 means that the id
// itself follows.
void CompactProtocolReader::readRareFieldBegin(int16_t lastId, TType& type, int16_t& id) {
  auto header = in_.read<uint8_t>();
  uint8_t code = header & 0x0f;
  if (code == 0) {
    type = TType::STOP;
    return;
  }
  if (header >> 4 != 0) {
    id = static_cast<int16_t>(lastId + (header >> 4));
  } else {
    readI16(id);
  }
  type = typeOf(code);
  // A bool field carries its value in the type code and has no byte of its own, so the code is
  // kept for readBool.
  if (type == TType::BOOL) pendingBool_ = code;
}

void CompactProtocolReader::readListBegin(TType& elementType, uint32_t& size) {
  enterLevel();
  auto header = in_.read<uint8_t>();
  size = header >> 4;
  if (size == 15) size = readVarint<uint32_t>();
  // From 0x80000000 on, the cast turns the size negative, and it is checked as such.
  requireContainerSize(static_cast<int32_t>(size));
  elementType = typeOf(header & 0x0f);
}

void CompactProtocolReader::readMapBegin(TType& keyType, TType& valueType, uint32_t& size) {
  enterLevel();
  size = readVarint<uint32_t>();
  uint8_t codes = size != 0 ? in_.read<uint8_t>() : 0;
  requireContainerSize(static_cast<int32_t>(size));
  keyType = typeOf(codes >> 4);
  valueType = typeOf(codes & 0x0f);
}

template <typename T>
T CompactProtocolReader::readVarintNearEnd() {
  // Seven bits to a byte, rounded up: 5 bytes for 32 bits, 10 for 64. The bytes ac 02 give 44 + 2
  // * 128 = 300. If the last byte allowed still announces another, the varint is refused.
  constexpr size_t kMaxSize = (sizeof(T) * 8 + 6) / 7;
  T value = 0;
  for (size_t i = 0; i < kMaxSize; ++i) {
    auto byte = in_.read<uint8_t>();
    value |= static_cast<T>(byte & 0x7f) << (7 * i);
    if (byte < 0x80) return value;
  }
  util::raiseInvalidVarint();
}
template uint32_t CompactProtocolReader::readVarintNearEnd();
template uint64_t CompactProtocolReader::readVarintNearEnd();

// The caller provides room for count elements. Floating-point numbers and single bytes are pulled
// in one go, and the former then swapped in place from big-endian. Wider integers are zigzag
// varints, decoded one at a time: 1 is -1 and 2 is 1.
template <typename T>
void CompactProtocolReader::readElements(T* out, size_t count) {
  if constexpr (std::is_floating_point_v<T> || sizeof(T) == 1) {
    in_.pull(out, count * sizeof(T));
    if constexpr (sizeof(T) != 1) {
      using Bits = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>;
      for (T* end = out + count; out != end; ++out) {
        *out = std::bit_cast<T>(tavrin::io::byteSwap(std::bit_cast<Bits>(*out)));
      }
    }
  } else {
    using Wide = std::conditional_t<sizeof(T) == 8, uint64_t, uint32_t>;
    for (T* end = out + count; out != end; ++out) *out = static_cast<T>(util::zigzagDecode(readVarint<Wide>()));
  }
}
template void CompactProtocolReader::readElements(int8_t*, size_t);
template void CompactProtocolReader::readElements(int16_t*, size_t);
template void CompactProtocolReader::readElements(int32_t*, size_t);
template void CompactProtocolReader::readElements(int64_t*, size_t);
template void CompactProtocolReader::readElements(float*, size_t);
template void CompactProtocolReader::readElements(double*, size_t);

// Wider integers give 0, since the length of a varint shows only as it is read.
size_t CompactProtocolReader::fixedSize(TType type) {
  switch (type) {
    case TType::BOOL:
    case TType::BYTE:
      return 1;
    case TType::FLOAT:
      return 4;
    case TType::DOUBLE:
      return 8;
    default:
      return 0;
  }
}

void CompactProtocolReader::skipScalar(TType type) {
  switch (type) {
    case TType::BOOL: {
      bool ignored;
      // The value of a bool field lies in pendingBool_, not in the input, so skipping a byte would
      // lose the place.
      return readBool(ignored);
    }
    case TType::BYTE:
    case TType::FLOAT:
    case TType::DOUBLE:
      return in_.skip(fixedSize(type));
    case TType::I16:
    case TType::I32:
      readVarint<uint32_t>();
      return;
    case TType::U64:
    case TType::I64:
      readVarint<uint64_t>();
      return;
    case TType::STRING:
    case TType::UTF8:
    case TType::UTF16:
      return skipBytes(readLength());
    default:
      TProtocolException::raiseInvalidSkipType(static_cast<uint8_t>(type));
  }
}

}  // namespace sorvel
