#pragma once

#include <array>
#include <cstdint>
#include <ostream>
#include <string>

#include "tavrin/Expected.h"
#include "tavrin/TextRange.h"

namespace tavrin {

class IPv6Address;

enum class EthernetAddressFormatError { invalid };

// A MAC address. Whatever fails to set it leaves it as it was.
class EthernetAddress {
 public:
  EthernetAddress() = default;
  explicit EthernetAddress(TextRange text) { parse(text); }
  // Where an IPv6 multicast address is sent to.
  static EthernetAddress forIpv6Multicast(const IPv6Address& address);

  // Hexadecimal octets, with ':' or '-' between them or with nothing; "1:2:3:4:5:6" does too.
  // Throws std::invalid_argument.
  void parse(TextRange text);
  Expected<Unit, EthernetAddressFormatError> tryParse(TextRange text);

  // Exactly six bytes. Throws std::invalid_argument.
  void setFromBytes(ByteRange bytes);
  Expected<Unit, EthernetAddressFormatError> trySetFromBytes(ByteRange bytes);

  // In the order of transmission.
  const std::array<uint8_t, 6>& bytes() const { return bytes_; }
  // "01:23:45:67:89:ab"
  std::string toText() const;

  friend bool operator==(const EthernetAddress&, const EthernetAddress&) = default;
  friend std::ostream& operator<<(std::ostream& out, const EthernetAddress& address) { return out << address.toText(); }

 private:
  // What is wrong with the text; null when it was taken.
  const char* parseOrExplain(TextRange text);

  std::array<uint8_t, 6> bytes_{};
};

}  // namespace tavrin
