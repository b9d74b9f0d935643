#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

#include "tavrin/portability/Clock.h"

namespace tavrin {

// Lets through so many events in each interval; one begins with the first event after the last one's end. Any thread
// may ask.
class IntervalLimiter {
 public:
  constexpr IntervalLimiter(uint64_t maxPerInterval, std::chrono::nanoseconds interval)
      : maxPerInterval_(maxPerInterval), interval_(interval.count()) {}

  bool check() { return count_.fetch_add(1, std::memory_order_acq_rel) < maxPerInterval_ || allow(); }

 private:
  static constexpr int64_t kNeverBegun = INT64_MIN;

  bool allow() {
    int64_t begin = begin_.load(std::memory_order_acquire);
    int64_t now = steadyNow().time_since_epoch().count();
    if (begin != kNeverBegun && now < begin + interval_) return false;
    // Of several threads that see the end, one begins the next interval.
    if (!begin_.compare_exchange_strong(begin, now, std::memory_order_acq_rel)) return false;
    // The first event of all has wrapped the count to 0, and others may have counted since.
    if (begin == kNeverBegun) return count_.fetch_add(1, std::memory_order_acq_rel) < maxPerInterval_;
    count_.store(1, std::memory_order_release);
    return true;
  }

  const uint64_t maxPerInterval_;
  const int64_t interval_;
  std::atomic<uint64_t> count_{UINT64_MAX};
  std::atomic<int64_t> begin_{kNeverBegun};
};

}  // namespace tavrin
