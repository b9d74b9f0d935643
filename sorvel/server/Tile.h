#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "tavrin/ExceptionWrapper.h"
#include "tavrin/Executor.h"
#include "tavrin/Function.h"
#include "tavrin/coro/Task.h"
#include "tavrin/io/async/Request.h"

namespace tavrin {
class EventBase;
}

namespace sorvel {

namespace concurrency {

class Runnable {
 public:
  virtual ~Runnable() = default;
  virtual void run() = 0;
};

// What a task belongs to, as the thread manager sees it.
struct TaskScope {
  uint64_t id = 0;
  uint32_t priority = 0;
};

class ThreadManager : public virtual tavrin::Executor {
 public:
  // Runs the tasks of one scope. The source says where they come from.
  virtual KeepAlive getKeepAlive(TaskScope scope, uint8_t source) = 0;
};

}  // namespace concurrency

class TileHandle;

// What one reference to a tile ends with.
enum class TileReleaseEvent : uint8_t {
  REQUEST_DONE = 0,    // the next queued request may start
  HANDED_OVER = 1,     // the same, but the reference stays
  REFERENCE_ONLY = 2,  // nothing but the reference goes
};

// The server's side of an interaction: a conversation with state, which a client opens and later terminates. Requests
// hold references to it, through handles. Belongs to the thread of its connection's event base, but for the count of
// references; it is destroyed on its executor, if it has one.
class Tile {
 public:
  Tile() = default;
  Tile(const Tile&) = delete;
  Tile& operator=(const Tile&) = delete;
  virtual ~Tile();

  // Runs before the last reference goes, once the client has terminated the interaction.
  virtual tavrin::coro::Task<void> terminationTask();
  // True: it took the task, and starts it later. False: run it now.
  virtual bool enqueueWhenBusy(std::unique_ptr<concurrency::Runnable>& task, concurrency::TaskScope scope);
  virtual bool isPlaceholder() const { return false; }

  void setDestructionCallback(tavrin::Function<void()> callback) { onDestruction_ = std::move(callback); }
  void setAttachment(std::shared_ptr<void> attachment) { attachment_ = std::move(attachment); }

 protected:
  // A task that waits, with the request context it came in.
  struct Entry {
    std::unique_ptr<concurrency::Runnable> task;
    concurrency::TaskScope scope;
    std::shared_ptr<tavrin::RequestContext> context = tavrin::RequestContext::saveCurrent();
  };

 private:
  friend class TileHandle;
  friend class TilePlaceholder;
  friend void startTerminationTask(TileHandle handle);

  // The next task of those that waited; nothing when there is none.
  virtual std::optional<Entry> takeNext() { return std::nullopt; }
  void startNext(tavrin::EventBase& base);
  static void releaseRef(Tile* tile, TileReleaseEvent event, tavrin::EventBase& base);
  void destroyOnExecutor();

  std::atomic<uint64_t> references_{1};
  // At most one of the two.
  concurrency::ThreadManager* threadManager_ = nullptr;  // kept alive by the next
  tavrin::Executor::KeepAlive requestExecutor_;
  tavrin::Executor::KeepAlive poolExecutor_;
  tavrin::Function<void()> onDestruction_;
  std::shared_ptr<void> attachment_;
};

// One reference to a tile. Any thread may let it go.
class TileHandle {
 public:
  TileHandle() = default;
  // Takes over the reference that a tile is born with.
  TileHandle(std::unique_ptr<Tile> tile, tavrin::EventBase& base);
  // Takes one more. On the event base's thread.
  static TileHandle share(Tile& tile, tavrin::EventBase& base);
  TileHandle(TileHandle&& other) noexcept
      : tile_(std::exchange(other.tile_, nullptr)), base_(other.base_), keepAlive_(std::move(other.keepAlive_)) {}
  TileHandle& operator=(TileHandle other) noexcept {
    std::swap(tile_, other.tile_);
    std::swap(base_, other.base_);
    std::swap(keepAlive_, other.keepAlive_);
    return *this;
  }
  ~TileHandle() { release(TileReleaseEvent::REQUEST_DONE); }

  Tile* get() const { return tile_; }
  Tile* operator->() const { return tile_; }
  explicit operator bool() const { return tile_ != nullptr; }

  void release(TileReleaseEvent event);
  // Moves the handle on to where its request goes on, so that the tile may start the next one.
  static TileHandle transfer(TileHandle&& from);

 private:
  friend void startTerminationTask(TileHandle handle);
  TileHandle(Tile* tile, tavrin::EventBase& base);
  void tell(TileReleaseEvent event);

  Tile* tile_ = nullptr;
  tavrin::EventBase* base_ = nullptr;
  tavrin::Executor::KeepAlive keepAlive_;  // of the base
};

// Tasks that tiles may hold back implement this too.
class InteractionTask {
 public:
  virtual ~InteractionTask() = default;
  // The tile that the task was waiting for.
  virtual void attachTile(TileHandle tile) = 0;
  // Answers the request with an error; the task won't run.
  virtual void fail(tavrin::exception_wrapper error, std::string errorCode) = 0;
  // Hands the request over to the resource pool. The task itself is destroyed then.
  virtual void submitToPool(uint8_t priority) = 0;
};

// Runs one request at a time; the others wait in order.
class SerialInteractionTile : public Tile {
 public:
  bool enqueueWhenBusy(std::unique_ptr<concurrency::Runnable>& task, concurrency::TaskScope scope) override;

 private:
  std::optional<Entry> takeNext() override;

  std::list<Entry> queue_;
  bool hasActiveRequest_ = false;
};

// Stands for a tile that is still being made, and keeps its requests until then. Ends with fulfil() or failAll().
class TilePlaceholder : public Tile {
 public:
  // `passesFirst`: the first request is the one that makes the tile, and runs at once. `marksFirst`: the first one that
  // waited is told apart when it starts.
  explicit TilePlaceholder(bool passesFirst = false, bool marksFirst = true)
      : passesFirst_(passesFirst), marksFirst_(marksFirst) {}

  tavrin::coro::Task<void> terminationTask() override;
  bool enqueueWhenBusy(std::unique_ptr<concurrency::Runnable>& task, concurrency::TaskScope scope) override;
  bool isPlaceholder() const override { return true; }

  // The tile takes over, with all that waited. Without a thread manager requests run on this thread.
  void fulfil(Tile& tile, concurrency::ThreadManager* threadManager, tavrin::EventBase& base);
  void fulfil(Tile& tile, tavrin::Executor::KeepAlive pool, tavrin::EventBase& base);
  // Fails what waited, and every later request.
  void failAll(tavrin::exception_wrapper error, std::string errorCode);

 private:
  struct Error {
    tavrin::exception_wrapper exception;
    std::string code;
  };
  template <typename Start>
  void handOver(Tile& tile, tavrin::EventBase& base, Start&& start);

  std::list<Entry> queue_;
  bool terminationRequested_ = false;
  bool passesFirst_;
  const bool marksFirst_;
  std::optional<Error> error_;
};

// Runs the tile's termination task, where the tile's requests run; the handle goes with its end.
void startTerminationTask(TileHandle handle);

}  // namespace sorvel
