/*
 * Builds and checks the description of a C++ type in two separate steps: createSorvelTypeInfo
 * takes names and size as they come, and only validate() judges them.
 */
#include "sorvel/type/TypeInfo.h"

#include <stdexcept>

#include "sorvel/type/UniversalName.h"
#include "tavrin/Exceptions.h"

namespace sorvel {

void SorvelTypeInfo::validate() const {
  type::validateUniversalName(uri);
  for (const std::string& alternative : altUris) type::validateUniversalName(alternative);
  // The set already rules out repeats among the alternatives, so just the main URI can clash with
  // one.
  if (altUris.contains(uri)) tavrin::throwException<std::invalid_argument>("duplicate uri: " + uri);
  if (typeHashBytes) type::checkHashBytes(*typeHashBytes, type::kMinHashBytes);
}

SorvelTypeInfo conformance::createSorvelTypeInfo(std::span<const std::string_view> names, int8_t typeHashBytes) {
  if (names.empty()) tavrin::throwException<std::invalid_argument>("At least one name must be provided.");
  SorvelTypeInfo info;
  info.uri = names.front();
  for (std::string_view name : names.subspan(1)) info.altUris.emplace(name);
  if (typeHashBytes != -1) info.typeHashBytes = typeHashBytes;
  return info;
}

}  // namespace sorvel
