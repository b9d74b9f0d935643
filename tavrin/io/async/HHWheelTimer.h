#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "tavrin/detail/IntrusiveList.h"
#include "tavrin/Function.h"
#include "tavrin/io/async/AsyncTimeout.h"
#include "tavrin/io/async/DelayedDestruction.h"

namespace tavrin {

// Many timers on one: scheduling and cancelling cost the same however many are pending. A timer never runs early and
// at most two ticks late. Loop thread only.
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
    HHWheelTimerBase* wheel_ = nullptr;
    std::chrono::steady_clock::time_point expiration_{};
    int bucket_ = -1;
    std::shared_ptr<RequestContext> requestContext_;
  };

  static UniquePtr newTimer(TimeoutManager* manager, Duration interval, TimeoutKind kind = TimeoutKind::NORMAL,
                            Duration defaultTimeout = Duration(-1));

  // A pending callback is moved.
  void scheduleTimeout(Callback* callback, Duration delay);
  // The function runs exactly once: when due, or when its timer is cancelled with the wheel.
  void scheduleTimeoutFn(Function<void()> function, Duration delay);
  size_t cancelAllTimeouts();

  size_t count() const { return count_; }
  Duration tickInterval() const { return interval_; }

 private:
  HHWheelTimerBase(TimeoutManager* manager, Duration interval, TimeoutKind kind, Duration defaultTimeout);
  ~HHWheelTimerBase() override;
  void timeoutExpired() noexcept override;

  struct Wheels;
  Duration interval_;
  Duration defaultTimeout_;
  size_t count_ = 0;
  std::unique_ptr<Wheels> wheels_;
};

using HHWheelTimer = HHWheelTimerBase<std::chrono::milliseconds>;

}  // namespace tavrin
