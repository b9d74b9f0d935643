#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <functional>
#include <ostream>
#include <string>
#include <utility>

#include <netinet/in.h>

#include "tavrin/Expected.h"
#include "tavrin/TextRange.h"
#include "tavrin/address/AddressError.h"

namespace tavrin {

class IPv4Address;
class IPv6Address;

// An address and the length of its prefix.
using IPv4Network = std::pair<IPv4Address, uint8_t>;

// One IPv4 address. What can't be read or made throws IPAddressFormatException, unless the function says otherwise.
class IPv4Address {
 public:
  static constexpr size_t kBitCount = 32;
  using Bytes = std::array<uint8_t, 4>;  // the most significant first

  IPv4Address() = default;
  explicit IPv4Address(TextRange text);
  explicit IPv4Address(const in_addr& address);

  static IPv4Address fromNetworkLong(uint32_t address);
  static IPv4Address fromHostLong(uint32_t address);
  static Expected<IPv4Address, IPAddressFormatError> tryParse(TextRange text);
  static bool isValidText(TextRange text) { return tryParse(text).hasValue(); }
  static IPv4Address fromBytes(ByteRange bytes);
  static Expected<IPv4Address, IPAddressFormatError> tryFromBytes(ByteRange bytes);
  Expected<Unit, IPAddressFormatError> trySetFromBytes(ByteRange bytes);
  static uint32_t parseNetworkLong(TextRange text);
  static uint32_t parseHostLong(TextRange text);
  // From "1.0.168.192.in-addr.arpa".
  static IPv4Address fromReverseLookupName(TextRange name);

  static constexpr size_t bitCount() { return kBitCount; }
  const Bytes& bytes() const { return bytes_; }
  // Byte 0 is the most significant. std::invalid_argument beyond 3.
  uint8_t byteAt(size_t index) const;
  in_addr toInAddr() const;
  uint32_t toNetworkLong() const { return toInAddr().s_addr; }
  uint32_t toHostLong() const;

  // The buffer holds at least 15 characters; nothing is terminated. Returns the length.
  size_t writeText(char* buffer) const;
  std::string toText() const;
  void appendText(std::string& out) const;
  void appendText(basic_tvstring& out) const;
  std::string reverseLookupName() const;
  std::string toDebugText() const;

  // ::ffff:a.b.c.d
  IPv6Address toMappedIPv6() const;
  // 2002:aabb:ccdd::
  IPv6Address toSixToFour() const;

  bool inLoopbackRange() const;
  bool inLinkLocalRange() const;
  bool inPrivateRange() const;
  bool inNonroutableRange() const;
  bool inMulticastRange() const;

  static Bytes maskOfLength(size_t length);
  IPv4Address masked(size_t numBits) const;
  // The network must be one of IPv4: "10.0.0.0/8".
  bool isInSubnet(TextRange network) const;
  bool isInSubnetByMask(const IPv4Address& subnet, const Bytes& mask) const;
  // std::invalid_argument for a prefix longer than the address.
  static IPv4Network commonPrefix(const IPv4Network& one, const IPv4Network& two);

  // The same as that of the mapped IPv6 address.
  size_t hashValue() const;

  friend bool operator==(const IPv4Address&, const IPv4Address&) = default;
  friend std::strong_ordering operator<=>(const IPv4Address&, const IPv4Address&) = default;
  friend std::ostream& operator<<(std::ostream& out, const IPv4Address& address) { return out << address.toText(); }

 private:
  explicit IPv4Address(const Bytes& bytes) : bytes_(bytes) {}

  Bytes bytes_{};
};

}  // namespace tavrin

template <>
struct std::hash<tavrin::IPv4Address> {
  size_t operator()(const tavrin::IPv4Address& address) const { return address.hashValue(); }
};
