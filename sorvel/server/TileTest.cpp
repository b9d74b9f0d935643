/*
 * Tests tiles, handles and placeholders on one event base by comparing a text log. The tasks, the
 * thread manager and the tile are fakes that append words to `log`; `on` runs a step inside the
 * loop, drains it and returns what was written. A started task's handle is kept in `tiles`, so its
 * request stays active until the test drops the handle.
 */
#include "sorvel/server/Tile.h"

#include <functional>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/io/async/EventBase.h"

namespace sorvel {
namespace {

using concurrency::Runnable;
using concurrency::TaskScope;
using tavrin::Executor;
using enum TileReleaseEvent;

// Everything happens on the event base, and is written down: "run a", "pool a 127".
struct TileTest : testing::Test {
  // Gives its handle away when it runs, so the task may be destroyed after run() while its request
  // goes on in `tiles`.
  struct Task : Runnable, InteractionTask {
    Task(TileTest& test, std::string name) : test(test), name(std::move(name)) {}
    void run() override { test.runs(name, std::move(tile)); }
    void attachTile(TileHandle handle) override { tile = std::move(handle); }
    void fail(tavrin::exception_wrapper error, std::string code) override {
      test.log += "fail " + name + " " + std::string(error.describe()) + " " + code + " ";
    }
    void submitToPool(uint8_t priority) override {
      test.log += "pool " + name + " " + std::to_string(priority) + " ";
      test.tiles.push_back(std::move(tile));
    }
    TileTest& test;
    std::string name;
    TileHandle tile;
  };
  struct Manager : concurrency::ThreadManager {
    explicit Manager(TileTest& test) : test(test) {}
    // Posts to the loop, so a task runs after the step that started it, but still within `on`.
    void add(tavrin::Function<void()> function) override { test.base.add(std::move(function)); }
    KeepAlive getKeepAlive(TaskScope scope, uint8_t source) override {
      test.log += "scope " + std::to_string(scope.id) + " from " + std::to_string(source) + " ";
      return KeepAlive(this);
    }
    TileTest& test;
  };
  struct Watched : SerialInteractionTile {
    explicit Watched(TileTest& test) : test(test) {
      setDestructionCallback([&test] { test.log += "destroyed "; });
    }
    tavrin::coro::Task<void> terminationTask() override {
      test.log += "terminated ";
      // The co_return below makes this a coroutine, so the throw ends up in the task's result,
      // which startTerminationTask ignores.
      throw std::runtime_error("ignored");
      co_return;
    }
    TileTest& test;
  };

  // Requests keep their tile until the test ends them.
  void runs(const std::string& name, TileHandle tile) {
    log += "run " + name + " ";
    if (endsAtOnce) {
      tile.release(REQUEST_DONE);
    } else {
      tiles.push_back(std::move(tile));
    }
  }
  // True: the tile holds it back.
  bool enqueue(Tile& tile, std::string name, uint64_t scope = 0) {
    std::unique_ptr<Runnable> task = std::make_unique<Task>(*this, std::move(name));
    // A task that the tile lets through is destroyed here without running, so it never reaches the
    // log.
    return tile.enqueueWhenBusy(task, {scope, 0});
  }
  // Does it on the loop's thread and gives back what came of it.
  std::string on(const std::function<void()>& step) {
    log.clear();
    base.add([&] { step(); });
    base.runLoopIgnoringKeepAlive();
    return log;
  }

