#pragma once

#include <map>
#include <string>

namespace sorvel {

// Headers and other text pairs. A tree, not a hash table: keys that a peer chose to collide can't make it slow.
using StringMap = std::map<std::string, std::string>;

}  // namespace sorvel
