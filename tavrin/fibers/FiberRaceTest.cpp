#include <atomic>
#include <deque>
#include <memory>
#include <thread>

#include <gtest/gtest.h>

#include "tavrin/fibers/Baton.h"
#include "tavrin/fibers/EventBaseLoopDriver.h"
#include "tavrin/fibers/FiberManager.h"

namespace tavrin::fibers {
namespace {

// Other threads add tasks and wake them; the event base goes with the last one, while its wakers may still be busy.
TEST(FiberRace, AddedAndWokenByOtherThreads) {
  constexpr int kRounds = 40, kTasks = 10;
  for (int round = 0; round < kRounds; ++round) {
    int done = 0, data = 0;
    std::deque<Baton> batons(2 * kTasks);
    auto eventBase = std::make_unique<EventBase>();
    auto fibers = std::make_unique<FiberManager>(std::make_shared<EventBaseLoopDriver>(*eventBase));
    auto work = [&](int begin) {
      for (int i = begin; i < begin + kTasks; ++i) {
        fibers->add([&, i] {
          ++data;
          batons[i].wait();
          ++data;
          if (++done == 2 * kTasks) eventBase->terminateLoopSoon();
        });
      }
      for (int i = begin; i < begin + kTasks; ++i) batons[i].signal();
    };
    std::thread first([&] { work(0); }), second([&] { work(kTasks); });
    eventBase->loopForever();
    EXPECT_EQ(data, 4 * kTasks);
    fibers.reset();
    eventBase.reset();
    first.join();
    second.join();
  }
}

}  // namespace
}  // namespace tavrin::fibers
