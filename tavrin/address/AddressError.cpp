/*
 * Names socket address families: a lookup knows four and gives null for others, which the text
 * form replaces with the number, so 200 reads "sa_family_t(200)".
 */
#include "tavrin/address/AddressError.h"

#include <fmt/format.h>

namespace tavrin {

const char* detail::familyNameOrNull(sa_family_t family) {
  switch (family) {
    case AF_UNSPEC:
      return "AF_UNSPEC";
    case AF_UNIX:
      return "AF_UNIX";
    case AF_INET:
      return "AF_INET";
    case AF_INET6:
      return "AF_INET6";
  }
  return nullptr;
}

std::string familyName(sa_family_t family) {
  const char* name = detail::familyNameOrNull(family);
  return name ? name : fmt::format("sa_family_t({})", family);
}

}  // namespace tavrin
