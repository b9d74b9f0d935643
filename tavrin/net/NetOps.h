/*
 * Wraps the socket calls twice: as inline functions over NetworkSocket, and as virtual methods of
 * Dispatcher that forward to them by default. Code that calls through a Dispatcher pointer can
 * thus have single calls replaced, while direct callers of the functions bypass any override. The
 * functions add the flags for exec and SIGPIPE themselves, so the default methods inherit both. No
 * state is kept; errno is the system's own.
 */
#pragma once

#include <cstddef>
#include <ctime>

#include <arpa/inet.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include "tavrin/net/NetworkSocket.h"

// The socket calls, over NetworkSocket: each does what the system call of that name does and answers -1, or an invalid
// socket, with errno. Two things hold throughout: sockets made here are closed on exec, and sending to a peer that is
// gone fails with EPIPE and never raises SIGPIPE.
namespace tavrin::netops {

// Only changes the type: nothing is checked or duplicated, and -1 becomes the invalid socket.
constexpr NetworkSocket fdToSocket(int fd) { return NetworkSocket(fd); }
constexpr int socketToFd(NetworkSocket socket) { return socket.fd; }
// Also false when fstat() fails, as for a closed descriptor; only then is errno set.
inline bool isSocket(int fd) {
  struct stat status;
  return ::fstat(fd, &status) == 0 && S_ISSOCK(status.st_mode);
}

// accept4() sets the flag in the same step. With a later fcntl(), another thread could fork and
// exec in between and leak the socket. On Linux the new socket doesn't take over O_NONBLOCK from
// the listening one.
inline NetworkSocket accept(NetworkSocket socket, sockaddr* address, socklen_t* length) {
  return NetworkSocket(::accept4(socket.fd, address, length, SOCK_CLOEXEC));
}
inline int bind(NetworkSocket socket, const sockaddr* address, socklen_t length) {
  return ::bind(socket.fd, address, length);
}
// The caller's copy keeps its number, which the system may soon give to another file, so it must
// not be used again.
inline int close(NetworkSocket socket) { return ::close(socket.fd); }
inline int connect(NetworkSocket socket, const sockaddr* address, socklen_t length) {
  return ::connect(socket.fd, address, length);
}
// `length` holds the buffer's size on entry and the address's size on return, which is larger than
// the buffer when the address was cut off. The same goes for getsockname().
inline int getpeername(NetworkSocket socket, sockaddr* address, socklen_t* length) {
  return ::getpeername(socket.fd, address, length);
}
inline int getsockname(NetworkSocket socket, sockaddr* address, socklen_t* length) {
  return ::getsockname(socket.fd, address, length);
}
inline int getsockopt(NetworkSocket socket, int level, int option, void* value, socklen_t* length) {
  return ::getsockopt(socket.fd, level, option, value, length);
}
// 1 when the text was an address.
inline int inet_aton(const char* text, in_addr* address) { return ::inet_aton(text, address); }
inline int listen(NetworkSocket socket, int backlog) { return ::listen(socket.fd, backlog); }
// Entries hold plain descriptors, for which socketToFd() serves. A negative time waits without
// limit, 0 not at all.
inline int poll(pollfd* entries, nfds_t count, int milliseconds) { return ::poll(entries, count, milliseconds); }
// On a stream, 0 for a non-zero length means that the peer has finished sending; fewer bytes than
// asked for are no error.
inline ssize_t recv(NetworkSocket socket, void* buffer, size_t length, int flags) {
  return ::recv(socket.fd, buffer, length, flags);
}
inline ssize_t recvfrom(NetworkSocket socket, void* buffer, size_t length, int flags, sockaddr* address,
                        socklen_t* addressLength) {
  return ::recvfrom(socket.fd, buffer, length, flags, address, addressLength);
}
// The added flag concerns descriptors that arrive in control messages: they too are closed on
// exec, from the moment they exist here.
inline ssize_t recvmsg(NetworkSocket socket, msghdr* message, int flags) {
  return ::recvmsg(socket.fd, message, flags | MSG_CMSG_CLOEXEC);
}
// Answers how many messages came, which may be fewer than `count`; each entry's msg_len tells its
// bytes. A null timeout sets no limit.
inline int recvmmsg(NetworkSocket socket, mmsghdr* messages, unsigned count, int flags, timespec* timeout = nullptr) {
  return ::recvmmsg(socket.fd, messages, count, flags | MSG_CMSG_CLOEXEC, timeout);
}
// The flag works for this one call, so the process's handling of SIGPIPE needn't change. Fewer
// bytes than `length` may be taken, and the caller sends the rest.
inline ssize_t send(NetworkSocket socket, const void* buffer, size_t length, int flags) {
  return ::send(socket.fd, buffer, length, flags | MSG_NOSIGNAL);
}
inline ssize_t sendto(NetworkSocket socket, const void* buffer, size_t length, int flags, const sockaddr* address,
                      socklen_t addressLength) {
  return ::sendto(socket.fd, buffer, length, flags | MSG_NOSIGNAL, address, addressLength);
}
inline ssize_t sendmsg(NetworkSocket socket, const msghdr* message, int flags) {
  return ::sendmsg(socket.fd, message, flags | MSG_NOSIGNAL);
}
// May send fewer than `count` messages. An error after the first shows only as a smaller number,
// so the caller goes on from there.
inline int sendmmsg(NetworkSocket socket, mmsghdr* messages, unsigned count, int flags) {
  return ::sendmmsg(socket.fd, messages, count, flags | MSG_NOSIGNAL);
}
inline int setsockopt(NetworkSocket socket, int level, int option, const void* value, socklen_t length) {
  return ::setsockopt(socket.fd, level, option, value, length);
}
// Acts on the connection, thus on every descriptor of the socket, and doesn't free this one:
// close() is still needed.
inline int shutdown(NetworkSocket socket, int how) { return ::shutdown(socket.fd, how); }
// `type` may carry SOCK_NONBLOCK already, as the flag is added with an OR.
inline NetworkSocket socket(int family, int type, int protocol) {
  return NetworkSocket(::socket(family, type | SOCK_CLOEXEC, protocol));
}
// Fills both entries on success and neither on failure.
int socketpair(int family, int type, int protocol, NetworkSocket sockets[2]);
// O_NONBLOCK belongs to the open file, not to the descriptor, so duplicates of the socket change
// with it.
int setSocketNonBlocking(NetworkSocket socket);
int setSocketCloseOnExec(NetworkSocket socket);

// The same calls as a table, so that a socket can be given others. Its functions may run on any thread.
class Dispatcher {
 public:
  virtual ~Dispatcher() = default;

