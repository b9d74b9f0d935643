// Futex, Baton, ReadyFlag and what lies between them.
#include <gtest/gtest.h>

#include <climits>
#include <thread>
#include <vector>

#include "tavrin/detail/MemoryIdler.h"
#include "tavrin/synchronization/Baton.h"
#include "tavrin/synchronization/Futex.h"
#include "tavrin/synchronization/ReadyFlag.h"

namespace tavrin {
namespace {

using namespace std::chrono_literals;
using detail::FutexResult;
using Steady = std::chrono::steady_clock;
using System = std::chrono::system_clock;

// A word that differs from the expected value ends the wait even without a deadline. If it is
// equal, the smallest time point times out, as does one 2 ms ahead on either clock. A wake with
// nobody asleep reports 0.
TEST(FutexTest, EndsOfAWait) {
  std::atomic<uint32_t> word{1};
  auto wait = [&](uint32_t expected, Steady::time_point deadline) {
    return detail::emulatedFutexWaitUntil(&word, expected, nullptr, &deadline);
  };
  EXPECT_EQ(wait(2, Steady::time_point::max()), FutexResult::ValueChanged);
  EXPECT_EQ(wait(1, Steady::time_point::min()), FutexResult::TimedOut);
  EXPECT_EQ(wait(1, Steady::now() + 2ms), FutexResult::TimedOut);
  System::time_point deadline = System::now() + 2ms;
  EXPECT_EQ(detail::emulatedFutexWaitUntil(&word, 1, &deadline, nullptr), FutexResult::TimedOut);
  EXPECT_GE(System::now(), deadline);
  EXPECT_EQ(detail::emulatedFutexWake(&word, INT_MAX), 0);
}

// Waiter n sleeps with the mask 1 shifted by n. The wake with mask 2 therefore reaches waiter 1
// alone, though its count would allow five. Each wake is repeated while it answers 0, since the
// waiter may not be asleep yet.
TEST(FutexTest, AWakeReachesThoseWhoseMaskItShares) {
  std::atomic<uint32_t> word{0};
  std::atomic<int> woken[2] = {0, 0};
  auto waiter = [&](int number) {
    return std::thread([&, number] {
      EXPECT_EQ(detail::emulatedFutexWaitUntil(&word, 0, nullptr, nullptr, 1u << number), FutexResult::Awoken);
      ++woken[number];
    });
  };
  std::thread first = waiter(0);
  std::thread second = waiter(1);
  while (detail::emulatedFutexWake(&word, 5, 2) == 0) std::this_thread::yield();
  second.join();
  EXPECT_EQ(woken[0], 0);
  // A count of zero wakes one all the same.
  while (detail::emulatedFutexWake(&word, 0) == 0) std::this_thread::yield();
  first.join();
}

// A post that comes first is kept, so even a wait whose deadline has passed succeeds.
TEST(BatonTest, States) {
  Baton early;
  early.post();
  EXPECT_TRUE(early.ready());
  early.wait();
  EXPECT_TRUE(early.waitUntil(Baton::TimePoint::min()));

  Baton late;
  EXPECT_FALSE(late.waitUntil(Baton::TimePoint::min()));
  std::thread poster([&] {
    std::this_thread::sleep_for(2ms);
    late.post();
  });
  // Added to the present, this duration would overflow a clock that counts nanoseconds in 64 bits;
  // the wait must still last until the post.
  EXPECT_TRUE(late.waitFor(std::chrono::nanoseconds::max()));
  poster.join();

  Baton given;
  // Running out of time uses the baton up: the post after it has no effect and the next wait fails
  // too, until reset().
  EXPECT_FALSE(given.waitFor(1ms));
  given.post();  // too late
  EXPECT_FALSE(given.ready());
  EXPECT_FALSE(given.waitFor(1ms));
  given.reset();
  given.post();
  EXPECT_TRUE(given.waitFor(1ms));
}

TEST(ReadyFlagTest, WakesEverybodyOnce) {
  ReadyFlag flag;
  EXPECT_FALSE(flag.waitUntil(ReadyFlag::TimePoint::min()));
  // Without a spin budget the wait goes straight to the futex and leaves the word at kBlocked
  // after its timeout. The first post below thus takes the path through postSlow() that wakes,
  // whether or not the waiters sleep by then.
  EXPECT_FALSE(flag.waitUntil(Steady::now() + 1ms, {.spin = 0ns}));
  std::vector<std::thread> waiters;
  for (int i = 0; i < 3; ++i) waiters.emplace_back([&] { flag.wait(); });
  std::this_thread::sleep_for(2ms);
  flag.post();
  // Finds kReady, so postSlow() returns without another wake.
  flag.post();
  for (auto& waiter : waiters) waiter.join();
  EXPECT_TRUE(flag.waitUntil(ReadyFlag::TimePoint::min()));
}

// A share of 0.5 stretches 5 s to between 5 s and 7.5 s; a share of 0 or a negative timeout
// changes nothing. The bounds at 5.5 s and 7 s each leave a fifth of that range, which 1000 evenly
// spread draws would practically never miss.
TEST(MemoryIdlerTest, StretchesTheTimeoutByItsShareAtMost) {
  using detail::MemoryIdler;
  EXPECT_EQ(MemoryIdler::varyTimeout(5s, 0), 5s);
  EXPECT_EQ(MemoryIdler::varyTimeout(-1s, 0.5f), -1s);
  MemoryIdler::Timeout least = 10s, most = 0s;
  for (int i = 0; i < 1000; ++i) {
    MemoryIdler::Timeout varied = MemoryIdler::varyTimeout(5s, 0.5f);
    least = std::min(least, varied);
    most = std::max(most, varied);
  }
  EXPECT_GE(least, 5s);
  EXPECT_LT(least, 5500ms);
  EXPECT_LE(most, 7500ms);
  EXPECT_GT(most, 7s);
}

TEST(MemoryIdlerTest, TellsWhichControlFailed) {
  try {
    detail::throwMallctlError("mallctl", nullptr, 22);
    // Leaves the test if nothing was thrown, which would otherwise pass unnoticed.
    FAIL();
  } catch (const std::runtime_error& error) {
    EXPECT_STREQ(error.what(), "mallctl[mallctl] <none>: Invalid argument (22)");
  }
}

}  // namespace
}  // namespace tavrin
