/*
 * Tests the baton with plain waiters instead of coroutines, and the bookkeeping of async call
 * stacks with roots and frames built by hand. The second test needs a coroutine that does nothing
 * by itself, which is what Bare is for.
 */
#include "tavrin/coro/SignalBaton.h"

#include <string>

#include <gtest/gtest.h>

#include "tavrin/coro/AsyncCallStack.h"

namespace tavrin {
namespace {

TEST(SignalBaton, TellsTheLatestFirst) {
  struct Named : coro::SignalBaton::Waiter {
    Named(std::string& l, char n) : log(l), name(n) {}
    void onSignal() noexcept override { log += name; }
    std::string& log;
    char name;
  };
  std::string log;
  coro::SignalBaton baton;
  Named a(log, 'a'), b(log, 'b'), c(log, 'c');
  for (auto* waiter : {&a, &b, &c}) EXPECT_TRUE(baton.tryEnqueueWaiter(*waiter));
  baton.signal();
  EXPECT_EQ(log, "cba");
  baton.signal();
  // A refused waiter isn't linked in, so the log stays as it was.
  EXPECT_FALSE(baton.tryEnqueueWaiter(a));
  EXPECT_EQ(log, "cba");
}

struct Bare {
  struct promise_type {
    Bare get_return_object() { return {std::coroutine_handle<promise_type>::from_promise(*this)}; }
    // The body must not run before resumeWithNewRoot() has put its root in place, since it looks
    // at that root.
    std::suspend_always initial_suspend() { return {}; }
    // The coroutine frees itself at its end, so nobody destroys the handle.
    std::suspend_never final_suspend() noexcept { return {}; }
    void return_void() {}
    void unhandled_exception() {}
  };
  std::coroutine_handle<> handle;
};

TEST(AsyncCallStack, ResumesOnARootOfItsOwn) {
  AsyncCallRoot outer;
  pushAsyncCallRoot(outer, nullptr, nullptr);
  AsyncCallFrame frame{detachedRootFrame(), callerReturnAddress(), nullptr};
  EXPECT_NE(frame.parent->instructionPointer, nullptr);
  EXPECT_FALSE(isSuspendedLeafMarked(frame));
  markSuspendedLeaf(frame);
  EXPECT_TRUE(isSuspendedLeafMarked(frame));
  clearSuspendedLeaf(frame);
  EXPECT_FALSE(isSuspendedLeafMarked(frame));

  bool ran = false;
  // The lambda has a name because the coroutine reaches the captures through it, and runs only
  // after the call that made it.
  auto look = [&]() -> Bare {
    AsyncCallRoot* root = currentAsyncCallRoot();
    ran = root->topFrame == &frame && frame.stackRoot == root && root->nextRoot == &outer && root->returnAddress;
    co_return;
  };
  resumeWithNewRoot(look().handle, frame);
  EXPECT_TRUE(ran);
  EXPECT_EQ(currentAsyncCallRoot(), &outer);
  popAsyncCallRoot(outer);
  EXPECT_EQ(currentAsyncCallRoot(), nullptr);
}

}  // namespace
}  // namespace tavrin
