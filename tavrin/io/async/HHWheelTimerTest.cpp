/*
 * Tests the timer wheel on a clock that moves only when told, with a stand-alone manager in place
 * of an event loop. Advancing the manager steps the clock to the moment the wheel's timer is due,
 * fires it, and goes on for as long as the wheel arms it again within the period. One test
 * compares random operations with a simple model; the others check far timers, changes made from
 * within callbacks, the lifetime of functions, extreme delays and the number of armings.
 */
#include "tavrin/io/async/HHWheelTimer.h"

#include <map>
#include <random>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/portability/Clock.h"

namespace tavrin {
namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using std::chrono::nanoseconds;

// Fires the wheel's one timer as the held clock is moved.
class ManualManager : public TimeoutManager {
 public:
  void bindTimeout(AsyncTimeout*, TimeoutKind) override {}
  void unbindTimeout(AsyncTimeout*) override {}
  bool scheduleTimeout(AsyncTimeout* timeout, milliseconds delay) override {
    // No loop runs here, so the manager itself keeps the flag with which libevent marks a pending
    // timeout.
    timeout->event().raw()->ev_evcallback.evcb_flags |= EVLIST_TIMEOUT;
    armed_ = timeout;
    due_ = steadyNow() + delay;
    ++armings;
    return true;
  }
  void cancelTimeout(AsyncTimeout* timeout) override {
    timeout->event().raw()->ev_evcallback.evcb_flags &= ~EVLIST_TIMEOUT;
    armed_ = nullptr;
  }
  void bumpHandlingTime() override {}
  bool isInManagerThread() override { return true; }

  bool isArmed() const { return armed_; }
  void advance(nanoseconds duration) {
    const auto end = steadyNow() + duration;
    while (armed_ && due_ <= end) {
      // After a stall the due time may already have passed; then the clock stays where it is and
      // the timer fires late.
      if (due_ > steadyNow()) clock_.advance(due_ - steadyNow());
      AsyncTimeout* timeout = armed_;
      // Disarmed before firing, as a one-shot timer would be. The wheel may arm it again in the
      // call, and the loop then sees the new due time.
      cancelTimeout(timeout);
      timeout->timeoutExpired();
    }
    if (end > steadyNow()) clock_.advance(end - steadyNow());
  }
  // The loop was busy: nothing fires in between.
  void stall(nanoseconds duration) { clock_.advance(duration); }

  int armings = 0;

