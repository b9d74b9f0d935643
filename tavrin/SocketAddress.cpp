/*
 * Turns host texts, IP addresses, Unix paths and system records into one stored sockaddr_storage
 * with its length, and answers questions from it. Host texts go through resolve and then, like
 * system records, through setFromSockaddr, which checks the length; IP addresses end in setIp,
 * which writes the record anew. storage_ and length_ belong together: for a Unix address the
 * length alone says where the name ends. New values are built in local records and stored only
 * after the checks, so a setter that throws leaves the old address in place.
 */
#include "tavrin/SocketAddress.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>
#include <ostream>
#include <variant>

#include <sys/un.h>

#include "tavrin/Conv.h"
#include "tavrin/IPAddress.h"
#include "tavrin/String.h"
#include "tavrin/hash/Mix.h"
#include "tavrin/net/NetOps.h"

namespace tavrin {
namespace {

// The bytes of a sockaddr_un before its path. A record of just this length is an anonymous Unix
// address.
constexpr socklen_t kPathOffset = offsetof(sockaddr_un, sun_path);
constexpr socklen_t kMaxPath = sizeof(sockaddr_un::sun_path);

struct FreeAddrInfo {
  void operator()(addrinfo* results) const { freeaddrinfo(results); }
};
using AddrInfoList = std::unique_ptr<addrinfo, FreeAddrInfo>;

// EAI_SYSTEM means that the real cause is in errno, so errno is read before anything else here can
// change it. Other codes are the resolver's own and get their text from gai_strerror.
[[noreturn]] void throwResolveError(const char* host, int error) {
  bool fromSystem = error == EAI_SYSTEM;
  int code = fromSystem ? errno : error;
  throwSystemErrorWithCode(code,
                           fmt::format("Failed to resolve address for '{}': {} (error={})", host ? host : "<null>",
                                       fromSystem ? errnoDescription(code) : gai_strerror(error), code));
}

AddrInfoList resolve(const char* host, const char* port, int flags) {
  // The resolver takes 70000 for 4464.
  TextRange digits(port);
  auto number = detail::consumeInteger<uint16_t>(&digits);
  // Something must be read as a number and nothing may be left over, so "http" and "80x" fail
  // here, with the error the resolver has for an unknown service.
  if (!number || !digits.empty()) throwResolveError(host, EAI_SERVICE);

  addrinfo hints{};
  // With no socket type given, the resolver may list each address once per type.
  hints.ai_socktype = SOCK_STREAM;
  // AI_PASSIVE matters only for a null host, which then stands for the wildcard address instead of
  // loopback. AI_NUMERICSERV keeps service names from being looked up.
  hints.ai_flags = flags | AI_PASSIVE | AI_NUMERICSERV;
  addrinfo* results = nullptr;
  if (int error = getaddrinfo(host, port, &hints, &results)) throwResolveError(host, error);
  return AddrInfoList(results);
}

AddrInfoList resolve(const char* host, uint16_t port, int flags) {
  return resolve(host, std::to_string(port).c_str(), flags);
}

struct HostAndPort {
  std::string host;
  const char* port;
};

// The last ':' parts the two; brackets around the host are dropped.
HostAndPort splitHostAndPort(const char* text) {
  // Searching from the end leaves the colons of an IPv6 address in the host: "[::1]:443" splits
  // into "[::1]" and "443", and the host becomes "::1".
  const char* colon = std::strrchr(text, ':');
  if (!colon) {
    throwException<std::invalid_argument>("expected a host and port string of the form \"<host>:<port>\"");
  }
  std::string host(text, colon);
  if (host.size() >= 2 && host.front() == '[' && host.back() == ']') host = host.substr(1, host.size() - 2);
  // port points into text, so the result must not outlive it.
  return {std::move(host), colon + 1};
}

}  // namespace

// The zeroed record has family AF_UNSPEC, which is what isInitialized() tests.
SocketAddress::SocketAddress() noexcept : storage_{}, length_(sizeof(sockaddr_in)) {}

SocketAddress::SocketAddress(const char* host, uint16_t port, bool allowNameLookup) : SocketAddress() {
  if (allowNameLookup) {
    setFromHostAndPort(host, port);
  } else {
    setFromNumericHostAndPort(host, port);
  }
}

SocketAddress::SocketAddress(const IPAddress& address, uint16_t port) : SocketAddress() { setIp(address, port); }

void SocketAddress::setFromHostAndPort(const char* host, uint16_t port) {
  // The list is a temporary that lives to the end of this statement, long enough for its first
  // entry to be copied out.
  setFromFirstAddrInfo(resolve(host, port, 0).get());
}

void SocketAddress::setFromNumericHostAndPort(const char* host, uint16_t port) {
  setFromFirstAddrInfo(resolve(host, port, AI_NUMERICHOST).get());
}

void SocketAddress::setFromHostAndPortText(const char* hostAndPort) {
  auto [host, port] = splitHostAndPort(hostAndPort);
  setFromFirstAddrInfo(resolve(host.c_str(), port, 0).get());
}

void SocketAddress::setFromNumericHostAndPortText(const char* hostAndPort) {
  auto [host, port] = splitHostAndPort(hostAndPort);
  setFromFirstAddrInfo(resolve(host.c_str(), port, AI_NUMERICHOST).get());
}

void SocketAddress::setFromLocalHostAndPortText(const char* hostAndPort) {
  // A text without a colon is a port alone and means the wildcard address.
  if (!std::strchr(hostAndPort, ':')) return setFromLocalPortText(hostAndPort);
  auto [host, port] = splitHostAndPort(hostAndPort);
  setFromPreferredLocalAddrInfo(resolve(host.c_str(), port, AI_NUMERICHOST | AI_ADDRCONFIG).get());
}

void SocketAddress::setFromLocalPortNumber(uint16_t port) {
  // AI_ADDRCONFIG limits the results to families that the machine has an address for.
  setFromPreferredLocalAddrInfo(resolve(nullptr, port, AI_ADDRCONFIG).get());
}

void SocketAddress::setFromLocalPortText(const char* port) {
  setFromPreferredLocalAddrInfo(resolve(nullptr, port, AI_ADDRCONFIG).get());
}

void SocketAddress::setFromFirstAddrInfo(const addrinfo* results) {
  setFromSockaddr(results->ai_addr, results->ai_addrlen);
}

// Takes the first IPv6 entry, or the first entry at all if there is none. The list must not be
// empty.
void SocketAddress::setFromPreferredLocalAddrInfo(const addrinfo* results) {
  const addrinfo* chosen = results;
  while (chosen && chosen->ai_family != AF_INET6) chosen = chosen->ai_next;
  setFromFirstAddrInfo(chosen ? chosen : results);
}

void SocketAddress::setFromSockaddr(const sockaddr* address) {
  switch (address->sa_family) {
    case AF_INET:
      return setFromSockaddr(address, sizeof(sockaddr_in));
    case AF_INET6:
      return setFromSockaddr(address, sizeof(sockaddr_in6));
    case AF_UNIX:
      // The size of an IP record follows from its family, but a Unix name may end before the
      // record does, and only the length tells.
      throwException<std::invalid_argument>(
          "SocketAddress::setFromSockaddr(): the address length must be explicitly specified when setting AF_UNIX "
          "addresses");
  }
  throwException<std::invalid_argument>(
      fmt::format("SocketAddress::setFromSockaddr() called with unsupported address type {}", address->sa_family));
}

// Checks the length against the family before reading further. IP records are taken apart and
// rebuilt by setIp, which keeps address, port and scope but not the flow label. Unix records are
// copied as bytes.
void SocketAddress::setFromSockaddr(const sockaddr* address, socklen_t length) {
  auto require = [&](size_t needed, const char* record) {
    if (length < needed) {
      throwException<std::invalid_argument>(
          fmt::format("SocketAddress::setFromSockaddr() called with length too short for a {}", record));
    }
  };
  // The family itself may be read only once the length is known to cover it.
  require(sizeof address->sa_family, "sockaddr");
  switch (address->sa_family) {
    case AF_INET:
      require(sizeof(sockaddr_in), "sockaddr_in");
      return setIp(IPAddress(address), ntohs(reinterpret_cast<const sockaddr_in*>(address)->sin_port));
    case AF_INET6:
      require(sizeof(sockaddr_in6), "sockaddr_in6");
      return setIp(IPAddress(address), ntohs(reinterpret_cast<const sockaddr_in6*>(address)->sin6_port));
    case AF_UNIX: {
      if (length > sizeof(sockaddr_un)) {
        throwException<std::invalid_argument>(
            "SocketAddress::setFromSockaddr() called with length too long for a sockaddr_un");
      }
      // The copy goes through a zeroed local record. This clears old bytes behind the new name and
      // lets address point at storage_ itself, as it does in updateUnixPathLength.
      sockaddr_storage storage{};
      std::memcpy(&storage, address, length);
      storage_ = storage;
      // An abstract name counts whole; of a path, what stands before its end.
      const char* path = reinterpret_cast<const sockaddr_un&>(storage_).sun_path;
      size_t room = length - kPathOffset;
      // With a length of 110 there is room for 108 bytes: a path "/a" followed by zeros is cut to
      // 2 + 2 = 4, while a name with a leading zero byte keeps all 110. No room at all gives an
      // anonymous address.
      length_ = kPathOffset + static_cast<socklen_t>(room && !path[0] ? room : strnlen(path, room));
      return;
    }
  }
  throwException<std::invalid_argument>("SocketAddress::setFromSockaddr() called with unsupported address type");
}

void SocketAddress::setFromUnixPath(TextRange path) {
  // A path of exactly 108 bytes is accepted, though no zero byte fits behind it. Code that reads
  // sun_path must therefore go by the length.
  if (path.size() > kMaxPath) {
    throwException<std::invalid_argument>("socket path too large to fit into sockaddr_un");
  }
  sockaddr_un record{};
  record.sun_family = AF_UNIX;
  std::copy(path.begin(), path.end(), record.sun_path);
  setFromSockaddr(reinterpret_cast<sockaddr*>(&record), kPathOffset + static_cast<socklen_t>(path.size()));
}

char* SocketAddress::unixPathBuffer() {
  // Any other kind of address is lost here and replaced by an anonymous Unix one, whose path bytes
  // are all zero.
  if (getFamily() != AF_UNIX) setFromUnixPath("");
  return reinterpret_cast<sockaddr_un&>(storage_).sun_path;
}

// Must follow writing to unixPathBuffer(), since length_ still describes the earlier name until
// then. The length may be that of the whole record; setFromSockaddr finds the end of the path.
void SocketAddress::updateUnixPathLength(socklen_t length) {
  if (length < kPathOffset) {
    throwException<std::invalid_argument>(
        "SocketAddress: attempted to set a Unix socket with a length too short for a sockaddr_un");
  }
  setFromSockaddr(record(), length);
}

void SocketAddress::setFromPeerOfSocket(NetworkSocket socket) { setFromSocket(socket, &netops::getpeername); }

void SocketAddress::setFromLocalOfSocket(NetworkSocket socket) { setFromSocket(socket, &netops::getsockname); }

// query is getpeername or getsockname, which share a signature. The address changes only after the
// call has succeeded.
void SocketAddress::setFromSocket(NetworkSocket socket, int (*query)(NetworkSocket, sockaddr*, socklen_t*)) {
  sockaddr_storage storage{};
  socklen_t length = sizeof storage;
  if (query(socket, reinterpret_cast<sockaddr*>(&storage), &length) != 0) {
    throwSystemErrorFromErrno("setFromSocket() failed");
  }
  // The kernel counts a zero byte behind a path that fills the record.
  if (storage.ss_family == AF_UNIX) length = std::min<socklen_t>(length, sizeof(sockaddr_un));
  setFromSockaddr(reinterpret_cast<sockaddr*>(&storage), length);
}

void SocketAddress::setPort(uint16_t port) {
  if (!isIpFamily()) throwException<std::invalid_argument>("SocketAddress::setPort() called on non-IP address");
  // ipAddress() returns a value of its own, so setIp can overwrite the record it was read from.
  setIp(ipAddress(), port);
}

SocketAddress& SocketAddress::convertToIPv4() {
  if (!tryConvertToIPv4()) {
    throwException<std::invalid_argument>("convertToIPv4() called on an address that is not an IPv4-mapped address");
  }
  return *this;
}

// Only addresses of the form ::ffff:a.b.c.d have an IPv4 counterpart. For the rest the result is
// false and nothing changes.
bool SocketAddress::tryConvertToIPv4() {
  if (getFamily() != AF_INET6) return false;
  IPAddress address = ipAddress();
  if (!address.ipv6Value().isMappedIPv4()) return false;
  setIp(address.toIPv4(), getPort());
  return true;
}

bool SocketAddress::mapIPv4ToIPv6() {
  if (getFamily() != AF_INET) return false;
  setIp(ipAddress().toIPv6(), getPort());
  return true;
}

// Copies the whole storage and returns the part of it that counts, which is the length to give to
// bind or connect.
socklen_t SocketAddress::fillSockaddrStorage(sockaddr_storage* storage) const {
  if (!storage) throwException<IPAddressFormatException>("dest must not be null");
  if (!isInitialized()) throwException<std::bad_variant_access>();
  *storage = storage_;
  return length_;
}

uint16_t SocketAddress::getPort() const {
  if (!isIpFamily()) throwException<std::invalid_argument>("SocketAddress::getPort() called on non-IP address");
  // portOfSockaddr returns -1 for other families, which the check above keeps from being cast to
  // 65535.
  return static_cast<uint16_t>(portOfSockaddr(record()));
}

IPAddress SocketAddress::ipAddress() const {
  // For another family this throws.
  return IPAddress(record());
}

bool SocketAddress::isPrivateHost() const {
  // A Unix socket is reached on the same machine and counts as private. An uninitialized address
  // asks an empty IPAddress, which throws InvalidAddressFamilyException.
  return getFamily() == AF_UNIX || (isIpFamily() ? ipAddress() : IPAddress()).inPrivateRange();
}

bool SocketAddress::isLoopbackHost() const {
  return getFamily() == AF_UNIX || (isIpFamily() ? ipAddress() : IPAddress()).inLoopbackRange();
}

std::string SocketAddress::addressText() const {
  if (!isIpFamily()) throwException<std::invalid_argument>("Can't get address str for non ip address");
  return ipAddress().toText();
}

void SocketAddress::addressText(char* buffer, size_t size) const {
  std::string text = addressText();
  size_t length = std::min(text.size(), size - 1);
  std::memcpy(buffer, text.data(), length);
  buffer[length] = '\0';
}

std::string SocketAddress::fullAddressText() const {
  // The full text writes out all the groups of an IPv6 address. Other families go to
  // addressText(), which throws for non-IP addresses.
  return getFamily() == AF_INET6 ? ipAddress().ipv6Value().toFullText() : addressText();
}

std::string SocketAddress::getIpString(int flags) const {
  char buffer[NI_MAXHOST];
  getIpString(buffer, sizeof buffer, flags);
  return buffer;
}

// flags go to getnameinfo as they are: NI_NUMERICHOST gives the number, 0 asks for a name.
void SocketAddress::getIpString(char* buffer, size_t size, int flags) const {
  if (!isIpFamily()) {
    throwException<std::invalid_argument>("SocketAddress: attempting to get IP address for a non-IP address");
  }
  if (int error = getnameinfo(record(), length_, buffer, static_cast<socklen_t>(size), nullptr, 0, flags)) {
    throwSystemErrorWithCode(error,
                             fmt::format("getnameinfo() failed in getIpString() error = {}", gai_strerror(error)));
  }
}

// Without NI_NAMEREQD, an address that has no name comes back as its numeric text. The lookup may
// have to wait for a name server.
std::string SocketAddress::hostName() const { return getIpString(0); }

std::string SocketAddress::unixPath() const {
  if (getFamily() != AF_UNIX) {
    throwException<std::invalid_argument>("SocketAddress: attempting to get path for a non-Unix address");
  }
  return std::string(unixName());
}

std::string SocketAddress::toDisplayString() const {
  switch (getFamily()) {
    case AF_INET:
      return fmt::format("{}:{}", addressText(), getPort());
    case AF_INET6:
      // The brackets set the port apart from the colons of the address, and splitHostAndPort
      // removes them again.
      return fmt::format("[{}]:{}", addressText(), getPort());
    case AF_UNIX:
      if (unixName().empty()) return "<anonymous unix address>";
      // The name of an abstract address starts with a zero byte and may hold more, so a fixed text
      // stands for it.
      if (unixName()[0] == '\0') return "<abstract unix address>";
      return unixPath();
  }
  return "<uninitialized address>";
}

// Covers what operator== compares: the family, then the name or the port and IP address. Bytes
// behind a Unix name don't count, so the same path read from records of different lengths hashes
// alike.
size_t SocketAddress::hashValue() const {
  uint64_t hash = hash::mix64(getFamily());
  if (getFamily() == AF_UNIX) {
    for (char c : unixName()) hash = hash::combine64(hash, hash::mix64(static_cast<uint64_t>(int64_t{c})));
    return hash;
  }
  // getPort() would throw for an uninitialized address.
  if (!isInitialized()) return hash::combine64(hash, IPAddress().hashValue());
  return hash::combine64(hash::combine64(hash, getPort()), ipAddress().hashValue());
}

bool SocketAddress::matchesPrefix(const SocketAddress& other, unsigned prefixLength) const {
  if (!isIpFamily() || getFamily() != other.getFamily()) return false;
  IPAddress address = ipAddress();
  auto whole = static_cast<uint8_t>(address.bitCount());
  return IPAddress::commonPrefix({address, whole}, {other.ipAddress(), whole}).second >= prefixLength;
}

bool operator==(const SocketAddress& a, const SocketAddress& b) {
  if (a.getFamily() != b.getFamily()) return false;
  // Anonymous Unix addresses equal nothing, not even themselves, since having no name doesn't make
  // two sockets the same. A hash table can't find such a key again.
  if (a.getFamily() == AF_UNIX) return !a.unixName().empty() && a.unixName() == b.unixName();
  return !a.isInitialized() || (a.getPort() == b.getPort() && a.ipAddress() == b.ipAddress());
}

// Orders by family first, then Unix names by length before content, and IP addresses by port
// before address. Two uninitialized addresses throw, while one beside another family is settled by
// the family.
bool operator<(const SocketAddress& a, const SocketAddress& b) {
  if (a.getFamily() != b.getFamily()) return a.getFamily() < b.getFamily();
  if (a.getFamily() == AF_UNIX) {
    std::string_view name = a.unixName(), other = b.unixName();
    // Anonymous addresses come after all named ones, and neither of two anonymous ones is less.
    if (name.empty() || other.empty()) return !name.empty();
    return name.size() != other.size() ? name.size() < other.size() : name < other;
  }
  if (!a.isInitialized()) {
    throwException<std::invalid_argument>("SocketAddress: unsupported address family for comparing");
  }
  return a.getPort() != b.getPort() ? a.getPort() < b.getPort() : a.ipAddress() < b.ipAddress();
}

std::ostream& operator<<(std::ostream& out, const SocketAddress& address) { return out << address.toDisplayString(); }

// The result is an int so that -1, which is no port, can stand for a family without one.
int SocketAddress::portOfSockaddr(const sockaddr* address) {
  switch (address->sa_family) {
    case AF_INET:
      return ntohs(reinterpret_cast<const sockaddr_in*>(address)->sin_port);
    case AF_INET6:
      return ntohs(reinterpret_cast<const sockaddr_in6*>(address)->sin6_port);
  }
  return -1;
}

const char* SocketAddress::familyNameOfSockaddr(const sockaddr* address, const char* otherwise) {
  const char* name = detail::familyNameOrNull(address->sa_family);
  return name ? name : otherwise;
}

// Starts from zeros, so fields not set here, such as the flow label, don't keep old values. An
// address that is neither IPv4 nor IPv6 leaves just its family and the length of a sockaddr_in, as
// the default constructor does.
void SocketAddress::setIp(const IPAddress& address, uint16_t port) {
  sockaddr_storage storage{};
  storage.ss_family = address.family();
  length_ = sizeof(sockaddr_in);
  if (address.isV4()) {
    auto& record = reinterpret_cast<sockaddr_in&>(storage);
    record.sin_port = htons(port);
    record.sin_addr = address.ipv4Value().toInAddr();
  } else if (address.isV6()) {
    auto& record = reinterpret_cast<sockaddr_in6&>(storage);
    record.sin6_port = htons(port);
    record.sin6_addr = address.ipv6Value().toIn6Addr();
    record.sin6_scope_id = address.ipv6Value().scope();
    length_ = sizeof(sockaddr_in6);
  }
  storage_ = storage;
}

// Valid for family AF_UNIX only, which callers check first. The view points into storage_, ends by
// length_ and not by a zero byte, and must not be used after the address changes.
std::string_view SocketAddress::unixName() const {
  return {reinterpret_cast<const sockaddr_un&>(storage_).sun_path, length_ - kPathOffset};
}

}  // namespace tavrin