  // Declared first and so destroyed last: handles left in `tiles` still need the base, and their
  // tile may write to `log`.
  tavrin::EventBase base;
  std::string log;
  std::vector<TileHandle> tiles;
  bool endsAtOnce = false;
};

TEST_F(TileTest, OneRequestAtATime) {
  TileHandle tile(std::make_unique<Watched>(*this), base);
  EXPECT_FALSE(enqueue(*tile.get(), "a"));
  for (const char* name : {"b", "c", "d"}) EXPECT_TRUE(enqueue(*tile.get(), name));
  auto release = [&](TileReleaseEvent event) {
    // Ends an extra reference with the event, so the test's own handle stays.
    return on([&] { TileHandle::share(*tile.get(), base).release(event); });
  };
  EXPECT_EQ(release(REFERENCE_ONLY), "");
  EXPECT_EQ(release(REQUEST_DONE), "run b ");
  EXPECT_EQ(on([&] { tile = TileHandle::transfer(std::move(tile)); }), "run c ");
  EXPECT_EQ(release(REQUEST_DONE), "run d ");
  // Nothing waits any more, so the tile turns idle and e is let through.
  EXPECT_EQ(release(REQUEST_DONE), "");
  EXPECT_FALSE(enqueue(*tile.get(), "e"));
  EXPECT_EQ(on([&] { tile = TileHandle(); }), "destroyed ");
}

TEST_F(TileTest, AHandleMayMoveOnAnotherThread) {
  TileHandle tile(std::make_unique<Watched>(*this), base);
  EXPECT_FALSE(enqueue(*tile.get(), "a"));
  EXPECT_EQ(on([&] {
              // Off the loop, transfer raises the count from 1 to 2 and posts its message. Letting
              // go brings it to 1, and the message, which runs after this step, to 0; hence
              // "destroyed" comes last.
              std::thread([&] { tile = TileHandle::transfer(std::move(tile)); }).join();
              tile = TileHandle();
              log += "let go ";
            }),
            "let go destroyed ");
}

TEST_F(TileTest, PlaceholdersHandOverWhatWaited) {
  Manager manager(*this);
  auto fill = [&](TilePlaceholder& placeholder) {
    EXPECT_FALSE(enqueue(placeholder, "creator"));
    for (uint64_t scope : {1, 2, 3}) EXPECT_TRUE(enqueue(placeholder, std::string(1, 'a' + scope - 1), scope));
  };
  auto end = [&] {
    return on([&] {
      // Dropping the oldest active handle ends its request with REQUEST_DONE.
      TileHandle ended = std::move(tiles.front());
      tiles.erase(tiles.begin());
    });
  };
  {
    TilePlaceholder placeholder(true);
    fill(placeholder);
    TileHandle tile(std::make_unique<Watched>(*this), base);
    // Source 2 marks the first that waited. The tile holds b and c back and starts them itself
    // later, with source 0.
    EXPECT_EQ(on([&] { placeholder.fulfil(*tile.get(), &manager, base); }), "scope 1 from 2 run a ");
    EXPECT_EQ(end(), "scope 2 from 0 run b ");
    EXPECT_EQ(end(), "scope 3 from 0 run c ");
    EXPECT_EQ(end(), "");
    EXPECT_EQ(on([&] { tile = TileHandle(); }), "destroyed ");
  }
  {
    TilePlaceholder placeholder(true);
    fill(placeholder);
    TileHandle tile(std::make_unique<Watched>(*this), base);
    EXPECT_EQ(on([&] { placeholder.fulfil(*tile.get(), Executor::KeepAlive(&base), base); }), "pool a 128 ");
    // The placeholder submitted a with 128; those that the tile starts itself get 127.
    EXPECT_EQ(end(), "pool b 127 ");
    EXPECT_EQ(end(), "pool c 127 ");
    EXPECT_EQ(end(), "");
    EXPECT_EQ(on([&] { tile = TileHandle(); }), "destroyed ");
  }
}

TEST_F(TileTest, RequestsMayEndTheTileThatTheyAreHandedTo) {
  endsAtOnce = true;
  TilePlaceholder placeholder;
  for (const char* name : {"a", "b", "c"}) EXPECT_TRUE(enqueue(placeholder, name));
  auto* tile = new Watched(*this);
  EXPECT_EQ(on([&] {
              TileHandle first(std::unique_ptr<Tile>(tile), base);
              struct Last : Task {
                using Task::Task;
                void run() override {
                  Task::run();
                  // The count was 3: `first`, the one handOver() holds, and the task's.
                  // Task::run() ended the task's, this takes it to 1, and the tile dies when
                  // handOver() lets go.
                  held->release(REFERENCE_ONLY);
                }
                TileHandle* held = nullptr;
              };
              auto last = std::make_unique<Last>(*this, "last");
              last->held = &first;
              std::unique_ptr<Runnable> task = std::move(last);
              TilePlaceholder own;
              own.enqueueWhenBusy(task, {});
              own.fulfil(*tile, nullptr, base);
            }),
            "run last destroyed ");
  TileHandle other(std::make_unique<Watched>(*this), base);
  // Each request ends inside handOver(), so the tile is idle again when the next one is offered.
  EXPECT_EQ(on([&] { placeholder.fulfil(*other.get(), nullptr, base); }), "run a run b run c ");
  EXPECT_EQ(on([&] { other = TileHandle(); }), "destroyed ");
}

TEST_F(TileTest, TerminationComesBeforeTheEnd) {
  TileHandle placeholder(std::make_unique<TilePlaceholder>(), base);
  EXPECT_TRUE(enqueue(*placeholder.get(), "a"));
  TileHandle tile(std::make_unique<Watched>(*this), base);
  EXPECT_EQ(on([&] {
              // The placeholder notes the wish, and fulfil() then starts the real tile's
              // termination.
              startTerminationTask(TileHandle::share(*placeholder.get(), base));
              static_cast<TilePlaceholder&>(*placeholder.get()).fulfil(*tile.get(), nullptr, base);
              tile = TileHandle();
            }),
            "run a terminated ");
  // The termination's reference is gone by now, so that of a is the last.
  EXPECT_EQ(on([&] { tiles.clear(); }), "destroyed ");
}

TEST_F(TileTest, TerminationLeavesTheActiveRequestAlone) {
  TileHandle tile(std::make_unique<Watched>(*this), base);
  EXPECT_FALSE(enqueue(*tile.get(), "a"));
  EXPECT_TRUE(enqueue(*tile.get(), "b"));
  // b stays in the queue, because the termination ends its own reference and not the active
  // request.
  EXPECT_EQ(on([&] { startTerminationTask(TileHandle::share(*tile.get(), base)); }), "terminated ");
  EXPECT_EQ(on([&] { TileHandle::share(*tile.get(), base).release(REQUEST_DONE); }), "run b ");
  EXPECT_EQ(on([&] { tile = TileHandle(); }), "destroyed ");
}

TEST_F(TileTest, AFailedPlaceholderFailsEveryRequest) {
  TilePlaceholder placeholder;
  EXPECT_TRUE(enqueue(placeholder, "a"));
  placeholder.failAll(tavrin::makeExceptionWrapper<std::runtime_error>("no"), "27");
  // Too late to wait: it is answered at once, and still reported as taken.
  EXPECT_TRUE(enqueue(placeholder, "b"));
  EXPECT_EQ(log, "fail a std::runtime_error: no 27 fail b std::runtime_error: no 27 ");
}

}  // namespace
}  // namespace sorvel