 private:
  HeldClock clock_;
  AsyncTimeout* armed_ = nullptr;
  std::chrono::steady_clock::time_point due_;
};

struct TestCallback : HHWheelTimer::Callback {
  void timeoutExpired() noexcept override { onExpired(); }
  // Without its own handler, a cancelled callback acts as if it had expired, like the default in
  // the base class.
  void timeoutCancelled() noexcept override { onCancelled ? onCancelled() : onExpired(); }
  Function<void()> onExpired;
  Function<void()> onCancelled;
};

// Against a plain list of times: never early, at most two ticks late, nothing lost.
TEST(HHWheelTimer, RandomTimersFireOnTime) {
  for (const milliseconds tick : {1ms, 10ms}) {
    ManualManager manager;
    auto wheel = HHWheelTimer::newTimer(&manager, tick);
    // The seed is fixed for each tick length, so a failure can be repeated.
    std::mt19937 random(tick.count());
    std::vector<TestCallback> callbacks(300);
    std::map<const TestCallback*, std::chrono::steady_clock::time_point> pending;
    size_t fired = 0;
    nanoseconds stalled{0};
    for (auto& callback : callbacks) {
      callback.onExpired = [&] {
        ++fired;
        ASSERT_TRUE(pending.contains(&callback));
        const auto due = pending[&callback];
        ASSERT_GE(steadyNow(), due);
        // Rounding up to a tick costs less than one tick, and rounding the wait up to a whole
        // millisecond at most another. A stall comes on top.
        ASSERT_LE(steadyNow(), due + 2 * tick + stalled);
        pending.erase(&callback);
      };
    }
    for (int step = 0; step < 60'000; ++step) {
      TestCallback& callback = callbacks[random() % callbacks.size()];
      switch (random() % 4) {
        case 0:
        case 1: {
          // Up to 2^25 ticks: all four wheels.
          const auto delay = milliseconds(random() % (int64_t{1} << random() % 26)) * tick.count();
          // The callback may be pending already; then both the wheel and the model just replace
          // its time.
          wheel->scheduleTimeout(&callback, delay);
          pending[&callback] = steadyNow() + delay;
          break;
        }
        case 2:
          callback.cancelTimeout();
          pending.erase(&callback);
          break;
        default: {
          stalled = random() % 8 == 0 ? nanoseconds(random() % 3'000'000'000) : 0ns;
          manager.stall(stalled);
          // The random shift spreads the steps over many magnitudes, from nanoseconds to about two
          // seconds times the tick count.
          manager.advance(nanoseconds(random() % (int64_t{1} << random() % 32) * tick.count()));
          stalled = 0ns;
        }
      }
      ASSERT_EQ(wheel->count(), pending.size());
      // The manager must be armed exactly while something is pending, or timers would be lost or
      // wake-ups wasted.
      ASSERT_EQ(manager.isArmed(), !pending.empty());
    }
    // The longest delay, 2^25 ticks of 10 ms, is under four days, so a year drains the wheel.
    manager.advance(std::chrono::hours(24 * 365));
    EXPECT_TRUE(pending.empty());
    EXPECT_GT(fired, 5000u);
  }
}

TEST(HHWheelTimer, FarthestTimersComeDownThroughAllWheels) {
  ManualManager manager;
  auto wheel = HHWheelTimer::newTimer(&manager, 1ms);
  TestCallback callback;
  bool fired = false;
  callback.onExpired = [&] { fired = true; };
  // More than the 2^32 - 1 ticks that the wheels reach, so the callback is filed short of its time
  // at first and again later.
  const auto delay = milliseconds((int64_t{1} << 32) + 70'000);
  wheel->scheduleTimeout(&callback, delay);
  manager.advance(delay - 1ns);
  EXPECT_FALSE(fired);
  manager.advance(2ms);
  EXPECT_TRUE(fired);
}

// What callbacks may do to the wheel they run on. a, b and c are due together; a acts, then the trace is told.
TEST(HHWheelTimer, CallbacksMayChangeTheWheel) {
  struct State {
    // Declared first and so destroyed last: the callbacks and the wheel still use the manager as
    // they go.
    ManualManager manager;
    HHWheelTimer::UniquePtr wheel = HHWheelTimer::newTimer(&manager, 10ms);
    std::string trace;
    std::map<char, std::unique_ptr<TestCallback>> callbacks;
  };
  struct Case {
    const char* what;
    void (*action)(State&);
    const char* trace;
  };
  const Case cases[] = {
      {"nothing", [](State&) {}, "a b c"},
      {"cancel one of the same pass", [](State& s) { s.callbacks['b']->cancelTimeout(); }, "a c"},
      {"destroy one of the same pass", [](State& s) { s.callbacks.erase('b'); }, "a c"},
      {"destroy itself", [](State& s) { s.callbacks.erase('a'); }, "a b c"},
      {"move one of the same pass", [](State& s) { s.wheel->scheduleTimeout(s.callbacks['b'].get(), 50ms); }, "a c b"},
      {"cancel all", [](State& s) { s.wheel->cancelAllTimeouts(); }, "a -b -c"},
      {"destroy the wheel", [](State& s) { s.wheel.reset(); }, "a -b -c"},
      {"drop all", [](State& s) { s.wheel->dropAllTimeouts(); }, "a"},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.what);
    State state;
    for (char name : {'a', 'b', 'c'}) {
      auto& callback = state.callbacks[name] = std::make_unique<TestCallback>();
      callback->onExpired = [&state, &test, name] {
        state.trace += state.trace.empty() ? "" : " ";
        state.trace += name;
        // Nothing may follow the action: "destroy itself" destroys this very function while it
        // runs.
        if (name == 'a') test.action(state);
      };
      callback->onCancelled = [&state, name] { (state.trace += " -") += name; };
      // With 10 ms ticks, 25 ms round up to tick 3 for all of them, which puts them in one bucket.
      // In the case that moves b, its new time is 80 ms, hence after c.
      state.wheel->scheduleTimeout(callback.get(), 25ms);
    }
    state.manager.advance(1s);
    EXPECT_EQ(state.trace, test.trace);
    EXPECT_FALSE(state.manager.isArmed());
  }
}

TEST(HHWheelTimer, FunctionsRunOnceAlsoWhenTheWheelGoes) {
  ManualManager manager;
  auto wheel = HHWheelTimer::newTimer(&manager, 10ms);
  int ran = 0;
  // Its use count shows how many copies live functions still hold; 1 means that they are all
  // destroyed.
  auto dropped = std::make_shared<int>();
  wheel->scheduleTimeoutFn([&] { ++ran; }, 0ms);
  wheel->scheduleTimeoutFn([&] { throw std::runtime_error("logged"); }, 0ms);
  // Even a delay of zero waits for a tick and doesn't run the function inside the scheduling call.
  EXPECT_EQ(ran, 0);
  manager.advance(10ms);
  EXPECT_EQ(ran, 1);
  // One that would go on for ever is dropped, and destroyed.
  wheel->scheduleTimeoutFn(
      [&, dropped] {
        ++ran;
        wheel->scheduleTimeoutFn([&, dropped] { ++ran; }, 1ms);
      },
      100s);
  // The pointer is still usable while wheel.reset() destroys the wheel, when the unique pointer is
  // already empty.
  HHWheelTimer* raw = wheel.get();
  raw->cancelAllTimeouts();
  EXPECT_EQ(ran, 2);
  // The cancelled function ran and scheduled its successor, which isn't part of the list being
  // cancelled and stays pending.
  EXPECT_EQ(raw->count(), 1u);
  EXPECT_EQ(raw->dropAllTimeouts(), 1u);
  EXPECT_EQ(dropped.use_count(), 1);
  EXPECT_EQ(ran, 2);
  // Also one that another schedules as it is destroyed.
  wheel->scheduleTimeoutFn(
      [&, raw, dropped] {
        // The shared pointer holds nothing but a deleter, which schedules yet another function
        // once the last copy goes. That happens while the wheel's destructor drops the function
        // below, so a single pass of dropping wouldn't be enough.
        std::shared_ptr<void> last(nullptr, [raw, dropped](void*) { raw->scheduleTimeoutFn([dropped] {}, 1ms); });
        raw->scheduleTimeoutFn([last] {}, 1ms);
      },
      100s);
  wheel.reset();
  EXPECT_EQ(dropped.use_count(), 1);
}

TEST(HHWheelTimer, TheLongestDelayNeverEndsAndTheShortestIsOver) {
  ManualManager manager;
  auto wheel = HHWheelTimer::newTimer(&manager, 10ms);
  TestCallback callback;
  bool fired = false;
  callback.onExpired = [&] { fired = true; };
  wheel->scheduleTimeout(&callback, milliseconds::max());
  manager.advance(1h);
  EXPECT_FALSE(fired);
  // A negative delay counts as zero, and the callback moves from the far end to the next tick.
  wheel->scheduleTimeout(&callback, milliseconds::min());
  manager.advance(10ms);
  EXPECT_TRUE(fired);
}

TEST(HHWheelTimer, CancelledTimersLeaveNoTimerBehind) {
  ManualManager manager;
  auto wheel = HHWheelTimer::newTimer(&manager, 10ms);
  TestCallback near, far;
  wheel->scheduleTimeout(&near, 20ms);
  wheel->scheduleTimeout(&far, 20s);
  EXPECT_EQ(far.timeRemaining(), 20s);
  wheel->scheduleTimeout(&near, 30ms);
  EXPECT_EQ(wheel->count(), 2u);
  // The far timer and the later time for the near one both come after the tick already armed, so
  // the first arming serves all three calls.
  EXPECT_EQ(manager.armings, 1);
  near.cancelTimeout();
  // One callback is left, so the timer stays armed; cancelling the last one stops it.
  EXPECT_TRUE(manager.isArmed());
  far.cancelTimeout();
  EXPECT_FALSE(manager.isArmed());
}

}  // namespace
}  // namespace tavrin
