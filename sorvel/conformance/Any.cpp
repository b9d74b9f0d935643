#include "sorvel/conformance/Any.h"

#include "sorvel/type/UniversalName.h"

namespace sorvel::conformance {

using type::StandardProtocol;

Protocol getProtocol(const Any& any) {
  Protocol result{any.protocol.valueOr(StandardProtocol::Compact), {}};
  if (result.standard == StandardProtocol::Custom) result.custom = any.customProtocol.valueOr({});
  return result;
}

bool hasProtocol(const Any& any, const Protocol& protocol) {
  const Protocol own = getProtocol(any);
  // A custom name tells all: the other one's number isn't looked at. Nor is its name, where a number tells all.
  if (own.standard != StandardProtocol::Custom) return own.standard == protocol.standard;
  return own.custom.empty() ? own == protocol : own.custom == protocol.custom;
}

void setProtocol(Any& any, const Protocol& protocol) {
  any.protocol.reset();
  any.customProtocol.reset();
  if (protocol.standard != StandardProtocol::Compact) any.protocol = protocol.standard;
  if (protocol.standard == StandardProtocol::Custom) any.customProtocol = protocol.custom;
}

void validateAny(const Any& any) {
  for (const auto* name : {&any.type, &any.customProtocol}) {
    if (*name && !(*name)->empty()) type::validateUniversalName(**name);
  }
}

}  // namespace sorvel::conformance
