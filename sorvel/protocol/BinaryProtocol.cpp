/*
 * Reads message headers in both their forms, and skips scalars by their width or by the length in
 * front of them.
 */
#include "sorvel/protocol/BinaryProtocol.h"

#include "tavrin/Exceptions.h"

namespace sorvel {

using protocol::TProtocolException;
using protocol::TType;

void BinaryProtocolReader::raiseBadVersionIdentifier(int32_t word) {
  tavrin::throwException<TProtocolException>(TProtocolException::INVALID_VERSION,
                                             "Bad version identifier, sz=" + std::to_string(word));
}

void BinaryProtocolReader::raiseMissingVersionIdentifier(int32_t word) {
  tavrin::throwException<TProtocolException>(
      TProtocolException::INVALID_VERSION,
      "No version identifier... old protocol client in strict mode? sz=" + std::to_string(word));
}

void BinaryProtocolReader::readMessageBegin(std::string& name, MessageType& type, int32_t& sequenceId) {
  auto word = in_.readBE<int32_t>();
  // The sign tells the two forms apart. 0x80010001 is negative: a version, with type 1 in the last
  // byte. An older message starts with the length of its name, say 4, which is not negative.
  if (word < 0) {
    if ((static_cast<uint32_t>(word) & BinaryProtocolWriter::kVersionMask) != BinaryProtocolWriter::kVersion) {
      raiseBadVersionIdentifier(word);
    }
    type = static_cast<MessageType>(word & 0xff);
    readString(name);
  } else {
    if (strictRead_) raiseMissingVersionIdentifier(word);
    // The length is already consumed, so readString, which reads one itself, can't be used, and
    // the check is made here.
    requireStringLength(word);
    readBytes(name, static_cast<size_t>(word));
    type = static_cast<MessageType>(in_.read<uint8_t>());
  }
  readI32(sequenceId);
}

size_t BinaryProtocolReader::fixedSize(TType type) {
  switch (type) {
    case TType::BOOL:
    case TType::BYTE:
      return 1;
    case TType::I16:
      return 2;
    case TType::I32:
    case TType::FLOAT:
      return 4;
    case TType::DOUBLE:
    case TType::U64:
    case TType::I64:
      return 8;
    // Zero means no fixed width. skipScalar relies on it to go on to the types with a length and
    // refuse the rest.
    default:
      return 0;
  }
}

void BinaryProtocolReader::skipScalar(TType type) {
  if (size_t size = fixedSize(type)) return in_.skip(size);
  switch (type) {
    case TType::STRING:
    case TType::UTF8:
    case TType::UTF16:
      // No limit holds here, and a negative length is longer than any input.
      return skipBytes(static_cast<size_t>(int64_t{in_.readBE<int32_t>()}));
    default:
      TProtocolException::raiseInvalidSkipType(static_cast<uint8_t>(type));
  }
}

}  // namespace sorvel
