/*
 * Implements an address of either family on top of a variant: methods ask which family is held and
 * pass the work to that class. Text, sockaddr, bytes and network text each have a try function
 * that returns an error value and a counterpart that calls it and throws. An empty address has
 * family AF_UNSPEC and 0 bits; some methods have an answer for it, while others throw, often
 * because ipv4Value() or ipv6Value() finds the wrong family. The subnet tests share
 * isInSubnetWith(), which builds a mask only for the family it compares.
 */
#include "tavrin/IPAddress.h"

#include <algorithm>
#include <limits>
#include <optional>

#include <fmt/format.h>

#include "tavrin/Conv.h"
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
  // This check must stay ahead of the next one, which reads the family through the pointer.
  if (!address) throwException<IPAddressFormatException>("sockaddr == nullptr");
  if (!taken) throwException<InvalidAddressFamilyException>(address->sa_family);
  *this = *taken;
}

Expected<IPAddress, IPAddressFormatError> IPAddress::tryParse(TextRange text) {
  auto widened = [](auto&& parsed) -> Expected<IPAddress, IPAddressFormatError> {
    if (!parsed) return makeUnexpected(parsed.error());
    return IPAddress(*parsed);
  };
  // The colon is looked for first because IPv6 text may also contain dots, as in ::ffff:1.2.3.4.
  if (text.view().find(':') != std::string_view::npos) return widened(IPv6Address::tryParse(text));
  if (text.view().find('.') != std::string_view::npos) return widened(IPv4Address::tryParse(text));
  return makeUnexpected(IPAddressFormatError::unsupportedFamily);
}

