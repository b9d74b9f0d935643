/*
 * Converts IPv4 addresses between text, raw bytes and integers, and tests them against ranges and
 * subnets. The four bytes stay in network order, and the range tests turn them into a host-order
 * number first. Reading goes through tryParse or trySetFromBytes, which report failure in their
 * result; the throwing forms wrap these and add a message. Subnet text is read by
 * IPAddress::parseNetwork, and masks and common prefixes come from helpers that the IPv6 class
 * uses as well.
 */
#include "tavrin/IPv4Address.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include <arpa/inet.h>

#include "tavrin/Conv.h"
#include "tavrin/IPAddress.h"
#include "tavrin/IPv6Address.h"
#include "tavrin/String.h"
#include "tavrin/address/AddressBytes.h"
#include "tavrin/hash/Mix.h"

namespace tavrin {

IPv4Address::IPv4Address(TextRange text) {
  auto parsed = tryParse(text);
  if (!parsed) throwException<IPAddressFormatException>("Invalid IPv4 address '" + text.str() + "'");
  *this = *parsed;
}

// An in_addr is already in network order, so a plain copy puts the most significant byte first on
// a host of either byte order.
IPv4Address::IPv4Address(const in_addr& address) { std::memcpy(bytes_.data(), &address, bytes_.size()); }

IPv4Address IPv4Address::fromNetworkLong(uint32_t address) { return IPv4Address(in_addr{address}); }

IPv4Address IPv4Address::fromHostLong(uint32_t address) { return fromNetworkLong(htonl(address)); }

Expected<IPv4Address, IPAddressFormatError> IPv4Address::tryParse(TextRange text) {
  in_addr address;
  // A zero byte inside would hide what follows it.
  bool hidden = text.view().find('\0') != std::string_view::npos;
  // inet_pton needs a terminated string, which a range does not promise, hence the copy. It
  // returns 1 only for four complete decimal parts, so "1.2.3" fails.
  if (hidden || inet_pton(AF_INET, text.str().c_str(), &address) != 1) {
    return makeUnexpected(IPAddressFormatError::invalidAddress);
  }
  return IPv4Address(address);
}

IPv4Address IPv4Address::fromBytes(ByteRange bytes) {
  auto address = tryFromBytes(bytes);
  if (!address) {
    throwException<IPAddressFormatException>(
        fmt::format("Invalid IPv4 binary data: length must be 4 bytes, got {}", bytes.size()));
  }
  return *address;
}

Expected<IPv4Address, IPAddressFormatError> IPv4Address::tryFromBytes(ByteRange bytes) {
  IPv4Address address;
  if (!address.trySetFromBytes(bytes)) return makeUnexpected(IPAddressFormatError::invalidAddress);
  return address;
}

// The size is checked before the copy, so a failed call leaves the address as it was.
Expected<Unit, IPAddressFormatError> IPv4Address::trySetFromBytes(ByteRange bytes) {
  if (bytes.size() != bytes_.size()) return makeUnexpected(IPAddressFormatError::invalidAddress);
  std::copy(bytes.begin(), bytes.end(), bytes_.begin());
  return Unit();
}

uint32_t IPv4Address::parseNetworkLong(TextRange text) {
  auto address = tryParse(text);
  if (!address) throwException<IPAddressFormatException>(fmt::format("Can't convert invalid IP '{}' to long", text));
  return address->toNetworkLong();
}

uint32_t IPv4Address::parseHostLong(TextRange text) { return ntohl(parseNetworkLong(text)); }

IPv4Address IPv4Address::fromReverseLookupName(TextRange name) {
  constexpr std::string_view kSuffix = ".in-addr.arpa";
  if (!name.view().ends_with(kSuffix)) {
    throwException<IPAddressFormatException>(fmt::format("input does not end with '{}': '{}'", kSuffix, name));
  }
  TextRange numbers = name.subpiece(0, name.size() - kSuffix.size());
  std::vector<TextRange> pieces;
  splitByDelimiter('.', numbers, pieces);
  if (pieces.size() != 4) throwException<IPAddressFormatException>(fmt::format("Invalid input. Got {}", numbers));
  std::reverse(pieces.begin(), pieces.end());
  return IPv4Address(joinWithDelimiter(".", pieces.data(), pieces.data() + pieces.size()));
}

uint8_t IPv4Address::byteAt(size_t index) const {
  // The helper is given the highest valid index, 3, for its message, not the size.
  if (index >= bytes_.size()) detail::throwByteIndexOutOfRange(bytes_.size() - 1, "AF_INET");
  return bytes_[index];
}

in_addr IPv4Address::toInAddr() const {
  in_addr address;
  std::memcpy(&address, bytes_.data(), sizeof address);
  return address;
}

uint32_t IPv4Address::toHostLong() const { return ntohl(toNetworkLong()); }

size_t IPv4Address::writeText(char* buffer) const {
  char* end = buffer;
  for (uint8_t byte : bytes_) {
    if (end != buffer) *end++ = '.';
    if (byte >= 100) *end++ = static_cast<char>('0' + byte / 100);
    // Compares the whole byte, not the digit, so that an inner zero is kept: 105 writes 1, then 0,
    // then 5, while 7 skips both lines and writes one digit.
    if (byte >= 10) *end++ = static_cast<char>('0' + byte / 10 % 10);
    *end++ = static_cast<char>('0' + byte % 10);
  }
  return end - buffer;
}

std::string IPv4Address::toText() const {
  // Four times three digits and three dots; the string takes the length, so no terminator is
  // needed.
  char buffer[15];
  return std::string(buffer, writeText(buffer));
}

void IPv4Address::appendText(std::string& out) const { out += toText(); }

void IPv4Address::appendText(basic_tvstring& out) const { out += toText(); }

std::string IPv4Address::reverseLookupName() const {
  return fmt::format("{}.{}.{}.{}.in-addr.arpa", bytes_[3], bytes_[2], bytes_[1], bytes_[0]);
}

std::string IPv4Address::toDebugText() const {
  return fmt::format("{{family:'AF_INET', addr:'{}', hash:{}}}", toText(), hashValue());
}

IPv6Address IPv4Address::toMappedIPv6() const {
  IPv6Address::Bytes bytes{};
  bytes[10] = bytes[11] = 0xff;
  std::copy(bytes_.begin(), bytes_.end(), bytes.begin() + 12);
  return IPv6Address(bytes);
}

IPv6Address IPv4Address::toSixToFour() const {
  IPv6Address::Bytes bytes = {0x20, 0x02};
  std::copy(bytes_.begin(), bytes_.end(), bytes.begin() + 2);
  return IPv6Address(bytes);
}

namespace {

// The network is in host order. The length must be 1 to 32, because isIn shifts by 32 - length and
// shifting a 32-bit value by 32 is undefined.
struct Range {
  uint32_t network;
  int length;
};

constexpr Range range(uint32_t a, uint32_t b, uint32_t c, int length) { return {a << 24 | b << 16 | c << 8, length}; }

constexpr Range kLoopback = range(127, 0, 0, 8);
constexpr Range kLinkLocal = range(169, 254, 0, 16);
constexpr Range kMulticast = range(224, 0, 0, 4);
// Loopback and link-local are listed here too, so both count as private.
constexpr Range kPrivate[] = {range(10, 0, 0, 8), range(100, 64, 0, 10), kLoopback,
                              kLinkLocal,         range(172, 16, 0, 12), range(192, 168, 0, 16)};
// Besides the private ones. The last takes in everything from 224.0.0.0 on.
constexpr Range kNonroutable[] = {range(0, 0, 0, 8),     range(192, 0, 0, 24),    range(192, 0, 2, 24),
                                  range(198, 18, 0, 15), range(198, 51, 100, 24), range(203, 0, 113, 24),
                                  range(224, 0, 0, 3)};

bool isIn(uint32_t address, const Range& range) { return (address ^ range.network) >> (32 - range.length) == 0; }

template <size_t N>
bool isInAny(uint32_t address, const Range (&ranges)[N]) {
  return std::any_of(std::begin(ranges), std::end(ranges), [&](const Range& range) { return isIn(address, range); });
}

}  // namespace

bool IPv4Address::inLoopbackRange() const { return isIn(toHostLong(), kLoopback); }
bool IPv4Address::inLinkLocalRange() const { return isIn(toHostLong(), kLinkLocal); }
bool IPv4Address::inPrivateRange() const { return isInAny(toHostLong(), kPrivate); }
bool IPv4Address::inNonroutableRange() const { return inPrivateRange() || isInAny(toHostLong(), kNonroutable); }
bool IPv4Address::inMulticastRange() const { return isIn(toHostLong(), kMulticast); }

IPv4Address::Bytes IPv4Address::maskOfLength(size_t length) {
  if (length > kBitCount) throwException<IPAddressFormatException>("IPv4 addresses are 32 bits");
  return detail::prefixMask<4>(length);
}

IPv4Address IPv4Address::masked(size_t numBits) const {
  if (numBits > kBitCount) {
    throwException<IPAddressFormatException>(fmt::format("numBits({}) > bitsCount({})", numBits, kBitCount));
  }
  return IPv4Address(detail::maskedBytes(bytes_, detail::prefixMask<4>(numBits)));
}

bool IPv4Address::isInSubnet(TextRange network) const {
  const auto [subnet, length] = IPAddress::parseNetwork(network);
  // The family must be checked before ipv4Value is asked for, and a network of the other family is
  // an error, not a plain false.
  if (!subnet.isV4()) {
    throwException<IPAddressFormatException>(fmt::format("Address '{}' is not a V4 address", subnet.toDebugText()));
  }
  return isInSubnetByMask(subnet.ipv4Value(), maskOfLength(length));
}

// Masks both sides, so the subnet may have host bits set.
bool IPv4Address::isInSubnetByMask(const IPv4Address& subnet, const Bytes& mask) const {
  return detail::maskedBytes(bytes_, mask) == detail::maskedBytes(subnet.bytes_, mask);
}

IPv4Network IPv4Address::commonPrefix(const IPv4Network& one, const IPv4Network& two) {
  auto [bytes, length] = detail::commonPrefixBytes(one.first.bytes_, one.second, two.first.bytes_, two.second);
  return {IPv4Address(bytes), length};
}

// IPv6Address::hashValue returns this value for mapped addresses, so a change here changes both
// alike and must not be made in one place only.
size_t IPv4Address::hashValue() const {
  uint32_t hash = 0x811c9dc5;
  // The byte is sign-extended before the XOR: 0xff becomes 0xffffffff and flips all 32 bits.
  // Without the signed cast, addresses with a byte of 128 or more would hash differently.
  for (uint8_t byte : bytes_) hash = hash * 0x01000193 ^ static_cast<uint32_t>(static_cast<int8_t>(byte));
  return hash::mix128to64(hash::fnv1a64<uint32_t>(2), hash::fnv1a64(hash));
}

}  // namespace tavrin
