/*
 * Checks the type and protocol records from outside: order, assignment, hashes, names, equivalence
 * and wire forms. Small builders make the records, and most tests run a table of cases through one
 * function. Expected hashes and bytes are written out as literals, so a change in hashing or
 * encoding shows up even when writer and reader still agree with each other. Failures are compared
 * by message through problemOf.
 */
#include "sorvel/type/TypeRecords.h"

#include <functional>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/protocol/InputRig.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"
#include "sorvel/type/HashWriter.h"
#include "sorvel/type/UniversalName.h"

namespace sorvel::type {
namespace {

using protocol::test::bytes;
using protocol::test::chainOf;
using protocol::test::hex;
using protocol::test::problemOf;
using protocol::test::written;
using Kind = TypeName::Type;

// Sets the kind and leaves its content at the default. The params aren't checked against the kind,
// so tests can build a list without an element type or a map with only a key.
template <Kind kind>
TypeStruct builtIn(TypeStruct::Params params = {}) {
  TypeStruct type;
  type.name.emplace<kind>();
  type.params = std::move(params);
  return type;
}
template <TypeUri::Type how>
TypeUri uri(std::string_view text) {
  TypeUri result;
  result.emplace<how>(text);
  return result;
}
// The name is a type URI unless the caller picks another form, and its text isn't validated, so
// "a" is accepted here.
template <Kind kind, TypeUri::Type how = TypeUri::Type::uri>
TypeStruct named(std::string_view text) {
  TypeStruct type;
  type.name.emplace<kind>(uri<how>(text));
  return type;
}
template <ProtocolUnion::Type kind, typename T>
ProtocolUnion protocolOf(T value) {
  ProtocolUnion result;
  result.emplace<kind>(std::move(value));
  return result;
}
ProtocolUnion compressed(ProtocolUnion inner) {
  // The first braces fill the Record base that the constructor takes; the last ones give a default
  // compression with id 0.
  return protocolOf<ProtocolUnion::Type::compressed>(CompressedProtocolStruct{{}, std::move(inner), {}});
}

const TypeStruct kI32 = builtIn<Kind::i32Type>();
const TypeStruct kStringToI64 = builtIn<Kind::mapType>({builtIn<Kind::stringType>(), builtIn<Kind::i64Type>()});

TEST(TypeRecords, Order) {
  // Ids are compared first, so -1 leads although its size is the largest. The other two share id
  // 0, and there an unset size comes before a size of 0.
  CompressionSpecStruct negative{{}, -1, 5, {}}, none, zero{{}, 0, 0, {}};
  // Listed in ascending order: by member id of the name, then by the form of the name (uri is 1,
  // scopedName is 3), then by params, where a shorter list comes before a longer one that starts
  // the same.
  const std::vector<TypeStruct> types = {{},
                                         kI32,
                                         named<Kind::structType>("a"),
                                         named<Kind::structType, TypeUri::Type::scopedName>("a"),
                                         builtIn<Kind::listType>(),
                                         builtIn<Kind::listType>({kI32}),
                                         builtIn<Kind::listType>({kI32, kI32}),
                                         named<Kind::typedefType>("a")};  // by id, not as declared
  const std::vector<CompressionSpecStruct> compressions = {negative, none, zero};
  // Compares each pair in both directions and each value with itself, so a comparison that isn't
  // strict, or that calls two different values equal, fails too.
  auto expectAscending = [](const auto& values) {
    for (size_t i = 0; i < values.size(); ++i) {
      for (size_t j = 0; j < values.size(); ++j) {
        EXPECT_EQ(values[i] < values[j], i < j) << i << ' ' << j;
        EXPECT_EQ(values[i] == values[j], i == j) << i << ' ' << j;
      }
    }
  };
  expectAscending(types);
  expectAscending(compressions);
  // The argument is the place in the declaration, counted from 1, not the id: typedefType is the
  // eleventh member but has id 17, while id 11 is structType.
  EXPECT_EQ(TypeName::getFieldName(11), "typedefType");
}

TEST(TypeRecords, TheyTakeTheirOwnInnerParts) {
  TypeStruct type = builtIn<Kind::mapType>({kStringToI64, kI32});
  // The source lives inside the vector being replaced. Params takes its new value as a copy and
  // swaps, so the old elements die only after the source has been read.
  type = type.params[0];
  EXPECT_EQ(type, kStringToI64);
  const CompressedProtocolStruct inner{{}, {}, {{}, 1, 2, ByteString("abc")}};
  CompressedProtocolStruct twice{{}, protocolOf<ProtocolUnion::Type::compressed>(inner), {}};
  // The same with a box in between: the right side sits in the protocol of the left side, and
  // would be destroyed halfway if assignment worked member by member without a copy.
  twice = twice.protocol.get<ProtocolUnion::Type::compressed>();
  EXPECT_EQ(twice, inner);
}

TEST(TypeRecords, Hashes) {
  using P = ProtocolUnion::Type;
  // Equal records must hash alike in every process, so the numbers are fixed here. A mismatch
  // means that the hash of an unchanged record has moved.
  const std::pair<TypeStruct, size_t> types[] = {
      {{}, 0x2da8ae6210e0e801},
      {kI32, 0x46590f65c1fcdfca},
      {builtIn<Kind::listType>({kI32}), 0x89539df3c68da3f1},
      {kStringToI64, 0xffbbffbeb7029cea},
      {named<Kind::structType>("a/b/Foo"), 0x44519a583fb9dd8c},
      {named<Kind::enumType, TypeUri::Type::typeHashPrefixSha2_256>("\1\2\3"), 0xcccfb224246e313b},
  };
  for (const auto& [type, hash] : types) EXPECT_EQ(hashValue(type), hash);
  const std::pair<ProtocolUnion, size_t> protocols[] = {
      {{}, 0},
      {getStandardProtocol(StandardProtocol::Compact), 0x195fcbc9a88b245e},
      {protocolOf<P::custom>("abc"), 0x395f7e75c6a0877a},
      {protocolOf<P::id>(7), 0xc1810b6baab0bec9},
      {protocolOf<P::id>(-1), 0x7bf4ada6c9575993},
  };
  for (const auto& [protocol, hash] : protocols) EXPECT_EQ(hashValue(protocol), hash);

  // Drives the writer by hand through calls in the wrong order. The same writer is used to the
  // end, so each refused call must also leave its state as it was.
  op::detail::HashAccumulator accumulator;
  op::detail::HashWriter writer(accumulator);
  writer.writeStructBegin("");
  // The struct is still open, so there is no finished hash to give.
  EXPECT_EQ(problemOf([&] { accumulator.result(); }), "empty hash result");
  EXPECT_EQ(problemOf([&] { writer.writeFieldEnd(); }), "ordering context mistmatch");
  writer.writeFieldBegin("", protocol::TType::I32, 1);
  // A field is open now, and a struct can't end inside it.
  EXPECT_EQ(problemOf([&] { writer.writeStructEnd(); }), "ordering context mistmatch");
  writer.writeFieldEnd();
  writer.writeStructEnd();
  // The calls above closed all that was opened, so one more end has nothing to close.
  EXPECT_EQ(problemOf([&] { writer.writeStructEnd(); }), "empty hash context");
}

TEST(TypeRecords, DisplayNames) {
  // The short names cover the edges: "x/" has nothing behind its slash and shows as empty, "x" has
  // no slash and shows as "?", and a definition key shows as "?" even though its text contains a
  // slash.
  const std::pair<TypeStruct, const char*> cases[] = {
      {builtIn<Kind::listType>({kStringToI64}), "list<map<string, i64>>"},
      {builtIn<Kind::setType>({builtIn<Kind::binaryType>()}), "set<binary>"},
      {named<Kind::structType>("x/y/Foo"), "struct<Foo>"},
      {named<Kind::exceptionType>("x/"), "exception<>"},
      {named<Kind::typedefType>("x"), "typedef<?>"},
      {named<Kind::unionType, TypeUri::Type::scopedName>("a.b.Foo"), "union<Foo>"},
      {named<Kind::enumType, TypeUri::Type::definitionKey>("a/b"), "enum<?>"},
  };
  for (const auto& [type, name] : cases) EXPECT_EQ(typeDisplayName(type), name);
  EXPECT_EQ(problemOf([] { typeDisplayName({}); }), "Invalid type.");
  // The key is there, but asking for param 1 of a map with one param throws.
  EXPECT_EQ(problemOf([] { typeDisplayName(builtIn<Kind::mapType>({kI32})); }), "invalid vector subscript");
}

TEST(TypeRecords, SameTypeByUriAndHash) {
  using U = TypeUri::Type;
  const std::string name = "a.b/c/D";
  const auto hash = computeTypeHash(kSha256, name);
  const auto byHash = named<Kind::structType, U::typeHashPrefixSha2_256>(typeHashPrefix(hash, 8));
  const auto byUri = named<Kind::structType>(name);
  // Here the URI is on the left and the hash on the right; the next check swaps them inside a
  // list, which covers the other direction and the recursion.
  EXPECT_TRUE(sameType(byUri, byHash));
  EXPECT_TRUE(sameType(builtIn<Kind::listType>({byHash}), builtIn<Kind::listType>({byUri})));
  EXPECT_FALSE(sameType(byHash, named<Kind::structType>("a.b/c/E")));
  EXPECT_FALSE(sameType(byUri, named<Kind::unionType>(name)));
  // The text is the same, but a scoped name is matched neither with a URI nor with a hash.
  EXPECT_FALSE(sameType(byUri, named<Kind::structType, U::scopedName>(name)));
  EXPECT_FALSE(sameType({}, {}));
  // The kinds agree, so the missing params count as a malformed type and throw rather than give
  // false.
  EXPECT_EQ(problemOf([] { sameType(kStringToI64, builtIn<Kind::mapType>()); }), "Invalid params");
}

TEST(TypeRecords, FullUris) {
  EXPECT_TRUE(builtIn<Kind::listType>({named<Kind::enumType>("a")}).hasFullUris());
  EXPECT_TRUE((named<Kind::typedefType, TypeUri::Type::scopedName>("a").hasFullUris()));
  // The list itself needs no URI; the enumeration inside it makes the whole type fail.
  EXPECT_FALSE((builtIn<Kind::listType>({named<Kind::enumType, TypeUri::Type::scopedName>("a")}).hasFullUris()));
  EXPECT_FALSE(TypeStruct().hasFullUris());
  EXPECT_FALSE(builtIn<Kind::listType>().hasFullUris(true));
  EXPECT_TRUE(kStringToI64.hasFullUris(true, true));
  // The same name passes above, where only the presence of a URI is asked for. A single segment
  // isn't a universal name.
  EXPECT_FALSE(named<Kind::enumType>("a").hasFullUris(false, true));
}

TEST(ProtocolUnions, Names) {
  using P = ProtocolUnion::Type;
  EXPECT_EQ(ProtocolUnion::fromName("Compact"), getStandardProtocol(StandardProtocol::Compact));
  EXPECT_EQ(ProtocolUnion::fromName("Custom"), kNoProtocol);
  EXPECT_EQ(ProtocolUnion::fromName("a.b/c/D").name(), "a.b/c/D");
  // Case matters: "compact" is no standard protocol, so it is tried as a custom name and fails for
  // its single segment.
  EXPECT_EQ(problemOf([] { ProtocolUnion::fromName("compact"); }), "not enough path segments");
  EXPECT_EQ(problemOf([] { protocolOf<P::custom>("a.b").validate(); }), "not enough path segments");
  // Everything without a name of its own reads "Custom", but a standard number outside the
  // enumeration has no name at all.
  const std::pair<ProtocolUnion, const char*> names[] = {{kNoProtocol, "Custom"},
                                                         {protocolOf<P::custom>(""), "Custom"},
                                                         {protocolOf<P::id>(2), "Custom"},
                                                         {protocolOf<P::standard>(StandardProtocol{7}), ""}};
  for (const auto& [protocol, name] : names) EXPECT_EQ(protocol.name(), name);

  for (ProtocolUnion protocol : {protocolOf<P::custom>(""), protocolOf<P::standard>(StandardProtocol::Custom)}) {
    protocol.normalize();
    EXPECT_EQ(protocol, kNoProtocol);
  }
  // An id of 0 is still an id, so normalize must not clear it.
  ProtocolUnion id = protocolOf<P::id>(0);
  id.normalize();
  EXPECT_FALSE(id.isEmpty());

  const auto custom = protocolOf<P::custom>("a"), binary = getStandardProtocol(StandardProtocol::Binary);
  // The two orders disagree on purpose. lessThan compares (0, "a") with (1, ""), so the custom one
  // is first; `<` goes by member id, where standard is 1 and custom is 2.
  EXPECT_TRUE(ProtocolUnion::lessThan(custom, binary) && binary < custom);
  EXPECT_FALSE(ProtocolUnion::lessThan(id, protocolOf<P::id>(1)) || ProtocolUnion::lessThan(protocolOf<P::id>(1), id));
}

// Reads into the record passed in, which lets a test see what a reader leaves untouched. The chain
// is declared before the reader because the reader works on its memory.
template <typename Reader, typename R>
R readAs(std::string_view input, R record = {}) {
  auto chain = chainOf({input});
  Reader reader(chain.get());
  record.read(reader);
  return record;
}

TEST(TypeRecords, WireForms) {
  using P = ProtocolUnion::Type;
  // Writes the record in three protocols, compares with the literals, then reads those same
  // literals back. Both sides of the binary comparisons go through hex, so spaces in the literals
  // don't matter.
  auto check = [](const auto& record, std::string_view compact, std::string_view binary, std::string_view json) {
    using R = std::remove_cvref_t<decltype(record)>;
    auto write = [&](auto& writer) { return record.write(writer); };
    EXPECT_EQ(hex(written<CompactProtocolWriter>(write)), hex(bytes(compact)));
    EXPECT_EQ(hex(written<BinaryProtocolWriter>(write)), hex(bytes(binary)));
    EXPECT_EQ(written<SimpleJSONProtocolWriter>(write), json);
    EXPECT_EQ((readAs<CompactProtocolReader, R>(bytes(compact))), record);
    EXPECT_EQ((readAs<BinaryProtocolReader, R>(bytes(binary))), record);
    EXPECT_EQ((readAs<SimpleJSONProtocolReader, R>(json)), record);
  };
  check(ProtocolUnion(), "00", "00", "{}");
  // In the compact form 15 is a step of 1 in field id with type 5 (i32), 04 is the zigzag form of
  // 2, and 00 ends the record. Binary spells out type 08, id 0001 and all four bytes of the value.
  check(getStandardProtocol(StandardProtocol::Compact), "15 04 00", "08 0001 00000002 00", R"({"standard":2})");
  check(protocolOf<P::custom>("a"), "28 01 61 00", "0b 0002 00000001 61 00", R"({"custom":"a"})");
  // 36 steps to field 3 with type 6 (i64), and zigzag turns -1 into 01.
  check(protocolOf<P::id>(-1), "36 01 00", "0a 0003 ffffffffffffffff 00", R"({"id":-1})");
  // The compression id is written even when it is 0, as 13 00, while its unset fields are left
  // out. Of the zeros after that, one each ends the compression, the compressed record and the
  // union.
  check(compressed({}), "4c 1c 00 1c 13 00 00 00 00", "0c 0004 0c 0001 00 0c 0002 03 0001 00 00 00 00",
        R"({"compressed":{"protocol":{},"compression":{"id":0}}})");
  // The size is unset, so 28 steps by 2 from field 1 to field 3. JSON shows the bytes as base64
  // without padding.
  check(CompressionSpecStruct{{}, 1, {}, ByteString("ab")}, "13 01 28 02 61 62 00",
        "03 0001 01 0b 0003 00000002 61 62 00", R"({"id":1,"compression_parameters":"YWI"})");
  check(CompressionSpecStruct{{}, -1, 3, {}}, "13 ff 16 06 00", "03 0001 ff 0a 0002 0000000000000003 00",
        R"({"id":-1,"uncompressed_data_size_bytes":3})");

  // An emptied box is written as an empty record.
  ProtocolUnion emptied = compressed({});
  emptied.getIf<P::compressed>()->reset();
  EXPECT_EQ(hex(written<CompactProtocolWriter>([&](auto& writer) { return emptied.write(writer); })), "4c0000");
  // Reading that form fills the box with a default record, so an emptied box doesn't come back
  // empty.
  EXPECT_EQ((readAs<CompactProtocolReader, ProtocolUnion>(bytes("4c 00 00"))), compressed({}));
}

TEST(TypeRecords, WhatReadersTakeAndLeave) {
  // i32 params are skipped; fields come in any order.
  EXPECT_EQ((readAs<CompactProtocolReader, TypeStruct>(bytes("29 15 02 0c 02 45 00 00 00"))), kI32);
  // 1c opens the name, dc steps by 13 to exceptionType, and 18 01 61 is its URI "a". After two
  // stops, 19 1c begins a params list of one record, in which 45 selects i32Type and 19 0c is an
  // empty list.
  EXPECT_EQ((readAs<CompactProtocolReader, TypeStruct>(bytes("1c dc 18 01 61 00 00 19 1c 1c 45 00 00 19 0c 00 00"))),
            (TypeStruct{{}, named<Kind::exceptionType>("a").name, {kI32}}));
  // An unknown member leaves a union as it was, in each protocol; a second member is refused.
  const ProtocolUnion id = protocolOf<ProtocolUnion::Type::id>(3);
  // 55 is field 5, which the union doesn't have, so its value is skipped and the earlier id stays.
  EXPECT_EQ((readAs<CompactProtocolReader, ProtocolUnion>(bytes("55 02 00"), id)), id);
  EXPECT_EQ((readAs<SimpleJSONProtocolReader, ProtocolUnion>(R"({"other":[{}]})", id)), id);
  const char* problem = "missing stop marker to terminate a union";
  EXPECT_EQ(problemOf([] { readAs<CompactProtocolReader, ProtocolUnion>(bytes("15 02 18 01 61 00")); }), problem);
  // The unknown member already counts as the one member, so the known one behind it is refused.
  EXPECT_EQ(problemOf([] { readAs<SimpleJSONProtocolReader, ProtocolUnion>(R"({"x":1,"id":2})"); }), problem);
}

}  // namespace
}  // namespace sorvel::type
