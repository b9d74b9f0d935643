#include <atomic>
#include <thread>

#include <gtest/gtest.h>

#include "tavrin/fibers/Baton.h"

namespace tavrin::fibers {
namespace {

// Each baton lies on the waiter's stack and is gone as soon as the wait returns.
TEST(FiberBatonRace, WaiterDestroysTheBaton) {
  constexpr int kRounds = 30000;
  std::atomic<Baton*> waited{nullptr};
  int data = 0;
  std::thread signaller([&] {
    for (int i = 0; i < kRounds; ++i) {
      Baton* baton;
      while (!(baton = waited.exchange(nullptr))) std::this_thread::yield();
      ++data;
      baton->signal();
    }
  });
  for (int i = 0; i < kRounds; ++i) {
    Baton baton;
    waited = &baton;
    baton.wait();
    ASSERT_EQ(data, i + 1);
  }
  signaller.join();
}

}  // namespace
}  // namespace tavrin::fibers
