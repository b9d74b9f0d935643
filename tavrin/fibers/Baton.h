#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

#include "tavrin/Function.h"
#include "tavrin/io/async/HHWheelTimer.h"

namespace tavrin::fibers {

class Fiber;
class FiberManager;

// One signal for one waiter: a fiber, a thread, or an object that wants a call. The waiter may destroy the baton as
// soon as it was woken.
class Baton {
 public:
  // Woken once, on the thread that signals; it may destroy itself there.
  class Waiter {
   public:
    virtual void wake() = 0;
    virtual ~Waiter() = default;
  };

  // Ends a wait early. Scheduled by the caller, on the loop that runs the waiting fiber.
  class TimeoutHandler : public HHWheelTimer::Callback {
   public:
    // On the timer of the fiber that waits with this handler; nothing for a delay of 0 or less. Throws
    // std::logic_error when no fiber does.
    void scheduleTimeout(std::chrono::milliseconds delay);
    // Whether it ended the last wait.
    bool timedOut() const noexcept { return timedOut_; }
    void timeoutExpired() noexcept override { timeoutFunction_(); }
    void timeoutCancelled() noexcept override {}

   private:
    friend class Baton;
    Function<void()> timeoutFunction_;
    FiberManager* manager_ = nullptr;
    bool timedOut_ = false;
  };

  Baton() noexcept = default;
  Baton(const Baton&) = delete;
  Baton& operator=(const Baton&) = delete;

  // Blocks the thread; on a fiber, the fiber alone, and the process ends when that is inside a catch block. Throws
  // std::logic_error when somebody else waits already.
  void wait();
  // The handler may end the wait; the caller asks its timedOut() then. Waking a thread leaves the baton signalled. The
  // handler is unscheduled when this ends, however it ends.
  void wait(TimeoutHandler& timeout);
  // False when the deadline passed first; the baton is idle again then.
  bool waitUntil(std::chrono::steady_clock::time_point deadline);
  // The second call does nothing.
  void signal() { settle(kSignalled, nullptr); }
  // Woken at once when the baton was signalled before; throws std::logic_error when somebody else waits already.
  void registerWaiter(Waiter& waiter);
  bool isSignalled() const noexcept { return state_.load(std::memory_order_acquire) == kSignalled; }
  // For a baton that nobody waits on.
  void reset() noexcept { state_.store(kIdle, std::memory_order_relaxed); }

 private:
  class FiberWaiter;

  static constexpr int64_t kIdle = 0, kSignalled = -1, kTimedOut = -2, kThreadWaiting = -3;  // else a Waiter's address

  // Gives the baton its final state and wakes whoever waits; the baton may be gone after that. `timedOut`, if any, is
  // set before the waiter can see the end of its wait.
  void settle(int64_t finalState, bool* timedOut);

  void waitOnFiber(Fiber& fiber);
  bool waitOnFiberUntil(FiberManager& manager, std::chrono::steady_clock::time_point deadline);
  bool waitOnThreadUntil(std::chrono::steady_clock::time_point deadline);

  std::atomic<int64_t> state_{kIdle};
};

}  // namespace tavrin::fibers
