/*
 * Tests the value type from assignment and moves through equality, hashing, order, access and
 * conversions to merge patches. Many cases sit at the edges of int64_t and of the 53 bits that a
 * double holds exactly, where a careless cast would be undefined or lose digits. Error texts are
 * compared in full, so rewording a message in the implementation breaks tests here.
 */
#include "tavrin/json/dynamic.h"

#include <cmath>
#include <limits>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tavrin/Conv.h"

namespace tavrin {
namespace {

using testing::ThrowsMessage;
using Array = dynamic::Array;
using Object = dynamic::Object;

constexpr int64_t kMin = std::numeric_limits<int64_t>::min();
constexpr int64_t kMax = std::numeric_limits<int64_t>::max();

auto wrongKind(const std::string& expected, const std::string& actual) {
  return ThrowsMessage<TypeError>("TypeError: expected dynamic type '" + expected + "', but had type '" + actual + "'");
}

// Where copying says that it throws nothing, handlers around it are left out.
static_assert(!std::is_nothrow_copy_assignable_v<dynamic>);

TEST(Dynamic, AssignsFromInsideItself) {
  dynamic value = Object{{"list", Array{Array{1, 2}, "text that has its own memory"}}};
  // The source is destroyed along with the old value. It survives because the assignment takes its
  // argument by value and so has a copy before anything is replaced.
  value = value["list"];
  EXPECT_EQ(value, dynamic(Array{Array{1, 2}, "text that has its own memory"}));
  // The same with a move: the element is taken out before the array around it goes.
  value = std::move(value[0]);
  EXPECT_EQ(value, dynamic(Array{1, 2}));
  dynamic& same = value;
  // Moving a value to itself keeps the content, which goes into the parameter and back.
  value = std::move(same);
  EXPECT_EQ(value.size(), 2u);
}

TEST(Dynamic, MovedFromKeepsItsKind) {
  // The text is meant to be too long for a string's internal buffer, so that moving it hands over
  // memory.
  dynamic values[] = {Array{1}, Object{{1, 2}}, "a text that has its own memory"};
  for (dynamic& value : values) {
    const auto kind = value.kind();
    dynamic taken = std::move(value);
    EXPECT_EQ(taken.kind(), kind);
    EXPECT_EQ(value.kind(), kind);
    // size() would throw for a null, so this also needs the kind to have stayed.
    EXPECT_EQ(value.size(), 0u);
    value.resetToNull();
    EXPECT_TRUE(value.isNull());
  }
}

TEST(Dynamic, EqualityAndHash) {
  EXPECT_EQ(dynamic(1), dynamic(1.0));
  EXPECT_EQ(dynamic(1).hash(), dynamic(1.0).hash());
  EXPECT_EQ(dynamic(0.0).hash(), dynamic(-0.0).hash());
  // None of these integers has a double of its own. Each equals the double it rounds to, 2^53 for
  // 2^53 + 1, and so must share its hash.
  for (auto [integer, nearest] : {std::pair((int64_t{1} << 53) + 1, 0x1p53), {kMax, 0x1p63}, {kMin + 1, -0x1p63}}) {
    EXPECT_EQ(dynamic(integer), dynamic(nearest));
    EXPECT_EQ(dynamic(integer).hash(), dynamic(nearest).hash());
  }
  EXPECT_FALSE(dynamic(NAN) == dynamic(NAN));
  EXPECT_FALSE(dynamic(true) == dynamic(1));
  EXPECT_FALSE(dynamic("1") == dynamic(1));
  EXPECT_EQ(dynamic().hash(), 0xbaaaaaadu);
  EXPECT_EQ(dynamic(true).hash(), ~uint64_t{0});
  EXPECT_EQ(dynamic(false).hash(), 0u);
  EXPECT_EQ(dynamic(Array()).hash(), 0u);
  // 728775 is 0xb1ec7, the start value of an object's sum with nothing added.
  EXPECT_EQ(dynamic(Object()).hash(), 728775u);
  // No result is expected. These can't be cast to int64_t, so the point is that hashing them goes
  // through without trying.
  for (double outside : {0x1p63, -0x1p64, 1e300, double(INFINITY), double(NAN)}) dynamic(outside).hash();

  dynamic one = Object{{"a", Array{1, 2.5}}, {2, nullptr}};
  // The same members in another order, with 2.0 as the key for 2 and 1.0 for 1: neither may change
  // equality or hash.
  dynamic other = Object{{2.0, nullptr}, {"a", Array{1.0, 2.5}}};
  EXPECT_EQ(one, other);
  EXPECT_EQ(one.hash(), other.hash());
  other["a"][1] = 3;
  EXPECT_FALSE(one == other);
}

TEST(Dynamic, Order) {
  // Decided by kind, since a boolean isn't a number here: Boolean stands before Int64.
  EXPECT_TRUE(dynamic(true) < dynamic(0));
  EXPECT_FALSE(dynamic(5.0) < dynamic(3));
  EXPECT_TRUE(dynamic(2.5) < dynamic(3));
  EXPECT_TRUE(dynamic(3) < dynamic(""));
  EXPECT_TRUE(dynamic("a") < dynamic("a\x80"));
  // Fails if characters are compared as signed, where 0x80 would be negative.
  EXPECT_TRUE(dynamic("z") < dynamic("\x80"));
  EXPECT_FALSE(dynamic(NAN) < dynamic(1) || dynamic(1) < dynamic(NAN));
  // A shorter array that is a prefix of the other comes first; below, the first differing element
  // decides before length does.
  EXPECT_TRUE(dynamic(Array{1}) < dynamic(Array{1, nullptr}));
  EXPECT_TRUE(dynamic(Array{1, 9}) < dynamic(Array{2}));
  EXPECT_FALSE(dynamic(Array{1}) < dynamic(Array{1.0}));
  EXPECT_THAT([] { return dynamic(Object()) < dynamic(1); }, wrongKind("object", "int64"));
  EXPECT_THAT([] { return dynamic("x") < dynamic(Object()); }, wrongKind("object", "string"));

  // Comparing both ways at every level would take for ever.
  dynamic deep = 1;
  // Two comparisons per level would make 2^90 at this depth.
  for (int i = 0; i < 90; ++i) deep = Array{deep};
  EXPECT_FALSE(deep < deep);
}

TEST(Dynamic, Access) {
  dynamic object = Object{{"a", 1}, {7, "seven"}};
  const dynamic array = Array{10, 20};
  EXPECT_EQ(object.at("a"), 1);
  // 7.0 finds the integer key 7 because both are equal and hash alike, while the text "7" below
  // finds nothing.
  EXPECT_EQ(object.at(7.0), "seven");
  EXPECT_EQ(object.lookup("7"), nullptr);
  EXPECT_EQ(object.lookup(true), nullptr);
  EXPECT_EQ(array.at(1), 20);
  EXPECT_EQ(array.lookup(-1), nullptr);
  EXPECT_EQ(array.lookup(2), nullptr);

  auto missing = [](const char* key) {
    return ThrowsMessage<std::out_of_range>(std::string("couldn't find key ") + key + " in dynamic object");
  };
  EXPECT_THAT([&] { object.at("{x}"); }, missing("{x}"));
  // The key appears in the message as its text, and true reads as "1".
  EXPECT_THAT([&] { object.at(true); }, missing("1"));
  EXPECT_THAT([&] { object.at(nullptr); }, wrongKind("int/double/bool/string", "null"));
  EXPECT_THAT([&] { array.at(2); }, ThrowsMessage<std::out_of_range>("out of range in dynamic array"));
  EXPECT_THAT([&] { array.at(-1); }, ThrowsMessage<std::out_of_range>("out of range in dynamic array"));
  EXPECT_THAT([&] { array.at(1.0); }, wrongKind("int64", "double"));
  // A text as the key asks for an object at once, so the array is reported as the wrong kind and
  // not as lacking the key.
  EXPECT_THAT([&] { array.at("x"); }, wrongKind("object", "array"));
  EXPECT_THAT([&] { dynamic(5).at(1); }, wrongKind("object/array", "int64"));
  EXPECT_THAT([&] { dynamic(5).size(); }, wrongKind("array/object/string", "int64"));
  EXPECT_STREQ(TypeError("x", dynamic::Kind::Null, dynamic::Kind::Array).what(),
               "TypeError: expected dynamic types 'x', but had types 'null' and 'array'");

  EXPECT_EQ(object[7.0], "seven");
  // The brackets add the missing key with a null, which the size of 3 below includes.
  EXPECT_TRUE(object["new"].isNull());
  object["new"] = 3;
  EXPECT_EQ(object.size(), 3u);
  EXPECT_EQ(object.getOr("new", 4), 3);
  EXPECT_EQ(object.getOr("none", 4), 4);
  // Takes the value out of the object, so this is the last use of it.
  EXPECT_EQ(std::move(object).getOr(std::string("new"), 4), 3);

  dynamic list = Array{0, 1, 2, 3};
  // The end is exclusive: the elements 1 and 2 go, and the answer points at the 3 that moved up.
  auto next = list.erase(list.asArray().begin() + 1, list.asArray().begin() + 3);
  EXPECT_EQ(*next, 3);
  EXPECT_EQ(list, dynamic(Array{0, 3}));
}

TEST(Dynamic, ConversionsLoseNothing) {
  EXPECT_EQ(dynamic(3.0).readAsInt64(), 3);
  EXPECT_EQ(dynamic(-0x1p63).readAsInt64(), kMin);
  EXPECT_EQ(dynamic(" 42 ").readAsInt64(), 42);
  EXPECT_EQ(dynamic(true).readAsInt64(), 1);
  EXPECT_EQ(dynamic(int64_t{1} << 53).readAsDouble(), 0x1p53);
  EXPECT_EQ(dynamic("2.5").readAsDouble(), 2.5);
  EXPECT_EQ(dynamic(uint64_t{kMax}).asInt64(), kMax);
  // 2^63 is one more than int64_t holds, and the constructor itself throws.
  EXPECT_THROW(dynamic(uint64_t{kMax} + 1), ConversionError);

  struct {
    dynamic value;
    const char* text;
  } texts[] = {{true, "1"}, {0.1, "0.1"}, {1.0, "1"}, {1e21, "1E21"}, {kMin, "-9223372036854775808"}, {"x", "x"}};
  for (auto& c : texts) EXPECT_EQ(c.value.readAsText(), c.text);

  auto loses = [](const std::string& input) {
    return ThrowsMessage<ConversionError>("Loss of precision during arithmetic conversion: " + input);
  };
  EXPECT_THAT([] { dynamic(3.5).readAsInt64(); }, loses("(long long) 3.5"));
  // One past the largest int64_t. The digits in the message are a short form that reads back as
  // the same double, not its exact value.
  EXPECT_THAT([] { dynamic(0x1p63).readAsInt64(); }, loses("(long long) 9223372036854776000"));
  EXPECT_THAT([] { dynamic(NAN).readAsInt64(); }, loses("(long long) NaN"));
  EXPECT_THAT([] { dynamic((int64_t{1} << 53) + 1).readAsDouble(); }, loses("(double) 9007199254740993"));
  // Rounds to 2^63, which is outside int64_t, so the way back can't even be tried.
  EXPECT_THAT([] { dynamic(kMax).readAsDouble(); }, loses("(double) 9223372036854775807"));
  EXPECT_THROW(dynamic("4x").readAsInt64(), ConversionError);
  EXPECT_THAT([] { dynamic(Array()).readAsText(); }, wrongKind("int/double/bool/string", "array"));
}

TEST(Dynamic, MergePatch) {
  const dynamic inner = Object{{"c", 2}};
  const dynamic source = Object{{"a", 1}, {"b", inner}, {"e", Object{{"x", 1}, {"y", 2}}}};
  const dynamic target = Object{{"b", inner}, {"d", 3}, {"e", Object{{"x", 1}, {"y", 5}}}};
  // "a" is gone from the target and becomes null, "b" is unchanged and left out, "d" is new, and
  // of "e" only the changed "y" remains.
  EXPECT_EQ(dynamic::diffAsMergePatch(source, target),
            dynamic(Object{{"a", nullptr}, {"d", 3}, {"e", Object{{"y", 5}}}}));
  EXPECT_EQ(dynamic::diffAsMergePatch(source, source), dynamic(Object()));
  // A source that isn't an object has no members to compare, so the patch is the whole target.
  EXPECT_EQ(dynamic::diffAsMergePatch(1, target), target);
}

}  // namespace
}  // namespace tavrin
