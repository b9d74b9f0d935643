/*
 * Tests the text, the order, the copies and the moves of TypeId values. Small helpers build lists
 * and user-defined types, and nameOf gives either a type's text or the message of the exception,
 * so that complete and incomplete types share one table.
 */
#include "sorvel/type/TypeId.h"

#include <string>

#include <gtest/gtest.h>

namespace sorvel::type_system {
namespace {

using Kind = TypeId::Kind;

// The first {} is the Record base. An empty TypeId given as the element ends up inside the box; it
// doesn't leave the box null.
TypeId list(TypeId element) { return TypeId::of<Kind::listType>(ListTypeId{{}, std::move(element)}); }
TypeId named(std::string uri) { return TypeId::of<Kind::userDefinedType>(std::move(uri)); }

// Goes through fmt, so the formatter is tested along with name().
std::string nameOf(const TypeId& type) {
  try {
    return fmt::format("{}", type);
  } catch (const std::runtime_error& problem) {
    return problem.what();
  }
}

TEST(TypeId, Names) {
  // A user-defined name comes out as it stands, even when it is empty; name() doesn't check it as
  // a URI.
  const std::pair<TypeId, const char*> cases[] = {
      {kBoolTypeId, "bool"},
      {kAnyTypeId, "any"},
      {named("a.b/c/D"), "a.b/c/D"},
      {named(""), ""},
      {TypeId::of<Kind::mapType>(MapTypeId{{}, kI32TypeId, list(kStringTypeId)}), "map<i32, list<string>>"},
      {TypeId::of<Kind::setType>(SetTypeId{{}, kDoubleTypeId}), "set<double>"},
      {{}, "tried to access empty TypeId"},
      {list({}), "tried to access empty TypeId"},
      {TypeId::of<Kind::listType>(),
       "TypeId::List does not contain an element type. This indicates invalid schema information."},
      {TypeId::of<Kind::setType>(),
       "TypeId::Set does not contain an element type. This indicates invalid schema information."},
      {TypeId::of<Kind::mapType>(),
       "TypeId::Map does not contain a value type. This indicates invalid schema information."},
      {TypeId::of<Kind::mapType>(MapTypeId{{}, {}, kBoolTypeId}),
       "TypeId::Map does not contain a key type. This indicates invalid schema information."},
  };
  for (const auto& [type, name] : cases) EXPECT_EQ(nameOf(type), name);
  EXPECT_EQ(MapTypeId::getFieldName(2), "valueType");
  EXPECT_EQ(I16TypeId::kTypeUri, "sorvel.example/sorvel/type_system/I16TypeId");
}

TEST(TypeId, OrderCopiesAndMoves) {
  // Kinds come first, with empty lowest, then contents: "a" before "ab", and a list with a null
  // box before one whose box holds an empty TypeId.
  const TypeId ascending[] = {{},         kBoolTypeId,       kAnyTypeId,
                              named("a"), named("ab"),       TypeId::of<Kind::listType>(),
                              list({}),   list(kBoolTypeId), TypeId::of<Kind::setType>()};
  for (const auto& a : ascending) {
    for (const auto& b : ascending) {
      // All are elements of one array, so addresses rise with the index: a must be less than b
      // just when it stands earlier.
      EXPECT_EQ(a < b, &a < &b);
      EXPECT_EQ(a == b, &a == &b);
    }
  }
  TypeId original = list(list(kI64TypeId)), copy = original;
  *copy.get<Kind::listType>().elementType.get() = kByteTypeId;
  // If the copy shared its box with the original, this would be list<byte>.
  EXPECT_EQ(nameOf(original), "list<list<i64>>");
  // Each takes its own inner part.
  original = std::move(*original.get<Kind::listType>().elementType.get());
  EXPECT_EQ(nameOf(original), "list<i64>");
  const MapTypeId inner{{}, kBoolTypeId, named("a.b/c/D")};
  MapTypeId map{{}, TypeId::of<Kind::mapType>(inner), kBoolTypeId};
  // The new value lies inside the key that the assignment replaces. It survives because operator=
  // takes its argument by value and so has a full copy before the old key goes.
  map = map.keyType.get()->get<Kind::mapType>();
  EXPECT_EQ(map, inner);
  TypeId moved = std::move(original);
  // A moved-from TypeId is empty; it doesn't keep its old kind.
  EXPECT_TRUE(original.isEmpty());
  try {
    moved.get<Kind::boolType>();
    FAIL();
  } catch (const std::runtime_error& problem) {
    EXPECT_STREQ(problem.what(), "tried to access TypeId with inactive kind, actual kind was: listType");
  }
}

}  // namespace
}  // namespace sorvel::type_system
