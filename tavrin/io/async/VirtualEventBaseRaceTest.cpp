/*
 * Drives views of an event base from several threads and checks that each ends once, after its
 * last keep-alive and with its callbacks run. Traces are written on the loop thread and read after
 * a future, a destructor or a blocking call has waited for it, so plain variables suffice. Some
 * tests repeat many rounds to hit narrow timings between a release and the end.
 */
#include "tavrin/io/async/VirtualEventBase.h"

#include <functional>
#include <string>
#include <thread>

#include <gtest/gtest.h>

#include "tavrin/io/async/ScopedEventBaseThread.h"

namespace tavrin {
namespace {

using namespace std::chrono_literals;

TEST(VirtualEventBase, EndsAfterItsLastUserWhileTheBaseRunsOn) {
  ScopedEventBaseThread thread;
  EventBase& base = *thread.getEventBase();
  std::string trace;
  VirtualEventBase view(base);
  // Far longer than the test: the view's end must clear this timeout rather than wait for it.
  base.runInLoopThreadAndWait([&] { view.runAfterDelay([&] { trace += '!'; }, 100'000); });
  view.runOnDestruction([&] {
    trace += 'b';
    EXPECT_TRUE(base.inRunningEventBaseThread());
    // Added while the callbacks run, so the end has to go round again to reach it.
    view.runOnDestruction([&] { trace += 'c'; });
  });
  // Taken before destroy() drops the view's own hold; otherwise the view could end before the
  // checks below.
  Executor::KeepAlive user(&view);
  std::future<void> ended = view.destroy();
  view.add([&] { trace += 'a'; });
  EXPECT_EQ(ended.wait_for(10ms), std::future_status::timeout);
  user.reset();
  // After destroy() the destructor no longer waits, so this has to.
  ended.get();
  EXPECT_EQ(trace, "abc");
  base.runInLoopThreadAndWait([&] { trace += 'd'; });
  EXPECT_EQ(trace, "abcd");

  // All callbacks run, whatever one of them throws.
  {
    VirtualEventBase failing(base);
    failing.runOnDestruction([] { throw std::runtime_error("first"); });
    failing.runOnDestruction([&] { trace += 'e'; });
    failing.runOnDestruction([] { throw std::logic_error("second"); });
    // The first exception is kept and the later one ignored.
    EXPECT_THROW(failing.destroy().get(), std::runtime_error);
    EXPECT_EQ(trace, "abcde");
  }

  // Without destroy() the destructor waits.
  bool ran = false;
  {
    VirtualEventBase brief(base);
    brief.add([&] { ran = true; });
  }
  EXPECT_TRUE(ran);
}

TEST(VirtualEventBase, ItsEndWaitsForWorkThatComesMeanwhile) {
  ScopedEventBaseThread thread;
  std::string trace;
  {
    VirtualEventBase view(*thread.getEventBase());
    view.runOnDestruction([&] {
      // Cleared in the same run of the loop thread that set it, before it can fire.
      view.runAfterDelay([&] { trace += '!'; }, 1);
      // The function's keep-alive stops the first end. Its release starts another one, which finds
      // the callback that 'a' added.
      view.add([&] {
        trace += 'a';
        view.runOnDestruction([&] { trace += 'b'; });
      });
    });
  }
  EXPECT_EQ(trace, "ab");
}

TEST(VirtualEventBase, TheLastUserLeavesDuringItsDestruction) {
  ScopedEventBaseThread thread;
  for (int i = 0; i < 1'000; ++i) {
    bool ended = false;
    auto view = std::make_unique<VirtualEventBase>(*thread.getEventBase());
    view->runOnDestruction([&] { ended = true; });
    // Races with the destructor below: whichever lets go last has the end queued on the loop
    // thread.
    std::thread user([keepAlive = Executor::KeepAlive(view.get())]() mutable { keepAlive.reset(); });
    view.reset();
    EXPECT_TRUE(ended);
    user.join();
  }
}

// What holds the view holds the base's loop; the view itself doesn't.
TEST(VirtualEventBase, TheLastUserOfBaseOrViewEndsTheLoop) {
  EventBase base(false);
  VirtualEventBase& view = base.virtualEventBase();
  for (int i = 0; i < 3'000; ++i) {
    // Odd rounds let go of the view first, even rounds of the base. The other keep-alive goes when
    // the thread's function is destroyed.
    std::thread user([first = Executor::KeepAlive(&view), second = Executor::KeepAlive(&base), i]() mutable {
      (i % 2 ? first : second).reset();
    });
    // Would hang if the last release failed to wake the loop.
    EXPECT_TRUE(base.runLoop());
    user.join();
  }
}

// A callback hands the view to another thread, which adds a callback and lets go.
TEST(VirtualEventBase, ACallbackAddedAtTheVeryEndRuns) {
  struct Callback : EventBase::OnDestructionCallback {
    void onBaseDestroyed() noexcept override { ++ran; }
    int ran = 0;
  } last;
  ScopedEventBaseThread thread;
  std::atomic<VirtualEventBase*> handed = nullptr;
  std::atomic<bool> done = false;
  std::thread user([&] {
    while (!done) {
      VirtualEventBase* view = handed.exchange(nullptr);
      if (!view) continue;
      // The narrow case: the end has found no more callbacks but still has its own count, so there
      // are 2. This release leaves 1, the end takes that to 0, and only its last look at the list
      // finds the new callback.
      view->runOnDestruction(last);
      view->keepAliveRelease();
    }
  });
  constexpr int kRounds = 20'000;
  for (int i = 0; i < kRounds; ++i) {
    // Its destructor waits for the end, so the one callback object is free again for the next
    // round.
    VirtualEventBase view(*thread.getEventBase());
    view.runOnDestruction([&, i] {
      view.keepAliveAcquire();
      handed = &view;
      // Varies the delay from 0 to 255 steps, so that the other thread lets go at different points
      // of the end.
      for (volatile int pause = i % 256; pause > 0;) pause = pause - 1;
    });
  }
  done = true;
  user.join();
  EXPECT_EQ(last.ran, kRounds);
}

TEST(VirtualEventBase, TheBasesOwnEndsWithIt) {
  std::string trace;
  {
    EventBase base;
    EXPECT_EQ(base.tryVirtualEventBase(), nullptr);
    VirtualEventBase& view = base.virtualEventBase();
    EXPECT_EQ(&base.virtualEventBase(), &view);
    EXPECT_TRUE(base.runLoop()) << "held by nobody but the view itself";
    // The callback itself holds the base, so the base has to run it to get free.
    view.runOnDestruction([&, keepAlive = Executor::KeepAlive(&base)] { trace += 'b'; });
    view.add([&] { trace += 'a'; });
    base.registerDestructionCallback([&] {
      trace += 'c';
      // Late, but no reason to hang.
      base.virtualEventBase().runOnDestruction([&, keepAlive = Executor::KeepAlive(&base)] { trace += 'd'; });
      // Holds the base for an hour unless the timeout is dropped at the end.
      base.virtualEventBase().runAfterDelay([keepAlive = Executor::KeepAlive(&base)] {}, 3'600'000);
    });
  }
  EXPECT_EQ(trace, "abcd");
  {
    // Declared before the base, whose destructor still calls it.
    std::function<void(char)> addLate;
    EventBase base;
    addLate = [&](char name) {
      base.virtualEventBase().runOnDestruction([&, name, keepAlive = Executor::KeepAlive(&base)] {
        trace += name;
        // 'f' registers 'g' and 'g' registers 'h', which stops the chain.
        if (name < 'h') base.registerDestructionCallback([&, name] { addLate(name + 1); });
      });
    };
    base.registerDestructionCallback([&] {
      addLate('f');
      // Runs before 'f' although it is added later, because it holds the view until it has run.
      base.virtualEventBase().add([&] { trace += 'e'; });
    });
  }
  EXPECT_EQ(trace, "abcdefgh");
}

// After the last user let go on another thread, a function on the loop may still use it.
TEST(VirtualEventBase, EndsOnce) {
  ScopedEventBaseThread thread;
  VirtualEventBase view(*thread.getEventBase());
  std::future<void> ended;
  thread.getEventBase()->runInLoopThreadAndWait([&] {
    // The count is 1, so the release is queued behind this function. The next line takes it to 2
    // and back to 1, and the queued release ends the view. Dropping to 0 at once would end it
    // twice.
    std::thread([&] { ended = view.destroy(); }).join();
    Executor::KeepAlive(&view).reset();
  });
  thread.getEventBase()->runInLoopThreadAndWait([] {});  // a second end would end the process
  ended.get();
}

}  // namespace
}  // namespace tavrin
