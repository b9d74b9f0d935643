#pragma once

#include <algorithm>
#include <chrono>
#include <thread>

#include "tavrin/portability/Processor.h"

namespace tavrin::detail {

enum class SpinResult { Ready, TimedOut, Block };

// How every blocking wait begins: asks `ready` over and over, for at most `budget`. Block: it's time to sleep. A
// deadline of the clock's smallest time point has passed already.
template <typename Ready>
SpinResult spinUntil(std::chrono::steady_clock::time_point deadline, std::chrono::nanoseconds budget, Ready&& ready) {
  using Clock = std::chrono::steady_clock;
  if (budget <= budget.zero()) return SpinResult::Block;
  if (ready()) return SpinResult::Ready;
  if (deadline == Clock::time_point::min()) return SpinResult::TimedOut;
  const Clock::time_point start = Clock::now();
  while (!ready()) {
    Clock::time_point now = Clock::now();
    if (now >= deadline) return SpinResult::TimedOut;
    if (now - start >= budget) return SpinResult::Block;
    processorPause();
  }
  return SpinResult::Ready;
}

// For waiting without a deadline for what another thread does in a moment: each pause() is short, until the moment has
// grown long.
class Patience {
 public:
  void pause() noexcept {
    if (spins_ < 4096) {
      ++spins_;
      processorPause();
    } else {
      std::this_thread::sleep_for(std::chrono::microseconds(500));
    }
  }

 private:
  int spins_ = 0;
};

}  // namespace tavrin::detail
