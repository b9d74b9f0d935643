#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "sorvel/StringMap.h"
#include "tavrin/io/IOBuf.h"
#include "tavrin/io/IOBufQueue.h"

namespace sorvel {

// The protocol of a payload, as a channel names it.
inline constexpr uint16_t kBinaryProtocol = 0;
inline constexpr uint16_t kCompactProtocol = 2;

enum class MessageType : int32_t { CALL = 1, REPLY = 2, EXCEPTION = 3, ONEWAY = 4 };

// Bytes that a chain wraps without owning them are copied, unless sharing is asked for.
enum class ExternalBufferSharing : uint32_t { COPY = 0, SHARE = 1 };

namespace protocol {

enum class TType : uint8_t {
  STOP = 0,
  BOOL = 2,
  BYTE = 3,
  DOUBLE = 4,
  I16 = 6,
  I32 = 8,
  U64 = 9,
  I64 = 10,
  STRING = 11,
  STRUCT = 12,
  MAP = 13,
  SET = 14,
  LIST = 15,
  UTF8 = 16,
  UTF16 = 17,
  FLOAT = 19,
};

// What every writer offers. Each operation answers the bytes written. A writer is made over an IOBufQueue and lives for
// one encoding; the queue holds all bytes once it is gone, or after flush().
template <typename P>
concept Writer = requires(P& p, std::string_view text, TType type, int16_t id, uint32_t size,
                          const tavrin::IOBuf& chain, const StringMap& map) {
  p.writeMessageBegin(text, MessageType::CALL, int32_t{});
  p.writeMessageEnd();
  p.writeStructBegin("");
  p.writeStructEnd();
  p.writeFieldBegin("", type, id);
  p.writeFieldEnd();
  p.writeFieldStop();
  p.writeListBegin(type, size);
  p.writeListEnd();
  p.writeSetBegin(type, size);
  p.writeSetEnd();
  p.writeMapBegin(type, type, size);
  p.writeMapEnd();
  p.writeBool(bool{});
  p.writeByte(int8_t{});
  p.writeI16(int16_t{});
  p.writeI32(int32_t{});
  p.writeI64(int64_t{});
  p.writeFloat(float{});
  p.writeDouble(double{});
  p.writeString(text);
  p.writeBinary(text);
  p.writeBinary(chain);
  p.writeStringMap(map);
  p.flush();
};

// What every reader offers. A reader is made over an IOBuf chain, which it never changes.
template <typename P>
concept Reader = requires(P& p, std::string& text, TType& type, int16_t& id, uint32_t& size, MessageType& message,
                          int32_t& sequence, tavrin::IOBuf& chain, std::unique_ptr<tavrin::IOBuf>& owned,
                          StringMap& map, bool& b, int8_t& i8, int16_t& i16, int32_t& i32, int64_t& i64, float& f,
                          double& d) {
  p.readMessageBegin(text, message, sequence);
  p.readMessageEnd();
  p.readStructBegin(text);
  p.readStructEnd();
  p.readFieldBegin(text, type, id);
  p.readFieldEnd();
  p.readListBegin(type, size);
  p.readListEnd();
  p.readSetBegin(type, size);
  p.readSetEnd();
  p.readMapBegin(type, type, size);
  p.readMapEnd();
  p.readBool(b);
  p.readByte(i8);
  p.readI16(i16);
  p.readI32(i32);
  p.readI64(i64);
  p.readFloat(f);
  p.readDouble(d);
  p.readString(text);
  p.readBinary(text);
  p.readBinary(chain);
  p.readBinary(owned);
  p.readStringMap(map);
  p.skip(type, int{});
};

}  // namespace protocol

// Growth of the buffers that requests and records are written into.
inline constexpr uint64_t kWriterGrowth = 16320;

class CompactProtocolReader;
class CompactProtocolWriter;
class BinaryProtocolReader;
class BinaryProtocolWriter;
class SimpleJSONProtocolReader;
class SimpleJSONProtocolWriter;

}  // namespace sorvel