Expected<IPAddress, IPAddressFormatError> IPAddress::tryFromSockaddr(const sockaddr* address) {
  if (!address) return makeUnexpected(IPAddressFormatError::nullSockaddr);
  // The family decides which structure the memory is read as, so the caller must provide all of
  // sockaddr_in or sockaddr_in6, not just the generic header.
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

// The length alone decides the family; the content of the bytes plays no part.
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

// An empty address ends up in ipv6Value() and throws InvalidAddressFamilyException; toIPv6() does
// the same through ipv4Value().
IPv4Address IPAddress::toIPv4() const { return isV4() ? ipv4Value() : ipv6Value().mappedIPv4(); }

IPv6Address IPAddress::toIPv6() const { return isV6() ? ipv6Value() : ipv4Value().toMappedIPv6(); }

uint8_t IPAddress::byteAt(size_t index) const { return isV4() ? ipv4Value().byteAt(index) : ipv6Value().byteAt(index); }

bool IPAddress::bitAt(size_t index) const {
  // An empty address has 0 bits, so each index is refused here, before byteAt() is asked.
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

namespace {

struct NetworkPieces {
  TextRange address;
  std::optional<TextRange> length;
};

NetworkPieces networkPieces(TextRange text) {
  const size_t slash = text.view().find('/');
  if (slash == std::string_view::npos) return {text, {}};
  return {text.subpiece(0, slash), text.subpiece(slash + 1)};
}

// The length chosen where the text has none.
uint8_t defaultLength(const IPAddress& address, int32_t defaultCidr) {
  // Any negative default means all bits. The cast loses nothing as long as the default is at most
  // 255, which tryParseNetwork() checks first.
  return static_cast<uint8_t>(defaultCidr < 0 ? address.bitCount() : defaultCidr);
}

}  // namespace

Expected<IPNetwork, NetworkParseError> IPAddress::tryParseNetwork(TextRange ipSlashCidr, int32_t defaultCidr,
                                                                  bool masked) {
  // Checked even if the text brings its own length, so a bad default fails whatever the text is.
  if (defaultCidr > std::numeric_limits<uint8_t>::max()) return makeUnexpected(NetworkParseError::badDefaultPrefix);
  const auto [addressText, lengthText] = networkPieces(ipSlashCidr);
  if (lengthText && lengthText->view().find('/') != std::string_view::npos) {
    return makeUnexpected(NetworkParseError::badFormat);
  }
  const auto address = tryParse(addressText);
  if (!address) return makeUnexpected(NetworkParseError::badAddress);

  uint8_t length = defaultLength(*address, defaultCidr);
  if (lengthText) {
    // consumeInteger() moves this copy past the number, and what is left may only be space: "/8 "
    // passes, "/8x" doesn't.
    TextRange rest = *lengthText;
    const auto parsed = detail::consumeInteger<uint8_t>(&rest);
    if (!parsed || !detail::skipSpace(rest).empty()) return makeUnexpected(NetworkParseError::badPrefix);
    length = *parsed;
  }
  // Covers given and default lengths alike: 33 is too long for IPv4 but fine for IPv6.
  if (length > address->bitCount()) return makeUnexpected(NetworkParseError::prefixTooLong);
  if (!masked) return IPNetwork(*address, length);
  if (address->isV4()) return IPNetwork(address->ipv4Value().masked(length), length);
  return IPNetwork(address->ipv6Value().masked(length), length);
}

IPNetwork IPAddress::parseNetwork(TextRange ipSlashCidr, int32_t defaultCidr, bool masked) {
  const auto network = tryParseNetwork(ipSlashCidr, defaultCidr, masked);
  if (network) return *network;
  if (network.error() == NetworkParseError::badDefaultPrefix) {
    throwException<std::range_error>("defaultCidr must be <= UINT8_MAX");
  }
  // The error value carries only the reason, so the text is split again to quote the faulty piece.
  const auto [addressText, lengthText] = networkPieces(ipSlashCidr);
  std::string message;
  switch (network.error()) {
    case NetworkParseError::badFormat:
      message = fmt::format("Invalid ipSlashCidr specified. Expected IP/CIDR format, got '{}'", ipSlashCidr);
      break;
    case NetworkParseError::badAddress:
      message = fmt::format("Invalid IP address {}", addressText);
      break;
    case NetworkParseError::badPrefix:
      // The length is present here, since badPrefix is returned only for a text that has one.
      message = fmt::format("Mask value '{}' not a valid mask", *lengthText);
      break;
    default: {
      // Only prefixTooLong gets here, and it is found after the address was read, so reading it
      // again succeeds.
      const IPAddress address(addressText);
      const std::string length = lengthText ? lengthText->str() : std::to_string(defaultLength(address, defaultCidr));
      message = fmt::format("CIDR value '{}' is > network bit count '{}'", length, address.bitCount());
    }
  }
  throwException<IPAddressFormatException>(message);
}

std::string IPAddress::networkText(const IPNetwork& network) {
  return fmt::format("{}/{}", network.first.toText(), network.second);
}

// The masks come as callables so that just the needed one is made: with a length of 64 and two
// IPv6 addresses, no IPv4 mask of 64 bits is asked for. When the families differ, the IPv4 mask is
// used, so the length then counts bits of the IPv4 address, not of the 6to4 address around it.
template <typename V4Mask, typename V6Mask>
bool IPAddress::isInSubnetWith(const IPAddress& subnet, V4Mask v4Mask, V6Mask v6Mask) const {
  constexpr auto kSixToFour = IPv6Address::Kind::sixToFour;
  // Equal bit counts mean the same family. Two empty addresses get in here as well, with 0 bits
  // each, and ipv6Value() throws for them.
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
  // What is left is an IPv4 address with an empty subnet, or an empty address with an IPv4 subnet.
  return false;
}

bool IPAddress::isInSubnet(const IPAddress& subnet, uint8_t prefixLength) const {
  return isInSubnetWith(
      subnet, [&] { return IPv4Address::maskOfLength(prefixLength); },
      [&] { return IPv6Address::maskOfLength(prefixLength); });
}

bool IPAddress::isInSubnet(TextRange network) const {
  // A text without a length gets all bits, so only the very same address matches, apart from the
  // 6to4 case.
  const auto [subnet, length] = parseNetwork(network);
  return isInSubnet(subnet, length);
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
  // Once the families are known to be equal, asking the first network is enough below. Two empty
  // ones pass this check and reach the last throw.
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
  // Swapping the operands leaves one mixed case to handle; the second call has IPv4 on the left,
  // so it doesn't swap again.
  if (a.isV6() && b.isV4()) return b == a;
  if (a.isV4() && b.isV6()) return b.ipv6Value().isMappedIPv4() && b.ipv6Value().mappedIPv4() == a.ipv4Value();
  // Compares within one family; an empty address equals only another empty one.
  return a.address_ == b.address_;
}

bool operator<(const IPAddress& a, const IPAddress& b) {
  // Two empty addresses give false in both directions, as sorting and ordered containers require
  // of equal elements.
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
