/*
 * Exercises the address classes through their public calls: text in both directions, range tests,
 * subnets, ordering, hashing and the wording of errors. The single-family tests for IPv4 and IPv6
 * come first, then those of IPAddress, which holds either family or none. Larger sets of inputs
 * sit in tables run by a loop that streams the input into the failure message, so a failing row
 * names itself. The tests share no state and can run in any order.
 */
#include "tavrin/IPAddress.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tavrin/address/AddressBytes.h"

namespace tavrin {
namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;

// Matches a callable that throws E, or a type derived from it, with a message containing the text.
// Matching a part leaves the rest of the message free to change. Name E where another exception
// type is expected.
template <typename E = IPAddressFormatException>
auto throwsText(const std::string& text) {
  return ThrowsMessage<E>(HasSubstr(text));
}

// These constructors throw on bad text, so a test that expects a failure calls them inside a
// lambda and hands that to the matcher.
IPv4Address v4(const char* text) { return IPv4Address(text); }
IPv6Address v6(const char* text) { return IPv6Address(text); }
IPAddress ip(const char* text) { return IPAddress(text); }

TEST(IPv4Address, ReadsAndWritesText) {
  for (const char* text : {"0.0.0.0", "255.255.255.255", "10.1.2.3", "192.168.0.100"}) {
    EXPECT_EQ(v4(text).toText(), text);
    EXPECT_EQ(IPv4Address::fromReverseLookupName(v4(text).reverseLookupName()), v4(text));
  }
  EXPECT_EQ(IPv4Address::fromHostLong(0x7f000001), v4("127.0.0.1"));
  EXPECT_EQ(IPv4Address::parseHostLong("127.0.0.1"), 0x7f000001u);
  // The last entry is a valid address followed by a zero byte and an x; the explicit length of 9
  // keeps that tail in the range.
  for (TextRange bad : {TextRange(""), TextRange("1.2.3"), TextRange("1.2.3.256"), TextRange("1.2.3.4\0x", 9)}) {
    EXPECT_FALSE(IPv4Address::isValidText(bad)) << bad;
  }
  EXPECT_THAT([] { v4("nonsense"); }, throwsText("Invalid IPv4 address 'nonsense'"));
  EXPECT_THAT([] { IPv4Address::fromBytes(TextRange("12345").bytes()); }, throwsText("4 bytes, got 5"));
  EXPECT_THAT([] { IPv4Address::fromReverseLookupName("1.0.168.in-addr.arpa"); },
              throwsText("Invalid input. Got 1.0.168"));
  EXPECT_THAT([] { IPv4Address::fromReverseLookupName("1.0.0.127.in-addr.arp"); },
              throwsText("input does not end with '.in-addr.arpa'"));
}

TEST(IPv4Address, KnowsTheRanges) {
  struct {
    const char* address;
    bool isPrivate, isNonroutable;
  } cases[] = {
      {"10.0.0.1", true, true},         {"100.63.255.255", false, false},  {"100.64.0.0", true, true},
      {"100.127.255.255", true, true},  {"100.128.0.0", false, false},     {"127.0.0.1", true, true},
      {"169.254.1.1", true, true},      {"172.15.0.0", false, false},      {"172.31.255.255", true, true},
      {"172.32.0.0", false, false},     {"192.168.255.1", true, true},     {"0.1.2.3", false, true},
      {"192.0.0.1", false, true},       {"192.0.1.1", false, false},       {"192.0.2.1", false, true},
      {"198.19.255.255", false, true},  {"198.20.0.0", false, false},      {"198.51.100.7", false, true},
      {"203.0.113.7", false, true},     {"223.255.255.255", false, false}, {"224.0.0.0", false, true},
      {"255.255.255.255", false, true}, {"8.8.8.8", false, false},
  };
  for (auto& c : cases) {
    EXPECT_EQ(v4(c.address).inPrivateRange(), c.isPrivate) << c.address;
    EXPECT_EQ(v4(c.address).inNonroutableRange(), c.isNonroutable) << c.address;
  }
  EXPECT_TRUE(v4("239.0.0.1").inMulticastRange());
  EXPECT_FALSE(v4("240.0.0.1").inMulticastRange());
}

TEST(IPv6Address, ReadsAndWritesText) {
  EXPECT_EQ(v6("[::1]").toFullText(), "0000:0000:0000:0000:0000:0000:0000:0001");
  EXPECT_EQ(v6("2001:DB8::A").toText(), "2001:db8::a");
  // Needs an interface named lo, as Linux has: reading turns the name into a number, and writing
  // looks the name up again.
  EXPECT_EQ(v6("fe80::1%lo").toText(), "fe80::1%lo");
  // No interface has this number.
  EXPECT_EQ(v6("fe80::1%70000").toText(), "fe80::1%70000");
  for (TextRange bad : {TextRange("["), TextRange("1"), TextRange("::1 "), TextRange("::1\0x", 5), TextRange("1.2.3.4"),
                        TextRange("0000:0000:0000:0000:0000:0000:0000:0001       x")}) {
    EXPECT_FALSE(IPv6Address::isValidText(bad)) << bad;
  }

  std::string name = v6("2001:db8::1").reverseLookupName();
  EXPECT_EQ(name, "1.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.8.b.d.0.1.0.0.2.ip6.arpa");
  EXPECT_EQ(IPv6Address::fromReverseLookupName(name), v6("2001:db8::1"));
  // The first label becomes "11", which is not one digit, while the count stays at 32. The next
  // case drops a whole label and leaves 31, so it fails on the count.
  EXPECT_THAT([&] { IPv6Address::fromReverseLookupName("1" + name); }, throwsText("Invalid IPv6 address"));
  EXPECT_THAT([&] { IPv6Address::fromReverseLookupName(name.substr(2)); }, throwsText("Invalid input. Got"));
  EXPECT_THAT([&] { IPv6Address::fromReverseLookupName("ip6.arp"); }, throwsText("Should end with 'ip6.arpa'"));
}

TEST(IPv6Address, SeesWhatIsInside) {
  EthernetAddress mac;
  mac.parse("00:11:22:33:44:55");
  IPv6Address linkLocal = IPv6Address::linkLocalFor(mac);
  EXPECT_EQ(linkLocal, v6("fe80::211:22ff:fe33:4455"));
  EXPECT_EQ(linkLocal.linkLocalMac(), mac);
  EXPECT_EQ(v6("2001:db8::211:22ff:fe33:4455").eui64Mac(), mac);
  // The same last eight bytes under another prefix still give eui64Mac a result, but linkLocalMac
  // also demands fe80::/10.
  EXPECT_EQ(v6("2001:db8::211:22ff:fe33:4455").linkLocalMac(), std::nullopt);
  EXPECT_EQ(v6("2001:db8::1:2:3").solicitedNodeAddress(), v6("ff02::1:ff02:3"));

  EXPECT_EQ(v6("2001:0::1").kind(), IPv6Address::Kind::teredo);
  EXPECT_EQ(v6("2001:1::1").kind(), IPv6Address::Kind::ordinary);
  EXPECT_EQ(v6("2002:102:304::").sixToFourEmbeddedIPv4(), v4("1.2.3.4"));
  EXPECT_EQ(v4("1.2.3.4").toSixToFour(), v6("2002:102:304::"));
  EXPECT_THAT([] { v6("::1").sixToFourEmbeddedIPv4(); }, throwsText<std::runtime_error>("'::1': not a 6to4 address"));
  EXPECT_THAT([] { v6("::1").mappedIPv4(); }, throwsText("not v4-to-v6-mapped"));

  // A multicast address is routable only with scope e, the low half of its second byte; ff02 has
  // scope 2.
  EXPECT_TRUE(v6("ff0e::1").inRoutableRange());
  EXPECT_FALSE(v6("ff02::1").inRoutableRange());
  EXPECT_TRUE(v6("3fff::").inRoutableRange());
  EXPECT_FALSE(v6("4000::").inRoutableRange());
  for (const char* address : {"::1", "fd00::1", "fe80::1", "::ffff:10.0.0.1"}) {
    EXPECT_TRUE(v6(address).inPrivateRange()) << address;
  }
  EXPECT_FALSE(v6("::ffff:8.8.8.8").inPrivateRange());
  EXPECT_TRUE(v6("ff02::1").isAllNodesMulticast());
}

TEST(IPAddress, ChoosesTheFamily) {
  EXPECT_EQ(IPAddress::tryParse("").error(), IPAddressFormatError::unsupportedFamily);
  EXPECT_EQ(IPAddress::tryParse("abc").error(), IPAddressFormatError::unsupportedFamily);
  EXPECT_EQ(IPAddress::tryParse("1.2.3.4:80").error(), IPAddressFormatError::invalidAddress);
  EXPECT_EQ(ip("1.2.3.4").family(), AF_INET);
  EXPECT_EQ(ip("[::1]").family(), AF_INET6);
  EXPECT_THAT([] { IPAddress::fromBytes(TextRange("\1\2\3\4\5").bytes()); }, throwsText("'0102030405'"));
  EXPECT_THAT([] { IPAddress(static_cast<const sockaddr*>(nullptr)); }, throwsText("sockaddr == nullptr"));
  sockaddr other{};
  other.sa_family = AF_UNIX;
  EXPECT_THAT([&] { IPAddress{&other}; },
              throwsText<InvalidAddressFamilyException>("Address family AF_UNIX is not AF_INET or AF_INET6"));

  IPAddress none;
  EXPECT_EQ(none.toText(), "");
  // Pins the hash of the empty address, so a change of that value shows up here.
  EXPECT_EQ(none.hashValue(), 0xa8c7f832281a39c5);
  EXPECT_THAT([&] { none.inPrivateRange(); }, throwsText("empty address"));
  EXPECT_THAT([&] { none.byteAt(0); }, throwsText("family AF_UNSPEC to AF_INET6 address"));
  EXPECT_THAT([] { ip("1.2.3.4").byteAt(4); },
              throwsText<std::invalid_argument>("<= 3 for addresses of type: AF_INET"));
  // Bits count from the most significant one: the first byte is 00000001, so bit 7 is its lowest
  // bit, and bit 8 is the top bit of the 2.
  EXPECT_TRUE(ip("1.2.3.4").bitAt(7));
  EXPECT_FALSE(ip("1.2.3.4").bitAt(8));
}

TEST(IPAddress, MappedAddressesAreTheirIPv4Addresses) {
  EXPECT_EQ(ip("1.2.3.4"), ip("::ffff:1.2.3.4"));
  EXPECT_EQ(ip("::ffff:1.2.3.4"), ip("1.2.3.4"));
  EXPECT_EQ(ip("1.2.3.4").hashValue(), ip("::ffff:1.2.3.4").hashValue());
  EXPECT_NE(ip("1.2.3.4"), ip("::102:304"));
  // The scope takes part in equality but not in the hash; unequal addresses may share a hash,
  // equal ones may not differ in it.
  EXPECT_NE(ip("fe80::1%1"), ip("fe80::1%2"));
  EXPECT_EQ(ip("fe80::1%1").hashValue(), ip("fe80::1%2").hashValue());

  IPAddress none;
  EXPECT_EQ(none, none);
  const IPAddress ascending[] = {ip("::1"), ip("1.2.3.4"), ip("200.0.0.1"), ip("fe80::1%1"), ip("fe80::1%2"), none};
  for (size_t i = 0; i < std::size(ascending); ++i) {
    for (size_t j = 0; j < std::size(ascending); ++j) EXPECT_EQ(ascending[i] < ascending[j], i < j) << i << " " << j;
  }
}

TEST(IPAddress, SubnetsAndPrefixes) {
  struct {
    const char *address, *subnet;
    uint8_t length;
    bool inside;
  } cases[] = {
      {"1.2.3.4", "1.2.0.0", 16, true},        {"1.2.3.4", "1.2.0.0", 23, false},
      {"1.2.3.4", "9.9.9.9", 0, true},         {"2002:102:304::1", "1.2.0.0", 16, true},
      {"1.2.3.4", "2002:102::", 16, true},     {"::1", "1.2.0.0", 16, false},
      {"2001:db8::1", "2001:db8::", 32, true}, {"2001:db9::1", "2001:db8::", 32, false},
  };
  for (auto& c : cases) {
    EXPECT_EQ(ip(c.address).isInSubnet(ip(c.subnet), c.length), c.inside) << c.address << " in " << c.subnet;
  }
  // Bytes past the end of a short mask are not compared, so 3.4 against 9.9 makes no difference.
  const uint8_t shortMask[] = {0xff, 0xff};
  EXPECT_TRUE(ip("1.2.3.4").isInSubnetByMask(ip("1.2.9.9"), shortMask));
  EXPECT_FALSE(ip("1.3.3.4").isInSubnetByMask(ip("1.2.9.9"), shortMask));
  EXPECT_THAT([] { ip("1.2.3.4").isInSubnet(ip("1.2.3.4"), 33); }, throwsText("IPv4 addresses are 32 bits"));
  EXPECT_THAT([] { IPAddress().isInSubnet(IPAddress(), 1); }, throwsText("family AF_UNSPEC to AF_INET6"));

  // The result covers the shared leading bits, but never more than the shorter length: 10.0 and
  // 10.1 agree in 8 + 7 bits, hence 15. Bits past the result are cleared: 17 is 00010001, and
  // keeping its first four bits leaves 16.
  struct {
    const char* one;
    uint8_t oneLength;
    const char* two;
    uint8_t twoLength;
    const char* common;
    uint8_t commonLength;
  } prefixes[] = {
      {"10.0.0.0", 32, "10.1.0.0", 16, "10.0.0.0", 15},
      {"10.0.0.0", 8, "10.0.0.0", 32, "10.0.0.0", 8},
      {"10.0.0.0", 0, "10.0.0.0", 32, "0.0.0.0", 0},
      {"10.17.0.0", 12, "10.17.0.0", 12, "10.16.0.0", 12},
      {"2001:db8::ff", 128, "2001:db8::fe", 128, "2001:db8::fe", 127},
      {"::1", 128, "::1", 128, "::1", 128},
  };
  for (auto& p : prefixes) {
    EXPECT_EQ(IPAddress::commonPrefix({ip(p.one), p.oneLength}, {ip(p.two), p.twoLength}),
              IPNetwork(ip(p.common), p.commonLength))
        << p.one << " " << p.two;
  }
  EXPECT_THAT(
      [] {
        IPAddress::commonPrefix({ip("1.2.3.4"), 33}, {ip("1.2.3.4"), 8});
      },
      throwsText<std::invalid_argument>("Invalid mask length: 33. Mask length must be <= 32"));
  EXPECT_THAT(
      [] {
        IPAddress::commonPrefix({ip("10.0.0.0"), 8}, {ip("::1"), 128});
      },
      throwsText<std::invalid_argument>("Passed: AF_INET and AF_INET6"));

  EXPECT_EQ(v4("1.2.3.4").masked(0), v4("0.0.0.0"));
  // Masking drops the scope even when it keeps all 128 bits.
  EXPECT_EQ(v6("fe80::1%1").masked(128), v6("fe80::1"));
  EXPECT_THAT([] { v6("::1").masked(129); }, throwsText("numBits(129) > bitCount(128)"));
  EXPECT_TRUE(v6("fe80::1").matchesLeadingBytes({0xfe, 0x80}, 10));
}

TEST(IPAddress, Networks) {
  // 256 is refused as a mask value, whereas 33 is read as a number and then fails against the 32
  // bits of the address. Spaces around the length are accepted, a plus sign is not.
  struct {
    const char* text;
    const char* result;  // the network or the error
    // With -1, text without a slash gets the full length of its family, 32 or 128.
    int32_t defaultLength = -1;
    bool masked = true;
  } cases[] = {
      {"10.1.2.3/8", "10.0.0.0/8"},
      {"10.1.2.3/8", "10.1.2.3/8", -1, false},
      {"10.1.2.3", "10.1.2.3/32"},
      {"10.1.2.3", "10.1.2.0/24", 24},
      {"1.2.3.4/ 24 ", "1.2.3.0/24"},
      {"fe80::1%1", "fe80::1/128"},
      {"fe80::1%777777/64", "fe80::1%777777/64", -1, false},
      {"1.2.3.4/+24", "Mask value '+24' not a valid mask"},
      {"1.2.3.4/24x", "Mask value '24x' not a valid mask"},
      {"1.2.3.4/", "Mask value '' not a valid mask"},
      {"1.2.3.4/256", "Mask value '256' not a valid mask"},
      {"1.2.3.4/33", "CIDR value '33' is > network bit count '32'"},
      {"::1/129", "CIDR value '129' is > network bit count '128'"},
      {"1.2.3.4", "CIDR value '40' is > network bit count '32'", 40},
      {"1.2.3.4/8/9", "Invalid ipSlashCidr specified. Expected IP/CIDR format, got '1.2.3.4/8/9'"},
      {"/24", "Invalid IP address "},
      {"1.2.3.4", "defaultCidr must be <= UINT8_MAX", 256},
  };
  for (auto& c : cases) {
    // The network and the error text land in the same string, so one comparison covers both
    // outcomes.
    std::string result;
    try {
      result = IPAddress::networkText(IPAddress::parseNetwork(c.text, c.defaultLength, c.masked));
    } catch (const std::runtime_error& error) {
      result = error.what();
    }
    EXPECT_EQ(result, c.result) << c.text;
  }

  EXPECT_TRUE(ip("10.9.9.9").isInSubnet("10.1.2.3/8"));
  EXPECT_TRUE(v4("10.9.9.9").isInSubnet("10.1.2.3/8"));
  // fe80 and fe81 differ in the sixteenth bit, the last one the prefix covers.
  EXPECT_FALSE(v6("fe80::1").isInSubnet("fe81::/16"));
  EXPECT_THAT([] { v4("1.2.3.4").isInSubnet("fe80::/10"); }, throwsText("addr:'fe80::'"));
  EXPECT_THAT([] { v6("::1").isInSubnet("1.2.3.4"); }, throwsText("is not a V6 address"));
}

}  // namespace
}  // namespace tavrin
