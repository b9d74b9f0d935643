#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

#include "tavrin/Function.h"
#include "tavrin/io/async/HHWheelTimer.h"

namespace tavrin::fibers {

class FiberManager;

// One signal for one waiter: a fiber, a thread, or an object that wants a call. The waiter may destroy the baton as soon
// as it was woken.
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
    void scheduleTimeout(std::chrono::milliseconds delay);
    void timeoutExpired() noexcept override { timeoutFunction_(); }
    void timeoutCancelled() noexcept override {}

   private:
    friend class Baton;
    Function<void()> timeoutFunction_;
    FiberManager* manager_ = nullptr;
  };

  Baton() noexcept = default;
  Baton(const Baton&) = delete;
  Baton& operator=(const Baton&) = delete;

  void wait();
  // The handler may end the wait; the caller asks isSignalled() then.
  void wait(TimeoutHandler& timeout);
  // The second call does nothing.
  void signal();
  void registerWaiter(Waiter& waiter);
  bool isSignalled() const noexcept { return state_.load(std::memory_order_acquire) == kSignalled; }
  // For a baton that nobody waits on.
  void reset() noexcept { state_.store(kIdle, std::memory_order_relaxed); }

 private:
  class FiberWaiter;
  static constexpr int64_t kIdle = 0, kSignalled = -1, kTimedOut = -2, kThreadWaiting = -3;  // else a Waiter's address

  std::atomic<int64_t> state_{kIdle};
};

}  // namespace tavrin::fibers
