/*
 * Stresses both kinds of timekeeper with concurrent calls, interrupts and destruction, and counts
 * completions in continuations that run inline.
 */
#include <atomic>
#include <chrono>
#include <random>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/futures/HeapTimekeeper.h"
#include "tavrin/futures/ThreadWheelTimekeeper.h"

namespace tavrin {
namespace {

// Four threads make timeouts and interrupt some; the timekeeper goes while some are pending. Each future completes
// once, and none early.
template <typename Keeper>
void crowd() {
  constexpr int kThreads = 4, kTimeouts = 12000;
  std::atomic<int> completed{0}, early{0};
  {
    Keeper timekeeper;
    std::vector<std::thread> threads;
    for (int t = 0; t < kThreads; ++t) {
      threads.emplace_back([&, t] {
        std::minstd_rand random(t + 1);
        for (int i = 0; i < kTimeouts; ++i) {
          // About one wait in twenty lasts an hour, so that some are still pending at the end; the
          // others take less than 2 ms.
          const std::chrono::microseconds duration(random() % 20 ? random() % 2000 : 3'600'000'000);
          // Taken before the call, so time spent inside after() cannot make a punctual timer look
          // early.
          const auto due = std::chrono::steady_clock::now() + duration;
          auto future = timekeeper.after(duration).viaInlineExecutor().thenTry([&, due](Try<Unit>&& result) {
            ++completed;
            if (result.hasValue() && std::chrono::steady_clock::now() < due) ++early;
          });
          if (random() % 2) future.raise(exception_wrapper(FutureCancellation()));
        }
      });
    }
    // No call may overlap the destructor, which must complete the waits still pending for the
    // count to reach 48000.
    for (auto& thread : threads) thread.join();
  }
  EXPECT_EQ(completed, kThreads * kTimeouts);
  EXPECT_EQ(early, 0);
}

TEST(TimekeeperRace, Heap) { crowd<HeapTimekeeper>(); }
TEST(TimekeeperRace, Wheel) { crowd<ThreadWheelTimekeeper>(); }

}  // namespace
}  // namespace tavrin
