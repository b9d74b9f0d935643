/*
 * Has eight threads contend for one lock with sections that return a move-only result or throw,
 * and checks that each caller gets back its own outcome.
 */
#include <memory>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/synchronization/DistributedMutex.h"

namespace tavrin {
namespace {

TEST(DistributedMutexRaceTest, EachCallerGetsItsOwnResultOrException) {
  DistributedMutex mutex;
  int counter = 0;
  std::atomic<int> wrong{0};
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t) {
    threads.emplace_back([&, t] {
      int before = 0;
      for (int i = 0; i < 20000; ++i) {
        // Unique to thread and round (i = 100, t = 3 gives 803), so a number thrown for another
        // caller is noticed.
        const int number = i * 8 + t;
        try {
          auto now = mutex.lockCombining([&] {
            ++counter;
            if (i % 100 == 0) throw number;
            return std::make_unique<int>(counter);
          });
          // Every section adds one under the lock, so the results that one thread sees must rise
          // strictly.
          if (i % 100 == 0 || *now <= std::exchange(before, *now)) ++wrong;
        } catch (int caught) {
          if (i % 100 != 0 || caught != number) ++wrong;
        }
      }
    });
  }
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
  EXPECT_EQ(mutex.lockCombining([&] { return counter; }), 160000);
}

}  // namespace
}  // namespace tavrin
