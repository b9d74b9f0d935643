#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "sorvel/type/TypeRecords.h"

namespace sorvel::conformance {

// A standard protocol, or a custom one by its universal name; `standard` is then Custom.
struct Protocol {
  type::StandardProtocol standard{};
  std::string custom;

  // A standard protocol's name, or that of a custom one; std::invalid_argument when it can't be either.
  static Protocol fromName(std::string_view name);
  static Protocol fromStruct(const type::ProtocolStruct& record);
  type::ProtocolStruct toStruct() const;

  // Nothing for a number that no standard protocol has.
  std::string_view name() const;
  // Throws std::invalid_argument for a custom name that isn't a universal name.
  void validate() const;

  friend auto operator<=>(const Protocol&, const Protocol&) = default;
};

// Without a custom name; the same object for the life of the process.
const Protocol& standardProtocol(type::StandardProtocol protocol);

}  // namespace sorvel::conformance

template <>
struct std::hash<sorvel::conformance::Protocol> {
  size_t operator()(const sorvel::conformance::Protocol& protocol) const noexcept {
    return std::hash<std::string>()(protocol.custom) + std::hash<int32_t>()(static_cast<int32_t>(protocol.standard));
  }
};
