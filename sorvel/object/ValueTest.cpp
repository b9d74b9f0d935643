/*
 * Pins down how Values hash, compare, sort and travel. Expected hashes and wire bytes are
 * literals, so a change to either shows up even where writer and reader still agree with each
 * other. The wire test writes a value in three protocols and compares hex or JSON. The tests of
 * odd input read over a value that holds 7, so that the JSON of the result tells whether a read
 * kept, cleared or replaced it.
 */
#include "sorvel/object/Value.h"

#include <cmath>
#include <string>
#include <string_view>
#include <type_traits>

#include <gtest/gtest.h>

#include "sorvel/object/ValueRig.h"
#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/protocol/InputRig.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"

namespace sorvel::protocol::test {
namespace {

TEST(Values, HashesAreTheSameEverywhere) {
  // The empty value must hash to 0, since a default HashedValue has hash_ = 0 without calling
  // ValueHash. An empty list has a hash of its own.
  const std::pair<Value, uint64_t> cases[] = {
      {{}, 0},
      {i32(1), 0x69014720e3f44218},
      {text("abc"), 0x740add9d137578fa},
      {list({i32(1), i32(2)}), 0xcf028f41dc0d9722},
      {list({}), 0x311479a7c6e57836},
      {set({i32(1), i32(3)}), 0xdefa2b8c089e0079},
      {map({{i32(1), text("b")}}), 0xe48f59ec4dbdd29b},
      {object("a", {{-1, i32(5)}, {2, text("x")}}), 0x4f80d28c882829d7},
  };
  for (const auto& [value, hash] : cases) EXPECT_EQ(ValueHash()(value), hash) << int(value.getType());
}

TEST(Values, EqualValuesHashAlike) {
  // The three belong together: equal values must sort neither before nor after each other, and
  // must hash alike, or a lookup in an unordered set would miss them.
  auto expectEqual = [](const Value& a, const Value& b) {
    EXPECT_TRUE(a == b);
    EXPECT_FALSE(a < b || b < a);
    EXPECT_EQ(ValueHash()(a), ValueHash()(b));
  };
  // The two zeros differ in their bits but compare equal, so a hash of the raw bits would fail
  // here.
  expectEqual(real(0.0), real(-0.0));
  expectEqual(Value::of<Kind::floatValue>(0.0f), Value::of<Kind::floatValue>(-0.0f));
  expectEqual(binary("abc"), binary("a", "bc"));
  expectEqual(set({i32(3), i32(1)}), set({i32(1), i32(3)}));
  expectEqual(map({{i32(1), i32(2)}, {i32(3), i32(4)}}), map({{i32(3), i32(4)}, {i32(1), i32(2)}}));
  expectEqual(object("a", {{1, set({})}, {2, {}}}), object("a", {{2, {}}, {1, set({})}}));

  // The same ids and the same values, but paired the other way. It is not enough that both objects
  // hold the same ids and, taken apart from them, the same values.
  const Value exchanged = object("a", {{1, {}}, {2, set({})}});
  EXPECT_FALSE(exchanged == object("a", {{1, set({})}, {2, {}}}));
}

TEST(Values, Order) {
  // object() gives its result a map of members even if that is empty, so the state without one has
  // to be made by hand. It sorts just before the object whose map is empty.
  Value noMembers = object("b", {});
  noMembers.get<Kind::objectValue>().members.reset();
  // Kinds sort first, by their ids, which puts i32(5) before the i64 5 and real(-1) after both.
  // Bytes compare as unsigned, so "\xff" follows "b". Objects go by type, then by member id, then
  // by member value. Sets compare by their sorted elements: {5, 1} is below {2} because 1 < 2, and
  // {1, 2} is below {1, 2, 3}, whose beginning it is.
  const Value ascending[] = {
      {},
      Value::of<Kind::boolValue>(false),
      Value::of<Kind::boolValue>(true),
      Value::of<Kind::byteValue>(int8_t{-1}),
      Value::of<Kind::byteValue>(int8_t{0}),
      i32(5),
      Value::of<Kind::i64Value>(5),
      real(-1),
      text("a"),
      text("ab"),
      text("b"),
      text("\xff"),
      binary("a"),
      binary("a", "b"),
      binary("b"),
      object("a", {{1, i32(6)}}),
      noMembers,
      object("b", {}),
      object("b", {{1, i32(5)}}),
      object("b", {{1, i32(6)}}),
      object("b", {{2, i32(0)}}),
      list({i32(1), i32(2)}),
      list({i32(1), i32(2), i32(0)}),
      list({i32(1), i32(3)}),
      set({i32(1), i32(2)}),
      set({i32(1), i32(2), i32(3)}),
      set({i32(1), i32(3)}),
      set({i32(5), i32(1)}),
      set({i32(2)}),
      map({{i32(1), text("b")}}),
      map({{i32(1), text("c")}}),
      map({{i32(1), text("z")}}),
      map({{i32(2), text("a")}}),
  };
  // Both loops run over one array, so addresses give the expected result: a is less than b just
  // when it stands earlier, and equal just when it is the same element. On failure the two
  // positions are printed.
  for (const Value& a : ascending) {
    for (const Value& b : ascending) {
      EXPECT_EQ(a < b, &a < &b) << &a - ascending << ' ' << &b - ascending;
      EXPECT_EQ(a == b, &a == &b) << &a - ascending << ' ' << &b - ascending;
    }
  }
}

// Sorting a set or a map compares what is in it, which may be more of them: each level must not double the work.
TEST(Values, OrderOfNestedSetsAndMaps) {
  // Maps get two keys and sets three elements, since sorting a single one compares nothing. If
  // each of the 100 levels doubled the work, it would take 2^100 steps. The difference lies at the
  // very bottom, so no comparison can stop early.
  auto nested = [](int32_t innermost) {
    Value value = i32(innermost);
    for (int i = 0; i < 100; ++i) value = map({{set({value, set({i32(1)}), set({i32(2)})}), {}}, {set({}), {}}});
    return value;
  };
  EXPECT_TRUE(nested(1) < nested(2));
  EXPECT_FALSE(nested(2) < nested(1) || nested(1) < nested(1));
}

// An element that changed in its set would keep the hash of what it was.
static_assert(!std::is_convertible_v<ValueSet::value_type&, Value&>);

TEST(Values, NaNs) {
  const Value nan = real(NAN), one = real(1);
  EXPECT_FALSE(nan == nan || nan < nan || nan < one || one < nan);
  // Enough for the sorting to rely on its order.
  ValueSet many;
  // Odd turns insert a NaN. As it equals nothing, all 20 of them stay, beside the 20 numbers from
  // 0 to 38.
  for (int i = 0; i < 40; ++i) many.insert(i % 2 ? nan : real(i));
  EXPECT_EQ(many.size(), 40u);
  // A copy, so that it keeps 40 elements while many grows to 41.
  const Value first = set(many);
  many.insert(real(40));
  // The NaNs inside make even a set unequal to itself.
  EXPECT_FALSE(first == first);
  EXPECT_TRUE(set(many) < first);
}

TEST(Values, NamesOfMembers) {
  std::string_view name;
  Kind kind;
  EXPECT_TRUE(findName(Kind{11}, name));
  EXPECT_EQ(name, "objectValue");
  EXPECT_FALSE(findName(Kind{10}, name));
  EXPECT_TRUE(findValue("mapValue", kind));
  EXPECT_EQ(kind, Kind::mapValue);
  EXPECT_FALSE(findValue("MapValue", kind));
  // getFieldName counts positions from 1, whereas a Kind is the id: objectValue is the tenth
  // member, but its id is 11, as no member has id 10.
  EXPECT_EQ(Value::getFieldName(10), "objectValue");
  EXPECT_EQ(Object::getFieldName(2), "members");
}

template <typename R>
std::string json(const R& record) {
  return written<SimpleJSONProtocolWriter>([&](auto& writer) { return record.write(writer); });
}

TEST(Values, WireForms) {
  struct Case {
    Value value;
    std::string_view binary, compact, json;
  };
  // Keeps the kind but drops what the member holds. Such a string or set is written as an empty
  // one, such an object as a lone stop byte without its two fields. The kind can't be deduced from
  // an argument, hence the calls through operator().
  auto emptied = []<Kind kind>() {
    Value value = Value::of<kind>();
    value.getIf<kind>()->reset();
    return value;
  };
  // In compact form i32(5) is 45 0a 00: id step 4 with type code 5, then 5 in zigzag as 10, then
  // the stop. A true bool is the type code 1 itself, so no byte follows its 11. The id 16 of
  // mapValue is too large for a four-bit step, so it follows the 0b in zigzag, as 20. In JSON,
  // stringValue and binaryValue are base64 without padding: the bytes 61 ff give Yf8.
  const Case cases[] = {
      {{}, "00", "00", "{}"},
      {Value::of<Kind::boolValue>(true), "020001 01 00", "11 00", R"({"boolValue":true})"},
      {Value::of<Kind::byteValue>(int8_t{-1}), "030002 ff 00", "23 ff 00", R"({"byteValue":-1})"},
      {Value::of<Kind::i16Value>(int16_t{-1}), "060003 ffff 00", "34 01 00", R"({"i16Value":-1})"},
      {i32(5), "080004 00000005 00", "45 0a 00", R"({"i32Value":5})"},
      {Value::of<Kind::i64Value>(1), "0a0005 0000000000000001 00", "56 02 00", R"({"i64Value":1})"},
      {Value::of<Kind::floatValue>(0.5f), "130006 3f000000 00", "6d 3f000000 00", R"({"floatValue":0.5})"},
      {real(0.5), "040007 3fe0000000000000 00", "77 3fe0000000000000 00", R"({"doubleValue":0.5})"},
      {text("a\xff"), "0b0008 00000002 61ff 00", "88 02 61ff 00", R"({"stringValue":"Yf8"})"},
      {binary("a", "b"), "0b0009 00000002 6162 00", "98 02 6162 00", R"({"binaryValue":"YWI"})"},
      {object("", {}), "0c000b 0b0001 00000000 0d0002 060c 00000000 00 00", "bc 18 00 1b 00 00 00",
       R"({"objectValue":{"type":"","members":{}}})"},
      {object("a", {{-1, i32(5)}}), "0c000b 0b0001 00000001 61 0d0002 060c 00000001 ffff 080004 00000005 00 00 00",
       "bc 18 01 61 1b 01 4c 01 45 0a 00 00 00", R"({"objectValue":{"type":"a","members":{"-1":{"i32Value":5}}}})"},
      {list({{}, i32(5)}), "0f000e 0c 00000002 00 080004 00000005 00 00", "e9 2c 00 45 0a 00 00",
       R"({"listValue":[{},{"i32Value":5}]})"},
      {list(ValueList(15)), "0f000e 0c 0000000f 000000000000000000000000000000 00",
       "e9 fc 0f 000000000000000000000000000000 00", R"({"listValue":[{},{},{},{},{},{},{},{},{},{},{},{},{},{},{}]})"},
      {set({i32(5)}), "0e000f 0c 00000001 080004 00000005 00 00", "fa 1c 45 0a 00 00",
       R"({"setValue":[{"i32Value":5}]})"},
      {map({}), "0d0010 0c0c 00000000 00", "0b20 00 00", R"({"mapValue":{}})"},
      {map({{i32(1), Value::of<Kind::boolValue>(true)}}), "0d0010 0c0c 00000001 080004 00000001 00 020001 01 00 00",
       "0b20 01 cc 45 02 00 11 00 00", R"({"mapValue":{{"i32Value":1}:{"boolValue":true}}})"},
      {emptied.operator()<Kind::stringValue>(), "0b0008 00000000 00", "88 00 00", R"({"stringValue":""})"},
      {emptied.operator()<Kind::objectValue>(), "0c000b 00 00", "bc 00 00", R"({"objectValue":{}})"},
      {emptied.operator()<Kind::setValue>(), "0e000f 0c 00000000 00", "fa 0c 00", R"({"setValue":[]})"},
  };
  for (const Case& c : cases) {
    auto write = [&](auto& writer) { return c.value.write(writer); };
    // Both sides pass through hex, so a failure prints readable bytes.
    EXPECT_EQ(hex(written<BinaryProtocolWriter>(write)), hex(bytes(c.binary))) << c.json;
    EXPECT_EQ(hex(written<CompactProtocolWriter>(write)), hex(bytes(c.compact))) << c.json;
    EXPECT_EQ(json(c.value), c.json);
  }
}

// Reads over a value that holds the number 7, and tells the result.
template <typename Reader>
std::string readOverSeven(std::string_view input) {
  // Starting from 7 tells a skipped field, which leaves the 7, from a read that empties the value.
  return outcome(
      [](const tavrin::IOBuf& chain) {
        Value value = i32(7);
        Reader reader(&chain);
        value.read(reader);
        return json(value);
      },
      {input});
}

TEST(Values, WhatReadersDoWithOtherInput) {
  const std::string seven = json(i32(7)), second = "throws missing stop marker to terminate a union",
                    cut = "throws Not enough bytes to read the entire message, the data appears to be truncated";
  // The list of numbers is e9 35: id 14, then three elements of type code 5 where structs belong,
  // so they are passed over and the list comes out empty. Where a key or a member id comes twice,
  // the first value stays.
  const std::pair<std::string_view, std::string> compact[] = {
      {"00", "{}"},
      {"46 0a 00", seven},                    // a number of another width
      {"a5 0a 00", seven},                    // no member has the id
      {"a5 0a 15 0a 00", second},             // though it was skipped
      {"e9 35 02 04 06 00", json(list({}))},  // a list of numbers
      {"0b20 02 cc 45 02 00 00 45 02 00 45 04 00 00", json(map({{i32(1), {}}}))},
      {"bc 2b 02 4c 02 00 02 45 02 00 00 00", json(object("", {{1, {}}}))},
      {"fa 2c 45 02 00 45 02 00 00", json(set({i32(1)}))},
      {"0b20 02 cc 00 00 00", cut},
  };
  for (const auto& [input, result] : compact) {
    EXPECT_EQ(readOverSeven<CompactProtocolReader>(bytes(input)), result) << input;
  }
  // 80000000 is the lowest int32_t. The size is refused as negative before the missing elements
  // are noticed.
  EXPECT_EQ(readOverSeven<BinaryProtocolReader>(bytes("0f000e 0c 80000000")),
            "throws TProtocolException: Negative size");

  // Here a key or a member id that comes twice takes the last value, unlike in the compact cases
  // above. A null member empties the union, while a null type reads as the empty string.
  const std::pair<std::string_view, std::string> text[] = {
      {R"({"i32Value":null})", "{}"},
      {R"({"other":[1,{"a":2}]})", seven},
      {R"({"i32Value":1,"i32Value":2})", second},
      {R"({"mapValue":{{"i32Value":1}:{},{"i32Value":1}:{"i32Value":2}}})", json(map({{i32(1), i32(2)}}))},
      {R"({"objectValue":{"members":{"1":{},"1":{"i32Value":2}},"type":null}})", json(object("", {{1, i32(2)}}))},
      {R"({"setValue":[{"i32Value":1},{"i32Value":1}]})", json(set({i32(1)}))},
  };
  for (const auto& [input, result] : text) EXPECT_EQ(readOverSeven<SimpleJSONProtocolReader>(input), result) << input;
}

TEST(Values, AFailedReadLeavesTheMemberEmpty) {
  // Announces two elements but holds one: 45 02 00 is i32(1), then the input ends. Neither the old
  // 7 nor the half-read list may remain.
  auto chain = chainOf({bytes("e9 2c 45 02 00")});
  CompactProtocolReader reader(chain.get());
  Value value = i32(7);
  EXPECT_THROW(value.read(reader), std::exception);
  EXPECT_EQ(value, list({}));
}

TEST(Values, ObjectsThatWereMovedFrom) {
  Object object{{}, "a", ObjectMembers{{1, {}}}};
  // The move leaves object without a map of members, not with an empty one. It therefore differs
  // from a new Object, although it is written and hashed like one.
  Object taken = std::move(object);
  EXPECT_EQ(taken.members.get()->size(), 1u);
  EXPECT_FALSE(object.members);
  EXPECT_FALSE(object == Object());
  const Object copy = object;
  EXPECT_EQ(copy, object);
  EXPECT_EQ(json(object), R"({"type":"","members":{}})");
  EXPECT_EQ(ValueHash()(Value::of<Kind::objectValue>(object)), ValueHash()(Value::of<Kind::objectValue>()));
  // Long enough to need storage of its own. clear() must release that, not just set the length to
  // 0, and must bring back the map of members, or the object would not equal a new one.
  object.type = std::string(100, 'a');
  object.clear();
  EXPECT_EQ(object, Object());
  EXPECT_LT(object.type.capacity(), 100u);
}

}  // namespace
}  // namespace sorvel::protocol::test
