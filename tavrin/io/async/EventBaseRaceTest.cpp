/*
 * Sets a running loop, a base's destruction or a stored value's key against a second thread, over
 * many short rounds, and counts what ran. Most counters are plain ints, because just one thread
 * writes them and the test reads them after a join or after the base is gone. The flags and
 * pointers that cross threads while a race is on are atomics or batons.
 */
#include <atomic>
#include <random>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/io/async/EventBase.h"
#include "tavrin/io/async/EventBaseLocal.h"
#include "tavrin/io/async/ScopedEventBaseThread.h"
#include "tavrin/io/async/VirtualEventBase.h"
#include "tavrin/synchronization/Baton.h"

namespace tavrin {
namespace {

using namespace std::chrono_literals;

// Four threads post while the loop is stopped and started again: nothing is lost, doubled or out of order, and a lost
// wake-up would leave the last ones lying.
TEST(EventBaseRace, EveryFunctionRunsOnceInItsThreadsOrder) {
  constexpr int kProducers = 4;
  constexpr int kFunctions = 100'000;
  EventBase base;
  // The index expected next from each producer. Plain ints do, since the functions that touch them
  // run on the loop thread.
  int next[kProducers] = {};
  int finished = 0;
  Baton allRan;
  std::vector<std::thread> producers;
  for (int producer = 0; producer < kProducers; ++producer) {
    producers.emplace_back([&, producer] {
      std::minstd_rand random(producer + 1);
      for (int i = 0; i < kFunctions; ++i) {
        base.runInLoopThread([&, producer, i] {
          EXPECT_EQ(next[producer]++, i);
          // Order is checked above, so a producer's function 99'999 stands for all before it, and
          // the fourth such one ends the wait.
          if (i == kFunctions - 1 && ++finished == kProducers) allRan.post();
        });
        // Lets the loop fall asleep now and then.
        if (random() % 1024 == 0) std::this_thread::sleep_for(50us);
        // About 24 stops per producer (100'000 / 4096); the loop thread enters loopForever again
        // as long as done is false.
        if (random() % 4096 == 0) base.terminateLoopSoon();
      }
    });
  }
  std::atomic<bool> done = false;
  std::thread loop([&] {
    while (!done) base.loopForever();
  });
  EXPECT_TRUE(allRan.waitFor(60s));
  // Must be set before the stop, or the loop thread could read false once more and run on with
  // nobody left to stop it.
  done = true;
  base.terminateLoopSoon();
  for (std::thread& producer : producers) producer.join();
  loop.join();
}

// The other thread's last call into the base is what lets it be destroyed. All that it left there runs.
TEST(EventBaseRace, TheLastKeepAliveGoesWhileTheBaseIsDestroyed) {
  std::atomic<EventBase*> handed = nullptr;
  std::atomic<bool> done = false;
  int ran = 0;
  std::thread releaser([&] {
    for (int i = 0; !done;) {
      // The exchange takes the pointer out, so each base is released once.
      EventBase* base = handed.exchange(nullptr);
      if (!base) continue;
      auto leave = [&] { ++ran; };
      switch (++i % 4) {
        case 0:
          base->runInLoopThread(leave);
          break;
        case 1:
          base->registerDestructionCallback(leave);
          break;
        case 2:
          base->registerPreDestructionCallback(leave);
          break;
        case 3:
          base->virtualEventBase().runOnDestruction(leave);
          break;
      }
      // From here the main thread may finish destroying the base, so nothing touches it
      // afterwards.
      base->keepAliveRelease();
    }
  });
  constexpr int kRounds = 10'000;
  for (int i = 0; i < kRounds; ++i) {
    EventBase base(false);
    auto hand = [&] {
      // Taken before the pointer is published; otherwise the other thread could release a count
      // that isn't there yet.
      base.keepAliveAcquire();
      handed = &base;
    };
    // The second way, the base's destructor has begun.
    if (i % 2 == 0) {
      hand();
    } else {
      base.registerDestructionCallback(hand);
    }
    if (i % 3 == 0) base.runLoop();
  }
  // The last base is gone by now, and its destructor had to wait for the release, so no round is
  // cut short.
  done = true;
  releaser.join();
  EXPECT_EQ(ran, kRounds);
}

TEST(EventBaseRace, CancelMeetsTheDestructionOfTheBase) {
  struct Callback : EventBase::OnDestructionCallback {
    void onBaseDestroyed() noexcept override { ran = true; }
    bool ran = false;
  };
  int ran = 0;
  for (int i = 0; i < 500; ++i) {
    // Declared outside the base's scope, so the callbacks outlive the base and can still be asked
    // afterwards.
    Callback callbacks[3];
    Baton start;
    std::thread canceller;
    {
      EventBase base(false);
      for (Callback& callback : callbacks) base.registerDestructionCallback(callback);
      canceller = std::thread([&] {
        start.wait();
        // Right after the answer the callback may go: plain reads are safe.
        for (Callback& callback : callbacks) {
          const bool cancelled = callback.cancel();
          // Exactly one of the two holds: cancelled and never run, or run and too late to cancel.
          EXPECT_NE(cancelled, callback.ran);
          ran += callback.ran;
        }
      });
      start.post();
      if (i % 2 == 0) std::this_thread::yield();
    }
    canceller.join();
  }
  EXPECT_GT(ran, 0);
}

TEST(EventBaseRace, ALocalsKeyAndItsBaseGoTogether) {
  // Atomic because the deleter may run on either thread. A value dropped twice or not at all would
  // leave the sum off zero.
  std::atomic<int> alive = 0;
  for (int i = 0; i < 500; ++i) {
    auto key = std::make_unique<EventBaseLocalBase>();
    auto base = std::make_unique<EventBase>(false);
    ++alive;
    key->store(*base, &alive, [](void* count) { --*static_cast<std::atomic<int>*>(count); });
    std::thread other([&] { key.reset(); });
    base.reset();
    other.join();
  }
  EXPECT_EQ(alive, 0);
}

TEST(EventBaseRace, CollectedThreadIdsStayValid) {
  EventBase base;
  std::atomic<bool> done = false;
  std::thread loop([&] {
    while (!done) base.runLoopOnce(EVLOOP_NONBLOCK);
  });
  size_t collected = 0;
  for (int i = 0; i < 2'000 || collected == 0; ++i) {
    auto ids = base.threadIdCollector()->collectLoopThreadIds();
    // Between two passes no thread drives the loop, and there is nothing to compare.
    if (ids.threadIds.empty()) continue;
    ++collected;
    EXPECT_EQ(base.loopThreadOsId(), static_cast<uint64_t>(ids.threadIds[0]));
  }
  done = true;
  loop.join();
}

TEST(EventBaseRace, ThreadsStartAndStop) {
  for (int i = 0; i < 300; ++i) {
    int ran = 0;
    bool waited = false;
    {
      ScopedEventBaseThread thread;
      if (i % 2 == 0) {
        thread.getEventBase()->runInLoopThreadAndWait([&] { waited = true; });
        EXPECT_TRUE(waited);
      }
      // Odd rounds reach this without having waited for the thread; the destructor still has to
      // let all 20 run.
      for (int j = 0; j < 20; ++j) thread.add([&] { ++ran; });
    }
    EXPECT_EQ(ran, 20);
  }
}

}  // namespace
}  // namespace tavrin
