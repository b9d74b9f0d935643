#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "tavrin/Function.h"
#include "tavrin/detail/IntrusiveList.h"
#include "tavrin/io/async/AsyncTimeout.h"
#include "tavrin/io/async/DelayedDestruction.h"

namespace tavrin {

// Many timers on one: scheduling and cancelling cost the same however many are pending. A timer never runs early and
// at most two ticks late. Loop thread only. Timers may schedule, cancel and destroy timers, and destroy the wheel.
template <typename Duration>
class HHWheelTimerBase;

template <>
class HHWheelTimerBase<std::chrono::milliseconds> : private AsyncTimeout, public DelayedDestruction {
 public:
  using Duration = std::chrono::milliseconds;
  using UniquePtr = std::unique_ptr<HHWheelTimerBase, Destructor>;

  // Belongs to whoever made it; its destructor cancels it.
  class Callback : public detail::ListHook<HHWheelTimerBase> {
   public:
    Callback() = default;
    virtual ~Callback();

    virtual void timeoutExpired() noexcept = 0;
    // The wheel went, or cancelAllTimeouts() ran. By default the same as expiring.
    virtual void timeoutCancelled() noexcept { timeoutExpired(); }

    // Neither function is called.
    void cancelTimeout();
    bool isScheduled() const { return wheel_ != nullptr; }
    std::chrono::milliseconds timeRemaining() const;

   private:
    friend class HHWheelTimerBase;
    // Instead of either function, when dropAllTimeouts() forgets it.
    virtual void timeoutDropped() noexcept {}

    HHWheelTimerBase* wheel_ = nullptr;
    std::chrono::steady_clock::time_point expiration_{};
    int bucket_ = -1;  // of the first wheel; -1 elsewhere
    std::shared_ptr<RequestContext> requestContext_;
  };

  static UniquePtr newTimer(TimeoutManager* manager, Duration interval, TimeoutKind kind = TimeoutKind::NORMAL,
                            Duration defaultTimeout = Duration(-1));
  // Cancels what is pending, as cancelAllTimeouts() does. What that schedules anew is dropped.
  void destroy() override;

  // A pending callback is moved.
  void scheduleTimeout(Callback* callback, Duration delay);
  // The function runs exactly once: when due, or when its timer is cancelled with the wheel.
  void scheduleTimeoutFn(Function<void()> function, Duration delay);
  size_t cancelAllTimeouts();
  // Forgets what is pending; functions are destroyed without running.
  size_t dropAllTimeouts();

  size_t count() const { return count_; }
  Duration defaultTimeout() const { return defaultTimeout_; }

 private:
  struct Wheels;

  HHWheelTimerBase(TimeoutManager* manager, Duration interval, TimeoutKind kind, Duration defaultTimeout);
  ~HHWheelTimerBase() override;

  void timeoutExpired() noexcept override;
  uint64_t ticksSinceStart(std::chrono::steady_clock::time_point time) const;
  uint64_t dueTick(const Callback& callback) const;
  uint64_t file(Callback& callback);
  void unfile(Callback& callback);
  void stopWhenIdle();
  void collectDue(uint64_t now);
  void cascade();
  void armFor(uint64_t tick, std::chrono::steady_clock::time_point now);
  detail::IntrusiveList<Callback, HHWheelTimerBase> takeAll();
  template <typename Tell>
  size_t endAll(Tell tell);

  const Duration interval_;
  const Duration defaultTimeout_;
  const uint64_t reciprocal_;  // of the interval in nanoseconds, times 2^64
  const std::chrono::steady_clock::time_point startTime_;
  uint64_t nextTick_ = 0;   // all before it are done
  uint64_t armedTick_ = 0;  // what the own timer waits for
  size_t count_ = 0;
  bool running_ = false;
  std::unique_ptr<Wheels> wheels_;
};

using HHWheelTimer = HHWheelTimerBase<std::chrono::milliseconds>;

}  // namespace tavrin
