/*
 * Builds both ends of a TCP connection within one process by way of a short-lived listener on the
 * loopback address, and holds the descriptors until they are released or the object goes.
 */
#pragma once

#include <array>
#include <system_error>
#include <utility>

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

namespace bench {

// Two connected TCP sockets, non-blocking and without delay. What isn't released is closed.
class LoopbackConnection {
 public:
  LoopbackConnection() {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    ends_[0] = socket(AF_INET, SOCK_STREAM, 0);
    // Port 0 lets the kernel pick a free one, and getsockname() writes it into the address that
    // connect() then uses. connect() can finish before accept() on this one thread because the
    // listener's backlog completes the handshake.
    if (bind(listener, generic, size) || listen(listener, 1) || getsockname(listener, generic, &size) ||
        connect(ends_[0], generic, size) || (ends_[1] = accept(listener, nullptr, nullptr)) < 0) {
      throw std::system_error(errno, std::system_category(), "making a loopback connection");
    }
    close(listener);
    for (int end : ends_) {
      const int on = 1;
      setsockopt(end, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
      fcntl(end, F_SETFL, O_NONBLOCK);
    }
  }
  LoopbackConnection(const LoopbackConnection&) = delete;
  LoopbackConnection& operator=(const LoopbackConnection&) = delete;
  ~LoopbackConnection() {
    for (int end : ends_) {
      // -1 marks an end that was released.
      if (end >= 0) close(end);
    }
  }

  // The caller owns that end then.
  int release(int end) { return std::exchange(ends_[static_cast<size_t>(end)], -1); }

 private:
  std::array<int, 2> ends_{-1, -1};
};

}  // namespace bench
