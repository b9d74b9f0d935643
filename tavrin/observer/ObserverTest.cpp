/*
 * Exercises observers from creation to the end of the process. Most tests set a SimpleObservable,
 * call settle() so that the manager's threads have finished, and then compare values or count how
 * often a creator ran. The core tests work on Core and ObserverManager directly, to see dependents
 * being cleared and changes being batched. The death tests run in child processes, because they
 * end the process or need a manager that starts afresh.
 */
#include "tavrin/observer/Observer.h"

#include <optional>
#include <stdexcept>
#include <thread>

#include <gflags/gflags.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tavrin/Singleton.h"
#include "tavrin/observer/SimpleObservable.h"

DECLARE_int32(observer_manager_pool_size);

namespace tavrin::observer {
namespace {

using observer_detail::Core;
using observer_detail::ObserverManager;

void settle() { ObserverManager::waitForAllUpdates(); }

TEST(ObserverTest, FollowsWhatItReads) {
  SimpleObservable<int> a(1), b(10);
  SimpleObservable<bool> useB(true);
  int runs = 0;
  auto sum = makeObserver([&, a = a.getObserver(), b = b.getObserver(), useB = useB.getObserver()] {
    ++runs;
    return **a + (**useB ? **b : 0);
  });
  settle();
  EXPECT_EQ(**sum, 11);
  auto before = *sum;
  b.setValue(20);
  settle();
  EXPECT_EQ(**sum, 21);
  EXPECT_EQ(*before, 11);
  EXPECT_LT(before.version(), (*sum).version());

  useB.setValue(false);
  settle();
  // The switch itself took a run, which no longer read b. After that b may still list sum as a
  // dependent and have it refreshed, but dependencyChanged() looks at a and useB only, so the
  // creator stays idle.
  runs = 0;
  b.setValue(30);
  settle();
  EXPECT_EQ(runs, 0);
  EXPECT_EQ(**sum, 1);
}

TEST(ObserverTest, AFailureOrAnEqualValueChangesNothing) {
  SimpleObservable<int> source(1);
  auto half = makeValueObserver([source = source.getObserver()] {
    if (**source < 0) throw std::runtime_error("negative");
    return **source / 2;
  });
  int runs = 0;
  auto dependent = makeObserver([&, half] {
    ++runs;
    return **half;
  });
  settle();
  runs = 0;
  // None of these changes half: 0 / 2 and 1 / 2 are both 0, as before, and -5 throws, which keeps
  // the former value. So dependent isn't computed again until 4 gives 2.
  for (int value : {0, -5, 1}) {
    source.setValue(value);
    settle();
    EXPECT_EQ(**half, 0);
  }
  EXPECT_EQ(runs, 0);
  source.setValue(4);
  settle();
  EXPECT_EQ(**dependent, 2);
  EXPECT_EQ(runs, 1);
}

// What was read for the first time by a computation that failed, or gave the same value, must count later on.
TEST(ObserverTest, RemembersWhatAFutileComputationRead) {
  SimpleObservable<std::optional<int>> override(5);
  SimpleObservable<int> fallback(5);
  auto value = makeValueObserver([override = override.getObserver(), fallback = fallback.getObserver()] {
    // Two stars lead through the observer and its snapshot to the optional, the third to the
    // number in it.
    return (**override) ? ***override : **fallback;
  });
  settle();
  override.setValue(std::nullopt);
  settle();
  // The run after nullopt read fallback for the first time and gave 5 again. Had that read been
  // dropped along with the equal value, this change would go unnoticed.
  fallback.setValue(6);
  settle();
  EXPECT_EQ(**value, 6);
}

TEST(ObserverTest, AnEqualValueLetsFormerDependenciesGo) {
  SimpleObservable<int> source(1);
  auto token = std::make_shared<int>(5);
  auto value = makeValueObserver([source = source.getObserver(), token] {
    // A new inner observer for each run, with a copy of token in its creator. If those of earlier
    // runs were kept as dependencies, the count below would grow with each change.
    auto inner = makeObserver([token] { return *token; });
    return **source > 0 ? **inner : 0;
  });
  for (int i = 2; i < 6; ++i) {
    source.setValue(i);
    settle();
  }
  EXPECT_EQ(token.use_count(), 3);  // here, in the creator, and in the last inner observer
}

TEST(ObserverTest, AValuesDestructorMayReadItsObserver) {
  struct Value {
    bool operator==(const Value& other) const { return number == other.number; }
    int number;
    std::shared_ptr<void> atEnd;
  };
  SimpleObservable<int> source(1);
  std::optional<Observer<Value>> observer;
  int ended = 0;
  auto create = [&, source = source.getObserver()] {
    // A shared_ptr made of nullptr and a deleter still owns something, so the deleter runs once
    // the last copy is gone. There it reads the observer whose refresh is letting the value go.
    return Value{**source / 2, std::shared_ptr<void>(nullptr, [&](void*) {
                   if (observer && (**observer)->number >= 0) ++ended;
                 })};
  };
  for (bool equalIsNoChange : {false, true}) {
    observer = equalIsNoChange ? makeValueObserver(create) : makeObserver(create);
    settle();
    ended = 0;
    // The halves are 1, 1 and 2, after 0. One value ends per step in both modes: the replaced one,
    // or for 3 with makeValueObserver the new one, which equals the value that stays.
    for (int value : {2, 3, 4}) {
      source.setValue(value);
      settle();
    }
    EXPECT_EQ(ended, 3);
    observer.reset();
    source.setValue(1);
  }
}

TEST(ObserverTest, WhatAFailedCreatorReadMayReadObserversAtItsEnd) {
  auto other = makeObserver([] { return 1; });
  int ended = 0;
  auto fail = [&]() -> int {
    // When fail throws, the recorded dependencies hold the last reference to this observer. It
    // ends as they are released, and its value's deleter then reads other, which must not be
    // recorded.
    auto inner = makeObserver([&] { return std::shared_ptr<int>(&ended, [&](int*) { ended += **other; }); });
    **inner;
    throw std::out_of_range("first");
  };
  EXPECT_THROW(makeObserver(fail), std::out_of_range);
  EXPECT_EQ(ended, 1);
  EXPECT_EQ(other.core().use_count(), 1);  // noted nowhere
}

TEST(ObserverTest, TheFirstComputationsFailureReachesTheCaller) {
  EXPECT_THROW(makeObserver([]() -> int { throw std::out_of_range("first"); }), std::out_of_range);
  EXPECT_THROW(makeObserver([] { return std::shared_ptr<int>(); }), std::logic_error);
  // The failed computations ran on this thread, marked as a manager's for that time. The mark must
  // be gone in spite of the exceptions.
  EXPECT_FALSE(ObserverManager::inManagerThread());
}

TEST(ObserverTest, CallbacksUntilCancelled) {
  SimpleObservable<int> source(1);
  std::atomic<int> seen{0};
  CallbackHandle handle(source.getObserver(), [&](const Snapshot<int>& value) { seen = *value; });
  // No settle() before this: the callback has run for the present value by the time the
  // constructor returns.
  EXPECT_EQ(seen, 1);
  source.setValue(2);
  settle();
  EXPECT_EQ(seen, 2);
  handle.cancel();
  source.setValue(3);
  settle();
  EXPECT_EQ(seen, 2);
}

TEST(ObserverTest, ACachedValueIsADependencyToo) {
  SimpleObservable<int64_t> source(1);
  ReadMostlyAtomicObserver<int64_t> cached(source.getObserver());
  auto twice = makeObserver([&] { return 2 * cached.get(); });
  source.setValue(4);
  settle();
  EXPECT_EQ(cached.get(), 4);
  EXPECT_EQ(**twice, 8);
}

// Nothing has refreshed this core yet: its version is 0 and it has no value.
std::shared_ptr<Core> makeConstant() {
  return Core::makeCore([] { return std::make_shared<int>(1); }, {&typeid(void), &typeid(int), ""});
}

TEST(ObserverCoreTest, DependentsThatAreGoneAreRemovedOnceInAWhile) {
  auto core = makeConstant();
  std::vector<std::shared_ptr<Core>> dependents;
  for (int i = 0; i < 8; ++i) core->addDependent(dependents.emplace_back(makeConstant()));
  dependents.resize(5);
  // With 8 entries it takes 8 / 4 = 2 calls until the list is cleared, so the first only counts
  // and the second removes the three that are gone.
  core->removeStaleDependents();
  EXPECT_EQ(core->dependentCount(), 8u);
  core->removeStaleDependents();
  EXPECT_EQ(core->dependentCount(), 5u);
  // One that comes and goes as a dependent leaves no more than its last entry.
  for (int i = 0; i < 100; ++i) {
    core->addDependent(dependents[0]);
    core->removeStaleDependents();
  }
  EXPECT_LE(core->dependentCount(), 10u);
}

TEST(ObserverCoreTest, BatchesShareAVersion) {
  settle();
  auto core = makeConstant();
  ObserverManager::initCore(*core);
  const uint64_t before = ObserverManager::getInstance().version();
  Baton collecting, go;
  // Holds up the collecting thread inside its first batch, so that all 3000 changes are queued
  // before it goes on. The null answer takes no room in the batch, which leaves 1024 + 1024 + 952,
  // three batches.
  ObserverManager::scheduleNext([&] {
    collecting.post();
    go.wait();
    return nullptr;
  });
  collecting.wait();
  for (int i = 0; i < 3000; ++i) ObserverManager::scheduleNext([&] { return core; });
  go.post();
  settle();
  // settle() may have added one of its own.
  const uint64_t batches = ObserverManager::getInstance().version() - before;
  EXPECT_TRUE(batches == 3 || batches == 4) << batches;
  EXPECT_GE(core->version(), before + 3);
}

TEST(ObserverDeathTest, OnlyTheManagersThreadsRefresh) { EXPECT_DEATH(makeConstant()->refresh(1), "inManagerThread"); }

// In a process of its own: the pool's size is read once, and the end of the process takes the threads along.
TEST(ObserverDeathTest, APoolOfNoneIsOne) {
  auto run = [] {
    // Must come before the first request, which starts the pool with the size it finds.
    FLAGS_observer_manager_pool_size = 0;
    SimpleObservable<int> source(1);
    auto observer = source.getObserver();
    source.setValue(2);
    settle();
    std::exit(**observer == 2 && FLAGS_observer_manager_pool_size == 1 ? 0 : 1);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "observer_manager_pool_size should be >= 1");
}

TEST(ObserverDeathTest, CreatorsAndCallbacksMayExit) {
  auto run = [](bool atOnce) {
    SimpleObservable<bool> ends(false);
    auto observer = makeObserver([ends = ends.getObserver()] {
      if (**ends) std::exit(0);
      return 0;
    });
    settle();
    // Here the creator runs on the calling thread, whereas the change below makes it exit on one
    // of the pool's.
    if (atOnce) makeObserver([]() -> int { std::exit(0); });
    ends.setValue(true);
    // Nobody posts this baton. The main thread stays here until another one ends the process.
    Baton().wait();
  };
  auto callback = [] {
    SimpleObservable<bool> ends(false);
    // Static, so that exit() also destroys the handle, while its own callback is still running.
    static CallbackHandle handle(ends.getObserver(), [](const Snapshot<bool>& now) {
      if (*now) std::exit(0);
    });
    ends.setValue(true);
    Baton().wait();
  };
  EXPECT_EXIT(callback(), testing::ExitedWithCode(0), "");
  for (bool atOnce : {false, true}) EXPECT_EXIT(run(atOnce), testing::ExitedWithCode(0), "");
}

// It hasn't the threads.
TEST(ObserverDeathTest, AForksChildMayExit) {
  auto run = [] {
    SimpleObservable<int> source(1);
    auto observer = source.getObserver();
    settle();
    if (::fork() == 0) {
      ::alarm(10);
      // As exit() does, but without a sanitizer's own work, which may hang there.
      SingletonVault::forTag().destroyInstances();
      ::_exit(0);
    }
    // Only a child that exits with 0 makes this 0. One that hangs is killed by the alarm and
    // leaves another status.
    int status = -1;
    ::wait(&status);
    std::exit(status == 0 ? 0 : 1);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace tavrin::observer
