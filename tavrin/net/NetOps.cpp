/*
 * Holds the socket helpers that take more than a plain forward, and the process's default table of
 * calls.
 */
#include "tavrin/net/NetOps.h"

namespace tavrin::netops {

int socketpair(int family, int type, int protocol, NetworkSocket sockets[2]) {
  int fds[2];
  const int result = ::socketpair(family, type | SOCK_CLOEXEC, protocol, fds);
  // On failure the caller's sockets stay untouched.
  if (result == 0) {
    sockets[0] = NetworkSocket(fds[0]);
    sockets[1] = NetworkSocket(fds[1]);
  }
  return result;
}

int setSocketNonBlocking(NetworkSocket socket) {
  // F_SETFL replaces the status flags, so the present ones are read first and kept.
  const int flags = ::fcntl(socket.fd, F_GETFL);
  return flags == -1 ? -1 : ::fcntl(socket.fd, F_SETFL, flags | O_NONBLOCK);
}

int setSocketCloseOnExec(NetworkSocket socket) { return ::fcntl(socket.fd, F_SETFD, FD_CLOEXEC); }

Dispatcher* defaultDispatcher() {
  // Left alive on purpose, so that static destructors can still make socket calls through it.
  static Dispatcher* const dispatcher = new Dispatcher;
  return dispatcher;
}

}  // namespace tavrin::netops
