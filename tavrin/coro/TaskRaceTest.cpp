#include <atomic>
#include <thread>

#include <gtest/gtest.h>

#include "tavrin/coro/BlockingWait.h"
#include "tavrin/futures/RaceRounds.h"

namespace tavrin::coro {
namespace {

// Two coroutines begin to wait while the signal comes; data handed over by it needs no lock.
TEST(TaskRace, WaitAgainstSignal) {
  struct Round {
    SignalBaton baton;
    int data = 0;
    Task<int> wait() {
      co_await baton;
      co_return data;
    }
  };
  auto waiter = [](Round& round) { EXPECT_EQ(blockingWait(round.wait()), 7); };
  raceRounds<Round>(5000, waiter, waiter, [](Round& round) {
    round.data = 7;
    round.baton.signal();
  });
}

TEST(TaskRace, SignalAgainstCancellation) {
  struct Round {
    SignalBaton baton;
    CancelSource source;
  };
  raceRounds<Round>(
      2000, [](Round& round) { blockingWait(waitOrCancel(round.baton), round.source.token()); },
      [](Round& round) { round.baton.signal(); }, [](Round& round) { round.source.requestCancellation(); });
}

}  // namespace
}  // namespace tavrin::coro
