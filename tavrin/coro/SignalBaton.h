#pragma once

#include <atomic>

namespace tavrin::coro {

// One signal for any number of coroutines, which wait for it without holding up a thread:
//   co_await baton;         // needs tavrin/coro/Task.h
class SignalBaton {
 public:
  // Belongs to the one who waits, and may be gone as soon as it was told.
  class Waiter {
   public:
    // Called once, on the signalling thread.
    virtual void onSignal() noexcept = 0;

   protected:
    ~Waiter() = default;

   private:
    friend class SignalBaton;
    Waiter* next_ = nullptr;
  };

  SignalBaton() = default;
  SignalBaton(const SignalBaton&) = delete;
  SignalBaton& operator=(const SignalBaton&) = delete;

  // Tells everybody who waits, the latest first. The second call does nothing.
  void signal() noexcept;
  bool isSignalled() const noexcept { return state_.load(std::memory_order_acquire) == this; }
  // False when the signal came already: the waiter won't be told then.
  bool tryEnqueueWaiter(Waiter& waiter) noexcept;

 private:
  std::atomic<void*> state_{nullptr};  // the latest waiter; the baton itself once signalled
};

}  // namespace tavrin::coro
