/*
 * Makes futures that complete after a delay, and holds the parts of futures::within() that do not
 * depend on its type. A delay goes to the caller's timekeeper or, without one, to the process's
 * own. For a deadline, the timer and the watched future race to set `completed` in their shared
 * context, and the loser's outcome is dropped.
 */
#include "tavrin/futures/Timekeeper.h"

#include "tavrin/Flags.h"
#include "tavrin/Singleton.h"
#include "tavrin/futures/HeapTimekeeper.h"
#include "tavrin/futures/ThreadWheelTimekeeper.h"

TAVRIN_DEFINE_bool(tavrin_futures_use_thread_wheel_timekeeper, false,
                   "Use ThreadWheelTimekeeper for the default Future timekeeper singleton");

namespace tavrin {
namespace detail {
namespace {
struct TimekeeperSingletonTag {};
using TimekeeperSingleton = Singleton<Timekeeper, TimekeeperSingletonTag>;

const TimekeeperSingleton timekeeperSingleton([]() -> Timekeeper* {
  // The flag counts when the timekeeper is made; a later change does not replace it.
  if (FLAGS_tavrin_futures_use_thread_wheel_timekeeper) return new ThreadWheelTimekeeper();
  return new HeapTimekeeper();
});
}  // namespace

std::shared_ptr<Timekeeper> getTimekeeperSingleton() { return TimekeeperSingleton::tryGet(); }

}  // namespace detail

namespace futures {

SemiFuture<Unit> afterDelay(std::chrono::microseconds duration, Timekeeper* timekeeper) {
  if (timekeeper) return timekeeper->after(duration);
  if (auto shared = tavrin::detail::getTimekeeperSingleton()) return shared->after(duration);
  return SemiFuture<Unit>(exception_wrapper(FutureNoTimekeeper()));
}

Future<Unit> afterDelayInline(std::chrono::microseconds duration, Timekeeper* timekeeper) {
  return afterDelay(duration, timekeeper).viaInlineExecutor();
}

namespace detail {

void onDeadlineTimer(const std::weak_ptr<DeadlineContext>& weakContext, Try<Unit>&& timer) {
  // The future came first, and ended the timer.
  if (timer.hasException<FutureCancellation>()) return;
  auto context = weakContext.lock();
  if (!context) return;
  exception_wrapper timeout((FutureTimeout()));
  // Raised before `completed` is set, so a producer that answers the interrupt at once with an
  // outcome of its own still wins.
  context->watched.value().raise(timeout);
  if (context->completed.exchange(true)) return;
  // A timer that failed passes on its own exception, though the producer has heard FutureTimeout.
  context->fail(timer.hasException() ? std::move(timer).exception() : std::move(timeout));
}

void forwardDeadlineInterrupt(const std::weak_ptr<DeadlineContext>& weakContext, exception_wrapper reason) {
  if (auto context = weakContext.lock()) context->watched.value().raise(std::move(reason));
}

}  // namespace detail
}  // namespace futures
}  // namespace tavrin
