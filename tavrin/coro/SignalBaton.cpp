/*
 * One atomic pointer holds both the chain of waiters and the signalled state, so a waiter is
 * either linked in time to be told by signal() or refused by tryEnqueueWaiter().
 */
#include "tavrin/coro/SignalBaton.h"

#include <utility>

namespace tavrin::coro {

void SignalBaton::signal() noexcept {
  void* state = state_.exchange(this, std::memory_order_acq_rel);
  if (state == this) return;
  // The link is read before the call, since a waiter may be gone once it was told.
  for (auto* waiter = static_cast<Waiter*>(state); waiter;) std::exchange(waiter, waiter->next_)->onSignal();
}

bool SignalBaton::tryEnqueueWaiter(Waiter& waiter) noexcept {
  void* state = state_.load(std::memory_order_acquire);
  do {
    if (state == this) return false;
    waiter.next_ = static_cast<Waiter*>(state);
  } while (!state_.compare_exchange_weak(state, &waiter, std::memory_order_acq_rel, std::memory_order_acquire));
  return true;
}

}  // namespace tavrin::coro
