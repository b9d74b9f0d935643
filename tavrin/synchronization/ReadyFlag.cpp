/*
 * Slow paths of a flag whose word goes from kNotReady, perhaps through kBlocked, to kReady and
 * stays there. A waiter spins first, then marks the word kBlocked and sleeps on it; a poster makes
 * the wake call only if it replaced that mark.
 */
#include "tavrin/synchronization/ReadyFlag.h"

#include <climits>

#include "tavrin/detail/MemoryIdler.h"
#include "tavrin/synchronization/Futex.h"
#include "tavrin/synchronization/Spin.h"

namespace tavrin {

void ReadyFlag::postSlow(uint32_t state) noexcept {
  while (state != kReady) {
    if (!state_.compare_exchange_weak(state, kReady, std::memory_order_release, std::memory_order_relaxed)) continue;
    if (state == kBlocked) detail::emulatedFutexWake(&state_, INT_MAX);
    return;
  }
}

bool ReadyFlag::waitSlow(TimePoint deadline, const WaitSettings& settings) noexcept {
  auto spun = detail::spinUntil(deadline, settings.spin, [this] { return ready(); });
  if (spun != detail::SpinResult::Block) return spun == detail::SpinResult::Ready;
  uint32_t state = kNotReady;
  // May fail because another waiter has set kBlocked or a post has set kReady; either is fine, as
  // the loop asks ready() before it sleeps.
  state_.compare_exchange_strong(state, kBlocked, std::memory_order_relaxed);
  while (!ready()) {
    if (detail::MemoryIdler::idleAwareWaitUntil(state_, kBlocked, deadline) == detail::FutexResult::TimedOut) {
      return ready();
    }
  }
  return true;
}

}  // namespace tavrin
