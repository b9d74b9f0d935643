/*
 * Follows callbacks through registration, removal and requests on one thread, including those that
 * destroy what they run on, and then checks what merged tokens do.
 */
#include "tavrin/Cancellation.h"

#include <optional>
#include <string>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

TEST(Cancellation, RunsCallbacksOnceNewestFirst) {
  CancelSource source;
  std::string log;
  CancelCallback first(source.token(), [&] { log += "1"; });
  CancelCallback second(source.token(), [&] { log += "2"; });
  {
    // Leaves the list at the end of the block, so no "x" gets into the log.
    CancelCallback gone(source.token(), [&] { log += "x"; });
  }
  EXPECT_FALSE(source.requestCancellation());
  EXPECT_TRUE(source.requestCancellation());
  EXPECT_EQ(log, "21");
  EXPECT_TRUE(source.token().isCancellationRequested());

  // Runs inside its constructor, since the request has been made.
  CancelCallback late(source.token(), [&] { log += "3"; });
  EXPECT_EQ(log, "213");
}

TEST(Cancellation, NobodyLeftToAsk) {
  CancelToken empty;
  EXPECT_FALSE(empty.canBeCancelled());
  std::optional<CancelSource> source(std::in_place);
  CancelToken token = source->token();
  EXPECT_TRUE(token.canBeCancelled());
  source.reset();
  EXPECT_FALSE(token.canBeCancelled());
  CancelCallback never(std::move(token), [] { FAIL(); });
}

// The callback takes away everything that the request still stands on.
TEST(Cancellation, CallbackDestroysItselfAndTheSource) {
  std::optional<CancelSource> source(std::in_place);
  std::optional<CancelCallback> older, newer;
  int runs = 0;
  older.emplace(source->token(), [&] { ++runs; });
  newer.emplace(source->token(), [&] {
    // Resetting newer destroys this lambda with its captures; the local reference still leads to
    // runs.
    int& count = runs;
    source.reset();
    // Still in the list, as the newest runs first, so this removes it before its turn and runs
    // ends at 1.
    older.reset();
    newer.reset();
    ++count;
  });
  source->requestCancellation();
  EXPECT_EQ(runs, 1);
}

TEST(Cancellation, MergedToken) {
  CancelSource a, b, cancelled;
  cancelled.requestCancellation();
  CancelToken kept = a.token();
  CancelToken merged = CancelToken::merge(kept, b.token(), CancelToken());
  EXPECT_FALSE(merged.isCancellationRequested());

  int runs = 0;
  std::optional<CancelCallback> callback;
  callback.emplace(std::move(merged), [&] {
    ++runs;
    callback.reset();  // the merged state's last reference
  });
  // Through b the merged state runs the callback, which lets go of it. The state then takes its
  // callback off a, and the next request finds nothing to run.
  b.requestCancellation();
  a.requestCancellation();
  EXPECT_EQ(runs, 1);

  EXPECT_TRUE(CancelToken::merge(kept, cancelled.token()).isCancellationRequested());
  CancelToken dead = CancelSource().token();
  // Only b can still cancel, so the merge hands back its token, equal by state.
  EXPECT_TRUE(CancelToken::merge(dead, b.token()) == b.token());
  EXPECT_FALSE(CancelToken::merge(CancelToken(), dead).canBeCancelled());
}

}  // namespace
}  // namespace tavrin
