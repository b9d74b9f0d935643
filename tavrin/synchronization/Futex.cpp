/*
 * Blocks and wakes threads on a 32-bit word through the Linux futex system call. A wait turns its
 * optional deadline into an absolute timespec, picks the clock by flag and translates errno into a
 * FutexResult. The private flag is set on each call, so waiter and waker must belong to the same
 * process.
 */
#include "tavrin/synchronization/Futex.h"

#include <algorithm>
#include <cerrno>
#include <ctime>

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace tavrin::detail {
namespace {

long futex(const std::atomic<uint32_t>* word, int operation, uint32_t value, const timespec* deadline, uint32_t mask) {
  return ::syscall(SYS_futex, word, operation | FUTEX_PRIVATE_FLAG, value, deadline, nullptr, mask);
}

// False for the largest time point, which means no deadline.
template <typename Clock>
bool toTimespec(const std::chrono::time_point<Clock>& deadline, timespec& result) {
  if (deadline == std::chrono::time_point<Clock>::max()) return false;
  // Times before the epoch become zero, since the kernel rejects negative ones. 1'500'000'000 ns
  // gives {1, 500'000'000}.
  int64_t count = std::max<int64_t>(0, std::chrono::nanoseconds(deadline.time_since_epoch()).count());
  result = {count / 1'000'000'000, count % 1'000'000'000};
  return true;
}

}  // namespace

FutexResult emulatedFutexWaitUntil(const std::atomic<uint32_t>* word, uint32_t expected,
                                   const std::chrono::system_clock::time_point* systemDeadline,
                                   const std::chrono::steady_clock::time_point* steadyDeadline, uint32_t waitMask) {
  // FUTEX_WAIT_BITSET takes absolute times, on the monotonic clock unless the flag asks for the
  // real-time one.
  int operation = FUTEX_WAIT_BITSET | (systemDeadline ? FUTEX_CLOCK_REALTIME : 0);
  timespec deadline;
  bool limited = systemDeadline   ? toTimespec(*systemDeadline, deadline)
                 : steadyDeadline ? toTimespec(*steadyDeadline, deadline)
                                  : false;
  // After a signal the same absolute deadline still holds, so a retry can't lengthen the wait, and
  // the kernel compares the word anew.
  while (futex(word, operation, expected, limited ? &deadline : nullptr, waitMask) != 0) {
    if (errno == EAGAIN) return FutexResult::ValueChanged;
    if (errno == ETIMEDOUT) return FutexResult::TimedOut;
    if (errno != EINTR) return FutexResult::Interrupted;
  }
  return FutexResult::Awoken;
}

int emulatedFutexWake(const std::atomic<uint32_t>* word, int count, uint32_t wakeMask) {
  return static_cast<int>(futex(word, FUTEX_WAKE_BITSET, static_cast<uint32_t>(count), nullptr, wakeMask));
}

}  // namespace tavrin::detail
