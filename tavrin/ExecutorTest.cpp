/*
 * Tests the base class fallbacks, the order and request context of queued functions, and how long
 * executors live under their handles. Order is checked by letting each function append a letter to
 * a log, lifetime by an inner executor that exposes its reference count. The last test covers
 * TimedDrivableExecutor, whose run methods return how many functions they ran.
 */
#include "tavrin/Executor.h"

#include <stdexcept>
#include <string>

#include <gtest/gtest.h>

#include "tavrin/TimedDrivableExecutor.h"
#include "tavrin/io/async/Request.h"

namespace tavrin {
namespace {

// Returns the text of the E that the function throws. An exception of another type passes through
// and fails the test.
template <typename E, typename F>
std::string messageOf(F&& function) {
  try {
    function();
  } catch (const E& exception) {
    return exception.what();
  }
  return "nothing thrown";
}

TEST(Executor, Defaults) {
  auto& executor = InlineExecutor::shared();
  // FAIL() inside the function shows that it is dropped, not run.
  EXPECT_EQ(messageOf<std::runtime_error>([&] { executor.addWithPriority([] { FAIL(); }, 1); }),
            "addWithPriority() is not implemented for this Executor");
  EXPECT_EQ(executor.getNumPriorities(), 1);
  EXPECT_EQ(messageOf<std::domain_error>([&] { executor.add([] { throw std::domain_error("mine"); }); }), "mine");
  EXPECT_DEATH(executor.keepAliveRelease(), "should not be called for tavrin::Executor types which do not override");
  // Uncounted: no copy is ever released.
  Executor::KeepAlive handle(executor), copy(handle);
  EXPECT_EQ(copy.get(), &executor);

  struct : ScheduledExecutor {
    void add(Function<void()>) override {}
  } scheduled;
  EXPECT_EQ(messageOf<std::logic_error>([&] { scheduled.scheduleAt([] {}, {}); }), "unimplemented");
}

// The outer function queues b and c and then logs a. Next b runs, queues d and throws; the
// exception is logged, and c and d still run, which gives "abcd".
TEST(QueuedImmediateExecutor, NeverRunsOneInsideAnother) {
  auto& executor = QueuedImmediateExecutor::shared();
  auto outer = std::make_shared<RequestContext>(), inner = std::make_shared<RequestContext>();
  RequestContextScope scope(outer);
  std::string log;
  testing::internal::CaptureStderr();
  executor.add([&] {
    {
      // This scope ends before b runs, so b can see the inner context only if add() saved it.
      RequestContextScope addedUnder(inner);
      executor.add([&] {
        log += "b";
        EXPECT_EQ(RequestContext::currentOrNull(), inner.get());
        executor.add([&] { log += "d"; });
        throw std::runtime_error("lost");
      });
    }
    executor.add([&] {
      log += "c";
      EXPECT_EQ(RequestContext::currentOrNull(), outer.get());
    });
    log += "a";
  });
  EXPECT_EQ(log, "abcd");
  EXPECT_EQ(RequestContext::currentOrNull(), outer.get());
  EXPECT_NE(testing::internal::GetCapturedStderr().find(
                "] QueuedImmediateExecutor threw unhandled std::runtime_error: lost\n"),
            std::string::npos);
}

TEST(ExecutorWithPriority, LivesAsLongAsItsHandles) {
  struct Inner : Executor {
    void add(Function<void()>) override { FAIL(); }
    void addWithPriority(Function<void()> function, int8_t priority) override {
      lastPriority = priority;
      function();
    }
    // The new count is at least 1 and so converts to true, which makes KeepAlive treat the
    // executor as counted.
    bool keepAliveAcquire() noexcept override { return ++references; }
    void keepAliveRelease() noexcept override { --references; }
    int references = 0, lastPriority = 0;
  } inner;
  auto handle = ExecutorWithPriority::create(Executor::KeepAlive(inner), -3);
  auto copy = handle;
  handle.reset();
  // Copies of the handle count references to the wrapping executor, which itself holds a single
  // one to inner.
  EXPECT_EQ(inner.references, 1);
  bool ran = false;
  copy->add([&] { ran = true; });
  EXPECT_TRUE(ran);
  EXPECT_EQ(inner.lastPriority, -3);
  // The last handle destroys the wrapper, and the wrapper's own handle then brings inner's count
  // to 0.
  copy.reset();
  EXPECT_EQ(inner.references, 0);
}

TEST(TimedDrivableExecutor, RunsWhatWasQueued) {
  int runs = 0;
  {
    TimedDrivableExecutor executor;
    auto add = [&](int count) {
      while (count--) executor.add([&] { ++runs; });
    };
    EXPECT_EQ(executor.runReady(), 0u);
    EXPECT_FALSE(executor.tryDriveQueue());
    add(3);
    EXPECT_EQ(executor.runReady(), 3u);
    executor.add([&] { add(2); });
    // Only the function that was ready at the start counts; the 2 it adds stay queued.
    EXPECT_EQ(executor.runReady(), 1u);
    executor.add([&] { add(1); });
    // The 2 left over, the function just added and the 1 that it adds make 4.
    EXPECT_EQ(executor.runUntilEmpty(), 4u);
    add(1);
    executor.driveQueue();
    // 3 + 2 + 1 + 1; the functions that merely add others don't raise the count.
    EXPECT_EQ(runs, 7);
    add(2);
  }
  // Destroying the executor ran the 2 that were still queued.
  EXPECT_EQ(runs, 9);
}

}  // namespace
}  // namespace tavrin
