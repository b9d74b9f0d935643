/*
 * Races one writer against three readers on a shared request context, and two threads that make a
 * token from the same name. Canaries count how many of them live and how many still await
 * onCleared(), and check their own value when a callback reaches them. Both counts must be back at
 * zero after the rounds.
 */
#include <atomic>
#include <thread>

#include <gtest/gtest.h>

#include "tavrin/futures/RaceRounds.h"
#include "tavrin/io/async/Request.h"

namespace tavrin {
namespace {

std::atomic<int> alive, uncleared;

struct Canary : ContextData {
  Canary() { ++alive, ++uncleared; }
  ~Canary() override {
    value = 0;
    --alive;
  }
  bool wantsActivationCallbacks() override { return true; }
  void onActivate() override { EXPECT_EQ(value, 7); }
  void onDeactivate() override { EXPECT_EQ(value, 7); }
  void onCleared() override { --uncleared; }
  int value = 7;
};

// A writer replaces data under the readers' hands.
TEST(RequestContextRace, OneWriterManyReaders) {
  const RequestToken tokens[] = {RequestToken("x"), RequestToken("y"), RequestToken("z")};
  struct Round {
    std::shared_ptr<RequestContext> context = std::make_shared<RequestContext>();
  };
  auto read = [&](Round& round) {
    for (int i = 0; i < 300; ++i) {
      RequestContextScope scope(round.context);
      round.context->hasContextData(tokens[i % 3]);
      if (i % 100 == 0) RequestContext::copyKeepingRootId(*round.context);
    }
  };
  raceRounds<Round>(
      100,
      [&](Round& round) {
        for (int i = 0; i < 300; ++i) {
          RequestToken token = tokens[i % 3];
          // Three and four share no factor, so every token gets both cleared and replaced: i = 0
          // clears x, 4 clears y, 8 clears z.
          if (i % 4 == 0) {
            round.context->clearContextData(token);
          } else {
            round.context->overwriteContextData(token, std::make_unique<Canary>());
          }
        }
      },
      read, read, read);
  EXPECT_EQ(alive, 0);
  EXPECT_EQ(uncleared, 0);
}

// A fresh name for each round, because a name used before would already have its id and leave
// nothing to race for.
TEST(RequestTokenRace, OneIdForOneName) {
  static std::atomic<int> round{0};
  struct Round {
    std::string name = "raced " + std::to_string(++round);
    RequestToken first, second;
    ~Round() { EXPECT_EQ(first, second); }
  };
  raceRounds<Round>(
      2000, [](Round& round) { round.first = RequestToken(round.name); },
      [](Round& round) { round.second = RequestToken(round.name); });
}

}  // namespace
}  // namespace tavrin
