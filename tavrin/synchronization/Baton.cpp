#include "tavrin/synchronization/Baton.h"

#include "tavrin/portability/Processor.h"
#include "tavrin/synchronization/Futex.h"

namespace tavrin {

void Baton::post() noexcept {
  uint32_t state = kInit;
  if (state_.compare_exchange_strong(state, kEarlyPost, std::memory_order_release, std::memory_order_relaxed)) return;
  if (state != kWaiting) return;
  if (!state_.compare_exchange_strong(state, kLatePost, std::memory_order_release, std::memory_order_relaxed)) return;
  detail::emulatedFutexWake(&state_, 1);
}

bool Baton::timedWaitSlow(TimePoint deadline, const WaitSettings& settings) noexcept {
  TimePoint start = TimePoint::clock::now();
  for (TimePoint now = start; now < start + settings.spin; now = TimePoint::clock::now()) {
    if (ready()) return true;
    if (now >= deadline) return false;
    processorPause();
  }
  uint32_t state = kInit;
  if (!state_.compare_exchange_strong(state, kWaiting, std::memory_order_acquire)) return true;
  while (true) {
    if (detail::emulatedFutexWaitUntil(&state_, kWaiting, nullptr, &deadline) == detail::FutexResult::TimedOut) {
      state = kWaiting;
      return !state_.compare_exchange_strong(state, kTimedOut, std::memory_order_acquire);
    }
    if (ready()) return true;
  }
}

}  // namespace tavrin
