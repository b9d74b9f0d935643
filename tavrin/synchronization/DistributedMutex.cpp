#include "tavrin/synchronization/DistributedMutex.h"

#include <chrono>
#include <exception>
#include <thread>

#include "tavrin/ScopeGuard.h"
#include "tavrin/portability/Processor.h"

namespace tavrin {
namespace detail {

enum class WaiterState : uint8_t { Wake = 2, Combined = 7, Uninitialized = 8, Waiting = 9, CombineFailed = 10 };

// Lies on the stack of a thread that wants the lock, which watches it while it waits.
struct alignas(64) MutexWaiter {
  // A WaiterState, and above it a time stamp.
  std::atomic<uint64_t> state{static_cast<uint64_t>(WaiterState::Uninitialized)};
  uintptr_t next;  // the waiter before this one, or what ends the chain; known from Waiting on

  void (*request)(void*);
  void* section;
  std::exception_ptr exception;  // with CombineFailed

  uintptr_t chainEnd;  // with Wake
};

namespace {

constexpr uint64_t kStampBits = 56;
constexpr uint64_t kNeverPreempted = (uint64_t{1} << kStampBits) - 1;
constexpr uint64_t kPreemptionTicks = 200;
constexpr uint64_t kSpinTicks = 40000;
constexpr int kCombiningAttempts = 3;

WaiterState stateOf(uint64_t word) { return static_cast<WaiterState>(word & 0xff); }
uint64_t waitingSince(uint64_t stamp) { return stamp << 8 | static_cast<uint64_t>(WaiterState::Waiting); }

// A thread that was put aside once tells the time from then on. When it stops to, it is put aside again, and the lock
// would have to wait for it.
bool isPreempted(uint64_t word) {
  const uint64_t stamp = word >> 8;
  return stateOf(word) == WaiterState::Waiting && stamp != kNeverPreempted &&
         (processorTicks() & kNeverPreempted) > stamp + kPreemptionTicks;
}

// Until the owner of the lock has run the section, or hands the lock over.
WaiterState spinForHandoff(MutexWaiter& waiter) {
  const uint64_t start = processorTicks();
  uint64_t last = start;
  uint64_t seen = waiter.state.exchange(waitingSince(kNeverPreempted), std::memory_order_acq_rel);
  bool tellTime = false;
  bool longWait = false;
  while (stateOf(seen) == WaiterState::Uninitialized || stateOf(seen) == WaiterState::Waiting) {
    if (longWait) {
      std::this_thread::sleep_for(std::chrono::microseconds(500));
    } else {
      processorPause();
    }
    const uint64_t now = processorTicks();
    longWait = now - start >= kSpinTicks;
    // Always before a sleep: who sleeps must not be handed the lock.
    tellTime = tellTime || longWait || now - last >= kPreemptionTicks;
    last = now;
    // An exchange: the owner may have answered just now.
    seen = tellTime
               ? waiter.state.exchange(waitingSince(longWait ? 0 : now & kNeverPreempted), std::memory_order_acq_rel)
               : waiter.state.load(std::memory_order_acquire);
  }
  return stateOf(seen);
}

void combine(MutexWaiter& waiter) noexcept {
  WaiterState result = WaiterState::Combined;
  try {
    waiter.request(waiter.section);
  } catch (...) {
    waiter.exception = std::current_exception();
    result = WaiterState::CombineFailed;
  }
  // Its thread goes on, and the waiter is gone.
  waiter.state.store(static_cast<uint64_t>(result), std::memory_order_release);
}

// Serves the waiters from the newest to the oldest. True when one of them got the lock, and with it the rest of the
// chain.
bool wakeChain(uintptr_t newest, uintptr_t chainEnd, int attempt) noexcept {
  while (newest != chainEnd) {
    auto& waiter = *reinterpret_cast<MutexWaiter*>(newest);
    uint64_t state = waiter.state.load(std::memory_order_acquire);
    if (stateOf(state) != WaiterState::Waiting || (attempt >= kCombiningAttempts && !isPreempted(state))) {
      waiter.chainEnd = chainEnd;
      // Unless it has told the time just now: it may be going to sleep.
      if (waiter.state.compare_exchange_strong(state, static_cast<uint64_t>(WaiterState::Wake),
                                               std::memory_order_release, std::memory_order_relaxed)) {
        return true;
      }
      continue;
    }
    newest = waiter.next;
    combine(waiter);
  }
  return false;
}

}  // namespace
}  // namespace detail

using detail::MutexWaiter;
using detail::WaiterState;

// What an owner has to do before it lets go.
struct DistributedMutex::Handoff {
  uintptr_t chain;     // the waiters that it took over,
  uintptr_t chainEnd;  // as far as this
  uintptr_t expected;  // the lock's state when nobody came since
};

void DistributedMutex::lockAndRun(Request request, void* section) {
  MutexWaiter waiter;
  waiter.request = request;
  waiter.section = section;
  const uintptr_t self = reinterpret_cast<uintptr_t>(&waiter);
  const uintptr_t previous = state_.exchange(self, std::memory_order_acq_rel);

  Handoff handoff{0, 0, self};
  if (previous != 0) {
    waiter.next = previous;
    const WaiterState state = detail::spinForHandoff(waiter);
    if (state == WaiterState::Combined) return;
    if (state == WaiterState::CombineFailed) std::rethrow_exception(std::move(waiter.exception));
    handoff = {previous, waiter.chainEnd, kLocked};
  }
  auto release = makeGuard([&] { unlock(handoff); });
  request(section);
}

void DistributedMutex::serveWaiters() noexcept { unlock({0, 0, kLocked}); }

void DistributedMutex::unlock(Handoff handoff) noexcept {
  if (detail::wakeChain(handoff.chain, handoff.chainEnd, 0)) return;
  for (int attempt = 0;; ++attempt) {
    uintptr_t expected = handoff.expected;
    if (state_.compare_exchange_strong(expected, 0, std::memory_order_release, std::memory_order_relaxed)) return;
    // Others came. Their chain ends with what the lock's state was before.
    const uintptr_t newest = state_.exchange(kLocked, std::memory_order_acq_rel);
    if (detail::wakeChain(newest, std::exchange(handoff.expected, kLocked), attempt)) return;
  }
}

}  // namespace tavrin
