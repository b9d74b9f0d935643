#pragma once

#include <atomic>

namespace tavrin::detail {

// A sequentially consistent fence. ThreadSanitizer knows no stand-alone fences, so there it is an exchange on a
// variable that all threads share.
inline void fullFence() noexcept {
#if defined(__SANITIZE_THREAD__)
  static std::atomic<int> order{0};
  order.exchange(0, std::memory_order_seq_cst);
#else
  std::atomic_thread_fence(std::memory_order_seq_cst);
#endif
}

}  // namespace tavrin::detail
