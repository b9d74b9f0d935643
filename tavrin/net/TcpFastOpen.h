#pragma once

#include <cerrno>

#include "tavrin/net/NetOps.h"

// TCP Fast Open, data in the first packet of a connection: not offered here, every call says so.
namespace tavrin::detail {

inline ssize_t fastOpenSend(NetworkSocket, const msghdr*, int) {
  errno = EOPNOTSUPP;
  return -1;
}
inline int fastOpenEnable(NetworkSocket, size_t) {
  errno = ENOPROTOOPT;
  return -1;
}
inline bool fastOpenConfirmed(NetworkSocket) {
  errno = EOPNOTSUPP;
  return false;
}

}  // namespace tavrin::detail
