/*
 * Checks both timekeepers through their common interface for punctuality, interrupts, destruction
 * and deadlines, then some rules of each kind and the process's default. Waits of an hour or more
 * stand for those that do not run out during a test: an interrupt or destruction has to complete
 * them.
 */
#include "tavrin/futures/Timekeeper.h"

#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/futures/HeapTimekeeper.h"
#include "tavrin/futures/ThreadWheelTimekeeper.h"

namespace tavrin {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

class TimekeeperTest : public testing::TestWithParam<const char*> {
 protected:
  std::unique_ptr<Timekeeper> timekeeper = make();

 private:
  static std::unique_ptr<Timekeeper> make() {
    // Compared as a string, since == on two const char* compares addresses. Any other parameter
    // gives the wheel.
    if (std::string(GetParam()) == "heap") return std::make_unique<HeapTimekeeper>();
    return std::make_unique<ThreadWheelTimekeeper>();
  }
};
INSTANTIATE_TEST_SUITE_P(Both, TimekeeperTest, testing::Values("heap", "wheel"), [](auto& info) { return info.param; });

TEST_P(TimekeeperTest, NeverEarly) {
  // 1500us is no whole number of milliseconds, so rounding down to 1 ms would show; zero and
  // negative durations must complete too.
  for (auto duration : {1500us, 0us, -5us}) {
    auto start = steady_clock::now();
    EXPECT_EQ(timekeeper->after(duration).get(), Unit());
    EXPECT_GE(steady_clock::now() - start, duration);
  }
}

TEST_P(TimekeeperTest, InterruptsAndDestruction) {
  // The largest duration must not overflow into a deadline already past, which the isReady() check
  // below would notice.
  auto forEver = timekeeper->after(std::chrono::microseconds::max());
  auto interrupted = timekeeper->after(1h);
  interrupted.raise(exception_wrapper(std::domain_error("no longer wanted")));
  EXPECT_TRUE(std::move(interrupted).getTry().hasException<std::domain_error>());
  EXPECT_FALSE(forEver.isReady());

  auto dropped = std::make_unique<SemiFuture<Unit>>(timekeeper->after(1h));
  dropped.reset();
  // Whoever tries again may ask while it ends.
  auto again = timekeeper->after(1h).viaInlineExecutor().thenTry(
      [keeper = timekeeper.get()](Try<Unit>&&) { return keeper->after(1h); });
  // reset() empties the pointer before it destroys the object, so the continuation, which runs
  // meanwhile, needs the raw pointer it captured.
  timekeeper.reset();
  EXPECT_TRUE(std::move(again).semi().getTry().hasException<FutureNoTimekeeper>());
  EXPECT_TRUE(std::move(forEver).getTry().hasException<FutureNoTimekeeper>());
}

TEST_P(TimekeeperTest, FutureWithDeadline) {
  Promise<int> quick, slow;
  exception_wrapper heard;
  slow.setInterruptHandler([&](exception_wrapper reason) { heard = std::move(reason); });
  auto start = [&](Promise<int>& promise, std::chrono::microseconds limit) {
    return futures::within(promise.getSemiFuture().viaInlineExecutor(), limit, timekeeper.get());
  };
  auto inTime = start(quick, 1h), late = start(slow, 1ms);
  quick.setValue(1);
  EXPECT_EQ(std::move(inTime).get(), 1);
  EXPECT_THROW(std::move(late).get(), FutureTimeout);
  // The interrupt is raised before the result is given, so `heard` is set by the time get()
  // returns.
  EXPECT_TRUE(heard.is<FutureTimeout>());
  // Too late: the result has been given, and this value is dropped.
  slow.setValue(2);
}

TEST(EventBaseThreadTimekeeper, NoFutureOutlivesTheLoopUntold) {
  auto eventBase = std::make_unique<EventBase>();
  EventBaseThreadTimekeeper timekeeper(*eventBase);
  std::vector<Future<Unit>> futures;
  std::function<void()> wait = [&] {
    futures.push_back(timekeeper.after(1h).viaInlineExecutor().thenTry([&](Try<Unit>&& result) {
      EXPECT_TRUE(result.hasException<FutureNoTimekeeper>());
      // Each failure asks for the next wait until there are four; without a limit the event base's
      // destruction would not end.
      if (futures.size() < 4) wait();
    }));
  };
  wait();
  eventBase.reset();
  EXPECT_EQ(futures.size(), 4u);
  for (auto& future : futures) EXPECT_TRUE(future.isReady());
}

// The order is the deadlines', at destruction too; of two with one deadline the later is first.
TEST(HeapTimekeeper, FiresInOrder) {
  // Outside the block because continuations still write here while the timekeeper is destroyed.
  std::vector<int> order;
  std::vector<Future<Unit>> futures;
  {
    HeapTimekeeper timekeeper;
    for (int hours : {5, 3, 8, 1, 9, 2, 7, 4, 6}) {
      futures.push_back(timekeeper.after(std::chrono::hours(hours)).viaInlineExecutor().thenTry([&, hours](auto&&) {
        order.push_back(hours);
      }));
    }
    // Index 3 is the one-hour wait, whose 1 is expected first, interrupted or not.
    futures[3].raise(exception_wrapper(FutureCancellation()));
  }
  EXPECT_EQ(order, (std::vector<int>{1, 2, 3, 4, 5, 6, 7, 8, 9}));
}

TEST(DefaultTimekeeper, KeepsTheTime) {
  EXPECT_EQ(futures::afterDelay(1ms).get(), Unit());
  // Where the delay is over before the continuation is attached, the continuation runs here: then wait longer.
  std::atomic<std::thread::id> ranOn = std::this_thread::get_id();
  for (auto delay = 1ms; ranOn.load() == std::this_thread::get_id(); delay *= 2) {
    // Delays double from 1 ms, so 4096 ms is the last one tried.
    ASSERT_LT(delay, 5s);
    futures::afterDelayInline(delay).thenValue([&](Unit) { ranOn = std::this_thread::get_id(); }).get();
  }
  EXPECT_NE(dynamic_cast<HeapTimekeeper*>(detail::getTimekeeperSingleton().get()), nullptr);
}

}  // namespace
}  // namespace tavrin
