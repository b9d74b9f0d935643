/*
 * Exercises the manager mostly on a driver that is run by hand, so that the state can be checked
 * between two runs. Tasks append to a shared log, and its final text proves the order in which
 * they ran, waited and went on. Two tests at the end leave the fixture: one uses a real event base
 * with timers and a second thread, the other expects misuse to end the process.
 */
#include "tavrin/fibers/FiberManager.h"

#include <chrono>
#include <stdexcept>
#include <string>
#include <thread>

#include <gtest/gtest.h>

#include "tavrin/coro/AsyncCallStack.h"
#include "tavrin/fibers/Baton.h"
#include "tavrin/fibers/EventBaseLoopDriver.h"
#include "tavrin/fibers/ManualLoopDriver.h"
#include "tavrin/futures/Future.h"

namespace tavrin::fibers {
namespace {

using namespace std::chrono_literals;

struct FiberManagerTest : testing::Test {
  // emplace() destroys the old manager before it builds the new one, so the driver is detached
  // first and then attached to the new one.
  void make(FiberManager::Options options = {}) { fibers.emplace(driver, options); }

  std::shared_ptr<ManualLoopDriver> driver = std::make_shared<ManualLoopDriver>();
  std::optional<FiberManager> fibers{std::in_place, driver};
  std::string log;
};

TEST_F(FiberManagerTest, TasksWaitWithoutHoldingUpTheThread) {
  Baton baton;
  auto context = std::make_shared<RequestContext>();
  {
    RequestContextScope scope(context);
    fibers->add([&] {
      EXPECT_TRUE(onFiber());
      log += "a";
      baton.wait();
      EXPECT_EQ(RequestContext::currentOrNull(), context.get());
      log += "c";
    });
  }
  fibers->add([&] { log += "b"; });
  // The second add() finds the first still queued and doesn't ask again.
  EXPECT_EQ(driver->requests, 1);
  driver->run();
  // The first task is parked in the baton after "a", and the thread goes on to the second.
  EXPECT_EQ(log, "ab");
  EXPECT_FALSE(onFiber());
  EXPECT_EQ(RequestContext::currentOrNull(), nullptr);
  EXPECT_TRUE(fibers->hasPendingWork());

  baton.signal();
  // The signal only makes the fiber ready; its task goes on in the next run.
  EXPECT_EQ(log, "ab");
  driver->run();
  EXPECT_EQ(log, "abc");
  EXPECT_FALSE(fibers->hasPendingWork());
  // Neither the queued task nor the pooled fiber holds on to the context.
  EXPECT_EQ(context.use_count(), 1);
}

TEST_F(FiberManagerTest, MainContext) {
  fibers->add([&] {
    const void* fiberFrame = __builtin_frame_address(0);
    // Checks both the manager's view and the real stack: a frame address that differs from the
    // task's shows that the call is in another frame.
    auto onMain = [&] { return !onFiber() && __builtin_frame_address(0) != fiberFrame ? "main" : "fiber"; };
    log += runInMainContext(onMain);
    try {
      throw std::domain_error("outer");
    } catch (const std::domain_error&) {
      try {
        // Works inside a catch block, where a wait would end the process: only the step runs
        // before the fiber goes on. The exception is caught on the main stack, kept in the step's
        // result and thrown again on the fiber.
        runInMainContext([] { throw std::out_of_range(" inner"); });
      } catch (const std::out_of_range& error) {
        log += error.what();
      }
      // With the inner exception handled, the outer one must be the current one again.
      log += exception_wrapper::current().is<std::domain_error>() ? " outer" : "";
    }
    EXPECT_TRUE(onFiber());
  });
  driver->run();
  EXPECT_EQ(log, "main inner outer");
  // Off a fiber the function is simply called.
  EXPECT_EQ(runInMainContext([] { return 5; }), 5);
}

TEST_F(FiberManagerTest, ExceptionsGoToTheHandler) {
  fibers->setExceptionHandler([&](std::exception_ptr exception, TextRange context) {
    log += std::string(std::string_view(context)) + ": " + describeException(exception).c_str();
  });
  fibers->add([] { throw std::runtime_error("lost"); });
  fibers->add([&] { log += ", next"; });
  driver->run();
  EXPECT_EQ(log, "running Fiber func_/resultFunc_: std::runtime_error: lost, next");
  // The task that threw still gave its fiber back, and the second task reused it.
  EXPECT_EQ(fibers->allocatedFiberCount(), 1u);  // one after another
}

TEST_F(FiberManagerTest, AFiberThatIsReadyAgainLetsOthersBegin) {
  // Resumes the fiber as soon as it is parked, which makes the wait a mere yield.
  struct Again final : ParkedStep {
    void run(Fiber& fiber) noexcept override { fiber.resume(); }
  } again;
  auto yield = [&] { fibers->activeFiber()->suspendWithState(Fiber::State::Awaiting, again); };
  bool begun = false;
  // The yielding fiber becomes ready during the run and so comes after the tasks that runFibers()
  // took at its start. The second task therefore begins before the first one goes on.
  fibers->add([&] {
    yield();
    EXPECT_TRUE(begun);
  });
  fibers->add([&] { begun = true; });
  driver->run();
  EXPECT_TRUE(begun);
}

// Whoever waits second hears of it, and the fiber lives on.
TEST_F(FiberManagerTest, SecondWaiterIsRefused) {
  Baton baton;
  fibers->add([&] { baton.wait(); });
  fibers->add([&] {
    try {
      baton.wait();
    } catch (const std::logic_error& error) {
      log += error.what();
    }
  });
  driver->run();
  EXPECT_EQ(log, "Some waiter is already waiting on this Baton.");
  // The refusal must leave the first waiter registered, or this signal would wake nobody and work
  // would stay pending.
  baton.signal();
  driver->run();
  EXPECT_FALSE(fibers->hasPendingWork());
}

TEST_F(FiberManagerTest, DropsWorkAndWhatIsChainedOnIt) {
  // Only the first function is queued at this point. Deleting it breaks its promise, which queues
  // the second on the manager while that is being destroyed, and the destructor has to drop this
  // one too.
  auto end = makeSemiFuture(1).via(&*fibers).thenValue([](int value) { return value; }).thenValue([](int) {}).semi();
  fibers.reset();
  ASSERT_TRUE(end.isReady());
  EXPECT_THROW(std::move(end).get(), BrokenPromise);
}

// Functions that were deferred on a future may wait themselves: the thread goes on meanwhile.
TEST_F(FiberManagerTest, DeferredFunctionsRunOnTheFiberThatWaits) {
  Baton baton;
  Promise<int> promise;
  // The first run parks the fiber in get(). Once the value is there, the same fiber runs the
  // deferred function, which logs "a" and parks again; the added task logs "b" and signals, and
  // "c" follows.
  fibers->add([&] {
    promise.getSemiFuture()
        .deferValue([&](int) {
          log += "a";
          baton.wait();
          log += "c";
        })
        .get();
  });
  driver->run();
  promise.setValue(1);
  fibers->add([&] {
    log += "b";
    baton.signal();
  });
  driver->run();
  EXPECT_EQ(log, "abc");
}

TEST_F(FiberManagerTest, LongDeferredChainsFitOnAFiber) {
  auto chain = [](SemiFuture<int> future) {
    // A stack of 64 KiB leaves some 65 bytes for each of 1000 links, too little if each ran inside
    // the call of another.
    for (int i = 0; i < 1000; ++i) future = std::move(future).deferValue([](int value) { return value + 1; });
    return future;
  };
  fibers->add([&] { log += std::to_string(chain(makeSemiFuture(0)).get()); });
  auto end = chain(makeSemiFuture(0)).via(&*fibers);
  driver->run();
  EXPECT_EQ(log, "1000");
  EXPECT_TRUE(end.isReady());
}

TEST_F(FiberManagerTest, LocalDataFollowsToAddedTasks) {
  fibers->add([&] {
    fibers->activeFiber()->localData() = std::string("inherited");
    fibers->add([&] { log = std::any_cast<std::string>(fibers->activeFiber()->localData()); });
  });
  // Added from the main stack, it has nothing to inherit. It also runs on the fiber that the first
  // task has just left, so leftovers would show here.
  fibers->add([&] { EXPECT_FALSE(fibers->activeFiber()->localData().has_value()); });
  driver->run();
  EXPECT_EQ(log, "inherited");
}

TEST_F(FiberManagerTest, ObserversAndSwitchRunner) {
  struct Observer : FiberManager::ExecutionObserver {
    explicit Observer(std::string& given) : log(given) {}
    void fiberStarting(const Fiber&) noexcept override { log += "<"; }
    void fiberStopped(const Fiber& fiber) noexcept override { log += fiber.runningTime() ? ">" : "?"; }
    std::string& log;
  } observer(log);
  struct Runner : FiberManager::SwitchRunner {
    explicit Runner(std::string& given) : log(given) {}
    void run(Function<void()> function) override {
      log += "[";
      function();
      log += "]";
    }
    std::string& log;
  } runner(log);
  fibers->addExecutionObserver(observer);
  fibers->setSwitchRunner(&runner);
  Baton baton;
  fibers->add([&] {
    baton.wait();
    log += "x";
  });
  driver->run();
  baton.signal();
  driver->run();
  // The start gives "<", the wait enters the runner with "[" and parks with ">"; the signal brings
  // "<", the runner returns with "]", and the task logs "x" and ends with ">".
  EXPECT_EQ(log, "<[><]x>");
  fibers->removeExecutionObserver(observer);
  // Started without observers, a task isn't timed, so there is no value rather than zero.
  fibers->add([&] { EXPECT_EQ(fibers->activeFiber()->runningTime(), std::nullopt); });
  driver->run();
  EXPECT_EQ(log, "<[><]x>");
}

// Each stretch counts, the last one too, and nothing of the fiber's task before; an observer may leave when told.
TEST_F(FiberManagerTest, ObserverOfOneTask) {
  struct Observer : FiberManager::ExecutionObserver {
    void fiberStarting(const Fiber& fiber) noexcept override { before = fiber.runningTime().value(); }
    void fiberStopped(const Fiber& fiber) noexcept override {
      after = fiber.runningTime().value();
      // Unlinks itself in the middle of the round of notices, which the manager's loop has to
      // survive.
      unlink();
    }
    std::chrono::nanoseconds before{0}, after{0};
  } first, second;
  // Spins until the clock has moved on, so that the measured time can't be zero on a coarse clock.
  auto takeTime = [] {
    for (auto start = std::chrono::steady_clock::now(); std::chrono::steady_clock::now() <= start;) {
    }
  };
  for (Observer* observer : {&first, &second}) {
    fibers->addExecutionObserver(*observer);
    fibers->add(takeTime);
    driver->run();
    // The second observer's task runs on the same fiber as the first one's, so this fails if the
    // earlier time isn't reset.
    EXPECT_EQ(observer->before, 0ns);
    EXPECT_GT(observer->after, 0ns);
    EXPECT_FALSE(observer->isLinked());
  }
  EXPECT_EQ(fibers->allocatedFiberCount(), 1u);
}

// Roots that fibers leave in another order than they came must not outlive their stacks.
TEST_F(FiberManagerTest, AsyncCallRootsBelongToTheirFiber) {
  Baton batons[2];
  for (Baton& baton : batons) {
    fibers->add([&] {
      AsyncCallRoot root;
      pushAsyncCallRoot(root, nullptr, nullptr);
      // The second fiber must not see the first one's root, which is still pushed while that fiber
      // is parked.
      EXPECT_EQ(root.nextRoot, nullptr);
      baton.wait();
      EXPECT_EQ(currentAsyncCallRoot(), &root);
      popAsyncCallRoot(root);
    });
  }
  driver->run();
  EXPECT_EQ(currentAsyncCallRoot(), nullptr);
  // The first fiber goes on first and pops its root while the second one's is still in place; on
  // one shared chain that would be the wrong order.
  for (Baton& baton : batons) baton.signal();
  driver->run();
  EXPECT_EQ(currentAsyncCallRoot(), nullptr);
}

TEST_F(FiberManagerTest, RecordsStackUse) {
  make({.stackSize = 1 << 14, .stackSizeFactor = 16, .stackRecordInterval = 2});
  // 16384 times 16 is 262144, or 1 << 18, and the factor is folded in, leaving 1.
  EXPECT_EQ(fibers->options().stackSize, 1u << 18);
  EXPECT_EQ(fibers->options().stackSizeFactor, 1u);
  auto useStack = [] {
    char space[150'000];
    space[0] = 1;
    // Makes the compiler assume that the array is read, so that neither it nor the write to its
    // lowest byte is optimised away.
    asm volatile("" : : "r"(space) : "memory");
  };
  fibers->add(useStack);
  driver->run();
  // An interval of 2 skips the first task, so its 150,000 bytes don't show; the second one is
  // measured.
  EXPECT_LT(fibers->stackHighWater(), 150'000u);
  fibers->add(useStack);
  driver->run();
  EXPECT_GT(fibers->stackHighWater(), 150'000u);
}

// Pins the value: it changes with the order in which fields are hashed, and the fields differ so
// that swapping two shows.
TEST_F(FiberManagerTest, OptionsHash) { EXPECT_EQ(optionsHash({65536, 1, 2, 3, 4, 5}), 0xf755d0488498357d); }

TEST(FiberManager, RunsOnAnEventBase) {
  EventBase eventBase;
  FiberManager fibers(std::make_shared<EventBaseLoopDriver>(eventBase), {.maxPooledFibers = 1, .poolTrimPeriodMs = 1});
  std::string log;
  Baton never, late;
  Promise<int> promise;
  std::thread thread;
  fibers.add([&] {
    EXPECT_FALSE(never.waitUntil(std::chrono::steady_clock::now() + 1ms));
    // A deadline long past must time out as well instead of waiting for ever.
    EXPECT_FALSE(never.waitUntil(std::chrono::steady_clock::time_point::min()));
    log += "timeout ";
    eventBase.timer().scheduleTimeoutFn([&] { late.signal(); }, 1ms);
    EXPECT_TRUE(late.waitUntil(std::chrono::steady_clock::now() + 1h));
    log += "signal ";
    thread = std::thread([&] { promise.setValue(5); });
    // onFiber() adds 1 to the 5, so the 6 in the log proves that the deferred function ran on a
    // fiber.
    log += std::to_string(promise.getSemiFuture().deferValue([](int value) { return value + onFiber(); }).get());
    thread.join();
  });
  // The first task holds one fiber while it waits and these three share a second, so two end up in
  // the pool. The loop below goes on until the timer has trimmed it to one.
  for (int i = 0; i < 3; ++i) fibers.add([] {});
  while (fibers.hasPendingWork() || fibers.pooledFiberCount() > 1) eventBase.runLoopOnce();
  EXPECT_EQ(log, "timeout signal 6");
  EXPECT_EQ(fibers.allocatedFiberCount(), 1u);
}

// The addition after the call rules out a tail call, and each frame holds at least 256 bytes, so a
// stack of 64 KiB is used up in fewer than 256 calls.
int overflow(int depth) {
  volatile char space[256];
  space[0] = static_cast<char>(depth);
  return depth < 0 ? 0 : overflow(depth + 1) + space[0];
}

TEST(FiberDeathTest, MisuseEndsTheProcess) {
  auto run = [](Function<void()> task, FiberManager::Options options = {}) {
    auto driver = std::make_shared<ManualLoopDriver>();
    FiberManager fibers(driver, options);
    fibers.add(std::move(task));
    driver->run();
  };
  EXPECT_DEATH(run([] { overflow(0); }), "");
  EXPECT_DEATH(run([] {
                 try {
                   throw 1;
                 } catch (int) {
                   // runFibers() was called with no exception in flight, so the one being handled
                   // here differs from what it stored.
                   Baton().wait();
                 }
               }),
               "Check failed: fiberManager_.currentException_ == current_exception\\(\\)");
}

}  // namespace
}  // namespace tavrin::fibers
