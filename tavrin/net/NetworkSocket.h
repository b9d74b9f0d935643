/*
 * Gives descriptors a type of their own, so that a plain int isn't taken for a socket by accident;
 * copies share the number, and closing is the user's task.
 */
#pragma once

#include <ostream>

namespace tavrin {

// A socket's descriptor, or none. Owns nothing.
struct NetworkSocket {
  int fd = -1;

  constexpr NetworkSocket() = default;
  constexpr explicit NetworkSocket(int descriptor) : fd(descriptor) {}
  // Only -1 means none; whether the descriptor is open isn't checked.
  constexpr bool valid() const { return fd != -1; }

  friend constexpr bool operator==(NetworkSocket, NetworkSocket) = default;
  friend std::ostream& operator<<(std::ostream& out, NetworkSocket socket) {
    return out << "tavrin::NetworkSocket(" << socket.fd << ")";
  }
};

}  // namespace tavrin
