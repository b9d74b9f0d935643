#pragma once

#include <cstdint>
#include <iosfwd>
#include <map>
#include <string>
#include <variant>

#include "tavrin/net/NetOps.h"

namespace tavrin {

class SocketAddress;

// A socket option's value: a number, or bytes.
class SocketOptionValue {
 public:
  SocketOptionValue(int32_t number = 0) : value_(number) {}
  SocketOptionValue(std::string bytes) : value_(std::move(bytes)) {}

  bool isInt() const { return value_.index() == 0; }
  bool isText() const { return value_.index() == 1; }
  // std::bad_variant_access when it holds the other.
  int32_t asInt() const { return std::get<0>(value_); }
  const std::string& asText() const { return std::get<1>(value_); }

  std::string toString() const { return isInt() ? std::to_string(asInt()) : asText(); }
  void appendTo(std::string& out) const { out += toString(); }

  friend bool operator==(const SocketOptionValue&, const SocketOptionValue&) = default;
  friend std::ostream& operator<<(std::ostream& out, const SocketOptionValue& value);

 private:
  std::variant<int32_t, std::string> value_;
};
using SockOptValue = SocketOptionValue;

// An option and when connect() sets it. A map holds an option once, whatever its position.
struct SocketOptionKey {
  enum class ApplyPos { POST_BIND = 0, PRE_BIND = 1 };

  int level;
  int optname;
  ApplyPos applyPos = ApplyPos::POST_BIND;

  friend bool operator==(const SocketOptionKey& a, const SocketOptionKey& b) {
    return a.level == b.level && a.optname == b.optname;
  }
  friend bool operator<(const SocketOptionKey& a, const SocketOptionKey& b) {
    return a.level != b.level ? a.level < b.level : a.optname < b.optname;
  }
};

using SocketOptionMap = std::map<SocketOptionKey, SocketOptionValue>;

const SocketOptionMap& emptySocketOptionMap();

// 0, or -1 with errno.
int applySocketOption(NetworkSocket socket, const SocketOptionKey& key, const SocketOptionValue& value,
                      netops::Dispatcher& calls = *netops::defaultDispatcher());
// Sets the options of that position, in order. 0, or the errno of the first that failed; the rest are not set then.
int applySocketOptions(NetworkSocket socket, const SocketOptionMap& options, SocketOptionKey::ApplyPos position,
                       netops::Dispatcher& calls = *netops::defaultDispatcher());
// The options of that position whose level fits the address family: IP, UDP and socket options, IPv6 for AF_INET6.
SocketOptionMap validateSocketOptions(const SocketOptionMap& options, sa_family_t family,
                                      SocketOptionKey::ApplyPos position);

// 0.0.0.0 port 0: for connect(), bind nowhere.
const SocketAddress& anyAddress();

}  // namespace tavrin
