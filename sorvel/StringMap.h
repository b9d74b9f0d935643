#pragma once

#include <string>
#include <unordered_map>

namespace sorvel {

// Headers and other text pairs.
using StringMap = std::unordered_map<std::string, std::string>;

}  // namespace sorvel
