/*
 * Lets a constructor fail once and then has eight threads request the same type together, to see
 * that they share one instance and that a tag gives another.
 */
#include <atomic>
#include <chrono>
#include <stdexcept>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/detail/StaticSingletonManager.h"

namespace tavrin::detail {
namespace {

using Manager = StaticSingletonManagerWithRtti;

TEST(StaticSingletonManagerRaceTest, OneForEachTypeAndTagOnceItsConstructorSucceeds) {
  static std::atomic<int> made{0};
  struct Thing {
    Thing() {
      if (++made == 1) throw std::runtime_error("not yet");
      // So that the others ask meanwhile.
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
  };
  struct Tag;
  EXPECT_EQ(Manager::createdAlready<Thing>(), nullptr);
  EXPECT_THROW(Manager::create<Thing>(), std::runtime_error);
  std::vector<Thing*> seen(8);
  std::vector<std::thread> threads;
  for (Thing*& place : seen) {
    threads.emplace_back([&] { place = &Manager::create<Thing>(); });
  }
  for (auto& thread : threads) thread.join();
  // One failed attempt and one success: the eight threads ran the constructor just once between
  // them.
  EXPECT_EQ(made, 2);
  EXPECT_EQ(seen, std::vector<Thing*>(8, Manager::createdAlready<Thing>()));
  // The constructor runs a third time here, so the count has to be checked before.
  EXPECT_NE((&Manager::create<Thing, Tag>()), seen[0]);
}

}  // namespace
}  // namespace tavrin::detail
