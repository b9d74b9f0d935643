/*
 * Checks the baton from plain threads: signals before and after the wait, the refusal of a second
 * waiter, timeouts, and the future made from a baton. Waits whose deadline is the clock's epoch
 * serve as probes: they return false at once on an idle baton and throw when somebody waits.
 */
#include "tavrin/fibers/Baton.h"

#include <chrono>
#include <stdexcept>
#include <string>
#include <thread>

#include <gtest/gtest.h>

#include "tavrin/futures/WaitForBaton.h"
#include "tavrin/io/async/EventBase.h"

namespace tavrin::fibers {
namespace {

using namespace std::chrono_literals;

struct CountingWaiter : Baton::Waiter {
  void wake() override { ++wakes; }
  int wakes = 0;
};

template <typename F>
std::string refusal(F&& function) {
  try {
    function();
  } catch (const std::logic_error& error) {
    return error.what();
  }
  return "none";
}

TEST(FiberBaton, SignalledBeforeAnybodyWaits) {
  Baton baton;
  EXPECT_FALSE(baton.isSignalled());
  EXPECT_FALSE(baton.waitUntil(std::chrono::steady_clock::now() + 2ms));
  baton.signal();
  baton.signal();
  EXPECT_TRUE(baton.isSignalled());
  // The signal isn't used up: this wait returns at once, and the waiter registered after it is
  // still woken.
  baton.wait();
  CountingWaiter waiter;
  baton.registerWaiter(waiter);
  EXPECT_EQ(waiter.wakes, 1);
  baton.reset();
  EXPECT_FALSE(baton.isSignalled());
}

TEST(FiberBaton, TakesOneWaiter) {
  Baton baton;
  CountingWaiter waiter;
  baton.registerWaiter(waiter);
  EXPECT_EQ(refusal([&] { baton.wait(); }), "Other waiter is already waiting on this baton");
  EXPECT_EQ(refusal([&] { baton.registerWaiter(waiter); }), "Some waiter is already waiting on this Baton.");
  baton.signal();
  baton.signal();
  EXPECT_EQ(waiter.wakes, 1);

  Baton blocked;
  // Until the thread waits, short waits of ours get their turn, and may refuse the thread's.
  std::thread thread([&] {
    while (refusal([&] { blocked.wait(); }) != "none") std::this_thread::yield();
  });
  // Keeps the probe's refusal, which shows that the thread waits by now.
  std::string text;
  while ((text = refusal([&] { blocked.waitUntil({}); })) == "none") std::this_thread::yield();
  EXPECT_EQ(text, "Other thread is already waiting on this baton");
  blocked.signal();
  thread.join();
}

TEST(FiberBaton, TimeoutEndsAThreadsWait) {
  for (bool signalledFirst : {false, true}) {
    Baton baton;
    Baton::TimeoutHandler handler;
    std::thread timer([&] {
      while (refusal([&] { baton.waitUntil({}); }) == "none") std::this_thread::yield();
      // When the handler fires after this, settle() finds the baton signalled and leaves
      // timedOut() false.
      if (signalledFirst) baton.signal();
      handler.timeoutExpired();
    });
    // Refused while the other thread looks whether this one waits.
    while (refusal([&] { baton.wait(handler); }) != "none") std::this_thread::yield();
    // After an early signal the wait can end before timeoutExpired() is called, so handler and
    // baton have to live until the join.
    timer.join();
    EXPECT_EQ(handler.timedOut(), !signalledFirst);
    // A timeout writes the signalled state for a blocked thread, hence true in both rounds.
    EXPECT_TRUE(baton.isSignalled());
  }
}

TEST(FiberBaton, RefusedWaitUnschedulesItsHandler) {
  EventBase eventBase;
  Baton baton;
  CountingWaiter waiter;
  baton.registerWaiter(waiter);
  Baton::TimeoutHandler handler;
  // Nobody runs the loop here, so the timer can't fire; it is the refused wait that unschedules
  // the handler.
  eventBase.timer().scheduleTimeout(&handler, 1ms);
  EXPECT_EQ(refusal([&] { baton.wait(handler); }), "Other waiter is already waiting on this baton");
  EXPECT_FALSE(handler.isScheduled());
}

TEST(WaitForBaton, CompletesWithTheSignal) {
  auto early = std::make_unique<Baton>();
  early->signal();
  EXPECT_TRUE(futures::waitForBaton(std::move(early)).isReady());

  auto baton = std::make_shared<Baton>();
  auto future = futures::waitForBaton(baton);
  EXPECT_FALSE(future.isReady());
  baton->signal();
  EXPECT_TRUE(future.isReady());
  // By now the future's side has let go of its share.
  EXPECT_EQ(baton.use_count(), 1);
}

}  // namespace
}  // namespace tavrin::fibers
