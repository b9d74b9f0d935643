/*
 * Settles by compare-and-exchange on one state whether a post or a timeout came first. A waiter
 * spins, then announces itself as kWaiting and sleeps; post() wakes only a waiter so announced.
 */
#include "tavrin/synchronization/Baton.h"

#include "tavrin/detail/MemoryIdler.h"
#include "tavrin/synchronization/Futex.h"
#include "tavrin/synchronization/Spin.h"

namespace tavrin {

void Baton::post() noexcept {
  uint32_t state = kInit;
  if (state_.compare_exchange_strong(state, kEarlyPost, std::memory_order_release, std::memory_order_relaxed)) return;
  // Fails when the waiter gives up at this moment.
  if (state != kWaiting ||
      !state_.compare_exchange_strong(state, kLatePost, std::memory_order_release, std::memory_order_relaxed)) {
    return;
  }
  // The waiter may have returned and destroyed the baton by now, so only the address is used.
  detail::emulatedFutexWake(&state_, 1);
}

bool Baton::timedWaitSlow(TimePoint deadline, const WaitSettings& settings) noexcept {
  auto spun = detail::spinUntil(deadline, settings.spin, [this] { return ready(); });
  if (spun != detail::SpinResult::Block) return spun == detail::SpinResult::Ready;
  uint32_t state = kInit;
  // Fails when a post came after the spinning, which counts as success.
  if (!state_.compare_exchange_strong(state, kWaiting, std::memory_order_acquire)) return state != kTimedOut;
  while (true) {
    if (detail::MemoryIdler::idleAwareWaitUntil(state_, kWaiting, deadline) == detail::FutexResult::TimedOut) {
      state = kWaiting;
      // If this exchange fails, the post won.
      return !state_.compare_exchange_strong(state, kTimedOut, std::memory_order_acquire);
    }
    if (ready()) return true;
  }
}

}  // namespace tavrin
