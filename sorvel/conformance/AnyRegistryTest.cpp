/*
 * Checks the registry through its public methods: what registration refuses, how types are found
 * by URI and by hash prefix, and how values travel into Any records and back. The later cases use
 * serializers and protocols directly, without a registry. Most failures are compared by message
 * through problemOf, which gives an empty string when nothing is thrown.
 */
#include "sorvel/conformance/AnyRegistry.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "sorvel/metadata/Record-inl.h"
#include "sorvel/protocol/InputRig.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"
#include "sorvel/type/UniversalName.h"

namespace sorvel::conformance {
namespace {

using protocol::test::problemOf;
using type::StandardProtocol;

struct Number : Record<Number> {
  int32_t value = 0;
  static constexpr auto fields() { return fieldList("Number", field<1>("value", &Number::value)); }
};
struct Text : Record<Text> {
  std::string value;
  static constexpr auto fields() { return fieldList("Text", field<1>("value", &Text::value)); }
};

// At 21 characters this URI is longer than the 16 bytes of hash that stand for it in records, so
// Number is stored by hash. kShort, with 7, serves as its alternative.
const std::string kNumber = "test.example/a/Number";
const std::string kShort = "a.b/c/D";
const Protocol kCompact{StandardProtocol::Compact, {}}, kBinary{StandardProtocol::Binary, {}},
    kJson{StandardProtocol::SimpleJson, {}};

// The hash size stays absent, so the registry takes its default.
SorvelTypeInfo info(std::string uri, std::set<std::string> alternatives = {}) {
  return {{}, std::move(uri), std::move(alternatives), {}};
}
// A size of -1 gives the whole hash, 32 bytes.
std::string hashOf(std::string_view uri, int8_t size = -1) {
  return std::string(type::typeHashPrefix(type::computeTypeHash(type::kSha256, uri), size));
}
// Each test starts with a fresh registry that knows Number by two URIs and with three serializers,
// while Text is left unregistered.
class AnyRegistryTest : public testing::Test {
 protected:
  AnyRegistryTest() {
    registry_.registerOrThrow(typeid(Number), info(kNumber, {kShort}), anyStandardSerializers<Number>);
  }
  AnyRegistry registry_;
};

TEST_F(AnyRegistryTest, WhatIsThereStays) {
  // The three refusals differ: an alternative URI of Number used as primary, its primary used as
  // alternative, and a type that already has an entry.
  EXPECT_FALSE(registry_.registerType(typeid(Text), info(kShort)));
  EXPECT_FALSE(registry_.registerType(typeid(Text), info("a.b/c/Text", {kNumber})));
  EXPECT_FALSE(registry_.registerType(typeid(Number), info("a.b/c/Other")));
  EXPECT_FALSE(registry_.registerTypeUri(typeid(Text), kNumber));
  // Validation comes before the search for duplicates, so this throws although Number is
  // registered already.
  EXPECT_EQ(problemOf([&] { registry_.registerType(typeid(Number), info(kNumber, {"a"})); }),
            "not enough path segments");
  // The refused attempts must leave nothing behind, neither the new URI nor an entry for Text.
  EXPECT_FALSE(registry_.getSerializerByUri("a.b/c/Other", kCompact));
  EXPECT_EQ(registry_.getTypeUri(typeid(Text)), "");
  EXPECT_EQ(problemOf([&] { registry_.registerOrThrow(typeid(Text), info(kShort), {}); }),
            "Could not register: " + kShort);

  // Refused because Number has a serializer for Binary; registration compares the protocol, not
  // the type that the serializer handles.
  EXPECT_FALSE(registry_.registerSerializer(typeid(Number), &anyStandardSerializer<Text, StandardProtocol::Binary>));
  EXPECT_FALSE(registry_.registerSerializer(typeid(Number), nullptr));
  EXPECT_THROW(registry_.registerSerializer(typeid(Text), &anyStandardSerializer<Text, StandardProtocol::Binary>),
               std::out_of_range);
  const AnySerializer* binary = &anyStandardSerializer<Number, StandardProtocol::Binary>;
  EXPECT_EQ(registry_.getSerializer(typeid(Number), kBinary), binary);
}

TEST_F(AnyRegistryTest, ATypeKnownByOneUriAlone) {
  // This name has no path segments and would fail the validation in registerType(), which
  // registerTypeUri() doesn't do.
  EXPECT_TRUE(registry_.registerTypeUri(typeid(Text), "any text"));
  EXPECT_TRUE(registry_.registerSerializer(typeid(Text),
                                           std::make_unique<AnyStandardSerializer<Text, StandardProtocol::Compact>>()));
  const Text text{{}, "a"};
  const Any any = registry_.store(ValueRef(&text), kCompact);
  EXPECT_EQ(any.type.valueOr(""), "any text");
  EXPECT_EQ(std::any_cast<Text>(registry_.load(any)), text);
  EXPECT_EQ(registry_.debugString().find("any text"), std::string::npos);  // it has no hash
}

TEST_F(AnyRegistryTest, HashPrefixesFindWhatASearchFinds) {
  std::set<std::string> more;
  for (int i = 0; i < 200; ++i) more.insert("a.b/c/T" + std::to_string(i));
  ASSERT_TRUE(registry_.registerType(typeid(Text), info("a.b/c/Text", more)));
  registry_.registerSerializer(typeid(Text), &anyStandardSerializer<Text, StandardProtocol::Compact>);
  for (const std::string& uri : more) {
    // The extra byte makes 33, one more than a hash has. Sizes 0 to 7 are too short to be looked
    // up, 8 to 32 must find the type, and 33 can't match.
    const std::string hash = hashOf(uri) + "x";
    for (size_t size = 0; size <= 33; ++size) {
      const auto* found = registry_.getSerializerByHash(2, hash.substr(0, size), kCompact);
      EXPECT_EQ(found != nullptr, size >= 8 && size <= 32) << uri << ' ' << size;
    }
  }
  EXPECT_EQ(problemOf([&] { registry_.getSerializerByHash(1, hashOf(kNumber), kCompact); }),
            "Unsupported hash algorithm: 1");
}

TEST_F(AnyRegistryTest, DebugString) {
  using protocol::test::hex;
  const std::string protocols = ":\n    Binary,\n    Compact,\n    SimpleJson,\n";
  // Sorted by hash like the registry's own index, so the first and last elements are the two
  // expected lines in order.
  std::map<std::string, std::string> lines;
  for (const auto& uri : {kNumber, kShort}) {
    lines[hashOf(uri)] = "  " + kNumber + " (" + hex(hashOf(uri)) + ")" + protocols;
  }
  EXPECT_EQ(registry_.debugString(), "AnyRegistry[\n" + lines.begin()->second + lines.rbegin()->second + "]");
  EXPECT_EQ(AnyRegistry().debugString(), "AnyRegistry[\n]");
}

TEST_F(AnyRegistryTest, ValuesArePackedAndUnpacked) {
  const Number seven{{}, 7};
  for (const Protocol& protocol : {kCompact, kBinary, kJson}) {
    const Any any = registry_.store(ValueRef(&seven), protocol);
    // The prefix belongs to the primary URI, not to the alternative.
    EXPECT_EQ(any.typeHashPrefixSha2_256.valueOr({}), hashOf(kNumber, 16));
    EXPECT_FALSE(any.type);
    EXPECT_EQ(any.protocol.has_value(), protocol != kCompact);
    EXPECT_EQ(getProtocol(any), protocol);
    EXPECT_EQ(std::any_cast<Number>(registry_.load(any)), seven);
    EXPECT_EQ(registry_.getTypeId(any), typeid(Number));
    EXPECT_EQ(registry_.getTypeUri(any), kNumber);

    // Converts on the first two rounds; on the third the record is in this protocol already and
    // comes back as a copy.
    Any json = registry_.store(any, kJson);
    EXPECT_EQ(json.data.toString(), R"({"value":7})");
    std::any holder = any;  // an Any is packed anew, not packed into another one
    EXPECT_EQ(registry_.store(ValueRef(&holder), kJson), json);
  }
  EXPECT_EQ(problemOf([&] {
              // Json and SimpleJson are separate protocols, and just the latter is registered.
              registry_.store(ValueRef(&seven), {StandardProtocol::Json, {}});
            }),
            "Serializer not found: " + kNumber + "#Json");
  const Text text;
  EXPECT_TRUE(problemOf([&] { registry_.store(ValueRef(&text), kJson); }).starts_with("Type not registered: "));
  // The reference has the type Any but no value, so it gets as far as the cast.
  EXPECT_THROW(registry_.store(ValueRef(static_cast<const Any*>(nullptr)), kJson), std::bad_any_cast);

  // The hash would be no shorter than this URI.
  registry_.registerOrThrow(typeid(Text), info("a.b/c/E"), anyStandardSerializers<Text>);
  EXPECT_EQ(registry_.store(ValueRef(&text), kCompact).type.valueOr(""), "a.b/c/E");
}

TEST_F(AnyRegistryTest, HowRecordsNameTheirType) {
  // Returns the primary URI or the error message, and checks on the way that the throwing and the
  // null-returning lookup agree.
  auto uriOf = [&](std::optional<std::string> type, std::string_view hash) {
    Any any;
    if (type) any.type = *type;
    if (!hash.empty()) any.typeHashPrefixSha2_256 = tavrin::basic_tvstring(hash);
    const auto* found = registry_.tryGetTypeId(any);
    std::string problem = problemOf([&] { registry_.getTypeId(any); });
    EXPECT_EQ(found != nullptr, problem.empty());
    return found ? std::string(registry_.getTypeUri(any)) : problem;
  };
  const std::string prefix = hashOf(kShort, 8), tooShort = hashOf(kShort, 7);
  EXPECT_EQ(uriOf(kShort, {}), kNumber);
  // An empty URI counts as absent, so the hash is used. In the next case a URI is given but
  // unknown, and the matching hash doesn't help.
  EXPECT_EQ(uriOf("", prefix), kNumber);
  EXPECT_EQ(uriOf("x", prefix), "Type uri not registered: x");
  EXPECT_EQ(uriOf({}, tooShort), "Type hash not registered: " + protocol::test::hex(tooShort));
  EXPECT_EQ(uriOf("", {}), "any must have a type");
}

TEST(AnySerializers, WhereTheyDecodeTo) {
  const auto& serializer = anyStandardSerializer<Number, StandardProtocol::SimpleJson>;
  auto chain = tavrin::IOBuf::copyBuffer(R"({"value":7})");
  // Every call gets a new cursor, so each one reads the same value from the start.
  auto decode = [&](ValueRef value) {
    tavrin::io::Cursor in(chain.get());
    serializer.decode(typeid(Number), in, value);
  };
  Number number;
  decode(ValueRef(&number));
  EXPECT_EQ(number.value, 7);
  std::any any = Text();
  // The std::any holds a Text, and a temporary reference doesn't allow replacing it. The plain
  // reference below does, after which the temporary one works too, since a Number is now there to
  // be read into.
  EXPECT_THROW(decode(ValueRef::temporary(any)), std::bad_any_cast);
  decode(ValueRef(&any));
  EXPECT_EQ(std::any_cast<Number>(any).value, 7);
  decode(ValueRef::temporary(any));
  EXPECT_THROW(decode(ValueRef(&std::as_const(any))), std::bad_any_cast);
  EXPECT_THROW(decode(ValueRef(&std::as_const(number))), std::bad_any_cast);
  tavrin::io::Cursor in(chain.get());
  EXPECT_THROW(serializer.decode(typeid(Text), in), std::bad_any_cast);
}

TEST(Protocols, Names) {
  EXPECT_EQ(Protocol::fromName("Binary"), kBinary);
  EXPECT_EQ(Protocol::fromName(kShort), (Protocol{{}, kShort}));
  // Standard names are case-sensitive; anything else must pass as a universal name, and a single
  // segment doesn't.
  EXPECT_EQ(problemOf([] { Protocol::fromName("binary"); }), "not enough path segments");
  EXPECT_EQ(problemOf([] { Protocol{{}, "Json"}.validate(); }), "not enough path segments");
  for (const Protocol& protocol : {kBinary, kJson, Protocol{{}, kShort}}) {
    EXPECT_EQ(Protocol::fromStruct(protocol.toStruct()), protocol);
  }

  Any any;
  setProtocol(any, {{}, kShort});
  // With a custom name on the record, the name alone decides and the standard value beside it is
  // ignored.
  EXPECT_TRUE(hasProtocol(any, {StandardProtocol::Json, kShort}));
  EXPECT_FALSE(hasProtocol(any, {}));
  // The custom name is still on the record here, but it counts for nothing unless the protocol is
  // Custom.
  any.protocol = StandardProtocol::Compact;
  EXPECT_TRUE(hasProtocol(any, kCompact));
  EXPECT_EQ(getProtocol(any), kCompact);
  setProtocol(any, kCompact);
  // Setting Compact clears both fields, which leaves a record equal to an empty one.
  EXPECT_EQ(any, Any());
}

}  // namespace
}  // namespace sorvel::conformance
