/*
 * Pins down how masked-data records compare, what bytes they take in three protocols and what
 * readers make of unusual input. Small builders make the records; expectOrder checks a list
 * pairwise, and expectTravels compares what is written with a literal and reads it back. The last
 * test starts from handwritten input and compares the record read in binary form.
 */
#include "sorvel/object/MaskedData.h"

#include <string>
#include <string_view>

#include <gtest/gtest.h>

#include "sorvel/metadata/RecordRig.h"
#include "sorvel/object/ValueRig.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"

namespace sorvel::protocol::test {
namespace {

using Type = MaskedData::Type;
using type::ProtocolUnion;

MaskedData full(int64_t id) { return MaskedData::of<Type::full>(id); }
MaskedData fields(std::unordered_map<int16_t, MaskedData> parts) { return MaskedData::of<Type::fields>(parts); }
MaskedData values(std::unordered_map<int64_t, MaskedData> parts) { return MaskedData::of<Type::values>(parts); }
// The leading {} fills the Record base. copyBuffer makes a buffer of its own, which is moved out
// of its pointer, so data need not outlive the call.
EncodedValue encoded(int32_t wireType, std::string_view data) {
  return {{}, wireType, std::move(*tavrin::IOBuf::copyBuffer(data))};
}
MaskedProtocolData data(ProtocolUnion protocol, MaskedData masked, std::vector<EncodedValue> values, ValueList keys) {
  return {{}, std::move(protocol), std::move(masked), std::move(values), std::move(keys)};
}
const ProtocolUnion& binaryProtocol() { return type::getStandardProtocol(type::StandardProtocol::Binary); }

// Compares each element with each, itself too. The place in the list gives the answer: a < b must
// hold just when a stands before b, so the list may hold no two equal elements.
template <typename R>
void expectOrder(std::initializer_list<R> ascending) {
  for (const R& a : ascending) {
    for (const R& b : ascending) {
      EXPECT_EQ(a < b, &a < &b) << &a - ascending.begin() << ' ' << &b - ascending.begin();
      EXPECT_EQ(a == b, &a == &b);
    }
  }
}

TEST(MaskedDataRecords, Order) {
  // The empty union comes first, then the members by number. Maps compare as sorted entries: {1:
  // full(0)} comes before the same with an entry for 2, and both before {1: full(1)}, as the first
  // difference decides, not the size.
  expectOrder<MaskedData>({{},
                           full(-1),
                           full(0),
                           fields({}),
                           fields({{-1, full(0)}}),
                           fields({{1, full(0)}}),
                           fields({{1, full(0)}, {2, {}}}),
                           fields({{1, full(1)}}),
                           fields({{2, {}}}),
                           values({})});
  EXPECT_EQ(fields({{1, {}}, {2, full(1)}}), fields({{2, full(1)}, {1, {}}}));
  expectOrder({encoded(1, "a"), encoded(1, "ab"), encoded(1, "b"), encoded(2, "a")});
  // The protocol decides first: the record without one leads although its full(0) exceeds the
  // empty data after it. A record with only a key precedes those with a value, and full(0) in the
  // last outranks both.
  expectOrder({data({}, full(0), {}, {}), data(binaryProtocol(), {}, {}, {i32(1)}),
               data(binaryProtocol(), {}, {encoded(1, "a")}, {}),
               data(binaryProtocol(), {}, {encoded(1, "a")}, {i32(1)}),
               data(binaryProtocol(), {}, {encoded(1, "a"), {}}, {}), data(binaryProtocol(), full(0), {}, {})});

  // Both protocols are ids, which orderByName doesn't tell apart, so neither record is less,
  // although their data differ.
  const MaskedProtocolData one = data(ProtocolUnion::of<ProtocolUnion::Type::id>(1), full(0), {}, {}),
                           two = data(ProtocolUnion::of<ProtocolUnion::Type::id>(2), full(1), {}, {});
  EXPECT_FALSE(one == two || one < two || two < one);
}

// Writes it in every protocol, and reads it back.
template <typename R>
void expectTravels(const R& record, std::string_view binary, std::string_view compact, std::string_view json) {
  auto check = [&]<typename Writer, typename Reader>(const std::string& expected) {
    const std::string output = written<Writer>([&](auto& writer) { return record.write(writer); });
    EXPECT_EQ(hex(output), hex(expected)) << json;
    auto chain = chainOf({output});
    Reader reader(chain.get());
    R copy;
    copy.read(reader);
    EXPECT_EQ(copy, record) << json;
  };
  check.template operator()<BinaryProtocolWriter, BinaryProtocolReader>(bytes(binary));
  check.template operator()<CompactProtocolWriter, CompactProtocolReader>(bytes(compact));
  check.template operator()<SimpleJSONProtocolWriter, SimpleJSONProtocolReader>(std::string(json));
}

TEST(MaskedDataRecords, WireForms) {
  expectTravels(MaskedData(), "00", "00", "{}");
  // In compact form 16 is field 1 with type 6, a 64-bit integer; 01 is -1 in zigzag form, and 00
  // ends the union.
  expectTravels(full(-1), "0a0001 ffffffffffffffff 00", "16 01 00", R"({"full":-1})");
  expectTravels(fields({{1, {}}}), "0d0002 060c 00000001 0001 00 00", "2b 01 4c 02 00 00", R"({"fields":{"1":{}}})");
  expectTravels(values({{1, full(0)}}), "0d0003 0a0c 00000001 0000000000000001 0a0001 0000000000000000 00 00",
                "3b 01 6c 02 16 00 00 00", R"({"values":{"1":{"full":0}}})");
  // An empty map still names its key and value types in binary, 0a and 0c; in compact form a
  // single 00 stands for it.
  expectTravels(values({}), "0d0003 0a0c 00000000 00", "3b 00 00", R"({"values":{}})");
  expectTravels(encoded(1, ""), "080001 00000001 0b0002 00000000 00", "15 02 18 00 00", R"({"wireType":1,"data":""})");
  expectTravels(data(binaryProtocol(), full(0), {encoded(1, "a")}, {i32(5)}),
                "0c0001 080001 00000001 00 0c0002 0a0001 0000000000000000 00"
                "0f0003 0c 00000001 080001 00000001 0b0002 00000001 61 00 0f0004 0c 00000001 080004 00000005 00 00",
                "1c 15 02 00 1c 16 00 00 19 1c 15 02 18 01 61 00 19 1c 45 0a 00 00",
                R"({"protocol":{"standard":1},"data":{"full":0},"values":[{"wireType":1,"data":"YQ"}],)"
                R"("keys":[{"i32Value":5}]})");
}

TEST(MaskedDataRecords, WhatReadersDoWithOtherInput) {
  auto binaryOf = [](const auto& record) {
    return written<BinaryProtocolWriter>([&](auto& writer) { return record.write(writer); }) + " then 0";
  };
  auto masked = recordDecoder<CompactProtocolReader, MaskedData>();
  // After full = 0 a second field follows where the stop byte belongs.
  EXPECT_EQ(outcome(masked, {bytes("16 00 16 00 00")}), "throws missing stop marker to terminate a union");
  // Key 1 comes twice, with 1 and then 2 (zigzag 02 and 04): this reader keeps the first.
  EXPECT_EQ(outcome(masked, {bytes("2b 02 4c 02 16 02 00 02 16 04 00 00")}), binaryOf(fields({{1, full(1)}})));
  EXPECT_EQ(outcome(masked, {bytes("2b 01 5c 02 00 00")}), binaryOf(fields({})));  // keys of another type
  // Here, unlike in compact form, the last of two equal keys wins.
  EXPECT_EQ(
      outcome(recordDecoder<SimpleJSONProtocolReader, MaskedData>(), {R"({"fields":{"1":{"full":1},"1":{"full":2}}})"}),
      binaryOf(fields({{1, full(2)}})));
  // Fields in reverse order; `values` isn't a list of records.
  EXPECT_EQ(outcome(recordDecoder<CompactProtocolReader, MaskedProtocolData>(),
                    {bytes("49 1c 45 0a 00 09 06 15 02 0c 04 16 00 00 0c 02 00 00")}),
            binaryOf(data({}, full(0), {}, {i32(5)})));
  // Of a repeated record field the last counts, Yg being b in base64; wireType is absent and stays
  // 0.
  EXPECT_EQ(outcome(recordDecoder<SimpleJSONProtocolReader, EncodedValue>(), {R"({"data":"YQ","data":"Yg"})"}),
            binaryOf(encoded(0, "b")));
}

}  // namespace
}  // namespace sorvel::protocol::test
