/*
 * Turns a TypeId into text by walking down its parts. name() picks the form by kind; for a
 * container it goes through partName, which calls name() on the part again, so the recursion ends
 * at a primitive, at a user-defined name or with an exception. The constants at the end are
 * ready-made ids of the primitive kinds.
 */
#include "sorvel/type/TypeId.h"

#include <stdexcept>

#include "sorvel/EnumLookup.h"
#include "tavrin/Exceptions.h"

namespace sorvel::type_system {
namespace {

// The text of a type that another one is made of.
std::string partName(const Boxed<TypeId>& part, const char* whole, const char* role) {
  // A container made without a part, as by TypeId::of<Kind::listType>(), has a null box and fails
  // here. A box that holds an empty TypeId passes and throws in name() instead.
  if (!part) {
    tavrin::throwException<std::runtime_error>(
        fmt::format("TypeId::{} does not contain {} type. This indicates invalid schema information.", whole, role));
  }
  return part.get()->name();
}

}  // namespace

std::string_view TypeId::kindName() const {
  std::string_view name = "empty";
  findName(getType(), name);
  return name;
}

void TypeId::throwInactiveKind(std::string_view actualKind) {
  tavrin::throwException<std::runtime_error>(
      fmt::format("tried to access TypeId with inactive kind, actual kind was: {}", actualKind));
}

std::string TypeId::name() const {
  switch (getType()) {
    case Kind::userDefinedType:
      return get<Kind::userDefinedType>();
    case Kind::listType:
      return fmt::format("list<{}>", partName(get<Kind::listType>().elementType, "List", "an element"));
    case Kind::setType:
      return fmt::format("set<{}>", partName(get<Kind::setType>().elementType, "Set", "an element"));
    case Kind::mapType: {
      const MapTypeId& map = get<Kind::mapType>();
      // Built before the key, so a map that lacks both reports the missing value.
      std::string value = partName(map.valueType, "Map", "a value");
      return fmt::format("map<{}, {}>", partName(map.keyType, "Map", "a key"), value);
    }
    default:
      // Has to come before the cut below, which takes for granted that the kind's name ends in
      // "Type".
      if (isEmpty()) tavrin::throwException<std::runtime_error>("tried to access empty TypeId");
      // "i32Type" is i32.
      std::string_view name = kindName();
      return std::string(name.substr(0, name.size() - std::string_view("Type").size()));
  }
}

using Kind = TypeId::Kind;
const TypeId kBoolTypeId = TypeId::of<Kind::boolType>();
const TypeId kByteTypeId = TypeId::of<Kind::byteType>();
const TypeId kI16TypeId = TypeId::of<Kind::i16Type>();
const TypeId kI32TypeId = TypeId::of<Kind::i32Type>();
const TypeId kI64TypeId = TypeId::of<Kind::i64Type>();
const TypeId kFloatTypeId = TypeId::of<Kind::floatType>();
const TypeId kDoubleTypeId = TypeId::of<Kind::doubleType>();
const TypeId kStringTypeId = TypeId::of<Kind::stringType>();
const TypeId kBinaryTypeId = TypeId::of<Kind::binaryType>();
const TypeId kAnyTypeId = TypeId::of<Kind::anyType>();

}  // namespace sorvel::type_system
