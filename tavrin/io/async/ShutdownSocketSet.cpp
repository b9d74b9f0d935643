/*
 * Lets owners and a shutting thread meet on one descriptor without a lock: a tracked descriptor
 * has an atomic state, found by its number, and changes go through compare-exchange. The plain
 * path is add() to IN_USE, then close() or remove() back to FREE. shutdown() holds SHUTTING_DOWN
 * while it works on the descriptor; a close() in that time only marks MUST_CLOSE, and shutdown()
 * then does the closing.
 */
#include "tavrin/io/async/ShutdownSocketSet.h"

#include <chrono>
#include <thread>

#include "tavrin/logging/Log.h"
#include "tavrin/net/RetryingSocketCalls.h"

namespace tavrin {

namespace {

void endConnection(NetworkSocket socket, bool abortive) {
  shutdownSocketRetrying(socket, SHUT_RDWR);
  if (abortive) {
    // Lingering for zero seconds makes the later close of a TCP socket drop unsent data and send a
    // reset.
    const linger reset{1, 0};
    netops::setsockopt(socket, SOL_SOCKET, SO_LINGER, &reset, sizeof(reset));
  }
}

}  // namespace

#define CHECK_STATE(condition, socket, state) \
  TAVRIN_CHECK(condition) << "Invalid prev state for fd " << (socket) << ": " << int(state)

ShutdownSocketSet::ShutdownSocketSet(int maxFd)
    : capacity_(maxFd < 0 ? 0 : static_cast<size_t>(maxFd)), states_(new std::atomic<uint8_t>[capacity_]()) {}

std::atomic<uint8_t>* ShutdownSocketSet::stateOf(NetworkSocket socket) const {
  return socket.fd >= 0 && static_cast<size_t>(socket.fd) < capacity_ ? &states_[socket.fd] : nullptr;
}

void ShutdownSocketSet::add(NetworkSocket socket) {
  auto* state = stateOf(socket);
  if (!state) return;
  uint8_t previous = FREE;
  CHECK_STATE(state->compare_exchange_strong(previous, IN_USE), socket, previous);
}

void ShutdownSocketSet::remove(NetworkSocket socket) {
  auto* state = stateOf(socket);
  if (!state) return;
  uint8_t previous = state->load();
  do {
    // Returning now would let the owner reuse or close a descriptor that shutdown() is still
    // working on.
    while (previous == SHUTTING_DOWN) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      previous = state->load();
    }
    CHECK_STATE(previous != FREE, socket, previous);
  } while (!state->compare_exchange_weak(previous, FREE));
}

int ShutdownSocketSet::close(NetworkSocket socket) {
  auto* state = stateOf(socket);
  if (!state) return closeSocketRetrying(socket);
  uint8_t previous = state->load();
  uint8_t next;
  do {
    CHECK_STATE(previous != FREE && previous != MUST_CLOSE, socket, previous);
    // A failed exchange reloads the state and chooses again: SHUTTING_DOWN gives MUST_CLOSE, but
    // if the shutdown finishes in between, SHUT_DOWN gives FREE and the close happens here.
    next = previous == SHUTTING_DOWN ? MUST_CLOSE : FREE;
  } while (!state->compare_exchange_weak(previous, next));
  return next == FREE ? closeSocketRetrying(socket) : 0;
}

void ShutdownSocketSet::shutdown(NetworkSocket socket, bool abortive) {
  auto* state = stateOf(socket);
  if (!state) return endConnection(socket, abortive);

  uint8_t previous = IN_USE;
  // One thread wins IN_USE; in other states there is nothing left to shut down.
  if (!state->compare_exchange_strong(previous, SHUTTING_DOWN)) return;
  endConnection(socket, abortive);
  previous = SHUTTING_DOWN;
  if (state->compare_exchange_strong(previous, SHUT_DOWN)) return;

  CHECK_STATE(previous == MUST_CLOSE, socket, previous);
  // Freed first: once closed, the number may come back with a new socket that is added at once.
  CHECK_STATE(state->compare_exchange_strong(previous, FREE), socket, previous);
  closeSocketRetrying(socket);
}

void ShutdownSocketSet::shutdownAll(bool abortive) {
  for (size_t fd = 0; fd < capacity_; ++fd) {
    if (states_[fd].load() == IN_USE) shutdown(NetworkSocket(static_cast<int>(fd)), abortive);
  }
}

}  // namespace tavrin
