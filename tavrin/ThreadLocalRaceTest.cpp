/*
 * Four driver threads each run 60 rounds, and in each round three user threads share one
 * ThreadLocal while each also makes one of its own. Users check canaries, walk the shared objects,
 * replace theirs and drop their reference, so threads end and ThreadLocals are destroyed side by
 * side. Atomic counters gather the result, read after all joins.
 */
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/ThreadLocal.h"

namespace tavrin {
namespace {

struct Tag;

struct Object {
  Object() { ++made; }
  Object(const Object&) = delete;
  ~Object() {
    // Lets a read after destruction show up as something other than 42, as long as the memory
    // isn't used again.
    canary = 0;
    ++destroyed;
  }
  std::atomic<int> canary = 42;
  static inline std::atomic<int> made{0}, destroyed{0};
};

// Threads end while ThreadLocals are destroyed, walked, made anew under old numbers.
TEST(ThreadLocalRaceTest, EndingThreadsAgainstEndingThreadLocals) {
  constexpr int kRounds = 60;
  std::vector<std::thread> drivers;
  std::atomic<int> broken{0};
  for (int d = 0; d < 4; ++d) {
    drivers.emplace_back([&] {
      for (int round = 0; round < kRounds; ++round) {
        auto shared = std::make_shared<ThreadLocal<Object, Tag>>();
        std::vector<std::thread> users;
        for (int u = 0; u < 3; ++u) {
          users.emplace_back([&broken, shared]() mutable {
            ThreadLocal<Object, Tag> own;
            if (own->canary != 42 || (*shared)->canary != 42) ++broken;
            for (Object& object : shared->accessAllThreads()) {
              if (object.canary != 42) ++broken;
            }
            shared->reset(new Object);
            shared.reset();  // the last user destroys it, while others end
          });
        }
        // Dropped before the joins; otherwise the driver would hold the last reference, and no
        // ThreadLocal would be destroyed while its users end.
        shared.reset();
        for (auto& user : users) user.join();
      }
    });
  }
  for (auto& driver : drivers) driver.join();
  EXPECT_EQ(broken, 0);
  EXPECT_EQ(Object::made, Object::destroyed);
}

}  // namespace
}  // namespace tavrin