  // The qualified name matters in all these methods: inside the class, a plain accept() would find
  // the method itself and recurse without end.
  virtual NetworkSocket accept(NetworkSocket socket, sockaddr* address, socklen_t* length) {
    return netops::accept(socket, address, length);
  }
  virtual int bind(NetworkSocket socket, const sockaddr* address, socklen_t length) {
    return netops::bind(socket, address, length);
  }
  // An override that makes its own kind of sockets in socket(), accept() or socketpair() has to
  // replace this too, or their numbers go to the system's close().
  virtual int close(NetworkSocket socket) { return netops::close(socket); }
  virtual int connect(NetworkSocket socket, const sockaddr* address, socklen_t length) {
    return netops::connect(socket, address, length);
  }
  virtual int getpeername(NetworkSocket socket, sockaddr* address, socklen_t* length) {
    return netops::getpeername(socket, address, length);
  }
  virtual int getsockname(NetworkSocket socket, sockaddr* address, socklen_t* length) {
    return netops::getsockname(socket, address, length);
  }
  virtual int getsockopt(NetworkSocket socket, int level, int option, void* value, socklen_t* length) {
    return netops::getsockopt(socket, level, option, value, length);
  }
  virtual int inet_aton(const char* text, in_addr* address) { return netops::inet_aton(text, address); }
  virtual int listen(NetworkSocket socket, int backlog) { return netops::listen(socket, backlog); }
  virtual int poll(pollfd* entries, nfds_t count, int milliseconds) {
    return netops::poll(entries, count, milliseconds);
  }
  virtual ssize_t recv(NetworkSocket socket, void* buffer, size_t length, int flags) {
    return netops::recv(socket, buffer, length, flags);
  }
  virtual ssize_t recvfrom(NetworkSocket socket, void* buffer, size_t length, int flags, sockaddr* address,
                           socklen_t* addressLength) {
    return netops::recvfrom(socket, buffer, length, flags, address, addressLength);
  }
  virtual ssize_t recvmsg(NetworkSocket socket, msghdr* message, int flags) {
    return netops::recvmsg(socket, message, flags);
  }
  // Takes no timeout, so the function's default of null applies.
  virtual int recvmmsg(NetworkSocket socket, mmsghdr* messages, unsigned count, int flags) {
    return netops::recvmmsg(socket, messages, count, flags);
  }
  virtual ssize_t send(NetworkSocket socket, const void* buffer, size_t length, int flags) {
    return netops::send(socket, buffer, length, flags);
  }
  virtual ssize_t sendto(NetworkSocket socket, const void* buffer, size_t length, int flags, const sockaddr* address,
                         socklen_t addressLength) {
    return netops::sendto(socket, buffer, length, flags, address, addressLength);
  }
  virtual ssize_t sendmsg(NetworkSocket socket, const msghdr* message, int flags) {
    return netops::sendmsg(socket, message, flags);
  }
  virtual int sendmmsg(NetworkSocket socket, mmsghdr* messages, unsigned count, int flags) {
    return netops::sendmmsg(socket, messages, count, flags);
  }
  virtual int setsockopt(NetworkSocket socket, int level, int option, const void* value, socklen_t length) {
    return netops::setsockopt(socket, level, option, value, length);
  }
  virtual int shutdown(NetworkSocket socket, int how) { return netops::shutdown(socket, how); }
  virtual NetworkSocket socket(int family, int type, int protocol) { return netops::socket(family, type, protocol); }
  virtual int socketpair(int family, int type, int protocol, NetworkSocket sockets[2]) {
    return netops::socketpair(family, type, protocol, sockets);
  }
  virtual int setSocketNonBlocking(NetworkSocket socket) { return netops::setSocketNonBlocking(socket); }
  virtual int setSocketCloseOnExec(NetworkSocket socket) { return netops::setSocketCloseOnExec(socket); }
};

// The system's own calls. One for the process, never destroyed.
Dispatcher* defaultDispatcher();

}  // namespace tavrin::netops
