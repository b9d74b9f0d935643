// Times small building blocks of tavrin's asynchronous code against counterparts from Boost and
// the standard library: continuations, the current request context, cancellation, and an executor
// fed by four threads. The functions that a row joins go through matching steps, so that their
// times can be compared. The macro has to stand before the Boost header, since it decides whether
// boost::future has then().
#define BOOST_THREAD_VERSION 4
#include <memory>
#include <stop_token>
#include <utility>

#include <boost/thread/future.hpp>

#include "bench/Comparison.h"
#include "bench/HandOver.h"
#include "tavrin/Cancellation.h"
#include "tavrin/TimedDrivableExecutor.h"
#include "tavrin/futures/Future.h"
#include "tavrin/io/async/Request.h"

namespace bench {
namespace {

using tavrin::RequestContext;

void continueFuture(State& state) {
  for (auto _ : state) {
    tavrin::Promise<int> promise;
    // The continuation is attached while the promise is still empty, so setValue(1) is what runs
    // it, inline on this thread, and get() finds 2 without waiting.
    auto next = promise.getSemiFuture().viaInlineExecutor().thenValue([](int value) { return value + 1; });
    promise.setValue(1);
    benchmark::DoNotOptimize(std::move(next).get());
  }
}
void continueBoostFuture(State& state) {
  for (auto _ : state) {
    boost::promise<int> promise;
    auto next = promise.get_future().then(boost::launch::sync, [](auto future) { return future.get() + 1; });
    promise.set_value(1);
    benchmark::DoNotOptimize(next.get());
  }
}

// Another context becomes the current one, then the first again, and so on.
void switchContext(State& state) {
  auto other = std::make_shared<RequestContext>();
  // The thread's own context is kept aside and put back at the end, or benchmarks that run after
  // this one would start with a context made here.
  auto before = RequestContext::exchangeCurrent(std::make_shared<RequestContext>());
  for (auto _ : state) RequestContext::swapCurrent(other);
  RequestContext::exchangeCurrent(before);
}
void keepContext(State& state) {
  auto same = std::make_shared<RequestContext>();
  auto before = RequestContext::exchangeCurrent(same);
  for (auto _ : state) RequestContext::swapCurrent(same);
  RequestContext::exchangeCurrent(before);
}
void swapSharedPointers(State& state) {
  static thread_local std::shared_ptr<int> current;
  current = std::make_shared<int>(1);
  auto other = std::make_shared<int>(2);
  for (auto _ : state) {
    current.swap(other);
    // Nothing reads the pointers in the loop, so without this the compiler could drop the swaps.
    benchmark::ClobberMemory();
  }
}

void copyAndAskToken(State& state) {
  tavrin::CancelSource source;
  const tavrin::CancelToken token = source.token();
  for (auto _ : state) {
    tavrin::CancelToken copy(token);
    benchmark::DoNotOptimize(copy.isCancellationRequested());
  }
}
void copyAndAskStopToken(State& state) {
  std::stop_source source;
  const std::stop_token token = source.get_token();
  for (auto _ : state) {
    std::stop_token copy(token);
    benchmark::DoNotOptimize(copy.stop_requested());
  }
}
void addCancelCallback(State& state) {
  tavrin::CancelSource source;
  // The callback is the loop's whole body, so each pass registers it and takes it back. Nothing
  // requests cancellation, so the empty function never runs.
  for (auto _ : state) tavrin::CancelCallback callback(source.token(), [] {});
}
void addStopCallback(State& state) {
  std::stop_source source;
  for (auto _ : state) std::stop_callback callback(source.get_token(), [] {});
}

void addToExecutor(State& state) {
  tavrin::TimedDrivableExecutor executor;
  handOver(
      state, 4, [&] { executor.add([] {}); },
      [&](int count) {
        // One runReady() may run several functions, so the count goes down by what it returns, not
        // by one.
        while (count > 0) {
          executor.waitForTask();
          count -= static_cast<int>(executor.runReady());
        }
      });
}

const Comparisons rows = {
    {"promise and continuation", "boost::future::then", 2, 0, continueFuture, continueBoostFuture},
    {"request context switched", "thread_local std::shared_ptr", 0.83, 0, switchContext, swapSharedPointers},
    {"request context switched to the same", "thread_local std::shared_ptr", 3.3, 0, keepContext, swapSharedPointers},
    {"cancel token copied and asked", "std::stop_token", 0.91, 0, copyAndAskToken, copyAndAskStopToken},
    {"cancel callback set and taken back", "std::stop_callback", 0.91, 0, addCancelCallback, addStopCallback},
    {"functions to an executor, 4 producers", "mutex and std::deque", 1.5, 1, addToExecutor,
     handOverThroughMutexQueue<4>},
};

}  // namespace
}  // namespace bench
