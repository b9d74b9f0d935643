#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

#include "tavrin/detail/Deadline.h"

namespace tavrin {

// How a blocking wait begins: it spins for this long before it sleeps.
struct WaitSettings {
  std::chrono::nanoseconds spin{2000};
};

// Hands one signal from one thread to one waiting thread. The waiter may destroy the baton as soon as wait() returned.
class Baton {
 public:
  using TimePoint = std::chrono::steady_clock::time_point;

  Baton() = default;
  Baton(const Baton&) = delete;
  Baton& operator=(const Baton&) = delete;

  // At most once.
  void post() noexcept;
  bool ready() const noexcept {
    uint32_t state = state_.load(std::memory_order_acquire);
    return state == kEarlyPost || state == kLatePost;
  }
  void wait(const WaitSettings& settings = {}) noexcept {
    if (!ready()) timedWaitSlow(TimePoint::max(), settings);
  }
  // False when the deadline passed first. That is the baton's end: until reset(), post() may do nothing, and further
  // waits mean nothing.
  bool waitUntil(TimePoint deadline, const WaitSettings& settings = {}) noexcept {
    return ready() || timedWaitSlow(deadline, settings);
  }
  bool waitFor(std::chrono::nanoseconds duration, const WaitSettings& settings = {}) noexcept {
    return waitUntil(detail::deadlineAfter(duration), settings);
  }
  // For a baton that nobody posts or waits on.
  void reset() noexcept { state_.store(kInit, std::memory_order_relaxed); }

 private:
  enum : uint32_t { kInit, kEarlyPost, kWaiting, kLatePost, kTimedOut };
  bool timedWaitSlow(TimePoint deadline, const WaitSettings& settings) noexcept;

  std::atomic<uint32_t> state_{kInit};
};

}  // namespace tavrin
