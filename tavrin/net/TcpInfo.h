#pragma once

#include <system_error>

#include "tavrin/Expected.h"
#include "tavrin/net/NetOps.h"

namespace tavrin {

// What the kernel tells of a TCP connection. Nobody reads it here: the default dispatcher refuses every query.
struct TcpInfo {
  struct LookupOptions {};

  class IoctlDispatcher {
   public:
    virtual ~IoctlDispatcher() = default;
    virtual int ioctl(NetworkSocket, unsigned long, void*) { return -1; }
    static IoctlDispatcher* getDefaultInstance();
  };
};

// Where sockets ask for it; a socket can be given another.
class TcpInfoDispatcher {
 public:
  virtual ~TcpInfoDispatcher() = default;
  virtual Expected<TcpInfo, std::errc> initFromFd(NetworkSocket, const TcpInfo::LookupOptions&, netops::Dispatcher&,
                                                  TcpInfo::IoctlDispatcher&) {
    return makeUnexpected(std::errc::invalid_argument);
  }
  static TcpInfoDispatcher* getDefaultInstance();
};

}  // namespace tavrin
