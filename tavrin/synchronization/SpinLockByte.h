#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <thread>

#include "tavrin/portability/Processor.h"

namespace tavrin {

// A lock of one byte for moments, such as taking something off a list.
class SpinLockByte {
 public:
  void lock() noexcept {
    for (int spins = 0; held_.exchange(true, std::memory_order_acquire);) {
      while (held_.load(std::memory_order_relaxed)) {
        if (spins < 4096) {
          ++spins;
          processorPause();
        } else {
          std::this_thread::sleep_for(std::chrono::microseconds(500));
        }
      }
    }
  }
  bool try_lock() noexcept { return !held_.exchange(true, std::memory_order_acquire); }
  void unlock() noexcept { held_.store(false, std::memory_order_release); }

 private:
  std::atomic<bool> held_{false};
};

}  // namespace tavrin
