/*
 * Tests SocketAddress with texts, hand-made system records and real sockets. Two helpers build
 * Unix addresses, one from a path and one from a raw record whose claimed length is free to differ
 * from the path's. Many cases sit right at a limit, such as 108 path bytes or a record one byte
 * too short, and several check that a failed call leaves the address as it was. The lengths used
 * are those of Linux: 16 bytes for an IPv4 record, 28 for IPv6, 110 for a full Unix one.
 */
#include "tavrin/SocketAddress.h"

#include <cstring>
#include <variant>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/un.h>

#include "tavrin/IPAddress.h"
#include "tavrin/net/NetOps.h"

namespace tavrin {
namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;

SocketAddress unixAddress(std::string_view path) {
  SocketAddress address;
  address.setFromUnixPath(path);
  return address;
}

// length counts the two bytes of the family as well. The record is zeroed first, so a path shorter
// than 108 bytes has zero bytes behind it.
SocketAddress fromUnixRecord(std::string_view path, socklen_t length) {
  sockaddr_un record{};
  record.sun_family = AF_UNIX;
  std::memcpy(record.sun_path, path.data(), path.size());
  SocketAddress address;
  address.setFromSockaddr(reinterpret_cast<sockaddr*>(&record), length);
  return address;
}

TEST(SocketAddress, ReadsHostAndPort) {
  SocketAddress address("127.0.0.1", 5000);
  EXPECT_EQ(address.toDisplayString(), "127.0.0.1:5000");
  EXPECT_EQ(address.getActualSize(), 16u);
  // The name depends on the machine, so the test asks only that there is one or a number in its
  // place.
  EXPECT_EQ(address.hostName().empty(), false);

  address.setFromNumericHostAndPortText("[::1]:443");
  EXPECT_EQ(address.toDisplayString(), "[::1]:443");
  EXPECT_EQ(address.getActualSize(), 28u);
  EXPECT_EQ(address.fullAddressText(), "0000:0000:0000:0000:0000:0000:0000:0001");
  address.setFromHostAndPortText("localhost:80");
  EXPECT_TRUE(address.isLoopbackHost());
  // The wildcard, of whichever family the machine offers.
  address.setFromLocalPortNumber(8080);
  EXPECT_THAT(address.toDisplayString(), testing::AnyOf("[::]:8080", "0.0.0.0:8080"));
  // The host is given here, so the wildcard doesn't come in, and port 0 is a valid port.
  address.setFromLocalHostAndPortText("127.0.0.1:0");
  EXPECT_EQ(address.getPort(), 0);

  struct {
    const char *text, *problem;
  } bad[] = {{"nonsense:80", "Failed to resolve address for 'nonsense': "},
             {"127.0.0.1:70000", "Failed to resolve address for '127.0.0.1': "},
             {"127.0.0.1:http", "Failed to resolve address for '127.0.0.1': "}};
  // Each bad text must fail without touching the address, which is compared with this copy
  // afterwards.
  SocketAddress before = address;
  for (auto& c : bad) {
    EXPECT_THAT([&] { address.setFromNumericHostAndPortText(c.text); },
                ThrowsMessage<std::system_error>(HasSubstr(c.problem)));
    EXPECT_EQ(address, before);
  }
  // Fails for want of a colon, before the resolver is asked.
  EXPECT_THAT([&] { address.setFromHostAndPortText("80"); },
              ThrowsMessage<std::invalid_argument>(HasSubstr("of the form \"<host>:<port>\"")));
}

TEST(SocketAddress, UnixPaths) {
  // A length of 2 covers the family and no byte of the path.
  SocketAddress anonymous = fromUnixRecord("", 2);
  EXPECT_EQ(anonymous.toDisplayString(), "<anonymous unix address>");
  EXPECT_EQ(anonymous.unixPath(), "");
  // An anonymous address is not equal even to itself, yet the order below still treats two of them
  // as equivalent.
  EXPECT_FALSE(anonymous == anonymous);
  EXPECT_TRUE(unixAddress("/a") < anonymous);
  EXPECT_FALSE(anonymous < anonymous);

  // All 108 bytes are used and no zero byte ends the path, so the length alone does: 2 + 108 =
  // 110.
  EXPECT_EQ(fromUnixRecord(std::string(108, 'x'), 110).getActualSize(), 110u);
  // The record claims 110 bytes, but the path stops at the first zero byte: 2 + 20 = 22.
  EXPECT_EQ(fromUnixRecord(std::string(20, 'x'), 110).getActualSize(), 22u);
  EXPECT_EQ(fromUnixRecord("/a", 110), unixAddress("/a"));
  EXPECT_EQ(fromUnixRecord("/a", 110).hashValue(), unixAddress("/a").hashValue());
  // The view needs its explicit 5, because a plain literal would end at the leading zero byte. The
  // record is 2 + 5 = 7 long.
  SocketAddress abstract = fromUnixRecord(std::string_view("\0name", 5), 7);
  EXPECT_EQ(abstract.toDisplayString(), "<abstract unix address>");
  EXPECT_EQ(abstract.unixPath(), std::string_view("\0name", 5));

  EXPECT_EQ(unixAddress(std::string(108, 'x')).unixPath(), std::string(108, 'x'));
  // Only an abstract name may hold zero bytes; a path ends at its first one.
  EXPECT_EQ(unixAddress(std::string_view("/a\0b", 4)), unixAddress("/a"));
  SocketAddress kept("127.0.0.1", 1);
  EXPECT_THROW(kept.setFromUnixPath(std::string(109, 'x')), std::invalid_argument);
  EXPECT_EQ(kept.toDisplayString(), "127.0.0.1:1");

  std::strcpy(kept.unixPathBuffer(), "/tmp/socket");
  // Passing the size of the whole record is enough. The zero byte that strcpy wrote ends the path
  // after 11 characters.
  kept.updateUnixPathLength(110);
  EXPECT_EQ(kept, unixAddress("/tmp/socket"));
}

TEST(SocketAddress, RefusesRecordsThatAreTooShortOrUnknown) {
  sockaddr_storage record{};
  auto* address = reinterpret_cast<sockaddr*>(&record);
  SocketAddress target;
  struct {
    int family;
    socklen_t length;
    // Compared with EndsWith, because "too short for a sockaddr" is also the start of the messages
    // for sockaddr_in and sockaddr_in6.
    const char* problem;
  } cases[] = {{AF_INET, 1, "too short for a sockaddr"},
               {AF_INET, 15, "too short for a sockaddr_in"},
               {AF_INET6, 27, "too short for a sockaddr_in6"},
               {AF_UNIX, 111, "too long for a sockaddr_un"},
               {AF_PACKET, 20, "unsupported address type"}};
  for (auto& c : cases) {
    record.ss_family = static_cast<sa_family_t>(c.family);
    EXPECT_THAT([&] { target.setFromSockaddr(address, c.length); },
                ThrowsMessage<std::invalid_argument>(testing::EndsWith(c.problem)));
  }
  record.ss_family = AF_UNIX;
  // Without a length, a Unix record is refused whatever it holds.
  EXPECT_THAT([&] { target.setFromSockaddr(address); },
              ThrowsMessage<std::invalid_argument>(HasSubstr("length must be explicitly specified")));
  // None of the failed calls has left a trace.
  EXPECT_FALSE(target.isInitialized());
}

TEST(SocketAddress, ConvertsBetweenTheFamilies) {
  SocketAddress address("::ffff:10.1.2.3", 7);
  // The private range is recognised through the mapped IPv6 form.
  EXPECT_TRUE(address.isPrivateHost());
  // The conversion works in place, so the next line starts from the IPv4 address.
  EXPECT_EQ(address.convertToIPv4(), SocketAddress("10.1.2.3", 7));
  EXPECT_TRUE(address.mapIPv4ToIPv6());
  EXPECT_EQ(address, SocketAddress("::ffff:10.1.2.3", 7));
  SocketAddress loopback("::1", 7);
  // ::1 is IPv6 but not mapped. The try form reports that and changes nothing, while
  // convertToIPv4() throws.
  EXPECT_FALSE(loopback.tryConvertToIPv4());
  EXPECT_EQ(loopback, SocketAddress("::1", 7));
  EXPECT_THROW(loopback.convertToIPv4(), std::invalid_argument);
}

TEST(SocketAddress, ComparesAndMatches) {
  // The port decides before the address does, so .2 on port 80 comes before .1 on port 81.
  EXPECT_TRUE(SocketAddress("10.0.0.2", 80) < SocketAddress("10.0.0.1", 81));
  EXPECT_TRUE(SocketAddress("10.0.0.1", 80) < SocketAddress("10.0.0.2", 80));
  // A shorter Unix name comes first, whatever its letters.
  EXPECT_TRUE(unixAddress("/zz") < unixAddress("/aaa"));
  // Different families are ordered by their numbers, and AF_UNIX is below AF_INET.
  EXPECT_TRUE(unixAddress("/zz") < SocketAddress("10.0.0.2", 80));
  // The two addresses share 23 leading bits; their ports differ and don't matter.
  EXPECT_TRUE(SocketAddress("10.1.2.3", 1).matchesPrefix(SocketAddress("10.1.3.3", 2), 23));
  EXPECT_FALSE(SocketAddress("10.1.2.3", 1).matchesPrefix(SocketAddress("10.1.3.3", 2), 24));
  EXPECT_NE(std::hash<SocketAddress>()(SocketAddress("10.0.0.1", 80)), SocketAddress("10.0.0.1", 81).hashValue());

  SocketAddress none;
  EXPECT_EQ(none, SocketAddress());
  EXPECT_EQ(none.toDisplayString(), "<uninitialized address>");
  // Comparing throws only because both sides are uninitialized.
  EXPECT_THROW(static_cast<void>(none < none), std::invalid_argument);
  EXPECT_THROW(none.getPort(), std::invalid_argument);
  EXPECT_THROW(none.setPort(1), std::invalid_argument);
  EXPECT_THROW(none.ipAddress(), InvalidAddressFamilyException);
  EXPECT_THROW(none.isPrivateHost(), InvalidAddressFamilyException);
  sockaddr_storage storage;
  // The destination is not null, so it is the missing address that throws.
  EXPECT_THROW(none.fillSockaddrStorage(&storage), std::bad_variant_access);
}

TEST(SocketAddress, OfSockets) {
  NetworkSocket listener = netops::socket(AF_INET, SOCK_STREAM, 0);
  // Port 0 lets the system pick a free port at bind, which is why the port read back must not be
  // 0.
  SocketAddress any("127.0.0.1", 0), local;
  sockaddr_storage storage;
  socklen_t length = any.fillSockaddrStorage(&storage);
  ASSERT_EQ(netops::bind(listener, reinterpret_cast<sockaddr*>(&storage), length), 0);
  local.setFromLocalOfSocket(listener);
  EXPECT_EQ(local.addressText(), "127.0.0.1");
  EXPECT_NE(local.getPort(), 0);
  // The socket is bound but not connected, so it has no peer and getpeername fails.
  EXPECT_THAT([&] { local.setFromPeerOfSocket(listener); },
              ThrowsMessage<std::system_error>(HasSubstr("setFromSocket() failed")));
  netops::close(listener);

  // The longest path there is, which leaves no room for a zero byte.
  std::string path = testing::TempDir() + "socket";
  // Pads the path to the full 108 bytes, or cuts it to that.
  path.resize(108, 'x');
  any.setFromUnixPath(path);
  length = any.fillSockaddrStorage(&storage);
  listener = netops::socket(AF_UNIX, SOCK_STREAM, 0);
  ASSERT_EQ(netops::bind(listener, reinterpret_cast<sockaddr*>(&storage), length), 0);
  local.setFromLocalOfSocket(listener);
  // The system may report one byte more than the record holds for such a path. setFromSocket cuts
  // that back, and the two come out equal.
  EXPECT_EQ(local, any);
  netops::close(listener);
  ::unlink(path.c_str());
}

}  // namespace
}  // namespace tavrin
