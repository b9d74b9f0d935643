#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

namespace tavrin::detail {

// Gates for what could come too often, such as messages in a log: one object for each. Any thread may ask.

// Opens for the 1st occasion, the one `period` later, and so on.
class OneIn {
 public:
  constexpr explicit OneIn(uint64_t period) : period_(period) {}
  bool open() noexcept { return occasions_.fetch_add(1, std::memory_order_relaxed) % period_ == 0; }

 private:
  const uint64_t period_;
  std::atomic<uint64_t> occasions_{0};
};

// Opens when the last time is at least `interval` ago.
class OncePer {
 public:
  constexpr explicit OncePer(std::chrono::nanoseconds interval) : interval_(interval.count()) {}
  bool open() noexcept {
    int64_t now = std::chrono::steady_clock::now().time_since_epoch().count();
    int64_t next = next_.load(std::memory_order_relaxed);
    return now >= next && next_.compare_exchange_strong(next, now + interval_, std::memory_order_relaxed);
  }

 private:
  const int64_t interval_;
  std::atomic<int64_t> next_{INT64_MIN};
};

}  // namespace tavrin::detail
