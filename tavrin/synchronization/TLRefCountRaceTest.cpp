/*
 * Races reference counting against the moment when the owner lets go. The first test runs
 * increments and decrements beside switchToGlobal(), the second locks weak references while the
 * owners are released. Both repeat with fresh objects, and judge the totals only after the other
 * threads were joined.
 */
#include "tavrin/synchronization/TLRefCount.h"

#include <memory>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/synchronization/ReadMostlyRef.h"

namespace tavrin {
namespace {

// Half of the threads end before the switch, half count on while it runs. No change may be lost: exactly the last
// decrement finds zero.
TEST(TLRefCountRaceTest, TheSumSurvivesEndingThreadsAndTheSwitch) {
  constexpr int kRounds = 200;
  for (int round = 0; round < kRounds; ++round) {
    TLRefCount count;
    // References that workers took and haven't given back. It goes up after increment() and down
    // before decrement(), so it doesn't exceed what is really held, and no worker can release the
    // owner's initial 1.
    std::atomic<int> held{0};
    std::atomic<int> zeros{0};
    auto work = [&](uint32_t seed) {
      for (int i = 0; i < 20; ++i) {
        // Bit 16 of a linear congruential sequence chooses between taking and releasing. Seed 0
        // gives 12345 first, where the bit is clear: a release, if anything is held.
        if ((seed = seed * 1103515245 + 12345) & 0x10000) {
          if (count.increment() == 0) ++zeros;
          ++held;
        } else if (int have = held.load(); have > 0 && held.compare_exchange_strong(have, have - 1)) {
          if (count.decrement() == 0) ++zeros;
        }
      }
    };
    std::jthread before(work, round);
    // In odd rounds this thread's own counter is collected as the thread ends; in even rounds the
    // switch may find it still counting.
    if (round % 2) before.join();
    {
      std::jthread during(work, round + 1), also(work, round + 2);
      count.switchToGlobal();
    }
    if (before.joinable()) before.join();
    ASSERT_EQ(zeros, 0);
    while (held-- > 0) ASSERT_GT(count.decrement(), 0);
    // With held used up, only the owner's 1 is left. Once that is gone, increment() must not bring
    // the count back to life.
    ASSERT_EQ(count.decrement(), 0);
    ASSERT_EQ(count.increment(), 0);
  }
}

// Threads take references, also weak ones, until there are none; the object goes once, after the last.
TEST(ReadMostlyRefRaceTest, TheObjectLivesAsLongAsAReference) {
  struct Object {
    explicit Object(std::atomic<int>& destroyed) : destroyed(destroyed) {}
    ~Object() {
      canary = 0;
      ++destroyed;
    }
    int canary = 42;
    std::atomic<int>& destroyed;
  };
  for (int round = 0; round < 50; ++round) {
    std::atomic<int> destroyed{0};
    std::atomic<int> broken{0};
    ReadMostlyOwner<Object> owners[3];
    ReadMostlyWeakRef<Object> weak[3];
    for (int i = 0; i < 3; ++i) {
      owners[i].reset(std::make_shared<Object>(destroyed));
      weak[i] = owners[i];
    }
    std::vector<std::jthread> readers;
    for (int r = 0; r < 3; ++r) {
      readers.emplace_back([&] {
        // A reader goes on until one pass finds none of the three objects lockable.
        for (bool any = true; any;) {
          any = false;
          for (auto& one : weak) {
            ReadMostlyRef<Object> ref = one.lock();
            if (ref && ref->canary != 42) ++broken;
            any = any || ref;
          }
        }
      });
    }
    ReadMostlyRef<Object> kept(owners[0]);
    {
      ReadMostlyOwnerDeleter deleter;
      for (auto& owner : owners) deleter.add(owner);
    }
    EXPECT_EQ(kept->canary, 42);
    EXPECT_FALSE(ReadMostlyRef<Object>(owners[0]));
    kept = {};
    // Joins the readers, so that both totals below are final.
    readers.clear();
    ASSERT_EQ(broken, 0);
    ASSERT_EQ(destroyed, 3);
  }
}

}  // namespace
}  // namespace tavrin
