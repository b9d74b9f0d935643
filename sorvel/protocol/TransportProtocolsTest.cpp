/*
 * Checks protocol objects that read and write through a memory transport, first against other
 * writers of the same formats and then against inputs written out in hex. One message with many
 * value types is written by both implementations, compared and read back. For the hex inputs a
 * small adapter makes a read function into a Decoder, so that results and exceptions can both be
 * compared as text. The remaining tests cover limits, the older compact version and the depth of
 * nesting.
 */
#include "sorvel/protocol/TransportProtocols.h"

#include <gtest/gtest.h>

#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/protocol/InputRig.h"

namespace sorvel::protocol {
namespace {

using namespace test;
using transport::TMemoryBuffer;

// Callers pass temporaries and read after these are gone, so the buffer has to hold its own copy
// of the bytes.
std::shared_ptr<TMemoryBuffer> bufferOf(std::string_view bytes) {
  auto buffer = std::make_shared<TMemoryBuffer>();
  buffer->write(reinterpret_cast<const uint8_t*>(bytes.data()), static_cast<uint32_t>(bytes.size()));
  return buffer;
}

// Adds up what the calls return as their sizes. The order of the bytes rests on the braces:
// elements of a braced list are evaluated from left to right, which plain function arguments are
// not.
uint32_t writeEverything(auto& w) {
  uint32_t size = sum({w.writeMessageBegin("name", MessageType::CALL, -7), w.writeStructBegin("")});
  // In the compact format a bool field's value goes into the field header, while bools in a list
  // take a byte apiece. Field 16 follows field 1, and 15 is the largest step that a short field
  // header can hold.
  size += sum({w.writeFieldBegin("", TType::BOOL, 1), w.writeBool(true), w.writeFieldBegin("", TType::LIST, 16)});
  size += sum({w.writeListBegin(TType::BOOL, 3), w.writeBool(false), w.writeBool(true), w.writeBool(true)});
  // A step of 16, from field 16 to 32, needs the long field header; 33 is again a step of one.
  size += sum({w.writeListEnd(), w.writeFieldBegin("", TType::I16, 32)});
  // The smallest integers become the longest varints after zigzag: 5 bytes for 32 bits and 10
  // bytes for 64.
  size += sum({w.writeI16(-300), w.writeFieldBegin("", TType::I32, 33), w.writeI32(INT32_MIN)});
  size += sum({w.writeFieldBegin("", TType::I64, 34), w.writeI64(INT64_MIN), w.writeFieldBegin("", TType::FLOAT, 35)});
  size +=
      sum({w.writeFloat(1.5f), w.writeFieldBegin("", TType::MAP, 36), w.writeMapBegin(TType::BYTE, TType::BOOL, 1)});
  size += sum({w.writeByte(-1), w.writeBool(false), w.writeMapEnd(), w.writeFieldBegin("", TType::SET, 37)});
  // The inner struct counts its field steps from zero. The outer struct's last field, 37, must be
  // restored when it ends, or the header of field 38 comes out wrong.
  size += sum({w.writeSetBegin(TType::STRUCT, 1), w.writeStructBegin(""), w.writeFieldBegin("", TType::STRING, 9)});
  size += sum({w.writeString(std::string(300, 's')), w.writeFieldStop(), w.writeStructEnd(), w.writeSetEnd()});
  // Sizes up to 14 fit into a compact list header. 16 elements need a separate varint, unlike the
  // three bools above.
  size += sum({w.writeFieldBegin("", TType::LIST, 38), w.writeListBegin(TType::DOUBLE, 16)});
  for (int i = 0; i < 16; ++i) size += w.writeDouble(i);
  size += sum({w.writeListEnd(), w.writeFieldBegin("", TType::MAP, 39), w.writeMapBegin(TType::I32, TType::I32, 0)});
  return size + sum({w.writeMapEnd(), w.writeFieldStop(), w.writeStructEnd(), w.writeMessageEnd()});
}

// The same bytes as the protocols over buffer chains, and read back whole.
template <typename Protocol, typename Writer>
void checkSameBytes() {
  auto buffer = std::make_shared<TMemoryBuffer>(0);
  Protocol protocol(buffer);
  uint32_t size = writeEverything(protocol);
  std::string output;
  buffer->readAppendToString(output, UINT32_MAX);
  EXPECT_EQ(size, output.size());
  EXPECT_EQ(hex(output), hex(written<Writer>([](auto& w) { return writeEverything(w); })));

  // A new object, so that nothing the writing one remembers can help in reading.
  Protocol reader(bufferOf(output));
  std::string name;
  MessageType type;
  int32_t sequenceId;
  uint32_t read = reader.readMessageBegin(name, type, sequenceId);
  EXPECT_EQ(fmt::format("{} {} {}", name, static_cast<int>(type), sequenceId), "name 1 -7");
  // Header and skipped body together must consume exactly what was written, neither less nor more.
  EXPECT_EQ(read + reader.skip(TType::STRUCT), size);
}

TEST(TransportProtocols, SameBytesAsTheOthers) {
  checkSameBytes<TBinaryProtocolT, BinaryProtocolWriter>();
  checkSameBytes<TCompactProtocolT, CompactProtocolWriter>();
}

// Makes a new protocol for each input, so no state passes from one row to the next. The result is
// a number: bytes consumed or a decoded value, as `read` decides.
template <typename Protocol>
Decoder decoder(auto read) {
  return [read](const tavrin::IOBuf& input) {
    Protocol protocol(bufferOf(input.toString()));
    return std::to_string(read(protocol));
  };
}
uint32_t readMessage(TProtocol& protocol) {
  std::string name;
  MessageType type;
  int32_t sequenceId;
  return protocol.readMessageBegin(name, type, sequenceId);
}

TEST(TransportProtocols, RefusedInput) {
  auto skipping = [](TType type) { return [type](TProtocol& protocol) { return protocol.skip(type); }; };
  // Returns the value instead of the byte count, so that its rows check the decoding itself.
  auto readI64 = [](TProtocol& protocol) {
    int64_t value;
    protocol.readI64(value);
    return value;
  };
  // The final `true` refuses headers without a version; the same bytes are accepted by the plain
  // decoder.
  auto strict = [](const tavrin::IOBuf& input) {
    TBinaryProtocolT protocol(bufferOf(input.toString()), 0, 0, true);
    return std::to_string(readMessage(protocol));
  };
  using Binary = TBinaryProtocolT;
  using Compact = TCompactProtocolT;
  // The outcome is a number or the text of an exception. The first header takes 4 bytes of version
  // and type, 4 of length, 3 of name and 4 of sequence id, 15 together; the old form has one type
  // byte and no version, so 4 + 3 + 1 + 4 = 12.
  struct Row {
    const char* input;
    const char* outcome;
    Decoder decode;
  } const rows[] = {
      {"80010001 00000003 616263 00000007", "15", decoder<Binary>(readMessage)},
      {"00000003 616263 01 00000007", "12", decoder<Binary>(readMessage)},
      {"00000003 616263 01 00000007", "throws No version identifier... old protocol client in strict mode? sz=3",
       strict},
      {"80020001", "throws Bad version identifier, sz=-2147352575", decoder<Binary>(readMessage)},
      {"8223", "throws Bad protocol version", decoder<Compact>(readMessage)},
      {"81", "throws Bad protocol identifier", decoder<Compact>(readMessage)},
      {"FFFFFFFFFFFFFFFFFF01", "-9223372036854775808", decoder<Compact>(readI64)},
      {"FFFFFFFFFFFFFFFFFF81", "throws Variable-length int over 10 bytes.", decoder<Compact>(readI64)},
      {"1E", "throws don't know what type: 14", decoder<Compact>(skipping(TType::STRUCT))},
      {"080001 00000005 00", "8", decoder<Binary>(skipping(TType::STRUCT))},
      {"08 FFFFFFFF", "throws TProtocolException: Negative size", decoder<Binary>(skipping(TType::LIST))},
      {"7FFFFFFF 61",
       "throws No more data to read. Attempted blocking readAll for 1048576 bytes, but only able to fetch 1",
       decoder<Binary>(skipping(TType::STRING))},
      {"00", "throws Encountered invalid field/element type (1) during skipping",
       decoder<Binary>(skipping(static_cast<TType>(1)))},
  };
  // In the varint rows nine bytes give 63 one bits and the tenth the last, which zigzag turns into
  // the smallest int64; a tenth byte of 81 asks for an eleventh and is refused.
  for (const Row& row : rows) EXPECT_EQ(outcome(row.decode, {bytes(row.input)}), row.outcome) << row.input;

  TBinaryProtocolT limited(bufferOf(bytes("00000003 616263 0800000003")), 2, 2);
  std::string text;
  TType type;
  uint32_t size;
  bool unknown;
  EXPECT_THROW(limited.readString(text), TProtocolException);
  EXPECT_THROW(limited.setVersion(1), TProtocolException);
  EXPECT_THROW(limited.peekMap(), TProtocolException);
  // The upper half of the byte 39 is the list's size, 3, which is over the container limit of 2.
  TCompactProtocolT compact(bufferOf(bytes("39")), 2, 2);
  EXPECT_THROW(compact.readListBegin(type, size, unknown), TProtocolException);
}

TEST(TransportProtocols, FirstVersionHasLittleEndianDoubles) {
  TCompactProtocolT protocol(bufferOf(bytes("8221 00 00 000000000000F83F")));
  // Must come before the double: the low five bits of the byte 21 are version 1, and reading them
  // switches the reader's byte order.
  readMessage(protocol);
  double value;
  EXPECT_EQ(protocol.readDouble(value), 8u);
  EXPECT_EQ(value, 1.5);

  auto buffer = bufferOf("");
  TCompactProtocolT writer(buffer);
  // A writer has no header to learn the version from, so it is told.
  writer.setVersion(1);
  writer.writeDouble(1.5);
  std::string output;
  buffer->readAppendToString(output, UINT32_MAX);
  EXPECT_EQ(hex(output), "000000000000f83f");
}

TEST(TransportProtocols, SkippingIsBounded) {
  // Each inner struct costs one header byte, and each level one stop byte. The outermost has no
  // header because skip() is told its type, so 12000 levels take 11999 + 12000 = 23999 bytes.
  auto nested = [](size_t levels) {
    std::string input;
    for (size_t i = 1; i < levels; ++i) input += "\x1c";
    return input + std::string(levels, '\0');
  };
  auto skip = decoder<TCompactProtocolT>([](TProtocol& protocol) { return protocol.skip(TType::STRUCT); });
  EXPECT_EQ(outcome(skip, {nested(12000)}), "23999");
  EXPECT_EQ(outcome(skip, {nested(12001)}), "throws TProtocolException: Exceeded depth limit");
}

}  // namespace
}  // namespace sorvel::protocol
