/*
 * Passes one signal to one waiter through a single atomic word, which holds idle, signalled, timed
 * out, thread waiting or the address of a Waiter. Waiting exchanges idle for one of the last two;
 * settle() puts the final state in its place and wakes whom it displaced. A fiber parks and
 * registers a FiberWaiter, while a thread sleeps on a futex. Timeouts go through settle() as well,
 * so a signal and a timeout compete for the same exchange.
 */
#include "tavrin/fibers/Baton.h"

#include <exception>
#include <stdexcept>

#include "tavrin/Exceptions.h"
#include "tavrin/ScopeGuard.h"
#include "tavrin/detail/MemoryIdler.h"
#include "tavrin/fibers/FiberManager.h"
#include "tavrin/synchronization/Futex.h"

namespace tavrin::fibers {

namespace {
// A blocked thread sleeps on the low half of the state.
const std::atomic<uint32_t>& futexWord(const std::atomic<int64_t>& state) {
  return reinterpret_cast<const std::atomic<uint32_t>&>(state);
}

// The manager whose fiber the caller runs on; null on a thread's own stack.
FiberManager* managerOfCaller() { return onFiber() ? FiberManager::getCurrentFiberManager() : nullptr; }
}  // namespace

// Lies in the frame of the fiber that waits. It registers once that is parked: it may be woken at any moment then.
class Baton::FiberWaiter final : public Waiter, public ParkedStep {
 public:
  explicit FiberWaiter(Baton& baton) : baton_(baton) {}

  void run(Fiber& fiber) noexcept override {
    fiber_ = &fiber;
    try {
      baton_.registerWaiter(*this);
    } catch (...) {
      refusal = std::current_exception();
      // The exception can't leave run(), which is noexcept; the fiber is resumed and throws it
      // again in waitOnFiber().
      fiber.resume();
    }
  }
  void wake() override { fiber_->resume(); }

  std::exception_ptr refusal;

 private:
  Baton& baton_;
  Fiber* fiber_ = nullptr;
};

inline void Baton::waitOnFiber(Fiber& fiber) {
  FiberWaiter waiter(*this);
  fiber.suspendWithState(Fiber::State::Awaiting, waiter);
  if (waiter.refusal) std::rethrow_exception(waiter.refusal);
}

void Baton::wait() {
  if (FiberManager* manager = managerOfCaller()) {
    waitOnFiber(*manager->activeFiber());
  } else {
    waitOnThreadUntil(std::chrono::steady_clock::time_point::max());
  }
}

bool Baton::waitUntil(std::chrono::steady_clock::time_point deadline) {
  FiberManager* manager = managerOfCaller();
  return manager ? waitOnFiberUntil(*manager, deadline) : waitOnThreadUntil(deadline);
}

bool Baton::waitOnFiberUntil(FiberManager& manager, std::chrono::steady_clock::time_point deadline) {
  if (deadline == deadline.max()) return wait(), true;
  const auto now = std::chrono::steady_clock::now();
  if (deadline <= now) return isSignalled();
  TimeoutHandler timeout;
  timeout.manager_ = &manager;
  // Rounded up: 0.3 ms left becomes 1 ms, where 0 would schedule nothing and the fiber would wait
  // without a deadline.
  timeout.scheduleTimeout(std::chrono::ceil<std::chrono::milliseconds>(deadline - now));
  wait(timeout);
  int64_t state = kTimedOut;
  // Back to idle if the timeout stands. A signal that came after the timeout but before the fiber
  // went on has made the state signalled; the exchange fails then, and the wait counts as a
  // success.
  return !state_.compare_exchange_strong(state, kIdle);
}

bool Baton::waitOnThreadUntil(std::chrono::steady_clock::time_point deadline) {
  int64_t state = state_.load(std::memory_order_acquire);
  if (state == kIdle && state_.compare_exchange_strong(state, kThreadWaiting)) {
    while ((state = state_.load(std::memory_order_acquire)) == kThreadWaiting) {
      auto result =
          detail::MemoryIdler::idleAwareWaitUntil(futexWord(state_), static_cast<uint32_t>(kThreadWaiting), deadline);
      if (result == detail::FutexResult::TimedOut) {
        int64_t expected = kThreadWaiting;
        // A signal may win just before this exchange; the loop then reads the state again and the
        // wait returns true.
        if (state_.compare_exchange_strong(expected, kIdle)) return false;
      }
    }
  }
  switch (state) {
    case kSignalled:
      return true;
    case kTimedOut:
      throwException<std::logic_error>("Thread baton can't have timeout status");
    case kThreadWaiting:
      throwException<std::logic_error>("Other thread is already waiting on this baton");
    default:
      throwException<std::logic_error>("Other waiter is already waiting on this baton");
  }
}

void Baton::settle(int64_t finalState, bool* timedOut) {
  int64_t state = state_.load(std::memory_order_acquire);
  while (state != kSignalled) {
    // The word tells a blocked thread only that it may go on.
    int64_t next = state == kThreadWaiting ? kSignalled : finalState;
    if (timedOut) *timedOut = true;
    if (state_.compare_exchange_weak(state, next)) {
      // Decided by the local copy, since state_ itself may no longer exist.
      if (state == kThreadWaiting) {
        detail::emulatedFutexWake(&futexWord(state_), 1);
      } else if (state != kIdle && state != kTimedOut) {
        reinterpret_cast<Waiter*>(state)->wake();
      }
      return;
    }
    // The exchange failed and read the state anew. If a signal got in, the loop ends here and the
    // wait hasn't timed out.
    if (timedOut) *timedOut = false;
  }
}

void Baton::registerWaiter(Waiter& waiter) {
  int64_t state = kIdle;
  if (state_.compare_exchange_strong(state, reinterpret_cast<int64_t>(&waiter))) return;
  if (state != kSignalled && state != kTimedOut) {
    throwException<std::logic_error>("Some waiter is already waiting on this Baton.");
  }
  // Settled already: the waiter is woken inside this call, and the state stays as it is for the
  // next one.
  waiter.wake();
}

void Baton::wait(TimeoutHandler& timeout) {
  timeout.timedOut_ = false;
  timeout.timeoutFunction_ = [this, &timeout] { settle(kTimedOut, &timeout.timedOut_); };
  timeout.manager_ = managerOfCaller();
  // A refused wait() throws, and the timer must not keep a handler that refers to this baton.
  auto unschedule = makeGuard([&timeout] { timeout.cancelTimeout(); });
  wait();
}

void Baton::TimeoutHandler::scheduleTimeout(std::chrono::milliseconds delay) {
  if (delay.count() <= 0) return;
  HHWheelTimer* timer = manager_ ? manager_->loopDriver().wheelTimer() : nullptr;
  if (!timer) throwException<std::logic_error>("Baton::TimeoutHandler::scheduleTimeout: no fiber with a timer waits");
  timer->scheduleTimeout(this, delay);
}

}  // namespace tavrin::fibers
