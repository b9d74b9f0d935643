/*
 * Four threads raise a plain int 10000 times each under the lock, so two inside at once could lose
 * an addition and leave less than 40000.
 */
#include <mutex>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/synchronization/SpinLockByte.h"

namespace tavrin {
namespace {

TEST(SpinLockByteRaceTest, LetsInOneAtATime) {
  SpinLockByte lock;
  int counter = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      for (int i = 0; i < 10000; ++i) {
        std::lock_guard guard(lock);
        ++counter;
      }
    });
  }
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(counter, 40000);
  lock.lock();
  EXPECT_FALSE(lock.try_lock());
}

}  // namespace
}  // namespace tavrin
