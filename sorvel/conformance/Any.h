#pragma once

#include <string>

#include "sorvel/conformance/Protocol.h"
#include "sorvel/metadata/Record.h"
#include "sorvel/type/TypeRecords.h"
#include "tavrin/TvString.h"

namespace sorvel::conformance {

// A value of a registered type in serialized form. Its type is named by URI, or by a prefix of that URI's hash.
struct Any : Record<Any> {
  Field<std::string> type;
  Field<tavrin::basic_tvstring> typeHashPrefixSha2_256;
  Field<type::StandardProtocol> protocol;  // Compact when absent
  Field<std::string> customProtocol;       // with protocol Custom
  BufferChain data;
  static constexpr auto fields() {
    return fieldList("Any", field<1>("type", &Any::type),
                     field<2>("typeHashPrefixSha2_256", &Any::typeHashPrefixSha2_256),
                     field<3>("protocol", &Any::protocol), field<4>("customProtocol", &Any::customProtocol),
                     field<5>("data", &Any::data));
  }
};

Protocol getProtocol(const Any& any);
bool hasProtocol(const Any& any, const Protocol& protocol);
void setProtocol(Any& any, const Protocol& protocol);
// Throws std::invalid_argument for names that aren't universal names.
void validateAny(const Any& any);

}  // namespace sorvel::conformance
