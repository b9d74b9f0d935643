#pragma once

#include "tavrin/net/NetOps.h"
#include "tavrin/portability/RetryingCalls.h"

// Socket calls that a signal can't interrupt.
namespace tavrin {

inline int shutdownSocketRetrying(NetworkSocket socket, int how) {
  return detail::retryInterrupted([&] { return netops::shutdown(socket, how); });
}
inline int closeSocketRetrying(NetworkSocket socket) { return detail::closedDespiteInterrupt(netops::close(socket)); }

}  // namespace tavrin
