#include "tavrin/IPAddress.h"

#include <algorithm>

#include <fmt/format.h>

#include "tavrin/String.h"
#include "tavrin/hash/Mix.h"

namespace tavrin {

IPAddress::IPAddress(TextRange text) {
  auto parsed = tryParse(text);
  if (!parsed) throwException<IPAddressFormatException>("Invalid IP address '" + text.str() + "'");
  *this = *parsed;
}

IPAddress::IPAddress(const sockaddr* address) {
  auto taken = tryFromSockaddr(address);
  if (!address) throwException<IPAddressFormatException>("sockaddr == nullptr");
  if (!taken) throwException<InvalidAddressFamilyException>(address->sa_family);
  *this = *taken;
}

Expected<IPAddress, IPAddressFormatError> IPAddress::tryParse(TextRange text) {
  auto widened = [](auto&& parsed) -> Expected<IPAddress, IPAddressFormatError> {
    if (!parsed) return makeUnexpected(parsed.error());
    return IPAddress(*parsed);
  };
  if (text.view().find(':') != std::string_view::npos) return widened(IPv6Address::tryParse(text));
  if (text.view().find('.') != std::string_view::npos) return widened(IPv4Address::tryParse(text));
  return makeUnexpected(IPAddressFormatError::unsupportedFamily);
}

Expected<IPAddress, IPAddressFormatError> IPAddress::tryFromSockaddr(const sockaddr* address) {
  if (!address) return makeUnexpected(IPAddressFormatError::nullSockaddr);
  switch (address->sa_family) {
    case AF_INET:
      return IPAddress(reinterpret_cast<const sockaddr_in*>(address)->sin_addr);
    case AF_INET6:
      return IPAddress(IPv6Address(*reinterpret_cast<const sockaddr_in6*>(address)));
  }
  return makeUnexpected(IPAddressFormatError::unsupportedFamily);
}

IPAddress IPAddress::fromBytes(ByteRange bytes) {
  auto address = tryFromBytes(bytes);
  if (!address) {
    throwException<IPAddressFormatException>(fmt::format("Invalid address with hex value '{}'", hexlify(bytes)));
  }
  return *address;
}

Expected<IPAddress, IPAddressFormatError> IPAddress::tryFromBytes(ByteRange bytes) {
  if (bytes.size() == 4) return IPAddress(IPv4Address::fromBytes(bytes));
  if (bytes.size() == 16) return IPAddress(IPv6Address::fromBytes(bytes));
  return makeUnexpected(IPAddressFormatError::unsupportedFamily);
}

sa_family_t IPAddress::family() const { return isV4() ? AF_INET : isV6() ? AF_INET6 : AF_UNSPEC; }

size_t IPAddress::bitCount() const { return isV4() ? 32 : isV6() ? 128 : 0; }

const IPv4Address& IPAddress::ipv4Value() const {
  if (!isV4()) throwCannotConvertToV4();
  return *std::get_if<IPv4Address>(&address_);
}

const IPv6Address& IPAddress::ipv6Value() const {
  if (!isV6()) throwCannotConvertToV6();
  return *std::get_if<IPv6Address>(&address_);
}

IPv4Address IPAddress::toIPv4() const { return isV4() ? ipv4Value() : ipv6Value().mappedIPv4(); }

IPv6Address IPAddress::toIPv6() const { return isV6() ? ipv6Value() : ipv4Value().toMappedIPv6(); }

uint8_t IPAddress::byteAt(size_t index) const { return isV4() ? ipv4Value().byteAt(index) : ipv6Value().byteAt(index); }

bool IPAddress::bitAt(size_t index) const {
  if (index >= bitCount()) throwBitIndexOutOfRange(bitCount(), family());
  return byteAt(index / 8) >> (7 - index % 8) & 1;
}

std::string IPAddress::toText() const { return isV4() ? ipv4Value().toText() : isV6() ? ipv6Value().toText() : ""; }

std::string IPAddress::toDebugText() const {
  if (empty()) return "{family:'AF_UNSPEC', addr:'', hash:0}";
  return isV4() ? ipv4Value().toDebugText() : ipv6Value().toDebugText();
}

size_t IPAddress::hashValue() const {
  if (empty()) return hash::fnv1a64<uint64_t>(0);
  return isV4() ? ipv4Value().hashValue() : ipv6Value().hashValue();
}

bool IPAddress::inLoopbackRange() const {
  if (empty()) throwException<InvalidAddressFamilyException>("empty address");
  return isV4() ? ipv4Value().inLoopbackRange() : ipv6Value().inLoopbackRange();
}

bool IPAddress::inPrivateRange() const {
  if (empty()) throwException<InvalidAddressFamilyException>("empty address");
  return isV4() ? ipv4Value().inPrivateRange() : ipv6Value().inPrivateRange();
}

template <typename V4Mask, typename V6Mask>
bool IPAddress::isInSubnetWith(const IPAddress& subnet, V4Mask v4Mask, V6Mask v6Mask) const {
  constexpr auto kSixToFour = IPv6Address::Kind::sixToFour;
  if (bitCount() == subnet.bitCount()) {
    if (isV4()) return ipv4Value().isInSubnetByMask(subnet.ipv4Value(), v4Mask());
    return ipv6Value().isInSubnetByMask(subnet.ipv6Value(), v6Mask());
  }
  if (isV6()) {
    const IPv4Address& network = subnet.ipv4Value();
    return ipv6Value().kind() == kSixToFour && ipv6Value().sixToFourEmbeddedIPv4().isInSubnetByMask(network, v4Mask());
  }
  if (subnet.isV6()) {
    const IPv4Address& address = ipv4Value();
    return subnet.ipv6Value().kind() == kSixToFour &&
           address.isInSubnetByMask(subnet.ipv6Value().sixToFourEmbeddedIPv4(), v4Mask());
  }
  return false;
}

bool IPAddress::isInSubnet(const IPAddress& subnet, uint8_t prefixLength) const {
  return isInSubnetWith(
      subnet, [&] { return IPv4Address::maskOfLength(prefixLength); },
      [&] { return IPv6Address::maskOfLength(prefixLength); });
}

bool IPAddress::isInSubnetByMask(const IPAddress& subnet, ByteRange mask) const {
  // A mask that is too short goes on with zeros.
  auto fitted = [&](auto bytes) {
    std::copy_n(mask.begin(), std::min(mask.size(), bytes.size()), bytes.begin());
    return bytes;
  };
  return isInSubnetWith(
      subnet, [&] { return fitted(IPv4Address::Bytes{}); }, [&] { return fitted(IPv6Address::Bytes{}); });
}

IPNetwork IPAddress::commonPrefix(const IPNetwork& one, const IPNetwork& two) {
  if (one.first.family() != two.first.family()) {
    throwException<std::invalid_argument>(
        fmt::format("Can't compute longest common prefix between addresses of differentfamilies. Passed: {} and {}",
                    familyName(one.first.family()), familyName(two.first.family())));
  }
  if (one.first.isV4()) {
    return IPv4Address::commonPrefix({one.first.ipv4Value(), one.second}, {two.first.ipv4Value(), two.second});
  }
  if (one.first.isV6()) {
    return IPv6Address::commonPrefix({one.first.ipv6Value(), one.second}, {two.first.ipv6Value(), two.second});
  }
  throwException<std::invalid_argument>("Unknown address family");
}

bool operator==(const IPAddress& a, const IPAddress& b) {
  if (a.isV6() && b.isV4()) return b == a;
  if (a.isV4() && b.isV6()) return b.ipv6Value().isMappedIPv4() && b.ipv6Value().mappedIPv4() == a.ipv4Value();
  return a.address_ == b.address_;
}

bool operator<(const IPAddress& a, const IPAddress& b) {
  if (a.empty() || b.empty()) return !a.empty();
  if (a.isV4() && b.isV4()) return a.ipv4Value() < b.ipv4Value();
  return a.toIPv6() < b.toIPv6();
}

void IPAddress::throwCannotConvertToV4() const {
  throwException<InvalidAddressFamilyException>(
      fmt::format("Can't convert address with family {} to AF_INET address", familyName(family())));
}

void IPAddress::throwCannotConvertToV6() const {
  throwException<InvalidAddressFamilyException>(
      fmt::format("Can't convert address with family {} to AF_INET6 address", familyName(family())));
}

void IPAddress::throwBitIndexOutOfRange(size_t bitCount, sa_family_t family) {
  throwException<std::invalid_argument>(
      fmt::format("Bit index must be < {} for addresses of type: {}", bitCount, familyName(family)));
}

}  // namespace tavrin
