/*
 * Tests that the epochs hold back what a reader may see, first step by step on one thread and then
 * under load. The destructor changes the canary, and living counts the objects not yet destroyed.
 * No test waits for the rate limit on retiring: they move the epochs themselves with advance.
 */
#include "tavrin/synchronization/Rcu.h"

#include <thread>
#include <vector>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

std::atomic<int> living{0};

struct Value {
  Value() { ++living; }
  ~Value() {
    canary = 0;
    --living;
  }
  int canary = 42;
};

void advance(int epochs) {
  for (int i = 0; i < epochs; ++i) rcu_domain::shared().tryAdvanceEpoch();
}

TEST(RcuTest, NothingIsFreedUnderAReader) {
  advance(2);
  auto* value = new Value;
  {
    RcuReader reader;
    { RcuReader nested; }
    rcu_domain::shared().retire(value);
    // At most one of these steps succeeds, because the next would need the reader's own epoch to
    // be empty.
    advance(5);
    EXPECT_EQ(value->canary, 42);
  }
  advance(2);
  EXPECT_EQ(living, 0);
}

// Writers replace what readers read, on threads that begin and end; each object is freed once, and never too early.
TEST(RcuRaceTest, SwapAndRead) {
  std::atomic<Value*> source{new Value};
  std::atomic<int> broken{0};
  std::atomic<int> writers{3};
  std::vector<std::jthread> threads;
  for (int w = 0; w < 3; ++w) {
    threads.emplace_back([&] {
      for (int round = 0; round < 20; ++round) {
        std::thread([&] {
          for (int i = 0; i < 200; ++i) rcu_domain::shared().retire(source.exchange(new Value));
        }).join();
      }
      --writers;
    });
    threads.emplace_back([&] {
      while (writers) {
        RcuReader reader;
        if (source.load(std::memory_order_acquire)->canary != 42) ++broken;
      }
    });
  }
  threads.emplace_back([&] {
    while (writers) advance(1);
  });
  // Destroying a jthread joins it, so afterwards no reader is left and the last object can be
  // deleted directly.
  threads.clear();
  EXPECT_EQ(broken, 0);
  delete source.load();
  advance(3);
  EXPECT_EQ(living, 0);
}

}  // namespace
}  // namespace tavrin
