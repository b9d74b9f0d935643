/*
 * Builds the type records that tags hand out for the life of the process: an empty one for void,
 * and ones named by a checked URI for records.
 */
#include "sorvel/type/Tags.h"

#include <memory>

#include "sorvel/type/UniversalName.h"

namespace sorvel::type {

const TypeStruct& void_t::typeStruct() {
  static const auto& type = *new TypeStruct;
  return type;
}

const TypeStruct* detail::makeNamedType(TypeName::Type kind, std::string_view uri) {
  validateUniversalName(uri);
  TypeUri name;
  name.emplace<TypeUri::Type::uri>(uri);
  auto type = std::make_unique<TypeStruct>();
  if (kind == TypeName::Type::unionType) {
    type->name.emplace<TypeName::Type::unionType>(std::move(name));
  } else if (kind == TypeName::Type::exceptionType) {
    type->name.emplace<TypeName::Type::exceptionType>(std::move(name));
  } else {
    // Every kind but the two above becomes a struct name.
    type->name.emplace<TypeName::Type::structType>(std::move(name));
  }
  // The caller owns it; RecordTag::typeStruct() keeps it in a static and never frees it.
  return type.release();
}

}  // namespace sorvel::type
