#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

#include "tavrin/synchronization/Baton.h"

namespace tavrin {

// Becomes ready once, and stays so. Any number of threads may wait for it, and any may post. After the post that made
// it ready, the poster no longer touches the flag: a waiter may destroy it.
class ReadyFlag {
 public:
  using TimePoint = std::chrono::steady_clock::time_point;

  ReadyFlag() = default;
  ReadyFlag(const ReadyFlag&) = delete;
  ReadyFlag& operator=(const ReadyFlag&) = delete;

  void post() noexcept {
    uint32_t state = kNotReady;
    if (!state_.compare_exchange_strong(state, kReady, std::memory_order_release, std::memory_order_relaxed)) {
      postSlow(state);
    }
  }
  bool ready() const noexcept { return state_.load(std::memory_order_acquire) == kReady; }
  void wait(const WaitSettings& settings = {}) noexcept {
    if (!ready()) waitSlow(TimePoint::max(), settings);
  }
  // False when the deadline passed first.
  bool waitUntil(TimePoint deadline, const WaitSettings& settings = {}) noexcept {
    return ready() || waitSlow(deadline, settings);
  }

 private:
  enum : uint32_t { kNotReady, kReady, kBlocked };
  void postSlow(uint32_t state) noexcept;
  bool waitSlow(TimePoint deadline, const WaitSettings& settings) noexcept;

  std::atomic<uint32_t> state_{kNotReady};
};

}  // namespace tavrin
