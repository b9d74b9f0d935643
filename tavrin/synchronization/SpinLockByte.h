#pragma once

#include <atomic>

#include "tavrin/synchronization/Spin.h"

namespace tavrin {

// A lock of one byte for moments, such as taking something off a list.
class SpinLockByte {
 public:
  void lock() noexcept {
    for (detail::Patience patience; !try_lock();) {
      while (held_.load(std::memory_order_relaxed)) patience.pause();
    }
  }
  bool try_lock() noexcept { return !held_.exchange(true, std::memory_order_acquire); }
  void unlock() noexcept { held_.store(false, std::memory_order_release); }

 private:
  std::atomic<bool> held_{false};
};

}  // namespace tavrin
