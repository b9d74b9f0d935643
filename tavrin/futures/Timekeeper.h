#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <utility>

#include "tavrin/futures/Future.h"

namespace tavrin {

// Completes futures when time has passed.
class Timekeeper {
 public:
  virtual ~Timekeeper() = default;

  // Any thread. Fails with what the consumer raises on the future, or with FutureNoTimekeeper when the timekeeper is
  // destroyed first.
  virtual SemiFuture<Unit> after(std::chrono::microseconds duration) = 0;
};

namespace detail {
// The process's own, made when it is first asked for; null once the process's singletons are gone.
std::shared_ptr<Timekeeper> getTimekeeperSingleton();
}  // namespace detail

namespace futures {

// Without a timekeeper, the process's own keeps the time. Complete with FutureNoTimekeeper when that is gone.
SemiFuture<Unit> afterDelay(std::chrono::microseconds duration, Timekeeper* timekeeper = nullptr);
// What is chained on this runs on the timekeeper's thread.
Future<Unit> afterDelayInline(std::chrono::microseconds duration, Timekeeper* timekeeper = nullptr);

// The future's outcome; or, when that takes longer, a FutureTimeout, which the future's producer gets to hear too.
template <typename T>
Future<T> within(Future<T> future, std::chrono::microseconds duration, Timekeeper* timekeeper = nullptr);

namespace detail {

// What a future with a deadline shares with its timer. Whoever sets `completed` gives the result.
struct DeadlineContext {
  virtual ~DeadlineContext() = default;
  virtual void fail(exception_wrapper exception) = 0;

  std::optional<Future<Unit>> watched;  // set before there is a timer
  std::atomic<bool> completed{false};
};

void onDeadlineTimer(const std::weak_ptr<DeadlineContext>& weakContext, Try<Unit>&& timer);
void forwardDeadlineInterrupt(const std::weak_ptr<DeadlineContext>& weakContext, exception_wrapper reason);

template <typename T>
struct DeadlineContextOf final : DeadlineContext {
  void fail(exception_wrapper exception) override { promise.setFailure(std::move(exception)); }
  Promise<T> promise;
};

}  // namespace detail

template <typename T>
Future<T> within(Future<T> future, std::chrono::microseconds duration, Timekeeper* timekeeper) {
  Executor::KeepAlive executor = detail::requireCore(future).executorSlot().executor();
  auto context = std::make_shared<detail::DeadlineContextOf<T>>();
  std::weak_ptr<detail::DeadlineContext> weakContext = context;
  context->promise.setInterruptHandler(
      [weakContext](exception_wrapper reason) { detail::forwardDeadlineInterrupt(weakContext, std::move(reason)); });
  auto result = context->promise.getSemiFuture().via(std::move(executor));
  context->watched = std::move(future).thenTryInline([context](Executor::KeepAlive&& completing, Try<T>&& outcome) {
    if (!context->completed.exchange(true)) context->promise.setTry(std::move(completing), std::move(outcome));
  });
  auto timer = afterDelayInline(duration, timekeeper).thenTry([weakContext](Try<Unit>&& elapsed) {
    detail::onDeadlineTimer(weakContext, std::move(elapsed));
  });
  return std::move(result).thenTryInline([timer = std::move(timer)](Try<T>&& outcome) mutable {
    timer.raise(exception_wrapper(FutureCancellation()));
    return std::move(outcome).value();
  });
}

}  // namespace futures
}  // namespace tavrin
