/*
 * Measures switching and waking fibers against bare Boost.Context, and making and cancelling a
 * million timeouts against Boost.Asio timers. The fiber benchmarks run on a single thread: add()
 * queues a fiber, and it moves on when Driver::run() calls runFibers(), so the benchmark decides
 * when the fiber and when the main stack has its turn.
 */
#include <memory>
#include <vector>

#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/context/detail/fcontext.hpp>

#include "bench/Comparison.h"
#include "tavrin/fibers/Baton.h"
#include "tavrin/fibers/FiberManager.h"
#include "tavrin/futures/HeapTimekeeper.h"

namespace bench {
namespace {

// Drives fibers with next to no cost of its own.
class Driver final : public tavrin::fibers::EventLoopDriver {
 public:
  void attachManager(tavrin::fibers::FiberManager* manager) override { manager_ = manager; }
  // Nothing to schedule: the benchmarks call run() themselves whenever a fiber is ready.
  void scheduleRun() override {}
  void scheduleRunThreadSafe() override {}
  tavrin::HHWheelTimer* wheelTimer() override { return nullptr; }
  bool isLoopThread() const override { return true; }
  tavrin::Executor::KeepAlive keepLoop() override { return {}; }
  void run() { manager_->runFibers(); }

 private:
  tavrin::fibers::FiberManager* manager_ = nullptr;
};

// From the fiber to the thread's main stack and back.
void switchFiber(State& state) {
  auto driver = std::make_shared<Driver>();
  tavrin::fibers::FiberManager fibers(driver, {.stackSize = 256 * 1024});
  fibers.add([&] {
    int value = 0;
    // The timed loop is inside the fiber, so an iteration is one trip to the main stack and back.
    for (auto _ : state) value = tavrin::fibers::runInMainContext([value] { return value + 1; });
    benchmark::DoNotOptimize(value);
  });
  driver->run();
}
// The fiber parks itself on a baton, and the main stack wakes it.
void wakeFiber(State& state) {
  auto driver = std::make_shared<Driver>();
  tavrin::fibers::FiberManager fibers(driver);
  tavrin::fibers::Baton baton;
  bool ends = false;
  fibers.add([&] {
    while (!ends) {
      baton.wait();
      baton.reset();
    }
  });
  // Brings the fiber to its first wait() before the timing starts.
  driver->run();
  for (auto _ : state) {
    baton.signal();
    driver->run();
  }
  // Set before the last signal, so the fiber leaves its loop and finishes while the baton and the
  // flag, which it holds by reference, still exist.
  ends = true;
  baton.signal();
  driver->run();
}
void switchContext(State& state) {
  using namespace boost::context::detail;
  constexpr size_t kStackSize = 64 * 1024;
  std::vector<char> stack(kStackSize);
  // The stack grows downwards, so make_fcontext() gets its upper end.
  fcontext_t other = make_fcontext(stack.data() + kStackSize, kStackSize, [](transfer_t from) {
    while (true) from = jump_fcontext(from.fctx, nullptr);
  });
  // A jump uses up the context it goes to and returns a new one for the next.
  for (auto _ : state) other = jump_fcontext(other, nullptr).fctx;
}

// Measured is what it costs the caller: the timekeeper sorts the timeouts on a thread of its own.
constexpr size_t kPending = 1'000'000;

void makeAndCancelTimeouts(State& state) {
  tavrin::HeapTimekeeper timekeeper;
  const tavrin::exception_wrapper reason{tavrin::FutureCancellation()};
  std::vector<tavrin::SemiFuture<tavrin::Unit>> pending;
  for (auto _ : state) {
    // Seven due times, 60 to 66 seconds: i = 8 gives 61.
    for (size_t i = 0; i < kPending; ++i) pending.push_back(timekeeper.after(std::chrono::seconds(60 + i % 7)));
    for (auto& future : pending) future.raise(reason);
    pending.clear();
  }
  state.SetItemsProcessed(state.iterations() * kPending);
}
void makeAndCancelTimers(State& state) {
  boost::asio::io_context context;
  std::vector<boost::asio::steady_timer> pending;
  size_t cancelled = 0;
  for (auto _ : state) {
    for (size_t i = 0; i < kPending; ++i) {
      pending.emplace_back(context, std::chrono::seconds(60 + i % 7));
      pending.back().async_wait([&](const boost::system::error_code& error) { cancelled += error.failed(); });
    }
    for (auto& timer : pending) timer.cancel();
    // cancel() just queues the handlers with an error; run() calls them and returns when none is
    // left. After that the context counts as stopped, and without restart() the next run() would
    // return at once.
    context.run();
    context.restart();
    pending.clear();
  }
  benchmark::DoNotOptimize(cancelled);
  state.SetItemsProcessed(state.iterations() * kPending);
}

const Comparisons rows{
    {"fiber to main stack and back", "the same with bare Boost.Context", 1 / 3.0, 0, switchFiber, switchContext},
    {"a fiber waits and is woken", "there and back with bare Boost.Context", 0, 0, wakeFiber, switchContext},
    {"make, then cancel a million timeouts", "boost::asio::steady_timer", 1, 0, makeAndCancelTimeouts,
     makeAndCancelTimers},
};

}  // namespace
}  // namespace bench
