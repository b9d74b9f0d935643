#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

#include "tavrin/synchronization/Futex.h"

namespace tavrin::detail {

// Waits that give back what the allocator keeps for the thread, before the thread sleeps for long.
class MemoryIdler {
 public:
  using Clock = std::chrono::steady_clock;
  using Timeout = std::chrono::nanoseconds;

  // How long a thread sleeps before it counts as idle: zero means at once, less than that never.
  static inline std::atomic<Timeout> defaultIdleTimeout{std::chrono::seconds(5)};

  // emulatedFutexWaitUntil(), with the thread's caches flushed once the wait has lasted for the idle time-out,
  // stretched by up to `variation` of it so that threads don't do it all at once.
  static FutexResult idleAwareWaitUntil(const std::atomic<uint32_t>& word, uint32_t expected,
                                        Clock::time_point deadline, uint32_t waitMask = ~0u,
                                        Timeout idleTimeout = defaultIdleTimeout.load(std::memory_order_relaxed),
                                        float variation = 0.5f);

  static Timeout varyTimeout(Timeout idleTimeout, float variation);

  // Nothing happens unless the process runs on jemalloc, the allocator that can be told to.
  static void flushThreadCaches();
};

// Throws std::runtime_error "mallctl[FUNCTION] COMMAND: TEXT (NUMBER)".
[[noreturn]] void throwMallctlError(const char* function, const char* command, int error);

}  // namespace tavrin::detail
