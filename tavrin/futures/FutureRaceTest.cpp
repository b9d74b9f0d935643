/*
 * Sets the two ends of promises and futures against each other through raceRounds() and checks by
 * counting that nothing is lost or done twice. Probes in results and functions show whether a core
 * is left over, while ran and heard count the calls of functions and interrupt handlers. Each
 * round is an object that the racing functions share and whose destructor checks the counts.
 */
#include <array>
#include <atomic>
#include <optional>

#include <gtest/gtest.h>

#include "tavrin/futures/Future.h"
#include "tavrin/futures/RaceRounds.h"
#include "tavrin/futures/TestExecutor.h"
#include "tavrin/io/async/ScopedEventBaseThread.h"

namespace tavrin {
namespace {

std::atomic<int> live, ran;

// Lives in the results and the functions, and so tells whether a core is left.
struct Probe {
  Probe() { ++live; }
  Probe(const Probe&) { ++live; }
  Probe(Probe&&) noexcept { ++live; }
  ~Probe() { --live; }
};

constexpr int kPairs = 200;

// Many promises whose two ends are used at the same time.
struct Round {
  struct Pair {
    Promise<Probe> promise;
    SemiFuture<Probe> future = promise.getSemiFuture();
  };
  std::array<std::optional<Pair>, kPairs> pairs;
  static ScopedEventBaseThread& loop() {
    static auto* loop = new ScopedEventBaseThread();
    return *loop;
  }
  TestExecutor runs{TestExecutor::Inline}, throws{TestExecutor::Throw};
  Executor* executors[3]{&runs, &throws, loop().getEventBase()};

  Round() {
    for (auto& pair : pairs) pair.emplace();
  }
  // The empty function makes this wait for the loop thread, which may still hold probes, before
  // the counts are read. live is global, so rounds must not overlap.
  ~Round() {
    for (auto& pair : pairs) pair.reset();
    loop().getEventBase()->runInLoopThreadAndWait([] {});
    EXPECT_EQ(live, 0);
    EXPECT_EQ(runs.keepAlives, 0);
    EXPECT_EQ(throws.keepAlives, 0);
  }
};

void produce(Round& round) {
  for (int i = 0; i < kPairs; ++i) {
    Promise<Probe> promise = std::move(round.pairs[i]->promise);
    // Indices 0, 5, 10 and so on, 40 of the 200, give no result: the promise dies at the end of
    // the turn, and the consumer sees a BrokenPromise.
    if (i % 5) promise.setTry(Executor::KeepAlive(round.executors[i % 3]), Try<Probe>(Probe()));
  }
}

// Every way to end up with a function that runs once.
void consume(Round& round) {
  auto function = [probe = Probe()](Try<Probe>&&) { ++ran; };
  for (int i = 0; i < kPairs; ++i) {
    SemiFuture<Probe> future = std::move(round.pairs[i]->future);
    // i / 4 moves on after each set of four cases, so 12 indices pair each case with each index
    // into executors. For i = 5 that is thenTryInline() on executors[1].
    Executor* executor = round.executors[i / 4 % 3];
    switch (i % 4) {
      case 0:
        std::move(future).via(executor).thenTry(function);
        break;
      case 1:
        std::move(future).via(executor).thenTryInline(function);
        break;
      case 2:
        std::move(future).defer(function).via(i % 3 ? &round.runs : round.executors[2]);
        break;
      case 3:
        // The first function returns a future, which has to be linked before the second can run.
        // Only the second counts, so a pair still adds one.
        std::move(future)
            .defer([](Try<Probe>&& probe) { return makeSemiFuture(std::move(probe)); })
            .defer(function)
            .viaInlineExecutor();
        break;
    }
  }
}

TEST(FutureRace, ResultAgainstContinuation) {
  ran = 0;
  int rounds = raceRounds<Round>(1000, produce, consume);
  EXPECT_EQ(ran, rounds * kPairs);
}

TEST(FutureRace, ResultAgainstDrop) {
  ran = 0;
  raceRounds<Round>(200, produce, [](Round& round) {
    for (int i = 0; i < kPairs; ++i) {
      SemiFuture<Probe> future = std::move(round.pairs[i]->future);
      // Odd pairs drop a deferred function along with its future, even ones a bare future. The
      // destructor detaches the deferred executor, so the function must not run, whichever side
      // comes first.
      if (i % 2) auto deferred = std::move(future).defer([probe = Probe()](Try<Probe>&&) { ++ran; });
    }
  });
  EXPECT_EQ(ran, 0);
}

// The handler hears of at most one interrupt, and of one for certain when nobody gave a result first.
TEST(FutureRace, InterruptAgainstHandlerAndResult) {
  struct Interrupted {
    Promise<int> promise;
    SemiFuture<int> future = promise.getSemiFuture();
    std::atomic<int> heard{0};
    std::atomic<bool> fulfilled{false};
    ~Interrupted() { EXPECT_TRUE(heard == 1 || (heard == 0 && fulfilled)); }
  };
  for (bool withResult : {false, true}) {
    raceRounds<Interrupted>(
        5000,
        [](Interrupted& round) {
          round.promise.setInterruptHandler([&](exception_wrapper reason) {
            EXPECT_TRUE(reason.is<FutureTimeout>());
            ++round.heard;
          });
        },
        [](Interrupted& round) { round.future.raise(exception_wrapper(FutureTimeout())); },
        [withResult](Interrupted& round) {
          if (!withResult) return;
          // Set before the value, so that the destructor accepts a silent handler whenever the
          // result may have come first.
          round.fulfilled = true;
          round.promise.setValue(1);
        });
  }
}

// The producer of a future that a function returns hears of an interrupt once, whenever that comes.
TEST(FutureRace, InterruptAgainstInnerFuture) {
  struct Chained {
    Promise<int> first, second;
    Future<Unit> future = first.getSemiFuture()
                              .viaInlineExecutor()
                              .thenValue([this](int) { return second.getSemiFuture(); })
                              .thenValue([](int) {});
    std::atomic<int> heard{0};
    // Exactly one, whether the interrupt comes before or after the first function returns its
    // future, and whether or not the handler is set by then.
    ~Chained() { EXPECT_EQ(heard, 1); }
  };
  raceRounds<Chained>(
      5000, [](Chained& round) { round.first.setValue(1); },
      [](Chained& round) { round.second.setInterruptHandler([&](exception_wrapper) { ++round.heard; }); },
      [](Chained& round) { round.future.raise(exception_wrapper(FutureTimeout())); });
}

// Also where that future is itself being linked to the next.
TEST(FutureRace, InterruptAgainstLinksThatMeet) {
  struct Links {
    Promise<int> first, second, third;
    Future<int> inner =
        second.getSemiFuture().viaInlineExecutor().thenValue([this](int) { return third.getSemiFuture(); });
    // Completing first puts inner behind outer, and completing second puts third behind inner, so
    // both links may form while the interrupt is on its way from outer to third.
    Future<int> outer = first.getSemiFuture().viaInlineExecutor().thenValue([this](int) { return std::move(inner); });
    std::atomic<int> heard{0};
    Links() {
      third.setInterruptHandler([this](exception_wrapper) { ++heard; });
    }
    ~Links() { EXPECT_EQ(heard, 1); }
  };
  raceRounds<Links>(
      20000, [](Links& round) { round.first.setValue(1); }, [](Links& round) { round.second.setValue(1); },
      [](Links& round) { round.outer.raise(exception_wrapper(FutureTimeout())); });
}

}  // namespace
}  // namespace tavrin
