/*
 * Gives the optional operations their throwing defaults and reads over values that nobody wants.
 * Skipping walks a value by its type: scalars land in throwaway variables, while structs, maps,
 * sets and lists call the same function again for their parts, one level deeper. It works through
 * the virtual read operations alone and keeps their order of begin, contents and end, on which a
 * protocol with state depends.
 */
#include "sorvel/protocol/TProtocol.h"

#include "sorvel/Exceptions.h"
#include "sorvel/protocol/Limits.h"
#include "tavrin/Exceptions.h"

namespace sorvel::protocol {
namespace {

[[noreturn]] void throwUnsupported(const char* message) {
  tavrin::throwException<TProtocolException>(TProtocolException::NOT_IMPLEMENTED, message);
}
[[noreturn]] void throwNoPeeking() { throwUnsupported("this protocol does not support peeking (yet)."); }

}  // namespace

void TProtocol::setVersion(uint8_t) { throwUnsupported("this protocol does not support setVersion (yet)"); }
void TProtocol::setStructType(uint64_t) {
  throwUnsupported("this protocol does not support setting struct type (yet).");
}
bool TProtocol::peekMap() { throwNoPeeking(); }
bool TProtocol::peekList() { throwNoPeeking(); }
bool TProtocol::peekSet() { throwNoPeeking(); }

uint32_t TProtocol::skip(TType type) {
  std::string scratch;
  return skip(type, 0, scratch);
}

// The scratch text takes names and texts that nobody wants, so that deep levels need little stack.
uint32_t TProtocol::skip(TType type, int depth, std::string& scratch) {
  // Scalars count as a level, too. With a limit of 2, a list of numbers passes at depths 0 and 1,
  // but a list within a list fails at its first inner element, at depth 2.
  if (depth >= FLAGS_sorvel_protocol_max_depth) TProtocolException::raiseDepthLimitExceeded();
  union {
    bool boolean;
    int8_t i8;
    int16_t i16;
    int32_t i32;
    int64_t i64;
    float f;
    double d;
  } ignored;
  TType first, second;
  uint32_t count, size;
  bool unknown;
  switch (type) {
    case TType::BOOL:
      // Needed even where the value has no bytes of its own: in the compact protocol this call
      // uses up the bool that came with the field header.
      return readBool(ignored.boolean);
    case TType::BYTE:
      return readByte(ignored.i8);
    case TType::I16:
      return readI16(ignored.i16);
    case TType::I32:
      return readI32(ignored.i32);
    case TType::U64:
    case TType::I64:
      return readI64(ignored.i64);
    case TType::FLOAT:
      return readFloat(ignored.f);
    case TType::DOUBLE:
      return readDouble(ignored.d);
    case TType::STRING:
    case TType::UTF8:
    case TType::UTF16:
      return readBinary(scratch);
    case TType::STRUCT:
      size = readStructBegin(scratch);
      while (true) {
        size += readFieldBegin(scratch, first, ignored.i16);
        // A stop has no value and no field end, but readStructEnd() must still run, so that a
        // protocol can drop what it keeps for this struct.
        if (first == TType::STOP) return size + readStructEnd();
        size += skip(first, depth + 1, scratch);
        size += readFieldEnd();
      }
    case TType::MAP:
      size = readMapBegin(first, second, count, unknown);
      // With an unknown size only the peek decides, so it does no harm that count runs on.
      for (; unknown ? peekMap() : count != 0; --count) {
        size += skip(first, depth + 1, scratch);
        size += skip(second, depth + 1, scratch);
      }
      return size + readMapEnd();
    case TType::SET:
      size = readSetBegin(first, count, unknown);
      for (; unknown ? peekSet() : count != 0; --count) size += skip(first, depth + 1, scratch);
      return size + readSetEnd();
    case TType::LIST:
      size = readListBegin(first, count, unknown);
      for (; unknown ? peekList() : count != 0; --count) size += skip(first, depth + 1, scratch);
      return size + readListEnd();
    default:
      TProtocolException::raiseInvalidSkipType(static_cast<uint8_t>(type));
  }
}

}  // namespace sorvel::protocol
