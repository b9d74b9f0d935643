/*
 * Reads, builds and prints six-byte MAC addresses. One parser serves both the throwing and the
 * non-throwing entry point by returning a description of the problem, which the first puts into
 * its message and the second reduces to an error code. Raw bytes follow the same pattern, with the
 * throwing form built on the other.
 */
#include "tavrin/address/EthernetAddress.h"

#include <algorithm>

#include <fmt/format.h>

#include "tavrin/IPv6Address.h"
#include "tavrin/String.h"

namespace tavrin {
namespace {

bool isSeparator(char c) { return c == ':' || c == '-'; }

}  // namespace

// Puts the last four bytes of the IPv6 address behind 33:33, so ff02::1:ff00:1234 gives
// 33:33:ff:00:12:34.
EthernetAddress EthernetAddress::forIpv6Multicast(const IPv6Address& address) {
  const IPv6Address::Bytes& bytes = address.bytes();
  EthernetAddress mac;
  mac.bytes_ = {0x33, 0x33, bytes[12], bytes[13], bytes[14], bytes[15]};
  return mac;
}

const char* EthernetAddress::parseOrExplain(TextRange text) {
  constexpr const char* kTooShort = "not enough digits";
  constexpr const char* kNotHex = "contains non-hex digit";
  // Collects the octets apart from `bytes_`, which is written only once the whole text has been
  // accepted.
  std::array<uint8_t, 6> bytes;
  const char* p = text.begin();
  for (size_t i = 0; i < bytes.size(); ++i) {
    if (i > 0 && p != text.end() && isSeparator(*p)) ++p;
    if (p == text.end()) return kTooShort;
    int value = hexDigitValue(*p++);
    if (value < 0) return kNotHex;
    // A single digit at the very end of the text is a complete octet.
    if (p != text.end()) {
      // An octet of one digit ends with its separator.
      if (int low = hexDigitValue(*p); low >= 0) {
        value = value * 16 + low;
      } else if (!isSeparator(*p)) {
        return kNotHex;
      }
      // Steps over the second digit or the separator. After a one-digit octet the next round may
      // skip one more separator, which is why "1::2:3:4:5:6" is accepted.
      ++p;
    }
    bytes[i] = static_cast<uint8_t>(value);
  }
  if (p != text.end()) return "found trailing characters";
  bytes_ = bytes;
  return nullptr;
}

void EthernetAddress::parse(TextRange text) {
  if (const char* problem = parseOrExplain(text)) {
    throwException<std::invalid_argument>(fmt::format("invalid MAC address '{}': {}", text, problem));
  }
}

Expected<Unit, EthernetAddressFormatError> EthernetAddress::tryParse(TextRange text) {
  if (parseOrExplain(text)) return makeUnexpected(EthernetAddressFormatError::invalid);
  return Unit();
}

void EthernetAddress::setFromBytes(ByteRange bytes) {
  if (!trySetFromBytes(bytes)) {
    throwException<std::invalid_argument>(fmt::format("MAC address must be 6 bytes long, got {}", bytes.size()));
  }
}

Expected<Unit, EthernetAddressFormatError> EthernetAddress::trySetFromBytes(ByteRange bytes) {
  if (bytes.size() != bytes_.size()) return makeUnexpected(EthernetAddressFormatError::invalid);
  std::copy(bytes.begin(), bytes.end(), bytes_.begin());
  return Unit();
}

std::string EthernetAddress::toText() const { return fmt::format("{:02x}", fmt::join(bytes_, ":")); }

}  // namespace tavrin
