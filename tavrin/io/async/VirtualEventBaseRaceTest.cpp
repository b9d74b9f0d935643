#include "tavrin/io/async/VirtualEventBase.h"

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
  base.runInLoopThreadAndWait([&] { view.runAfterDelay([&] { trace += '!'; }, 100'000); });
  view.runOnDestruction([&] {
    trace += 'b';
    EXPECT_TRUE(base.inRunningEventBaseThread());
    view.runOnDestruction([&] { trace += 'c'; });
  });
  Executor::KeepAlive user(&view);
  std::future<void> ended = view.destroy();
  view.add([&] { trace += 'a'; });
  EXPECT_EQ(ended.wait_for(10ms), std::future_status::timeout);
  user.reset();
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
      view.runAfterDelay([&] { trace += '!'; }, 1);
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
    std::thread user([keepAlive = Executor::KeepAlive(view.get())]() mutable { keepAlive.reset(); });
    view.reset();
    EXPECT_TRUE(ended);
    user.join();
  }
}

TEST(VirtualEventBase, TheBasesOwnEndsWithIt) {
  std::string trace;
  {
    EventBase base;
    EXPECT_EQ(base.tryVirtualEventBase(), nullptr);
    VirtualEventBase& view = base.virtualEventBase();
    EXPECT_EQ(&base.virtualEventBase(), &view);
    EXPECT_TRUE(base.runLoop()) << "held by nobody but the view itself";
    view.runOnDestruction([&] { trace += 'b'; });
    view.add([&] { trace += 'a'; });
    base.registerDestructionCallback([&] {
      trace += 'c';
      // Late, but no reason to hang.
      base.virtualEventBase().runOnDestruction([&] { trace += 'd'; });
    });
  }
  EXPECT_EQ(trace, "abcd");
}

}  // namespace
}  // namespace tavrin
