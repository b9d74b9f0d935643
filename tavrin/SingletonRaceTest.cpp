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

// Threads ask for a singleton from before its creation until after its destruction. One instance, and never a dead one.
TEST(SingletonRaceTest, AskingWhileItIsMadeAndDestroyed) {
  struct Vault;
  std::atomic<int> made{0};
  Singleton<Shared, detail::DefaultTag, Vault> singleton([&] {
    ++made;
    return new Shared;
  });
  auto& vault = SingletonVault::forTag<Vault>();
  for (int round = 1; round <= 30; ++round) {
    std::atomic<int> got{0};
    std::atomic<int> broken{0};
    std::vector<std::jthread> threads;
    for (int t = 0; t < 4; ++t) {
      threads.emplace_back([&] {
        while (auto instance = singleton.tryGet()) {
          if (instance->canary != 42) ++broken;
          ++got;
        }
      });
    }
    while (got < 100) std::this_thread::yield();
    vault.destroyInstances();
    threads.clear();
    ASSERT_EQ(broken, 0);
    ASSERT_EQ(made, round);
    vault.reenableInstances();
  }
}

}  // namespace
}  // namespace tavrin
