#pragma once

#include <algorithm>
#include <chrono>

namespace tavrin::detail {

// Now and the duration; now when that is negative, the largest time point when it is too long.
template <typename Duration>
std::chrono::steady_clock::time_point deadlineAfter(Duration duration) {
  const auto now = std::chrono::steady_clock::now();
  const auto longest = std::chrono::floor<Duration>(now.max() - now);
  return duration > longest ? now.max() : now + std::max(duration, Duration::zero());
}

}  // namespace tavrin::detail
