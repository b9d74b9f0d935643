#pragma once

#include <stdexcept>
#include <string>

#include <sys/socket.h>

#include "tavrin/Exceptions.h"

namespace tavrin {

// Why an address could not be read, where that is told without throwing.
enum class IPAddressFormatError {
  invalidAddress,     // not an address of the family that was tried
  unsupportedFamily,  // looks like no family at all, or is of another one
  nullSockaddr,
};

class IPAddressFormatException : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

namespace detail {
const char* familyNameOrNull(sa_family_t family);
}

// "AF_INET", "AF_INET6", "AF_UNIX", "AF_UNSPEC"; "sa_family_t(n)" for the others.
std::string familyName(sa_family_t family);

class InvalidAddressFamilyException : public IPAddressFormatException {
 public:
  using IPAddressFormatException::IPAddressFormatException;
  explicit InvalidAddressFamilyException(sa_family_t family)
      : IPAddressFormatException("Address family " + familyName(family) + " is not AF_INET or AF_INET6") {}
};

}  // namespace tavrin
