#pragma once

#include <string_view>

namespace sorvel::type {

// The organisation's domain, first part of every type URI.
inline constexpr std::string_view kUriDomain = "sorvel.example";

}  // namespace sorvel::type
