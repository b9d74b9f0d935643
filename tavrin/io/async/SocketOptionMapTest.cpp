/*
 * Checks option maps against a real TCP socket, reading back with getsockopt() what was set, and
 * checks the level filter and the value type without one. The socket test depends on map order, by
 * level and then by option number, because that decides what is set before a failure.
 */
#include "tavrin/io/async/SocketOptionMap.h"

#include <cerrno>

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>

namespace tavrin {

using enum SocketOptionKey::ApplyPos;

TEST(SocketOptionMap, AppliesTheOptionsOfOnePositionUntilOneFails) {
  const NetworkSocket socket = netops::socket(AF_INET, SOCK_STREAM, 0);
  auto isSet = [&](int level, int option) {
    int value = 0;
    socklen_t length = sizeof(value);
    netops::getsockopt(socket, level, option, &value, &length);
    return value != 0;
  };
  // The position is not part of the key, so the second SO_KEEPALIVE below is refused and the first
  // keeps PRE_BIND and 1.
  SocketOptionMap options{{{SOL_SOCKET, SO_KEEPALIVE, PRE_BIND}, 1},
                          {{IPPROTO_TCP, TCP_NODELAY, POST_BIND}, 1},
                          {{SOL_SOCKET, SO_REUSEADDR, POST_BIND}, 1}};
  // One option, one entry, whatever the position.
  EXPECT_FALSE(options.insert({{SOL_SOCKET, SO_KEEPALIVE, POST_BIND}, 0}).second);

  EXPECT_EQ(applySocketOptions(socket, options, PRE_BIND), 0);
  EXPECT_TRUE(isSet(SOL_SOCKET, SO_KEEPALIVE));
  EXPECT_FALSE(isSet(IPPROTO_TCP, TCP_NODELAY));

  // Five bytes are too few for the timeval that this option takes, hence EINVAL. SO_REUSEADDR
  // sorts before it and is set by then.
  options[{SOL_SOCKET, SO_RCVTIMEO, POST_BIND}] = std::string("short");
  EXPECT_EQ(applySocketOptions(socket, options, POST_BIND), EINVAL);
  EXPECT_TRUE(isSet(SOL_SOCKET, SO_REUSEADDR));
  EXPECT_FALSE(isSet(IPPROTO_TCP, TCP_NODELAY));  // behind the one that failed
  netops::close(socket);
}

TEST(SocketOptionMap, ValidatesLevelsByFamily) {
  // Of the five POST_BIND entries, AF_INET keeps IP, UDP and one socket option, and AF_INET6 adds
  // the IPv6 one. TCP never counts.
  const SocketOptionMap options{{{IPPROTO_IP, 1}, 1},           {{IPPROTO_UDP, 1}, 1},  {{SOL_SOCKET, 1}, 1},
                                {{SOL_SOCKET, 2, PRE_BIND}, 1}, {{IPPROTO_IPV6, 1}, 1}, {{IPPROTO_TCP, 1}, 1}};
  EXPECT_EQ(validateSocketOptions(options, AF_INET, POST_BIND).size(), 3u);
  EXPECT_EQ(validateSocketOptions(options, AF_INET6, POST_BIND).size(), 4u);
  EXPECT_EQ(validateSocketOptions(options, AF_INET6, PRE_BIND).size(), 1u);
}

TEST(SocketOptionValue, HoldsANumberOrBytes) {
  EXPECT_EQ(SocketOptionValue(-5).toString(), "-5");
  // The explicit length keeps the zero byte and what follows it.
  EXPECT_EQ(SocketOptionValue(std::string("a\0b", 3)).asText().size(), 3u);
  EXPECT_TRUE(SocketOptionValue(5) == 5);
  EXPECT_FALSE(SocketOptionValue(std::string("5")) == 5);
  EXPECT_THROW(SocketOptionValue(5).asText(), std::bad_variant_access);
}

}  // namespace tavrin
