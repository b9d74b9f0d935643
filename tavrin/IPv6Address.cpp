/*
 * Reads, writes, classifies and masks IPv6 addresses, held as sixteen bytes in network order and a
 * scope number for the interface. Text is read by tryParse, which the throwing constructor wraps,
 * and toText writes the scope back as an interface name or a number. Subnet tests, masks and
 * hashes look at the bytes alone. For an IPv4-mapped address, the loopback, private and hash
 * functions pass the question to IPv4Address, so both forms give one answer.
 */
#include "tavrin/IPv6Address.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstring>
#include <memory>
#include <vector>

#include <arpa/inet.h>
#include <net/if.h>
#include <netdb.h>

#include "tavrin/IPAddress.h"
#include "tavrin/ScopeGuard.h"
#include "tavrin/String.h"
#include "tavrin/address/AddressBytes.h"
#include "tavrin/hash/Mix.h"
#include "tavrin/hash/SpookyHash.h"

namespace tavrin {

IPv6Address::IPv6Address(TextRange text) {
  auto parsed = tryParse(text);
  if (!parsed) throwException<IPAddressFormatException>("Invalid IPv6 address '" + text.str() + "'");
  *this = *parsed;
}

IPv6Address::IPv6Address(const sockaddr_in6& address) : IPv6Address(address.sin6_addr) {
  scope_ = address.sin6_scope_id;
}

IPv6Address::IPv6Address(const in6_addr& address) { std::memcpy(bytes_.data(), &address, bytes_.size()); }

// Splits the MAC around ff fe and flips the bit of value 2 in its first byte: 00:11:22:33:44:55
// becomes fe80::211:22ff:fe33:4455. eui64Mac undoes this.
IPv6Address IPv6Address::linkLocalFor(const EthernetAddress& mac) {
  const auto& m = mac.bytes();
  return IPv6Address(Bytes{0xfe, 0x80, 0, 0, 0, 0, 0, 0,  //
                           static_cast<uint8_t>(m[0] ^ 2), m[1], m[2], 0xff, 0xfe, m[3], m[4], m[5]});
}

Expected<IPv6Address, IPAddressFormatError> IPv6Address::tryParse(TextRange text) {
  auto invalid = makeUnexpected(IPAddressFormatError::invalidAddress);
  // A zero byte inside would hide what follows it.
  if (text.size() < 2 || text.view().find('\0') != std::string_view::npos) return invalid;
  // Brackets go only as a pair; a single one stays in the text and makes the parse fail.
  if (text.front() == '[' && text.back() == ']') text = text.subpiece(1, text.size() - 2);

  addrinfo hints{};
  // Keeps getaddrinfo from looking up host names, so text that is not a numeric address fails
  // without asking a name server.
  hints.ai_flags = AI_NUMERICHOST;
  // The cast to sockaddr_in6 below relies on this family, which also makes dotted IPv4 text fail.
  hints.ai_family = AF_INET6;
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* results = nullptr;
  // Unlike inet_pton, this also reads a scope such as "%lo" or "%2" into sin6_scope_id.
  if (getaddrinfo(text.str().c_str(), nullptr, &hints, &results) != 0) return invalid;
  // Takes ownership only after success. The list is freed once the returned address has been built
  // from it.
  std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owned(results, &freeaddrinfo);
  return IPv6Address(*reinterpret_cast<const sockaddr_in6*>(results->ai_addr));
}

IPv6Address IPv6Address::fromBytes(ByteRange bytes) {
  auto address = tryFromBytes(bytes);
  if (!address) {
    throwException<IPAddressFormatException>(
        fmt::format("Invalid IPv6 binary data: length must be 16 bytes, got {}", bytes.size()));
  }
  return *address;
}

Expected<IPv6Address, IPAddressFormatError> IPv6Address::tryFromBytes(ByteRange bytes) {
  IPv6Address address;
  if (!address.trySetFromBytes(bytes)) return makeUnexpected(IPAddressFormatError::invalidAddress);
  return address;
}

Expected<Unit, IPAddressFormatError> IPv6Address::trySetFromBytes(ByteRange bytes) {
  if (bytes.size() != bytes_.size()) return makeUnexpected(IPAddressFormatError::invalidAddress);
  std::copy(bytes.begin(), bytes.end(), bytes_.begin());
  // Raw bytes carry no scope; without this, an address that was fe80::1%2 would keep its 2 under
  // the new bytes.
  scope_ = 0;
  return Unit();
}

IPv6Address IPv6Address::fromReverseLookupName(TextRange name) {
  constexpr std::string_view kSuffix = ".ip6.arpa";
  if (!name.view().ends_with(kSuffix)) {
    throwException<IPAddressFormatException>(fmt::format("Invalid input. Should end with 'ip6.arpa'. Got '{}'", name));
  }
  TextRange digits = name.subpiece(0, name.size() - kSuffix.size());
  std::vector<TextRange> labels;
  splitByDelimiter('.', digits, labels);
  // One label for each hexadecimal digit: 16 bytes of two digits make 32.
  if (labels.size() != 32) throwException<IPAddressFormatException>(fmt::format("Invalid input. Got '{}'", digits));
  std::string text;
  for (size_t i = 0; i < labels.size(); ++i) {
    if (i > 0 && i % 4 == 0) text += ':';
    // The name starts with the lowest digit, so the labels are taken from the last to the first,
    // with a colon before every fourth digit after the start.
    TextRange label = labels[labels.size() - 1 - i];
    // What is not one digit must not turn into another address: the '.' makes the text invalid.
    text += label.size() == 1 && std::isxdigit(static_cast<unsigned char>(label[0])) ? label[0] : '.';
  }
  return IPv6Address(text);
}

uint8_t IPv6Address::byteAt(size_t index) const {
  if (index >= bytes_.size()) detail::throwByteIndexOutOfRange(bytes_.size() - 1, "AF_INET6");
  return bytes_[index];
}

in6_addr IPv6Address::toIn6Addr() const {
  in6_addr address;
  std::memcpy(&address, bytes_.data(), sizeof address);
  return address;
}

std::string IPv6Address::toText() const {
  char buffer[INET6_ADDRSTRLEN];
  in6_addr address = toIn6Addr();
  if (!inet_ntop(AF_INET6, &address, buffer, sizeof buffer)) {
    throwException<IPAddressFormatException>(
        fmt::format("Invalid address with hex '{}' with error {}", hexlify(bytes_), errnoDescription(errno)));
  }
  std::string text = buffer;
  if (scope_) {
    // if_indextoname sets errno when no interface has the number. That is a normal case here, so
    // the caller gets its errno back.
    auto restore = makeGuard([saved = errno] { errno = saved; });
    char interface[IF_NAMESIZE];
    text += '%';
    // Falls back to the number, as in "fe80::1%70000". The text for one scope therefore depends on
    // the interfaces of the machine.
    text += if_indextoname(scope_, interface) ? interface : std::to_string(scope_);
  }
  return text;
}

void IPv6Address::appendText(std::string& out) const { out += toText(); }

void IPv6Address::appendText(basic_tvstring& out) const { out += toText(); }

std::string IPv6Address::toFullText() const {
  // 32 digits and 7 colons.
  std::string text(39, '\0');
  writeFullText(text.data());
  return text;
}

void IPv6Address::appendFullText(std::string& out) const { out += toFullText(); }

// The buffer must hold at least 39 characters. Nothing is terminated, and the scope is left out.
size_t IPv6Address::writeFullText(char* buffer) const {
  char* end = buffer;
  for (size_t i = 0; i < bytes_.size(); ++i) {
    if (i > 0 && i % 2 == 0) *end++ = ':';
    end = fmt::format_to(end, "{:02x}", bytes_[i]);
  }
  return end - buffer;
}

std::string IPv6Address::reverseLookupName() const {
  std::string name;
  // Counts down with the test before the decrement, because an unsigned i would never fall below
  // 0. Within a byte the low digit comes first, so 0xb8 writes "8.b.", and the last dot joins the
  // suffix.
  for (size_t i = bytes_.size(); i-- > 0;) {
    fmt::format_to(std::back_inserter(name), "{:x}.{:x}.", bytes_[i] & 0xf, bytes_[i] >> 4);
  }
  return name + "ip6.arpa";
}

std::string IPv6Address::toDebugText() const {
  return fmt::format("{{family:'AF_INET6', addr:'{}', hash:{}}}", toText(), hashValue());
}

bool IPv6Address::isMappedIPv4() const {
  return std::all_of(bytes_.begin(), bytes_.begin() + 10, [](uint8_t byte) { return byte == 0; }) &&
         bytes_[10] == 0xff && bytes_[11] == 0xff;
}

IPv4Address IPv6Address::mappedIPv4() const {
  if (!isMappedIPv4()) throwException<IPAddressFormatException>("addr is not v4-to-v6-mapped");
  return IPv4Address::fromBytes(ByteRange(bytes_).subspan(12));
}

IPv6Address::Kind IPv6Address::kind() const {
  if (bytes_[0] == 0x20 && bytes_[1] == 0x01 && bytes_[2] == 0 && bytes_[3] == 0) return Kind::teredo;
  if (bytes_[0] == 0x20 && bytes_[1] == 0x02) return Kind::sixToFour;
  return Kind::ordinary;
}

// Throws a plain std::runtime_error, unlike mappedIPv4. The IPv4 address is in bytes 2 to 5, right
// after 2002.
IPv4Address IPv6Address::sixToFourEmbeddedIPv4() const {
  if (kind() != Kind::sixToFour) {
    throwException<std::runtime_error>(fmt::format("Invalid IP '{}': not a 6to4 address", toText()));
  }
  return IPv4Address::fromBytes(ByteRange(bytes_).subspan(2, 4));
}

std::optional<EthernetAddress> IPv6Address::linkLocalMac() const {
  return inLinkLocalRange() ? eui64Mac() : std::nullopt;
}

std::optional<EthernetAddress> IPv6Address::eui64Mac() const {
  // The ff fe in the middle is the only sign looked for; the prefix is not checked here but in
  // linkLocalMac.
  if (bytes_[11] != 0xff || bytes_[12] != 0xfe) return std::nullopt;
  const uint8_t mac[] = {
      static_cast<uint8_t>(bytes_[8] ^ 2), bytes_[9], bytes_[10], bytes_[13], bytes_[14], bytes_[15]};
  EthernetAddress address;
  address.setFromBytes(mac);
  return address;
}

IPv6Address IPv6Address::solicitedNodeAddress() const {
  return IPv6Address(Bytes{0xff, 0x02, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0xff, bytes_[13], bytes_[14], bytes_[15]});
}

// The mask keeps the top two bits of the second byte, so the range is fe80 to febf, a prefix of 10
// bits.
bool IPv6Address::inLinkLocalRange() const { return bytes_[0] == 0xfe && (bytes_[1] & 0xc0) == 0x80; }

bool IPv6Address::inLoopbackRange() const {
  if (isMappedIPv4()) return mappedIPv4().inLoopbackRange();
  return bytes_ == Bytes{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
}

// The mapped form is settled first by the IPv4 ranges. Otherwise loopback, fc00::/7 (first byte fc
// or fd) and link-local count as private.
bool IPv6Address::inPrivateRange() const {
  if (isMappedIPv4()) return mappedIPv4().inPrivateRange();
  return inLoopbackRange() || (bytes_[0] & 0xfe) == 0xfc || inLinkLocalRange();
}

bool IPv6Address::inRoutableRange() const {
  return (bytes_[0] & 0xe0) == 0x20 || (inMulticastRange() && multicastScope() == 0xe);
}

bool IPv6Address::inMulticastRange() const { return bytes_[0] == 0xff; }

bool IPv6Address::isAllNodesMulticast() const {
  // The scope must be absent as well, so ff02::1%1 does not qualify.
  return scope_ == 0 && bytes_ == Bytes{0xff, 0x02, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
}

IPv6Address::Bytes IPv6Address::maskOfLength(size_t length) {
  if (length > kBitCount) throwException<IPAddressFormatException>("IPv6 addresses are 128 bits.");
  return detail::prefixMask<16>(length);
}

IPv6Address IPv6Address::masked(size_t numBits) const {
  if (numBits > kBitCount) {
    throwException<IPAddressFormatException>(fmt::format("numBits({}) > bitCount({})", numBits, kBitCount));
  }
  return IPv6Address(detail::maskedBytes(bytes_, detail::prefixMask<16>(numBits)));
}

bool IPv6Address::isInSubnet(TextRange network) const {
  const auto [subnet, length] = IPAddress::parseNetwork(network);
  if (!subnet.isV6()) {
    throwException<IPAddressFormatException>(fmt::format("Address '{}' is not a V6 address", subnet.toDebugText()));
  }
  return isInSubnetByMask(subnet.ipv6Value(), maskOfLength(length));
}

// Scopes are not compared: fe80::1%1 is in a subnet given with another scope if the masked bytes
// agree.
bool IPv6Address::isInSubnetByMask(const IPv6Address& subnet, const Bytes& mask) const {
  return detail::maskedBytes(bytes_, mask) == detail::maskedBytes(subnet.bytes_, mask);
}

// Both leading bytes are compared in full after masking, so their bits past numBits must be zero.
// With {0xfe, 0x80} and 10, an address starting with febf is masked to fe80 and matches. More than
// 128 bits makes masked throw.
bool IPv6Address::matchesLeadingBytes(const std::array<uint8_t, 2>& leading, size_t numBits) const {
  IPv6Address address = masked(numBits);
  return std::equal(leading.begin(), leading.end(), address.bytes_.begin());
}

IPv6Network IPv6Address::commonPrefix(const IPv6Network& one, const IPv6Network& two) {
  auto [bytes, length] = detail::commonPrefixBytes(one.first.bytes_, one.second, two.first.bytes_, two.second);
  return {IPv6Address(bytes), length};
}

size_t IPv6Address::hashValue() const {
  // Must come before the general hash, so that a mapped address and its IPv4 form, which IPAddress
  // treats as equal, share a hash.
  if (isMappedIPv4()) return mappedIPv4().hashValue();
  uint64_t h1 = 0, h2 = 0;
  // hash128 takes h1 and h2 as seeds and overwrites them with the result, so their starting zeros
  // are part of the hash value.
  SpookyHasher::hash128(bytes_.data(), bytes_.size(), &h1, &h2);
  return hash::mix128to64(hash::fnv1a64<uint64_t>(23), hash::mix128to64(hash::fnv1a64(h1), hash::fnv1a64(h2)));
}

}  // namespace tavrin
