/*
 * Starts, queues and ends the requests of an interaction. A TileHandle reports the end of its
 * reference to Tile::releaseRef on the event base's thread, which starts the next waiting request
 * and lowers the count; at zero the tile is destroyed on its executor. A TilePlaceholder collects
 * requests until fulfil() passes them on to the real tile, along with a termination that was asked
 * for, or failAll() answers them with an error.
 */
#include "sorvel/server/Tile.h"

#include "tavrin/io/async/EventBase.h"

namespace sorvel {

using concurrency::Runnable;
using concurrency::TaskScope;
using tavrin::EventBase;
using tavrin::Executor;

namespace {

InteractionTask& asInteractionTask(Runnable& task) { return dynamic_cast<InteractionTask&>(task); }

void runOn(Executor& executor, std::unique_ptr<Runnable> task) {
  executor.add([task = std::move(task)] { task->run(); });
}

}  // namespace

// ---- Tile

Tile::~Tile() {
  if (onDestruction_) onDestruction_();
}

tavrin::coro::Task<void> Tile::terminationTask() { co_return; }

bool Tile::enqueueWhenBusy(std::unique_ptr<Runnable>&, TaskScope) { return false; }

void Tile::startNext(EventBase& base) {
  std::optional<Entry> next = takeNext();
  if (!next) return;
  // The task must start in the context it was queued with, not in that of the request that just
  // ended.
  tavrin::RequestContextScope scope(std::move(next->context));
  if (poolExecutor_) {
    asInteractionTask(*next->task).submitToPool(127);
  } else if (threadManager_) {
    runOn(*threadManager_->getKeepAlive(next->scope, 0), std::move(next->task));
  } else {
    runOn(base, std::move(next->task));
  }
}

void Tile::releaseRef(Tile* tile, TileReleaseEvent event, EventBase& base) {
  // Comes before the count drops: after that, the tile may be gone.
  if (event != TileReleaseEvent::REFERENCE_ONLY) tile->startNext(base);
  if (event == TileReleaseEvent::HANDED_OVER) return;
  if (--tile->references_ == 0) tile->destroyOnExecutor();
}

void Tile::destroyOnExecutor() {
  std::unique_ptr<Tile> self(this);
  // A copy, since the tile's own keep-alive dies with the tile. The empty function owns the tile,
  // which is destroyed when the executor drops the function; without an executor that happens
  // right here.
  Executor::KeepAlive executor = poolExecutor_ ? poolExecutor_ : requestExecutor_;
  if (executor) executor->add([self = std::move(self), executor] {});
}

// ---- TileHandle

TileHandle::TileHandle(Tile* tile, EventBase& base) : tile_(tile), base_(&base), keepAlive_(&base) {}
TileHandle::TileHandle(std::unique_ptr<Tile> tile, EventBase& base) : TileHandle(tile.release(), base) {}

TileHandle TileHandle::share(Tile& tile, EventBase& base) {
  ++tile.references_;
  return TileHandle(&tile, base);
}

void TileHandle::tell(TileReleaseEvent event) {
  if (base_->inRunningEventBaseThread()) return Tile::releaseRef(tile_, event, *base_);
  // The reference that stays may be gone before this arrives, so it brings one of its own, and ends that.
  if (event == TileReleaseEvent::HANDED_OVER) {
    ++tile_->references_;
    event = TileReleaseEvent::REQUEST_DONE;
  }
  base_->add([tile = tile_, event, base = base_, keepAlive = keepAlive_] { Tile::releaseRef(tile, event, *base); });
}

void TileHandle::release(TileReleaseEvent event) {
  if (!tile_) return;
  tell(event);
  tile_ = nullptr;
}

TileHandle TileHandle::transfer(TileHandle&& from) {
  TileHandle result = std::move(from);
  if (result) result.tell(TileReleaseEvent::HANDED_OVER);
  return result;
}

// ---- SerialInteractionTile

bool SerialInteractionTile::enqueueWhenBusy(std::unique_ptr<Runnable>& task, TaskScope scope) {
  // The first request finds the tile idle, marks it busy and runs; later ones wait.
  if (!std::exchange(hasActiveRequest_, true)) return false;
  queue_.push_back({std::move(task), scope});
  return true;
}

std::optional<Tile::Entry> SerialInteractionTile::takeNext() {
  if (queue_.empty()) {
    // Only an empty queue makes the tile idle. Otherwise the flag stays set for the request now
    // leaving the queue.
    hasActiveRequest_ = false;
    return std::nullopt;
  }
  std::optional<Entry> next(std::move(queue_.front()));
  queue_.pop_front();
  return next;
}

// ---- TilePlaceholder

tavrin::coro::Task<void> TilePlaceholder::terminationTask() {
  terminationRequested_ = true;  // now: the tile may come before the task runs
  return Tile::terminationTask();
}

bool TilePlaceholder::enqueueWhenBusy(std::unique_ptr<Runnable>& task, TaskScope scope) {
  if (std::exchange(passesFirst_, false)) return false;
  if (error_) {
    // The result is true although nothing gets queued, since the caller must not run a task that
    // has been answered.
    asInteractionTask(*task).fail(error_->exception, error_->code);
    task.reset();
  } else {
    queue_.push_back({std::move(task), scope});
  }
  return true;
}

void TilePlaceholder::failAll(tavrin::exception_wrapper error, std::string errorCode) {
  // Set before anyone is told, so a request that arrives meanwhile fails too. The loop uses its
  // own copy and a queue taken out of the member, so a fail() that ends the placeholder doesn't
  // pull them away.
  error_ = Error{std::move(error), std::move(errorCode)};
  const Error told = *error_;
  for (Entry& entry : std::exchange(queue_, {})) {
    tavrin::RequestContextScope scope(std::move(entry.context));
    asInteractionTask(*entry.task).fail(told.exception, told.code);
  }
}

void TilePlaceholder::fulfil(Tile& tile, concurrency::ThreadManager* threadManager, EventBase& base) {
  // Another placeholder gets its executor when it is fulfilled itself. A real tile needs it before
  // handOver(), which may start the termination task there.
  if (!tile.isPlaceholder()) {
    tile.threadManager_ = threadManager;
    tile.requestExecutor_ = Executor::KeepAlive(threadManager);
  }
  handOver(tile, base, [threadManager](Entry& entry, bool isFirst) {
    if (!threadManager) return entry.task->run();
    runOn(*threadManager->getKeepAlive(entry.scope, isFirst ? 2 : 1), std::move(entry.task));
  });
}

void TilePlaceholder::fulfil(Tile& tile, Executor::KeepAlive pool, EventBase& base) {
  if (!tile.isPlaceholder()) tile.poolExecutor_ = std::move(pool);
  handOver(tile, base,
           [](Entry& entry, bool isFirst) { asInteractionTask(*entry.task).submitToPool(isFirst ? 128 : 0); });
}

// Offers each entry to the tile in order. With a, b and c waiting, a SerialInteractionTile lets a
// start and queues b and c; a plain Tile lets all three start.
template <typename Start>
void TilePlaceholder::handOver(Tile& tile, EventBase& base, Start&& start) {
  // Tasks may run, and end, in here.
  TileHandle held = TileHandle::share(tile, base);
  if (terminationRequested_) startTerminationTask(TileHandle::share(tile, base));
  tile.attachment_ = std::move(attachment_);

  bool isFirst = marksFirst_;
  for (Entry& entry : std::exchange(queue_, {})) {
    tavrin::RequestContextScope scope(std::move(entry.context));
    // Attached first, so that a task the tile holds back already has its reference.
    asInteractionTask(*entry.task).attachTile(TileHandle::share(tile, base));
    if (!tile.enqueueWhenBusy(entry.task, entry.scope)) start(entry, isFirst);
    isFirst = false;
  }
  // No request ends here: REQUEST_DONE would make the tile start a waiting one beside the active
  // one.
  held.release(TileReleaseEvent::REFERENCE_ONLY);
}

// ---- Termination

void startTerminationTask(TileHandle handle) {
  const Tile& tile = *handle.get();
  Executor::KeepAlive executor = tile.poolExecutor_      ? tile.poolExecutor_
                                 : tile.requestExecutor_ ? tile.requestExecutor_
                                                         : handle.keepAlive_;
  // terminationTask() is called before the handle moves into the callback, which then keeps the
  // tile until the task ends.
  handle->terminationTask().start(std::move(executor), {}, [handle = std::move(handle)](tavrin::Try<void>&&) mutable {
    // Whatever came of it, the interaction is over. Its active request may still run.
    handle.release(TileReleaseEvent::REFERENCE_ONLY);
  });
}

}  // namespace sorvel
