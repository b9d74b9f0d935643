#pragma once

#include <cstdint>
#include <set>
#include <span>
#include <string>
#include <string_view>

#include "sorvel/metadata/Record.h"
#include "sorvel/type/Domain.h"

namespace sorvel {

// Introduces a C++ type to the registry of types that Any values may carry.
struct SorvelTypeInfo : Record<SorvelTypeInfo> {
  std::string uri;
  std::set<std::string> altUris;  // further names of the same type
  // Size of the hash prefix that names the type in Any values: 16 when absent; with 0 they carry the URI.
  Field<int8_t> typeHashBytes;
  static constexpr std::string_view kTypeUri = type::kUri<"/sorvel/SorvelTypeInfo">;
  static constexpr auto fields() {
    return fieldList("SorvelTypeInfo", field<1>("uri", &SorvelTypeInfo::uri),
                     field<2>("altUris", &SorvelTypeInfo::altUris),
                     field<3>("typeHashBytes", &SorvelTypeInfo::typeHashBytes));
  }

  // Throws std::invalid_argument for names or sizes that break the rules.
  void validate() const;
};

namespace conformance {

// The first name is the type's URI, the others are alternatives. A size of -1 leaves typeHashBytes absent.
SorvelTypeInfo createSorvelTypeInfo(std::span<const std::string_view> names, int8_t typeHashBytes = -1);

}  // namespace conformance
}  // namespace sorvel
