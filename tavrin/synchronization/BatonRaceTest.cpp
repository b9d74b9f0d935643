#include <random>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/synchronization/Baton.h"

namespace tavrin {
namespace {

// Each round's baton is given up on or posted, at about the same moment. Both sides must agree on which it was.
TEST(BatonRaceTest, ATimeoutAgainstAPost) {
  constexpr int kRounds = 20000;
  struct Round {
    Baton there, back;
    int payload = 0;
  };
  std::vector<Round> rounds(kRounds);
  std::thread partner([&] {
    std::minstd_rand random(1);
    for (Round& round : rounds) {
      round.there.wait();
      auto until = std::chrono::steady_clock::now() + std::chrono::microseconds(random() % 50);
      while (std::chrono::steady_clock::now() < until) {
      }
      round.payload = 1;
      round.back.post();
    }
  });
  std::minstd_rand random(2);
  int posted = 0;
  for (Round& round : rounds) {
    round.there.post();
    if (round.back.waitFor(std::chrono::microseconds(random() % 50),
                           {.spin = std::chrono::microseconds(random() % 5)})) {
      posted += round.payload;
      EXPECT_TRUE(round.back.ready());
    }
  }
  partner.join();
  int ready = 0;
  for (Round& round : rounds) ready += round.back.ready();
  // A wait that timed out while still spinning leaves the baton to a later post.
  EXPECT_GE(ready, posted);
  EXPECT_GT(posted, 0);
  EXPECT_LT(posted, kRounds);
}

}  // namespace
}  // namespace tavrin
