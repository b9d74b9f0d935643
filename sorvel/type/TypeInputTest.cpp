/*
 * Gives the readers of type records damaged input, nesting without end and sizes that the data
 * doesn't back up. Each test sets a memory cap of 2^30 bytes, or 1 GiB, before it reads. The
 * damage test starts from the valid value that example() builds, while the other one writes its
 * input by hand and compares the outcome with the expected exception or with "read".
 */
#include <string>

#include <gflags/gflags.h>
#include <gtest/gtest.h>

#include "sorvel/metadata/Record-inl.h"
#include "sorvel/metadata/RecordRig.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"
#include "sorvel/type/AnyRecords.h"

// What a peer may send in place of a type, a protocol or an Any value.
namespace sorvel::type {
namespace {

using namespace protocol::test;

// Fills the nested parts too: a map type whose params are named in two ways, by URI and by hash
// prefix, and a compressed protocol around a custom one.
SemiAnyStruct example() {
  using Kind = TypeName::Type;
  SemiAnyStruct any;
  any.type.name.emplace<Kind::mapType>();
  any.type.params.resize(2);
  any.type.params[0].name.emplace<Kind::structType>().emplace<TypeUri::Type::uri>("a.b/c/D");
  any.type.params[1].name.emplace<Kind::enumType>().emplace<TypeUri::Type::typeHashPrefixSha2_256>("12345678");
  CompressedProtocolStruct compressed{{}, {}, {{}, 1, 2, ByteString("abc")}};
  compressed.protocol.emplace<ProtocolUnion::Type::custom>("a.b/c/D");
  any.protocol.emplace<ProtocolUnion::Type::compressed>(compressed);
  any.data = std::move(*tavrin::IOBuf::copyBuffer("data"));
  return any;
}

TEST(TypeInput, DamagedRecords) {
  MemoryCap cap(size_t{1} << 30);
  damage<CompactProtocolReader, CompactProtocolWriter>(example());
  damage<BinaryProtocolReader, BinaryProtocolWriter>(example());
  damage<SimpleJSONProtocolReader, SimpleJSONProtocolWriter>(example().protocol);
}

TEST(TypeInput, Bombs) {
  // Puts the flags back when the test ends, as the depth limit may be changed below.
  gflags::FlagSaver defaults;
#ifdef __SANITIZE_ADDRESS__
  FLAGS_sorvel_protocol_max_depth = 1000;  // its stack frames are too large for more
#endif
  // Read after the possible change, so the cases below follow the limit in force.
  const size_t deepest = static_cast<size_t>(FLAGS_sorvel_protocol_max_depth);
  MemoryCap cap(size_t{1} << 30);
  auto compactType = recordDecoder<CompactProtocolReader, TypeStruct>(),
       binaryType = recordDecoder<BinaryProtocolReader, TypeStruct>();
  auto compactProtocol = recordDecoder<CompactProtocolReader, ProtocolUnion>(),
       binaryProtocol = recordDecoder<BinaryProtocolReader, ProtocolUnion>(),
       jsonProtocol = recordDecoder<SimpleJSONProtocolReader, ProtocolUnion>();
  const std::string tooDeep = "throws TProtocolException: Exceeded depth limit",
                    cut = "throws Not enough bytes to read the entire message, the data appears to be truncated";

  // The inputs up to the JSON one keep opening records and never close them. The depth limit has
  // to strike first, or the reader would go on until the data or the stack ran out.
  EXPECT_EQ(outcome(compactProtocol, {repeat(1'000'000, "4c 1c")}), tooDeep);
  EXPECT_EQ(outcome(binaryProtocol, {repeat(1'000'000, "0c 0004 0c 0001")}), tooDeep);
  std::string json;
  // Each round opens two objects, which makes 200,000 in all.
  for (int i = 0; i < 100'000; ++i) json += R"({"compressed":{"protocol":)";
  EXPECT_EQ(outcome(jsonProtocol, {json}), tooDeep);

  // Lists of one type, each the only param of the one around it.
  auto nested = [](size_t depth) { return repeat(depth, "29 1c") + std::string(depth + 1, '\0'); };
  // The limit itself can still be read, and one level more can't. The outermost record counts as
  // well, so a depth of 2 needs three closing zero bytes.
  EXPECT_EQ((readingOf<CompactProtocolReader, TypeStruct>(nested(deepest))), "read");
  EXPECT_EQ((readingOf<CompactProtocolReader, TypeStruct>(nested(deepest + 1))), tooDeep);

  EXPECT_EQ(outcome(compactProtocol, {bytes("28 ff ff ff ff 07 61")}), cut);
  // The size 7fffffff announces 2,147,483,647 bytes, about twice the memory cap, with a single
  // byte behind it. The reader has to notice the shortage before it sets aside that much memory.
  EXPECT_EQ(outcome(binaryProtocol, {bytes("0b 0002 7fffffff 61")}), cut);
  EXPECT_EQ(outcome(compactType, {bytes("29 fc ff ff ff ff 07")}), cut);
  EXPECT_EQ(outcome(binaryType, {bytes("0f 0002 0c 7fffffff 00")}), cut);

  // Each of many nested lists announces as many elements as there may be.
  EXPECT_TRUE(outcome(binaryType, {repeat(deepest - 10, "0f 0002 0c 000186a0") + std::string(110'000, '\0')})
                  .starts_with("throws"));
}

}  // namespace
}  // namespace sorvel::type
