/*
 * Runs eight threads against three locks of each kind, mixing the ways to take and release them.
 * Each lock guards two plain counters that a writer raises one after the other, so a reader let in
 * too early can find them unequal. The number of writes is also kept in an atomic, and the sum of
 * the guarded counters must match it in the end.
 */
#include <random>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/synchronization/ReadWriteMutex.h"

namespace tavrin {
namespace {

template <typename Mutex>
class ReadWriteMutexRaceTest : public testing::Test {};
using Mutexes = testing::Types<ReadWriteMutex, ReadWriteMutexReadPriority, ReadWriteMutexVault>;
TYPED_TEST_SUITE(ReadWriteMutexRaceTest, Mutexes);

// Two plain words that are equal whenever nobody writes.
template <typename Mutex>
struct Guarded {
  Mutex mutex;
  long a = 0;
  long b = 0;
  std::vector<SharedHolder<Mutex>> handedOver;
  std::mutex handOver;
};

TYPED_TEST(ReadWriteMutexRaceTest, KeepsAnInvariant) {
  Guarded<TypeParam> places[3];
  std::atomic<long> writes{0};
  std::atomic<int> broken{0};
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t) {
    threads.emplace_back([&, t] {
      // Seed 0 would be replaced by 1 in this generator, and two threads would then do the same
      // steps.
      std::minstd_rand random(t + 1);
      for (int i = 0; i < 6000; ++i) {
        auto& place = places[random() % 3];
        typename TypeParam::Token token;
        auto check = [&] {
          if (place.a != place.b) ++broken;
        };
        auto write = [&] {
          ++place.a;
          // Sits between the two increments, while a and b differ.
          ++writes;
          ++place.b;
        };
        switch (random() % 16) {
          case 0: {
            ExclusiveGuard guard(place.mutex);
            write();
            break;
          }
          case 1:
            // A failed attempt neither writes nor counts, so the totals still agree.
            if (!place.mutex.try_lock()) break;
            write();
            place.mutex.unlock();
            break;
          case 2:
            place.mutex.lock();
            write();
            place.mutex.unlockAndLockShared(token);
            check();
            place.mutex.unlockShared(token);
            break;
          case 3: {
            // Another thread releases this hold.
            SharedHolder holder(place.mutex);
            check();
            // The shared hold is kept while waiting for handOver. That can't deadlock: whoever has
            // handOver only adds or releases shared holds and never waits for the lock itself.
            std::lock_guard lock(place.handOver);
            place.handedOver.push_back(std::move(holder));
            break;
          }
          case 4:
            place.mutex.lock_shared();
            check();
            place.mutex.unlock_shared();
            break;
          case 5:
            if (!place.mutex.tryLockShared(token)) break;
            check();
            place.mutex.unlockShared(token);
            break;
          // Ten of the sixteen values end here, so plain shared holds are the most common step.
          default: {
            SharedHolder holder(place.mutex);
            check();
          }
        }
      }
    });
  }
  std::atomic<bool> done{false};
  std::thread releaser([&] {
    // Has to run along with the workers: a writer can't get in while a hold lies in handedOver.
    while (!done) {
      for (auto& place : places) {
        std::lock_guard lock(place.handOver);
        place.handedOver.clear();
      }
      std::this_thread::yield();
    }
  });
  for (auto& thread : threads) thread.join();
  // Set only after the workers are joined, since they may depend on the releaser to finish.
  done = true;
  releaser.join();
  EXPECT_EQ(broken, 0);
  long total = 0;
  for (auto& place : places) {
    // Holds handed over after the releaser's last round are still here, and would make try_lock
    // fail.
    place.handedOver.clear();
    EXPECT_TRUE(place.mutex.try_lock());
    total += place.a;
    place.mutex.unlock();
  }
  EXPECT_EQ(total, writes);
}

}  // namespace
}  // namespace tavrin
