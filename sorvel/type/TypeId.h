/*
 * Holds a type as a value that can be compared, copied and printed. TypeId is a union with one
 * member per kind: primitives are records without fields, a user-defined type is a plain string,
 * and lists, sets and maps hold their parts boxed. Each part is again a TypeId, so types nest.
 * get() checks the kind before it hands out a member, and name() gives the text that the fmt
 * formatter prints.
 */
#pragma once

#include <string>
#include <string_view>

#include <fmt/format.h>

#include "sorvel/metadata/Record.h"
#include "sorvel/type/Domain.h"

// Types by kind, as values: "map<i32, list<string>>".
namespace sorvel::type_system {

// Declared ahead because the containers below refer to it while it lists them as its members; the
// boxes break that circle.
class TypeId;

// A default-made list has a null box. That is not the same as a box with an empty TypeId: the two
// compare unequal, and name() fails with different messages.
struct ListTypeId : Record<ListTypeId> {
  Boxed<TypeId> elementType;
  static constexpr std::string_view kTypeUri = type::kUri<"/sorvel/type_system/ListTypeId">;
  static constexpr auto fields() { return fieldList("ListTypeId", field<1>("elementType", &ListTypeId::elementType)); }
};
struct SetTypeId : Record<SetTypeId> {
  Boxed<TypeId> elementType;
  static constexpr std::string_view kTypeUri = type::kUri<"/sorvel/type_system/SetTypeId">;
  static constexpr auto fields() { return fieldList("SetTypeId", field<1>("elementType", &SetTypeId::elementType)); }
};
struct MapTypeId : Record<MapTypeId> {
  Boxed<TypeId> keyType;
  Boxed<TypeId> valueType;

  MapTypeId() = default;
  // The unnamed Record stands for the base class, so MapTypeId{{}, key, value} is written just
  // like the aggregate ListTypeId{{}, element}.
  MapTypeId(Record, Boxed<TypeId> key, Boxed<TypeId> value) : keyType(std::move(key)), valueType(std::move(value)) {}
  MapTypeId(const MapTypeId&) = default;
  // The assignment operator declared below keeps the compiler from supplying a move constructor,
  // so it is asked for here.
  MapTypeId(MapTypeId&&) = default;
  // As in Boxed: the other one may lie inside this one.
  MapTypeId& operator=(MapTypeId other) { return swap(other), *this; }

  static constexpr std::string_view kTypeUri = type::kUri<"/sorvel/type_system/MapTypeId">;
  static constexpr auto fields() {
    return fieldList("MapTypeId", field<1>("keyType", &MapTypeId::keyType),
                     field<2>("valueType", &MapTypeId::valueType));
  }
};

// Without fields, the kind alone tells such types apart. The name given serves both as the
// record's name and as the last segment of its URI.
#define SORVEL_PRIMITIVE_TYPE_ID(Name)                                                     \
  struct Name : Record<Name> {                                                             \
    static constexpr std::string_view kTypeUri = type::kUri<"/sorvel/type_system/" #Name>; \
    static constexpr auto fields() { return fieldList(#Name); }                            \
  }
SORVEL_PRIMITIVE_TYPE_ID(BoolTypeId);
SORVEL_PRIMITIVE_TYPE_ID(ByteTypeId);
SORVEL_PRIMITIVE_TYPE_ID(I16TypeId);
SORVEL_PRIMITIVE_TYPE_ID(I32TypeId);
SORVEL_PRIMITIVE_TYPE_ID(I64TypeId);
SORVEL_PRIMITIVE_TYPE_ID(FloatTypeId);
SORVEL_PRIMITIVE_TYPE_ID(DoubleTypeId);
SORVEL_PRIMITIVE_TYPE_ID(StringTypeId);
SORVEL_PRIMITIVE_TYPE_ID(BinaryTypeId);
SORVEL_PRIMITIVE_TYPE_ID(AnyTypeId);
#undef SORVEL_PRIMITIVE_TYPE_ID

// The member types stand in the order of the numbered kinds below: std::string is the eleventh,
// and userDefinedType is 11.
class TypeId : public Union<TypeId, BoolTypeId, ByteTypeId, I16TypeId, I32TypeId, I64TypeId, FloatTypeId, DoubleTypeId,
                            StringTypeId, BinaryTypeId, AnyTypeId, std::string, ListTypeId, SetTypeId, MapTypeId> {
 public:
  static constexpr std::string_view kClassName = "TypeId";
  static constexpr std::string_view kTypeUri = type::kUri<"/sorvel/type_system/TypeId">;
  SORVEL_MEMBER_TYPES(boolType = 1, byteType = 2, i16Type = 3, i32Type = 4, i64Type = 5, floatType = 6, doubleType = 7,
                      stringType = 8, binaryType = 9, anyType = 10, userDefinedType = 11, listType = 12, setType = 13,
                      mapType = 14);
  using Kind = Type;

  void reset() noexcept { clear(); }

  // Throw std::runtime_error that names the actual kind when it is another one.
  template <Kind kind>
  auto& get() {
    if (getType() != kind) throwInactiveKind(kindName());
    // Qualified, because a plain get would call this function again.
    return Union::get<kind>();
  }
  template <Kind kind>
  const auto& get() const {
    // The cast lets both versions share one check; the member goes out as const again.
    return const_cast<TypeId*>(this)->get<kind>();
  }

  // The type as text. std::runtime_error when it, or a type it is made of, is missing.
  std::string name() const;

  [[noreturn]] static void throwInactiveKind(std::string_view actualKind);

 private:
  std::string_view kindName() const;
};

// These are set up while the program loads, so the initializer of a global in another file may run
// before them.
extern const TypeId kBoolTypeId;
extern const TypeId kByteTypeId;
extern const TypeId kI16TypeId;
extern const TypeId kI32TypeId;
extern const TypeId kI64TypeId;
extern const TypeId kFloatTypeId;
extern const TypeId kDoubleTypeId;
extern const TypeId kStringTypeId;
extern const TypeId kBinaryTypeId;
extern const TypeId kAnyTypeId;

}  // namespace sorvel::type_system

template <>
struct fmt::formatter<sorvel::type_system::TypeId> : fmt::formatter<std::string_view> {
  template <typename Context>
  auto format(const sorvel::type_system::TypeId& type, Context& context) const {
    // The string formatter does the layout, so "{:>6}" prints bool with two spaces before it. An
    // incomplete type makes name() throw, and the exception passes through to the caller of fmt.
    return fmt::formatter<std::string_view>::format(type.name(), context);
  }
};
