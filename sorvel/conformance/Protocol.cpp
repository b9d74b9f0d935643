/*
 * Converts protocols between names, records and the Protocol value that serializers are keyed by.
 * A custom name, when there is one, takes precedence over the standard value in both name() and
 * toStruct().
 */
#include "sorvel/conformance/Protocol.h"

#include <array>

#include "sorvel/EnumLookup.h"
#include "sorvel/type/UniversalName.h"

namespace sorvel::conformance {

using type::StandardProtocol;

Protocol Protocol::fromName(std::string_view name) {
  Protocol result;
  // For any other name `standard` stays at its zero value, which is Custom.
  if (!findValue(name, result.standard)) {
    type::validateUniversalName(name);
    result.custom = name;
  }
  return result;
}

Protocol Protocol::fromStruct(const type::ProtocolStruct& record) {
  Protocol result{record.standard, {}};
  // A custom name beside another standard protocol is dropped.
  if (record.standard == StandardProtocol::Custom) result.custom = record.custom.valueOr({});
  return result;
}

// Compact is what a record without any field says.
type::ProtocolStruct Protocol::toStruct() const {
  type::ProtocolStruct result;
  if (!custom.empty()) {
    result.custom = custom;
  } else if (standard != StandardProtocol::Compact) {
    result.standard = standard;
  }
  return result;
}

std::string_view Protocol::name() const {
  std::string_view result = custom;
  if (result.empty()) findName(standard, result);
  return result;
}

void Protocol::validate() const {
  if (!custom.empty()) type::validateUniversalName(custom);
}

const Protocol& standardProtocol(StandardProtocol protocol) {
  // Indexed by the enum's number, so the order must follow the enum; at() throws std::out_of_range
  // beyond it. The array is never freed, which keeps references valid even while static objects
  // are destroyed.
  static const auto& protocols = *new std::array<Protocol, 5>{{{StandardProtocol::Custom, {}},
                                                               {StandardProtocol::Binary, {}},
                                                               {StandardProtocol::Compact, {}},
                                                               {StandardProtocol::Json, {}},
                                                               {StandardProtocol::SimpleJson, {}}}};
  return protocols.at(static_cast<size_t>(protocol));
}

}  // namespace sorvel::conformance
