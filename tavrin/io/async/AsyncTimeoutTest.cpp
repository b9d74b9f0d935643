/*
 * Runs timers on real event bases, and on one manager that refuses to schedule, to check firing,
 * contexts, rebinding, destruction and rounding. A small timer type counts its expiries, notes the
 * request context it ran under and can run an action. The tests schedule first and then run the
 * loop on the same thread, so the counters need no locking. Delays are checked against a lower
 * bound only, which a slow machine can't break.
 */
#include "tavrin/io/async/AsyncTimeout.h"

#include <gtest/gtest.h>

#include "tavrin/io/async/EventBase.h"
#include "tavrin/io/async/VirtualEventBase.h"

namespace tavrin {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

struct Timeout : AsyncTimeout {
  using AsyncTimeout::AsyncTimeout;
  void timeoutExpired() noexcept override {
    ++fired;
    context = RequestContext::currentOrNull();
    // Last, since the action may destroy this object.
    if (action) action();
  }
  int fired = 0;
  RequestContext* context = nullptr;
  Function<void()> action;
};

TEST(AsyncTimeout, FiresOnceUnderItsContextAndNeverEarly) {
  EventBase base;
  Timeout timeout(&base);
  auto context = std::make_shared<RequestContext>();
  for (auto delay : {0ms, 1ms, 15ms}) {
    // A callback that works for a while must not bring the timer forward.
    Clock::time_point scheduled;
    base.queueLoopFunction([&] {
      std::this_thread::sleep_for(5ms);
      scheduled = Clock::now();
      // The second call has to move this timer, or the loop would wait 1000 seconds.
      EXPECT_TRUE(timeout.scheduleTimeout(1000s));
      EXPECT_TRUE(timeout.scheduleTimeout(delay, context));
    });
    base.runLoop();
    EXPECT_GE(Clock::now() - scheduled, delay);
    // Resets the count for the next delay.
    EXPECT_EQ(std::exchange(timeout.fired, 0), 1);
    EXPECT_EQ(timeout.context, context.get());
    EXPECT_EQ(RequestContext::currentOrNull(), nullptr);
  }
  // Cancelling what isn't scheduled keeps the context, cancelling what is drops it.
  timeout.cancelTimeout();
  // The two owners are the local pointer and the timer, which has fired but still stores its
  // context.
  EXPECT_EQ(context.use_count(), 2);
  timeout.scheduleTimeoutMicros(1500us, context);
  timeout.cancelTimeout();
  EXPECT_EQ(context.use_count(), 1);
  base.runLoop();
  EXPECT_EQ(timeout.fired, 0);
}

TEST(AsyncTimeout, MovesBetweenBasesAndMayDestroyItself) {
  EventBase base, other;
  auto timeout = std::make_unique<Timeout>();
  timeout->attachEventBase(&base, TimeoutKind::INTERNAL);
  timeout->scheduleTimeout(1000s);
  EXPECT_TRUE(base.runLoop()) << "held by an internal timeout";
  timeout->cancelTimeout();
  timeout->detachEventBase();
  timeout->attachEventBase(&other);
  bool fired = false;
  timeout->action = [&] {
    // Set before the reset, which destroys this lambda together with the timer that holds it.
    fired = true;
    timeout.reset();
  };
  timeout->scheduleTimeout(1ms);
  other.runLoop();
  EXPECT_TRUE(fired);

  auto outlives = std::make_unique<Timeout>();
  {
    EventBase gone;
    outlives->attachEventBase(&gone);
    outlives->scheduleTimeout(1000s);
  }
  // The timer must notice that its base is gone, so that its destructor has nothing to cancel
  // there.
  EXPECT_FALSE(outlives->isScheduled());
}

// The first one ends libevent's wait, which leaves the second one due.
TEST(AsyncTimeout, AnInternalOneMayBeDueWhenItsBaseGoes) {
  Timeout timeouts[2];
  {
    EventBase base;
    for (Timeout& timeout : timeouts) {
      timeout.attachEventBase(&base, TimeoutKind::INTERNAL);
      timeout.scheduleTimeout(0ms);
    }
    std::this_thread::sleep_for(1ms);
    base.runLoopOnce();
  }
  EXPECT_EQ(timeouts[0].fired + timeouts[1].fired, 1);
  EXPECT_FALSE(timeouts[0].isScheduled() || timeouts[1].isScheduled());
}

TEST(TimeoutManager, RunsFunctionsAfterADelay) {
  EventBase base;
  int ran = 0;
  // Both exceptions are caught and logged, so the third function still gets its turn.
  base.runAfterDelay([] { throw std::runtime_error("logged"); }, 0);
  base.runAfterDelay([] { throw 1; }, 0);
  base.runAfterDelay([&] { ++ran; }, 1);
  base.runLoop();
  EXPECT_EQ(ran, 1);
  base.runAfterDelay([&] { ++ran; }, 0);
  base.clearCobTimeouts();
  base.runLoop();
  EXPECT_EQ(ran, 1);
}

TEST(TimeoutManager, AFunctionMayClearTheOthersOrEndItsManager) {
  EventBase base;
  std::string trace;
  // The text lives inside the function, so reading it after the clear shows that a running
  // function is kept.
  base.runAfterDelay(
      [&, text = std::string("cleared, and this function still there")] {
        base.clearCobTimeouts();
        trace = text;
      },
      0);
  base.runAfterDelay([&] { trace += '!'; }, 1);
  base.runLoop();
  EXPECT_EQ(trace, "cleared, and this function still there");

  VirtualEventBase view(base);
  // The capture keeps the view alive, so its end has to wait until the fired function is
  // destroyed.
  view.runAfterDelay([last = Executor::KeepAlive(&view)] {}, 0);
  std::future<void> ended = view.destroy();
  base.runLoop();
  EXPECT_EQ(ended.wait_for(0s), std::future_status::ready);
}

TEST(TimeoutManager, MicrosecondsAreRoundedUp) {
  struct Manager : EventBase {
    bool scheduleTimeout(AsyncTimeout*, std::chrono::milliseconds delay) override {
      // Records the rounded delay and arms nothing.
      armed = delay;
      return false;
    }
    std::chrono::milliseconds armed{0};
  } manager;
  Timeout timeout(&manager);
  // Rounding goes towards positive infinity, so -1500us gives -1ms and not -2ms.
  for (auto [given, armed] : {std::pair(0us, 0ms), {1us, 1ms}, {1000us, 1ms}, {1500us, 2ms}, {-1500us, -1ms}}) {
    EXPECT_FALSE(timeout.scheduleTimeoutMicros(given));
    EXPECT_EQ(manager.armed, armed);
  }
  // The refused scheduling comes back as false from tryRunAfterDelay(), which runAfterDelay()
  // turns into the exception.
  EXPECT_THROW(manager.runAfterDelay([] {}, 1), std::system_error);
}

}  // namespace
}  // namespace tavrin
