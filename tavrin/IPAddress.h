#pragma once

#include <cstdint>
#include <functional>
#include <ostream>
#include <string>
#include <utility>
#include <variant>

#include "tavrin/IPv4Address.h"
#include "tavrin/IPv6Address.h"

namespace tavrin {

class IPAddress;

// An address and the length of its prefix.
using IPNetwork = std::pair<IPAddress, uint8_t>;

// Why a network could not be read.
enum class NetworkParseError {
  badDefaultPrefix,
  badFormat,
  badAddress,
  badPrefix,
  prefixTooLong,
};

// An IPv4 address, an IPv6 address, or none yet (AF_UNSPEC). An IPv4 address equals its mapped form ::ffff:a.b.c.d.
// What can't be read throws IPAddressFormatException; what asks for another family than is held, the
// InvalidAddressFamilyException derived from it.
class IPAddress {
 public:
  IPAddress() = default;
  explicit IPAddress(TextRange text);
  explicit IPAddress(const sockaddr* address);
  explicit IPAddress(const in_addr& address) : address_(IPv4Address(address)) {}
  explicit IPAddress(const in6_addr& address) : address_(IPv6Address(address)) {}
  IPAddress(const IPv4Address& address) : address_(address) {}
  IPAddress(const IPv6Address& address) : address_(address) {}

  static IPAddress fromNetworkLong(uint32_t address) { return IPv4Address::fromNetworkLong(address); }
  static IPAddress fromHostLong(uint32_t address) { return IPv4Address::fromHostLong(address); }
  static Expected<IPAddress, IPAddressFormatError> tryParse(TextRange text);
  static Expected<IPAddress, IPAddressFormatError> tryFromSockaddr(const sockaddr* address);
  static bool isValidText(TextRange text) { return IPv4Address::isValidText(text) || IPv6Address::isValidText(text); }
  // 4 or 16 bytes.
  static IPAddress fromBytes(ByteRange bytes);
  static Expected<IPAddress, IPAddressFormatError> tryFromBytes(ByteRange bytes);

  sa_family_t family() const;
  bool isV4() const { return std::holds_alternative<IPv4Address>(address_); }
  bool isV6() const { return std::holds_alternative<IPv6Address>(address_); }
  bool empty() const { return !isV4() && !isV6(); }
  size_t bitCount() const;

  // The address held.
  const IPv4Address& ipv4Value() const;
  const IPv6Address& ipv6Value() const;
  // The same, or the mapped form of the other family.
  IPv4Address toIPv4() const;
  IPv6Address toIPv6() const;

  // Byte 0 and bit 0 are the most significant. std::invalid_argument beyond the end.
  uint8_t byteAt(size_t index) const;
  bool bitAt(size_t index) const;

  std::string toText() const;
  void appendText(std::string& out) const { out += toText(); }
  void appendText(basic_tvstring& out) const { out += toText(); }
  std::string toDebugText() const;
  size_t hashValue() const;

  bool inLoopbackRange() const;
  bool inPrivateRange() const;

  // "10.0.0.0/8". Without a length, the default one applies; -1 stands for all bits. Unless told otherwise, the address
  // loses the bits behind the prefix. parseNetwork() throws std::range_error for a default beyond 255.
  static Expected<IPNetwork, NetworkParseError> tryParseNetwork(TextRange ipSlashCidr, int32_t defaultCidr = -1,
                                                                bool masked = true);
  static IPNetwork parseNetwork(TextRange ipSlashCidr, int32_t defaultCidr = -1, bool masked = true);
  static std::string networkText(const IPNetwork& network);

  // An IPv4 address and a 6to4 address are compared by the IPv4 address that the latter holds.
  bool isInSubnet(const IPAddress& subnet, uint8_t prefixLength) const;
  bool isInSubnet(TextRange network) const;
  bool isInSubnetByMask(const IPAddress& subnet, ByteRange mask) const;
  // std::invalid_argument for networks of different families or none.
  static IPNetwork commonPrefix(const IPNetwork& one, const IPNetwork& two);

  friend bool operator==(const IPAddress& a, const IPAddress& b);
  // IPv4 addresses stand where their mapped forms do; no address comes last.
  friend bool operator<(const IPAddress& a, const IPAddress& b);
  friend std::ostream& operator<<(std::ostream& out, const IPAddress& address) { return out << address.toText(); }

 private:
  [[noreturn]] void throwCannotConvertToV4() const;
  [[noreturn]] void throwCannotConvertToV6() const;
  [[noreturn]] static void throwBitIndexOutOfRange(size_t bitCount, sa_family_t family);
  template <typename V4Mask, typename V6Mask>
  bool isInSubnetWith(const IPAddress& subnet, V4Mask v4Mask, V6Mask v6Mask) const;

  std::variant<std::monostate, IPv4Address, IPv6Address> address_;
};

}  // namespace tavrin

template <>
struct std::hash<tavrin::IPAddress> {
  size_t operator()(const tavrin::IPAddress& address) const { return address.hashValue(); }
};
