/*
 * Runs tasks and generators in two ways. Where only the outcome matters, blockingWait() drives
 * them on the test's own thread. Where the order of steps matters, start() puts them on a
 * TestExecutor: a Queue one does nothing until drain(), so the test can look at the state between
 * two steps, while an Inline one runs its work inside add(). The helpers count() and addUp() are
 * the generator and the consumer that the generator tests share.
 */
#include "tavrin/coro/Task.h"

#include <stdexcept>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/coro/AsyncGenerator.h"
#include "tavrin/coro/BlockingWait.h"
#include "tavrin/futures/TestExecutor.h"

namespace tavrin::coro {
namespace {

Task<int> giveBack(int value) { co_return value; }

// Each awaited task finishes without a wait, so if every return to the caller nested inside the
// one before, a million rounds would use up the stack.
TEST(Task, LoopsDontGrowTheStack) {
  auto sum = [](int end) -> Task<int64_t> {
    int64_t total = 0;
    for (int i = 0; i < end; ++i) total += co_await giveBack(1);
    co_return total;
  };
  EXPECT_EQ(blockingWait(sum(1'000'000)), 1'000'000);
}

TEST(Task, ExceptionsReachTheCaller) {
  auto fail = []() -> Task<void> {
    throw std::domain_error("no luck");
    // Never reached, but without it the lambda would be no coroutine, and would throw at the call
    // instead of at the await.
    co_return;
  };
  auto call = [&]() -> Task<std::string> {
    try {
      co_await fail();
    } catch (const std::domain_error& error) {
      co_return error.what();
    }
    co_return "";
  };
  EXPECT_EQ(blockingWait(call()), "no luck");
  EXPECT_TRUE(blockingWaitTry(fail()).hasException<std::domain_error>());
}

// A walk along the frames tells which coroutines they are.
TEST(Task, FramesPointToTheirCode) {
  auto inner = []() -> Task<bool> {
    const AsyncCallFrame* frame = currentAsyncCallRoot()->topFrame;
    co_return frame->instructionPointer != frame->parent->instructionPointer;
  };
  auto outer = [&]() -> Task<bool> { co_return co_await inner(); };
  auto outermost = [&]() -> Task<bool> { co_return co_await outer(); };
  EXPECT_TRUE(blockingWait(outermost()));
}

// After a wait the task is on its executor again, and under the request context that it had, whoever signalled.
TEST(Task, GoesOnWhereItStarted) {
  TestExecutor executor(TestExecutor::Queue);
  SignalBaton baton;
  auto context = std::make_shared<RequestContext>();
  std::string log;
  // Logs "a" before the wait and "b" after it; the callback of start() adds "c" for a value or "x"
  // for an exception.
  auto inner = [&]() -> Task<void> {
    log += "a";
    co_await baton;
    EXPECT_EQ(RequestContext::currentOrNull(), context.get());
    EXPECT_EQ((co_await currentEnvironment()).executor.get(), &executor);
    log += "b";
  };
  auto outer = [&]() -> Task<void> { co_await inner(); };
  {
    RequestContextScope scope(context);
    // Only queues the task. The scope ends before the first drain(), so the task can see the
    // context only if it was kept from the moment of this call.
    outer().start(Executor::KeepAlive(executor), {}, [&](Try<void>&& result) { log += result.hasValue() ? "c" : "x"; });
  }
  EXPECT_EQ(log, "");
  executor.drain();
  EXPECT_EQ(log, "a");
  // The task's context must not stay behind on the thread that drained the executor.
  EXPECT_EQ(RequestContext::currentOrNull(), nullptr);
  // Makes the task ready but runs none of it here: "b" has to wait for the next drain().
  baton.signal();
  EXPECT_EQ(log, "a");
  executor.drain();
  EXPECT_EQ(log, "abc");
  // The task's own hold went with its environment, which is freed once the callback has returned.
  EXPECT_EQ(executor.keepAlives, 0);
}

// The task may be over, and its hold on the executor gone, before add() returns.
TEST(Task, ExecutorOutlivesItsAdd) {
  struct LookingExecutor final : TestExecutor {
    LookingExecutor() : TestExecutor(Inline) {}
    void add(Function<void()> function) override {
      // The function runs inside this call, and during the signal it takes the task to its end,
      // which drops the task's hold. The check below therefore needs whoever called add() to have
      // a hold of their own.
      TestExecutor::add(std::move(function));
      EXPECT_GT(keepAlives, 0);
    }
  } executor;
  SignalBaton baton;
  auto wait = [&]() -> Task<void> { co_await baton; };
  bool done = false;
  wait().start(Executor::KeepAlive(executor), {}, [&](Try<void>&&) { done = true; });
  baton.signal();
  EXPECT_TRUE(done);
  EXPECT_EQ(executor.keepAlives, 0);
}

TEST(Task, CancelledWait) {
  CancelSource source;
  SignalBaton baton;
  auto wait = [&]() -> Task<void> {
    co_await waitOrCancel(baton);
    // waitOrCancel() returns normally in both cases, since a cancellation just signals the baton.
    // Only the token tells them apart.
    if ((co_await currentEnvironment()).cancelToken.isCancellationRequested()) throw OperationCancelled();
  };
  TestExecutor executor(TestExecutor::Inline);
  Try<void> outcome;
  wait().start(Executor::KeepAlive(executor), source.token(), [&](Try<void>&& result) { outcome = std::move(result); });
  // Still the value that a fresh Try<void> holds. Had the task ended early with an exception, it
  // would be here.
  EXPECT_TRUE(outcome.hasValue());
  source.requestCancellation();
  ASSERT_TRUE(outcome.hasException<OperationCancelled>());
  EXPECT_STREQ(outcome.exception().get<OperationCancelled>()->what(), "coroutine operation cancelled");
}

// Looks at the token only after the last item, so a cancelled call that still has an item to get
// receives it. The token is that of the call which the generator is answering at that moment.
AsyncGenerator<int> count(int end, SignalBaton* pause = nullptr) {
  for (int i = 0; i < end; ++i) {
    if (pause) co_await *pause;
    co_yield i;
  }
  if ((co_await currentEnvironment()).cancelToken.isCancellationRequested()) throw OperationCancelled();
}

// Takes the generator by value, so that it lives in the task's own frame for as long as the loop
// asks it.
Task<int64_t> addUp(AsyncGenerator<int> numbers) {
  int64_t sum = 0;
  while (auto number = co_await numbers.next()) sum += *number;
  co_return sum;
}

TEST(AsyncGenerator, GivesItemsThenEnds) {
  // The numbers 0 to 999'999 add up to 999'999 * 1'000'000 / 2.
  EXPECT_EQ(blockingWait(addUp(count(1'000'000))), 499'999'500'000);

  SignalBaton pause;
  TestExecutor executor(TestExecutor::Queue);
  int64_t sum = 0;
  addUp(count(4, &pause)).start(Executor::KeepAlive(executor), {}, [&](Try<int64_t>&& result) { sum = *result; });
  executor.drain();
  // One signal is enough for all four items, as the baton stays signalled: the first wait ends
  // now, and the later ones find it so. The sum is then 0 + 1 + 2 + 3 = 6.
  pause.signal();
  EXPECT_EQ(sum, 0);
  executor.drain();
  EXPECT_EQ(sum, 6);
}

TEST(AsyncGenerator, SeesTheTokenOfEachCall) {
  CancelSource source;
  source.requestCancellation();
  auto consume = [&]() -> Task<std::string> {
    auto numbers = count(1);
    // Gets the item 0 under the token of blockingWait(), which nobody cancels. The second call
    // goes on after that yield, leaves the loop and finds the cancelled token.
    co_await numbers.next();
    try {
      co_await numbers.next(source.token());
    } catch (const OperationCancelled&) {
      co_return "cancelled";
    }
    co_return "ended";
  };
  EXPECT_EQ(blockingWait(consume()), "cancelled");
}

// count(0) has no items, so the first call already ends it: with completion, or with the exception
// when the token is cancelled.
TEST(AsyncGeneratorDeathTest, AskedAfterItsEnd) {
  auto askTwice = [](bool cancelled) -> Task<void> {
    CancelSource source;
    if (cancelled) source.requestCancellation();
    auto numbers = count(0);
    try {
      co_await numbers.next(source.token());
    } catch (const OperationCancelled&) {
    }
    // The process ends in next() itself, before there is anything to await.
    co_await numbers.next();
  };
  EXPECT_DEATH(blockingWait(askTwice(false)),
               "Check failed: state_ != State::DONE Using generator after receiving completion\\.");
  EXPECT_DEATH(blockingWait(askTwice(true)),
               "Check failed: state_ != State::EXCEPTION_WRAPPER Using generator after receiving exception\\.");
}

}  // namespace
}  // namespace tavrin::coro
