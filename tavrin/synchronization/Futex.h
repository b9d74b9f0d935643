#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

namespace tavrin::detail {

enum class FutexResult { ValueChanged, Awoken, Interrupted, TimedOut };

// Parks the calling thread while the word holds `expected`, until woken through a mask that shares a bit with
// `waitMask`, or until a deadline. Null: no deadline. The clock's largest time point means the same, its smallest one
// that the deadline has passed.
FutexResult emulatedFutexWaitUntil(const std::atomic<uint32_t>* word, uint32_t expected,
                                   const std::chrono::system_clock::time_point* systemDeadline,
                                   const std::chrono::steady_clock::time_point* steadyDeadline,
                                   uint32_t waitMask = ~0u);

// Wakes up to `count` threads parked on the word; returns how many.
int emulatedFutexWake(const std::atomic<uint32_t>* word, int count, uint32_t wakeMask = ~0u);

}  // namespace tavrin::detail
