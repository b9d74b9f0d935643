/*
 * Passes socket options to setsockopt() through a dispatcher that the caller can replace, and
 * picks those that suit a position and an address family. applySocketOptions() walks the map by
 * level, then by option number, and hands each match to applySocketOption().
 * validateSocketOptions() only builds a filtered copy and touches no socket.
 */
#include "tavrin/io/async/SocketOptionMap.h"

#include <cerrno>
#include <ostream>

#include <netinet/in.h>

#include "tavrin/SocketAddress.h"

namespace tavrin {

std::ostream& operator<<(std::ostream& out, const SocketOptionValue& value) { return out << value.toString(); }

// Allocated once and never deleted, so the reference stays valid even while other statics are
// destroyed at exit.
const SocketOptionMap& emptySocketOptionMap() {
  static const SocketOptionMap* const map = new SocketOptionMap;
  return *map;
}

int applySocketOption(NetworkSocket socket, const SocketOptionKey& key, const SocketOptionValue& value,
                      netops::Dispatcher& calls) {
  if (value.isInt()) {
    const int32_t number = value.asInt();
    return calls.setsockopt(socket, key.level, key.optname, &number, sizeof(number));
  }
  const std::string& bytes = value.asText();
  return calls.setsockopt(socket, key.level, key.optname, bytes.data(), static_cast<socklen_t>(bytes.size()));
}

int applySocketOptions(NetworkSocket socket, const SocketOptionMap& options, SocketOptionKey::ApplyPos position,
                       netops::Dispatcher& calls) {
  for (const auto& [key, value] : options) {
    // errno is read right after the failing call, before another call can overwrite it.
    if (key.applyPos == position && applySocketOption(socket, key, value, calls) != 0) return errno;
  }
  return 0;
}

SocketOptionMap validateSocketOptions(const SocketOptionMap& options, sa_family_t family,
                                      SocketOptionKey::ApplyPos position) {
  SocketOptionMap valid;
  for (const auto& [key, value] : options) {
    // TCP options fit no family here and are dropped.
    const bool fits = key.level == IPPROTO_IP || key.level == IPPROTO_UDP || key.level == SOL_SOCKET ||
                      (key.level == IPPROTO_IPV6 && family == AF_INET6);
    if (fits && key.applyPos == position) valid.emplace(key, value);
  }
  return valid;
}

const SocketAddress& anyAddress() {
  static const SocketAddress* const address = new SocketAddress("0.0.0.0", 0);
  return *address;
}

}  // namespace tavrin
