#include <atomic>
#include <optional>

#include <gtest/gtest.h>

#include "tavrin/Cancellation.h"
#include "tavrin/futures/RaceRounds.h"

namespace tavrin {
namespace {

// The removing thread may touch what a callback uses as soon as the callback is gone.
TEST(CancellationRace, RequestAgainstRemoval) {
  struct Round {
    CancelSource source;
    int data = 0;
    std::optional<CancelCallback> older{std::in_place, source.token(), [this] { ++data; }};
    std::optional<CancelCallback> newer{std::in_place, source.token(), [this] { ++data; }};
  };
  raceRounds<Round>(
      10000, [](Round& round) { CancelSource(std::move(round.source)).requestCancellation(); },
      [](Round& round) {
        round.newer.reset();
        round.older.reset();
        ++round.data;
      });
}

// Both merged sources cancel while the merged token's last holder lets go.
TEST(CancellationRace, MergedTokenDroppedDuringRequests) {
  static std::atomic<int> runs;
  struct Round {
    CancelSource first, second;
    std::optional<CancelToken> merged{CancelToken::merge(first.token(), second.token())};
    std::optional<CancelCallback> callback{std::in_place, *merged, [] { ++runs; }};
    ~Round() { EXPECT_LE(runs.exchange(0), 1); }
  };
  raceRounds<Round>(
      10000, [](Round& round) { round.first.requestCancellation(); },
      [](Round& round) { round.second.requestCancellation(); },
      [](Round& round) {
        round.merged.reset();
        round.callback.reset();
      });
}

}  // namespace
}  // namespace tavrin
