#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

namespace tavrin {

namespace detail {
// What steadyNow() answers while a test holds the clock, in nanoseconds; the smallest value: the clock runs.
inline constinit std::atomic<int64_t> heldSteadyTime{INT64_MIN};
}  // namespace detail

// The steady clock that timers go by. Blocking waits use the real one.
inline std::chrono::steady_clock::time_point steadyNow() noexcept {
  int64_t held = detail::heldSteadyTime.load(std::memory_order_relaxed);
  if (held == INT64_MIN) [[likely]]
    return std::chrono::steady_clock::now();
  return std::chrono::steady_clock::time_point(std::chrono::nanoseconds(held));
}

// For tests: while it lives, steadyNow() stands still for all threads and moves only through advance().
class HeldClock {
 public:
  HeldClock() { detail::heldSteadyTime = std::chrono::steady_clock::now().time_since_epoch().count(); }
  HeldClock(const HeldClock&) = delete;
  HeldClock& operator=(const HeldClock&) = delete;
  ~HeldClock() { detail::heldSteadyTime = INT64_MIN; }

  void advance(std::chrono::nanoseconds duration) { detail::heldSteadyTime += duration.count(); }
};

}  // namespace tavrin
