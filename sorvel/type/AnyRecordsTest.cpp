/*
 * Checks the conversions between the two records, their order and the text of a type mismatch. The
 * helpers build a type, a lenient record and the message of a thrown error, so that each test can
 * state its case in one line. The strict record is made from the lenient one, as the code under
 * test does it.
 */
#include "sorvel/type/AnyRecords.h"

#include <functional>
#include <string>

#include <gtest/gtest.h>

namespace sorvel::type {
namespace {

TypeStruct i32() {
  TypeStruct type;
  // The chosen alternative alone names the type; its value stays 0, as the debug text below shows.
  type.name.emplace<TypeName::Type::i32Type>();
  return type;
}
SemiAnyStruct semiAny(TypeStruct type, ProtocolUnion protocol, std::string_view data) {
  return {{}, std::move(type), std::move(protocol), std::move(*tavrin::IOBuf::copyBuffer(data))};
}
std::string problemOf(const std::function<void()>& call) {
  try {
    // Another kind of exception is not caught here and fails the test.
    call();
  } catch (const std::runtime_error& problem) {
    return problem.what();
  }
  return "";
}

TEST(AnyRecords, ATypeAndAProtocolMakeAnAny) {
  const ProtocolUnion& compact = getStandardProtocol(StandardProtocol::Compact);
  EXPECT_EQ(problemOf([] { AnyStruct::fromSemiAny({}); }), "SemiAny missing type");
  EXPECT_EQ(problemOf([] { AnyStruct::fromSemiAny(semiAny(i32(), {}, "")); }), "SemiAny missing protocol");
  TypeStruct onlyParams;
  onlyParams.params.resize(1);
  EXPECT_EQ(AnyStruct::fromSemiAny(semiAny(onlyParams, compact, "")).type, onlyParams);

  AnyStruct any = AnyStruct::fromSemiAny(semiAny(i32(), compact, "ab"));
  EXPECT_EQ(any.data.toString(), "ab");
  EXPECT_EQ(SemiAnyStruct::fromAny(any), semiAny(i32(), compact, "ab"));
  EXPECT_EQ(SemiAnyStruct(), semiAny({}, {}, ""));
}

TEST(AnyRecords, OrderByTypeProtocolAndBytes) {
  ProtocolUnion custom, one, two;
  custom.emplace<ProtocolUnion::Type::custom>("a");
  one.emplace<ProtocolUnion::Type::id>(1);
  two.emplace<ProtocolUnion::Type::id>(2);
  const ProtocolUnion& binary = getStandardProtocol(StandardProtocol::Binary);
  // Type outranks protocol and protocol outranks bytes: "c" comes first for its default type, and
  // "b" precedes "a" for its custom protocol.
  const SemiAnyStruct ascending[] = {semiAny({}, binary, "c"), semiAny(i32(), custom, "b"), semiAny(i32(), binary, ""),
                                     semiAny(i32(), binary, "a"), semiAny(i32(), binary, "ab")};
  for (const auto& a : ascending) {
    // Compares each pair both ways and each value with itself. The position in the array, read
    // from the addresses, is the expected answer.
    for (const auto& b : ascending) EXPECT_EQ(a < b, &a < &b);
  }
  // Unequal through their ids, yet the protocols order as 0, so "a" and "b" are not compared.
  const SemiAnyStruct first = semiAny(i32(), one, "a"), second = semiAny(i32(), two, "b");
  EXPECT_FALSE(first == second || first < second || second < first);
}

TEST(AnyRecords, ATypeMismatchShowsBothTypes) {
  EXPECT_EQ(debugString(i32()),
            "TypeStruct {\n"
            "  1: name (struct) = TypeName {\n"
            "    4: i32Type (i32) = 0,\n"
            "  },\n"
            "  2: params (list) = list<struct>[0] {\n"
            "  },\n"
            "}");
  EXPECT_EQ(problemOf([] { throwTypeMismatch({}, i32()); }),
            "Type mismatch. Want: " + debugString({}) + ", Actual: " + debugString(i32()) + ".");
}

}  // namespace
}  // namespace sorvel::type
