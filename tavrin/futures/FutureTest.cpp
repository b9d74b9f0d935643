/*
 * Drives chains of futures from the promise end and checks when functions run, on which thread,
 * and what reaches the last future. Most tests set their promises on the test's own thread, either
 * through an inline executor or inside get(), so the order they assert is fixed. Functions that
 * must not run contain FAIL or ADD_FAILURE. Errors are compared as text through one shared helper,
 * so type and message are checked together. Lifetimes are watched through shared_ptr counts and a
 * weak_ptr held next to the chain.
 */
#include "tavrin/futures/Future.h"

#include <chrono>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>

#include <gtest/gtest.h>

#include "tavrin/Expected.h"
#include "tavrin/futures/TestExecutor.h"

namespace tavrin {
namespace {

using namespace std::chrono_literals;

// Returns describeException's text for a std::exception, or "nothing" if the call returns, so a
// missing exception shows up as a failed comparison. Anything not derived from std::exception
// passes through to the test.
template <typename F>
std::string thrownBy(F&& function) {
  try {
    function();
  } catch (const std::exception& exception) {
    return describeException(exception).c_str();
  }
  return "nothing";
}

TEST(Future, ChainsOnItsExecutor) {
  TestExecutor executor(TestExecutor::Queue);
  Promise<int> promise;
  std::string log;
  SemiFuture<std::string> text = promise.getSemiFuture()
                                     .deferValue([&](int value) {
                                       log += "a";
                                       return value + 1;
                                     })
                                     .defer([&](Executor::KeepAlive&& on, Try<int>&& value) {
                                       EXPECT_EQ(on.get(), &executor);
                                       log += "b";
                                       return std::to_string(*value);
                                     });
  promise.setValue(3);
  // Setting the value runs neither deferred function, because the chain has no executor until
  // via() names one.
  EXPECT_EQ(log, "");
  Future<Unit> end = std::move(text).via(&executor).thenValue([&](std::string value) { log += value; });
  EXPECT_FALSE(end.isReady());
  // The queue only stores functions, so all the work happens here: 3 logs "a" and becomes 4, "b"
  // is logged and 4 becomes "4", and the last function appends that, which gives "ab4".
  executor.drain();
  EXPECT_TRUE(end.isReady());
  EXPECT_EQ(log, "ab4");
  EXPECT_EQ(std::move(end).get(), Unit());
  // Each keep-alive the chain took on the executor must have been given back by now; one left over
  // would keep the count above zero.
  EXPECT_EQ(executor.keepAlives, 0);
}

TEST(Future, ExceptionsPassValueFunctionsBy) {
  auto future = makeSemiFuture(1)
                    .deferValue([](int) -> int { throw std::domain_error("first"); })
                    .deferValue([](int) -> std::string { return ADD_FAILURE(), ""; })
                    .defer([](Try<std::string>&& result) {
                      // The exception was thrown where the chain still carried int, yet it arrives
                      // here in a Try<std::string>: the skipped function in between only changes
                      // the type. Calling value() on it throws again, which passes the error on to
                      // get().
                      EXPECT_TRUE(result.hasException<std::domain_error>());
                      return std::move(result).value();
                    });
  EXPECT_EQ(thrownBy([&] { std::move(future).get(); }), "std::domain_error: first");
}

// A function that returns a future: its result is the future's, be that one ready, late or deferred.
TEST(Future, UnwrapsFutures) {
  Promise<int> late;
  auto future =
      makeSemiFuture(1)
          .deferValue([](int value) { return makeSemiFuture(value + 1); })
          .deferValue([](int value) { return makeSemiFuture(value).deferValue([](int v) { return 10 * v; }); })
          .deferValue(
              [&](int value) { return late.getSemiFuture().deferValue([value](int more) { return value + more; }); })
          .via(&InlineExecutor::shared())
          .thenValue([](int value) { return makeSemiFuture(value).via(&InlineExecutor::shared()); });
  // The value goes from 1 to 2 through a ready future and to 20 through a deferred one, then the
  // chain waits for late. Its 3 makes 20 + 3 = 23, and the last function returns a future already
  // bound to an executor.
  EXPECT_FALSE(future.isReady());
  late.setValue(3);
  EXPECT_EQ(std::move(future).get(), 23);
  // An empty future returned by a function has no result to wait for; the chain must end in
  // FutureInvalid instead of hanging.
  EXPECT_EQ(thrownBy([] { makeSemiFuture(1).deferValue([](int) { return SemiFuture<int>::makeEmpty(); }).get(); }),
            "tavrin::FutureInvalid: Future invalid");
}

// What a function holds is gone before the next one hears of its result, so the last owner is where it ran.
TEST(Future, FunctionIsDestroyedBeforeItsResultIsPassedOn) {
  // The first function becomes the sole owner of the int, so watched expires only when that
  // function is destroyed. The second function gives 1 + 1 = 2 if this has happened before it
  // runs, and 0 if not.
  auto held = std::make_shared<int>(1);
  std::weak_ptr<int> watched = held;
  auto future = makeSemiFuture(1)
                    .deferValue([held = std::move(held)](int value) { return value + *held; })
                    .deferValue([&](int value) { return watched.expired() ? value : 0; });
  EXPECT_EQ(std::move(future).get(), 2);
}

// An executor's thread must not see it.
TEST(Future, FunctionThatThrowsWhenMoved) {
  // Reads the flag through a reference, so moves succeed while the chain is built and start to
  // throw once the test flips the flag. The flag must outlive the chain.
  struct Fragile {
    explicit Fragile(const bool& given) : broken(given) {}
    Fragile(Fragile&& other) : broken(other.broken) {
      if (broken) throw std::runtime_error("broken");
    }
    int operator()(int value) const { return value; }
    const bool& broken;
  };
  bool broken = false;
  Promise<int> promise;
  auto future = promise.getSemiFuture().viaInlineExecutor().thenValue(Fragile(broken));
  broken = true;
  // The exception from the move must not leave setValue, which stands for the producer's thread
  // here; it has to turn up as the future's result.
  promise.setValue(1);
  EXPECT_EQ(thrownBy([&] { std::move(future).get(); }), "std::runtime_error: broken");
}

TEST(Future, DroppedWithoutExecutor) {
  auto held = std::make_shared<int>();
  Promise<int> promise;
  {
    auto future = promise.getSemiFuture().deferValue([held](int) { FAIL(); });
    promise.setValue(1);
    // The value is there but nothing has run it, so the waiting function still holds the second
    // reference. Leaving the scope must destroy that function without calling it.
    EXPECT_EQ(held.use_count(), 2);
  }
  EXPECT_EQ(held.use_count(), 1);
}

TEST(Future, BrokenPromises) {
  struct {
    // The temporary promise dies at the end of this initializer without a result, so the future is
    // broken before the test asks for it.
    SemiFuture<Unit> unit = Promise<Unit>().getSemiFuture();
    // A nested type with strings and closing brackets in several places, so that the expected
    // message covers the rewriting of the type name as well.
    SemiFuture<Expected<std::pair<std::string, Unit>, std::pair<exception_wrapper, Unit>>> result =
        Promise<Expected<std::pair<std::string, Unit>, std::pair<exception_wrapper, Unit>>>().getSemiFuture();
  } broken;
  EXPECT_EQ(thrownBy([&] { std::move(broken.unit).get(); }),
            "tavrin::BrokenPromise: Broken promise for type name `tavrin::Unit`");
  EXPECT_EQ(thrownBy([&] { std::move(broken.result).get(); }),
            "tavrin::BrokenPromise: Broken promise for type name `tavrin::Expected<std::pair<std::basic_string<char>, "
            "tavrin::Unit>, std::pair<tavrin::exception_wrapper, tavrin::Unit>>`");
}

TEST(Future, Misuse) {
  Promise<int> promise;
  Promise<int> empty;
  // Takes the core away from empty, which is what makes empty invalid in the cases below.
  Promise<int> moved(std::move(empty));
  auto invalid = SemiFuture<int>::makeEmpty();
  auto future = promise.getSemiFuture();
  promise.setValue(1);
  // The elements of a braced list are evaluated from first to last, and the cases rely on it: the
  // first getSemiFuture() on the empty promise reports PromiseInvalid, the second
  // FutureAlreadyRetrieved.
  const std::pair<std::string, std::string> cases[] = {
      {thrownBy([&] { promise.getSemiFuture(); }), "tavrin::FutureAlreadyRetrieved: Future already retrieved"},
      {thrownBy([&] { promise.setValue(2); }), "tavrin::PromiseAlreadySatisfied: Promise already satisfied"},
      {thrownBy([&] { empty.setValue(2); }), "tavrin::PromiseInvalid: Promise invalid"},
      {thrownBy([&] { empty.getSemiFuture(); }), "tavrin::PromiseInvalid: Promise invalid"},
      {thrownBy([&] { empty.getSemiFuture(); }), "tavrin::FutureAlreadyRetrieved: Future already retrieved"},
      {thrownBy([&] { empty.setInterruptHandler([](exception_wrapper) {}); }),
       "tavrin::PromiseInvalid: Promise invalid"},
      {thrownBy([&] { std::move(invalid).viaInlineExecutor(); }), "tavrin::FutureInvalid: Future invalid"},
      {thrownBy([&] { std::move(invalid).deferValue([](int) {}); }), "tavrin::FutureInvalid: Future invalid"},
      {thrownBy([&] { std::move(future).via(nullptr); }), "tavrin::FutureNoExecutor: No executor provided to via"},
  };
  for (auto& [actual, expected] : cases) EXPECT_EQ(actual, expected);
  // Neither the rejected setValue(2) nor the failed via(nullptr) may have harmed the future: it
  // still gives the first value, 1.
  EXPECT_EQ(std::move(future).get(), 1);
}

TEST(Future, WaitsForOtherThreads) {
  Promise<std::unique_ptr<int>> promise;
  auto caller = std::this_thread::get_id();
  // A deferred function without an executor runs on the thread that waits in get(), not on the one
  // that sets the value. The unique_ptr also shows that results are moved along, since it can't be
  // copied.
  auto future = promise.getSemiFuture().deferValue([&](std::unique_ptr<int> value) {
    EXPECT_EQ(std::this_thread::get_id(), caller);
    return value;
  });
  std::thread producer([&] {
    std::this_thread::sleep_for(5ms);
    promise.setValue(std::make_unique<int>(9));
  });
  EXPECT_EQ(*std::move(future).get(), 9);
  producer.join();

  Promise<int> never;
  auto late = never.getSemiFuture().deferValue([](int) { FAIL(); });
  EXPECT_EQ(thrownBy([&] { std::move(late).get(5ms); }), "tavrin::FutureTimeout: Timed out");
  // The result comes after the waiting was given up; the promise must still accept it, and the
  // function must not run.
  never.setValue(1);
}

TEST(Future, InterruptsReachTheProducer) {
  Promise<int> promise;
  // The handler fulfils the promise it belongs to, from within raise(). It holds the promise by
  // reference, so the promise must stay where it is.
  promise.setInterruptHandler([&](exception_wrapper reason) { promise.setFailure(std::move(reason)); });
  auto future = promise.getSemiFuture().deferValue([](int value) { return value; }).deferValue([](int) {});
  // Raised at the end of the chain, two functions behind the promise whose handler answers. The
  // failure then passes both functions by on its way to get().
  future.raise(exception_wrapper(std::runtime_error("given up")));
  EXPECT_EQ(thrownBy([&] { std::move(future).get(); }), "std::runtime_error: given up");
}

// Whoever is the producer hears of it: of the first future, of those that functions return, and of one behind these.
TEST(Future, InterruptsReachInnerProducers) {
  // Counts the promises fulfilled before the interrupt. With 0, all three handlers hear of it and
  // the log is "012"; with 2, just the last does and it is "2"; with 3 it is never raised and the
  // log stays empty.
  for (int raisedAfter = 0; raisedAfter < 4; ++raisedAfter) {
    std::string log;
    Promise<int> promises[3];
    auto answerAs = [&](int i) {
      promises[i].setInterruptHandler([&log, i](exception_wrapper) { log += std::to_string(i); });
    };
    answerAs(0);
    answerAs(1);
    auto inner = [&](int) {
      return promises[1].getSemiFuture().deferValue([&](int) { return promises[2].getSemiFuture(); });
    };
    auto future = promises[0].getSemiFuture().viaInlineExecutor().thenValue(inner).thenValue([](int) {});
    for (int i = 0; i < 3; ++i) {
      if (raisedAfter == i) future.raise(exception_wrapper(FutureCancellation()));
      promises[i].setValue(i);
      // The third handler is set only when its future is already part of the chain. If the
      // interrupt came earlier, this call itself must run the handler.
      if (i == 1) answerAs(2);
    }
    EXPECT_EQ(log, std::string("012").substr(raisedAfter));
    EXPECT_TRUE(future.isReady());
  }
}

// An interrupt may come to the inner future before it is returned, and the handler may fail.
TEST(Future, InnerFutureThatWasInterrupted) {
  Promise<int> first, second, third;
  int heard = 0;
  auto future = first.getSemiFuture()
                    .viaInlineExecutor()
                    .thenValue([&](int) {
                      auto inner = second.getSemiFuture().deferValue([&](int) { return third.getSemiFuture(); });
                      // Nobody answers yet: second has no handler, and third is not part of the
                      // chain until second has its value.
                      inner.raise(exception_wrapper(FutureCancellation()));
                      return inner;
                    })
                    .thenValue([](int) {});
  third.setInterruptHandler([&](exception_wrapper) {
    ++heard;
    throw std::runtime_error("too late");
  });
  first.setValue(1);
  // Makes third the producer, so its handler is told of the earlier interrupt now. What the
  // handler throws must not come out of this call, and the chain must still finish with third's
  // value.
  second.setValue(2);
  EXPECT_EQ(heard, 1);
  third.setValue(3);
  EXPECT_TRUE(future.isReady());
}

// Or a chain that grows while it is worked off would keep them all.
TEST(Future, WhatAnsweredInterruptsGoesWithTheResult) {
  for (bool fails : {false, true}) {
    Promise<int> promise;
    auto held = std::make_shared<int>();
    promise.setInterruptHandler([held](exception_wrapper) {});
    auto future = promise.getSemiFuture().viaInlineExecutor().thenValue([&](int value) {
      if (fails) throw std::runtime_error("failed");
      return makeSemiFuture(value);
    });
    // Moves the promise into a temporary that dies with this statement, so the promise can't be
    // what keeps the handler. The future is still alive on the next line, yet held must have one
    // owner left, whether the function threw or returned a future.
    std::exchange(promise, {}).setValue(1);
    EXPECT_EQ(held.use_count(), 1);
  }
}

}  // namespace
}  // namespace tavrin
