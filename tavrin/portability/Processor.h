#pragma once

#include <cstdint>

#if defined(__x86_64__)
#include <x86intrin.h>
#else
#include <chrono>
#endif

namespace tavrin {

// Tells the processor that this thread spins.
inline void processorPause() noexcept {
#if defined(__x86_64__)
  _mm_pause();
#else
  asm volatile("" ::: "memory");
#endif
}

// A cheap running count, for spin budgets: cycles at the processor's base frequency, or nanoseconds.
inline uint64_t processorTicks() noexcept {
#if defined(__x86_64__)
  return __rdtsc();
#else
  return std::chrono::steady_clock::now().time_since_epoch().count();
#endif
}

}  // namespace tavrin
