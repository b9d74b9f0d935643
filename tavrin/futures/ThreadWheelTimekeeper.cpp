#include "tavrin/futures/ThreadWheelTimekeeper.h"

#include <mutex>
#include <optional>
#include <utility>

namespace tavrin {
namespace {

// One timeout. The promise's own interrupt handler keeps it alive until whoever takes the promise has fulfilled it.
class WTCallback final : public HHWheelTimer::Callback, public std::enable_shared_from_this<WTCallback> {
 public:
  static std::pair<std::shared_ptr<WTCallback>, SemiFuture<Unit>> create(EventBase& eventBase) {
    auto callback = std::make_shared<WTCallback>();
    Promise<Unit> promise;
    promise.setInterruptHandler([callback](exception_wrapper reason) { callback->onInterrupt(std::move(reason)); });
    auto future = promise.getSemiFuture();
    callback->guarded_.emplace(Guarded{&eventBase, std::move(promise)});
    return {std::move(callback), std::move(future)};
  }

  // Loop thread. Not for one that was interrupted already: nobody would take it off the wheel again.
  void schedule(HHWheelTimer& wheel, std::chrono::milliseconds delay) {
    std::lock_guard lock(mutex_);
    if (guarded_) wheel.scheduleTimeout(this, delay);
  }

  void timeoutExpired() noexcept override { complete(Try<Unit>(Unit())); }
  void timeoutCancelled() noexcept override { complete(Try<Unit>(exception_wrapper(FutureNoTimekeeper()))); }

 private:
  struct Guarded {
    EventBase* eventBase;
    Promise<Unit> promise;
  };

  // An event base drops what is scheduled while it ends.
  void timeoutDropped() noexcept override { timeoutCancelled(); }

  void complete(Try<Unit>&& result) {
    if (auto taken = takeGuarded()) taken->promise.setTryGuarded(std::move(result));
  }

  std::optional<Guarded> takeGuarded() {
    std::lock_guard lock(mutex_);
    return std::exchange(guarded_, std::nullopt);
  }

  void onInterrupt(exception_wrapper reason) {
    // The event base lives as long as the promise waits for it: the lock makes its end wait for this.
    std::lock_guard lock(mutex_);
    if (!guarded_) return;
    EventBase& eventBase = *guarded_->eventBase;
    eventBase.runInLoopThreadAlwaysQueued(
        [self = shared_from_this(), promise = std::move(guarded_->promise), reason = std::move(reason)]() mutable {
          self->cancelTimeout();
          promise.setFailure(std::move(reason));
        });
    guarded_.reset();
  }

  std::mutex mutex_;
  std::optional<Guarded> guarded_;  // whoever takes it completes the future
};

EventBase::Settings wheelSettings() {
  EventBase::Settings settings;
  settings.wheelTickInterval = std::chrono::milliseconds(1);
  return settings;
}

}  // namespace

SemiFuture<Unit> EventBaseThreadTimekeeper::after(std::chrono::microseconds duration) {
  auto [callback, future] = WTCallback::create(eventBase_);
  // Should the base be destroyed now, it must schedule the callback before it cancels all.
  Executor::KeepAlive keepAlive(eventBase_);
  eventBase_.runInLoopThread(
      [&eventBase = eventBase_, keepAlive = std::move(keepAlive), callback = std::move(callback), duration] {
        callback->schedule(eventBase.timer(), std::chrono::ceil<std::chrono::milliseconds>(duration));
      });
  return std::move(future);
}

ThreadWheelTimekeeper::ThreadWheelTimekeeper()
    : EventBaseThreadTimekeeper(ownEventBase_),
      ownEventBase_(wheelSettings()),
      loopThread_([this] { ownEventBase_.loopForever(); }) {
  ownEventBase_.spinUntilRunning();
  ownEventBase_.runInLoopThread([this] { ownEventBase_.setName("FutureTimekeepr"); });
}

ThreadWheelTimekeeper::~ThreadWheelTimekeeper() {
  ownEventBase_.runInLoopThreadAndWait([this] {
    ownEventBase_.timer().cancelAllTimeouts();
    ownEventBase_.terminateLoopSoon();
  });
  loopThread_.join();
}

}  // namespace tavrin
