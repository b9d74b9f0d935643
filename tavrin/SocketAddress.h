#pragma once

#include <compare>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <string>
#include <string_view>

#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "tavrin/TextRange.h"
#include "tavrin/net/NetworkSocket.h"

namespace tavrin {

class IPAddress;

// An IP address with a port, a Unix socket's path, or nothing yet (family AF_UNSPEC).
// What can't be resolved or learnt from the system throws std::system_error. A malformed text or record throws
// std::invalid_argument, and so does a question that has no answer for this kind of address; ipAddress() and the ranges
// throw InvalidAddressFamilyException then. A failure to set the address leaves it as it was.
class SocketAddress {
 public:
  SocketAddress() noexcept;
  SocketAddress(const char* host, uint16_t port, bool allowNameLookup = false);
  SocketAddress(const std::string& host, uint16_t port, bool allowNameLookup = false)
      : SocketAddress(host.c_str(), port, allowNameLookup) {}
  SocketAddress(const IPAddress& address, uint16_t port);

  // Set the address, in place of what was there. A name is looked up only where the function doesn't say Numeric.
  void setFromHostAndPort(const char* host, uint16_t port);
  void setFromNumericHostAndPort(const char* host, uint16_t port);
  void setFromHostAndPortText(const char* hostAndPort);
  void setFromNumericHostAndPortText(const char* hostAndPort);
  void setFromLocalHostAndPortText(const char* hostAndPort);
  void setFromLocalPortNumber(uint16_t port);
  void setFromLocalPortText(const char* port);
  void setFromFirstAddrInfo(const addrinfo* results);
  void setFromPreferredLocalAddrInfo(const addrinfo* results);
  void setFromSockaddr(const sockaddr* address);
  void setFromSockaddr(const sockaddr* address, socklen_t length);
  void setFromUnixPath(TextRange path);
  // For a path written in place: its 108 bytes, then the length of the whole sockaddr_un with it.
  char* unixPathBuffer();
  void updateUnixPathLength(socklen_t length);
  void setFromPeerOfSocket(NetworkSocket socket);
  void setFromLocalOfSocket(NetworkSocket socket);
  void setFromSocket(NetworkSocket socket, int (*query)(NetworkSocket, sockaddr*, socklen_t*));
  void setPort(uint16_t port);

  SocketAddress& convertToIPv4();
  bool tryConvertToIPv4();
  bool mapIPv4ToIPv6();

  sa_family_t getFamily() const noexcept { return storage_.ss_family; }
  bool isInitialized() const noexcept { return getFamily() != AF_UNSPEC; }
  bool isIpFamily() const noexcept { return getFamily() == AF_INET || getFamily() == AF_INET6; }
  // The length of the system's record for this address.
  socklen_t getActualSize() const noexcept { return length_; }
  socklen_t fillSockaddrStorage(sockaddr_storage* storage) const;
  uint16_t getPort() const;
  IPAddress ipAddress() const;
  bool isPrivateHost() const;
  bool isLoopbackHost() const;
  std::string addressText() const;
  void addressText(char* buffer, size_t size) const;
  std::string fullAddressText() const;
  std::string getIpString(int flags) const;
  void getIpString(char* buffer, size_t size, int flags) const;
  std::string hostName() const;
  std::string unixPath() const;
  // For logs and messages: "127.0.0.1:80", "[::1]:80", the path, "<uninitialized address>".
  std::string toDisplayString() const;
  size_t hashValue() const;
  bool matchesPrefix(const SocketAddress& other, unsigned prefixLength) const;

  friend bool operator==(const SocketAddress& a, const SocketAddress& b);
  friend bool operator<(const SocketAddress& a, const SocketAddress& b);
  friend std::ostream& operator<<(std::ostream& out, const SocketAddress& address);

  static int portOfSockaddr(const sockaddr* address);
  static const char* familyNameOfSockaddr(const sockaddr* address, const char* otherwise = nullptr);

 private:
  void setIp(const IPAddress& address, uint16_t port);
  const sockaddr* record() const { return reinterpret_cast<const sockaddr*>(&storage_); }
  // Empty when anonymous, with a leading zero byte when abstract.
  std::string_view unixName() const;

  sockaddr_storage storage_;
  socklen_t length_;
};

}  // namespace tavrin

template <>
struct std::hash<tavrin::SocketAddress> {
  size_t operator()(const tavrin::SocketAddress& address) const { return address.hashValue(); }
};
