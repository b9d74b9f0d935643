#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "tavrin/net/NetworkSocket.h"

namespace tavrin {

// Sockets that any thread may shut down together while their owners go on using and closing them. A socket's owner
// closes it through the set; a close that meets a running shutdown is left to the thread that shuts down.
// Any thread. Wrong use (adding twice, closing what was never added) ends the process.
class ShutdownSocketSet {
 public:
  // Descriptors from maxFd on are not tracked: they are shut down and closed at once. -1: none is tracked.
  explicit ShutdownSocketSet(int maxFd);

  void add(NetworkSocket socket);
  // The owner keeps the descriptor open. Waits for a running shutdown.
  void remove(NetworkSocket socket);
  int close(NetworkSocket socket);
  // Ends both directions. `abortive`: the peer sees a reset once the socket is closed.
  void shutdown(NetworkSocket socket, bool abortive = false);
  void shutdownAll(bool abortive = false);

 private:
  enum State : uint8_t { FREE = 0, IN_USE = 1, SHUTTING_DOWN = 2, SHUT_DOWN = 3, MUST_CLOSE = 4 };

  // Null for a descriptor that isn't tracked.
  std::atomic<uint8_t>* stateOf(NetworkSocket socket) const;

  const size_t capacity_;
  const std::unique_ptr<std::atomic<uint8_t>[]> states_;
};

}  // namespace tavrin
