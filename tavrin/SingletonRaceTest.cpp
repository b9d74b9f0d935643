#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/Singleton.h"

namespace tavrin {
namespace {

struct Shared {
  ~Shared() { canary = 0; }
  int canary = 42;
};

// Threads ask for a singleton from before its creation until after its destruction, over and over. One instance a time,
// and never a dead one.
TEST(SingletonRaceTest, AskingWhileItIsMadeAndDestroyed) {
  struct Vault;
  std::atomic<int> made{0};
  Singleton<Shared, detail::DefaultTag, Vault> singleton([&] {
    ++made;
    return new Shared;
  });
  auto& vault = SingletonVault::forTag<Vault>();
  std::atomic<bool> done{false};
  std::atomic<int> got{0};
  std::atomic<int> broken{0};
  std::vector<std::jthread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      while (!done) {
        auto instance = singleton.tryGet();
        if (!instance) continue;
        if (instance->canary != 42) ++broken;
        ++got;
      }
    });
  }
  for (int round = 1; round <= 100; ++round) {
    for (int before = got; got < before + 100;) std::this_thread::yield();
    vault.destroyInstances();
    EXPECT_EQ(made, round);
    EXPECT_FALSE(singleton.tryGet());
    vault.reenableInstances();
  }
  done = true;
  threads.clear();
  EXPECT_EQ(broken, 0);
  vault.destroyInstances();
}

}  // namespace
}  // namespace tavrin
