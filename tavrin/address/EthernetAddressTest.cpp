/*
 * Runs a table of accepted and refused MAC address texts through both parsing calls, then checks
 * the byte-count error and the address derived from an IPv6 multicast address.
 */
#include "tavrin/address/EthernetAddress.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tavrin/IPv6Address.h"

namespace tavrin {
namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;

TEST(EthernetAddress, ReadsWhatPeopleWrite) {
  // `result` is the printed address if the text is accepted, or else a part of the error message.
  // A text wrongly accepted or refused therefore fails on the comparison.
  struct {
    const char *text, *result;
  } cases[] = {
      {"01:23:45:67:89:ab", "01:23:45:67:89:ab"},
      {"01-23-45-67-89-AB", "01:23:45:67:89:ab"},
      {"0123456789ab", "01:23:45:67:89:ab"},
      {"1:2:3:4:5:6", "01:02:03:04:05:06"},
      {"1::2:3:4:5:6", "01:02:03:04:05:06"},
      {"01:23:45:67:89:a:", "01:23:45:67:89:0a"},
      {"", "not enough digits"},
      {"01:23:45:67:89", "not enough digits"},
      {"01:23:45:67:89:", "not enough digits"},
      {"01:23:45:67:89:ab:", "found trailing characters"},
      {"01:23:45:67:89:abc", "found trailing characters"},
      {"0g:23:45:67:89:ab", "contains non-hex digit"},
      {"01 23 45 67 89 ab", "contains non-hex digit"},
  };
  for (auto& c : cases) {
    EthernetAddress address;
    if (address.tryParse(c.text)) {
      EXPECT_EQ(address.toText(), c.result) << c.text;
    } else {
      // Parses the refused text again, since only the throwing call tells the reason.
      EXPECT_THAT([&] { address.parse(c.text); }, ThrowsMessage<std::invalid_argument>(HasSubstr(c.result))) << c.text;
      // Two failed attempts must leave the address at its initial zeros.
      EXPECT_EQ(address, EthernetAddress());
    }
  }
  EthernetAddress address;
  EXPECT_THAT([&] { address.setFromBytes(TextRange("12345").bytes()); },
              ThrowsMessage<std::invalid_argument>("MAC address must be 6 bytes long, got 5"));
  EXPECT_EQ(EthernetAddress::forIpv6Multicast(IPv6Address("ff02::1:ff00:1234")), EthernetAddress("33:33:ff:00:12:34"));
}

}  // namespace
}  // namespace tavrin
