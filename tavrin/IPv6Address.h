#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <functional>
#include <optional>
#include <ostream>
#include <string>
#include <utility>

#include <netinet/in.h>

#include "tavrin/Expected.h"
#include "tavrin/IPv4Address.h"
#include "tavrin/TextRange.h"
#include "tavrin/address/AddressError.h"
#include "tavrin/address/EthernetAddress.h"

namespace tavrin {

// An address and the length of its prefix.
using IPv6Network = std::pair<IPv6Address, uint8_t>;

// One IPv6 address and, for a link's own addresses, the interface it belongs to (its scope; 0 for none).
// What can't be read or made throws IPAddressFormatException, unless the function says otherwise.
class IPv6Address {
 public:
  static constexpr size_t kBitCount = 128;
  using Bytes = std::array<uint8_t, 16>;  // the most significant first

  enum class Kind { teredo, sixToFour, ordinary };

  IPv6Address() = default;
  // "fe80::1%eth0", in brackets or without.
  explicit IPv6Address(TextRange text);
  explicit IPv6Address(const sockaddr_in6& address);
  explicit IPv6Address(const in6_addr& address);
  explicit IPv6Address(const Bytes& bytes) : bytes_(bytes) {}

  // fe80:: with the interface identifier made from the MAC address.
  static IPv6Address linkLocalFor(const EthernetAddress& mac);
  static Expected<IPv6Address, IPAddressFormatError> tryParse(TextRange text);
  static bool isValidText(TextRange text) { return tryParse(text).hasValue(); }
  static IPv6Address fromBytes(ByteRange bytes);
  static Expected<IPv6Address, IPAddressFormatError> tryFromBytes(ByteRange bytes);
  Expected<Unit, IPAddressFormatError> trySetFromBytes(ByteRange bytes);
  // From the 32 labels and ".ip6.arpa".
  static IPv6Address fromReverseLookupName(TextRange name);

  static constexpr size_t bitCount() { return kBitCount; }
  const Bytes& bytes() const { return bytes_; }
  // Byte 0 is the most significant. std::invalid_argument beyond 15.
  uint8_t byteAt(size_t index) const;
  in6_addr toIn6Addr() const;
  uint32_t scope() const { return scope_; }

  // The short form, with "%" and the interface's name or number where there is a scope.
  std::string toText() const;
  void appendText(std::string& out) const;
  void appendText(basic_tvstring& out) const;
  // All eight groups of four digits, without the scope: always 39 characters.
  std::string toFullText() const;
  void appendFullText(std::string& out) const;
  size_t writeFullText(char* buffer) const;
  std::string reverseLookupName() const;
  std::string toDebugText() const;

  bool isMappedIPv4() const;
  IPv4Address mappedIPv4() const;
  Kind kind() const;
  // std::runtime_error for another kind of address.
  IPv4Address sixToFourEmbeddedIPv4() const;
  // The MAC address that the interface identifier was made from; the first form only for link-local addresses.
  std::optional<EthernetAddress> linkLocalMac() const;
  std::optional<EthernetAddress> eui64Mac() const;
  IPv6Address solicitedNodeAddress() const;

  bool inLinkLocalRange() const;
  bool inLoopbackRange() const;
  bool inPrivateRange() const;
  bool inRoutableRange() const;
  bool inMulticastRange() const;
  uint8_t multicastScope() const { return bytes_[1] & 0xf; }
  uint8_t multicastFlags() const { return bytes_[1] >> 4; }
  bool isAllNodesMulticast() const;

  static Bytes maskOfLength(size_t length);
  // Without the scope.
  IPv6Address masked(size_t numBits) const;
  // The network must be one of IPv6: "fe80::/64".
  bool isInSubnet(TextRange network) const;
  bool isInSubnetByMask(const IPv6Address& subnet, const Bytes& mask) const;
  bool matchesLeadingBytes(const std::array<uint8_t, 2>& leading, size_t numBits) const;
  // std::invalid_argument for a prefix longer than the address.
  static IPv6Network commonPrefix(const IPv6Network& one, const IPv6Network& two);

  // Without the scope; a mapped IPv4 address hashes like that one.
  size_t hashValue() const;

  friend bool operator==(const IPv6Address&, const IPv6Address&) = default;
  friend std::strong_ordering operator<=>(const IPv6Address&, const IPv6Address&) = default;
  friend std::ostream& operator<<(std::ostream& out, const IPv6Address& address) { return out << address.toText(); }

 private:
  Bytes bytes_{};
  uint32_t scope_ = 0;
};

}  // namespace tavrin

template <>
struct std::hash<tavrin::IPv6Address> {
  size_t operator()(const tavrin::IPv6Address& address) const { return address.hashValue(); }
};
