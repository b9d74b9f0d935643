/*
 * Lets other threads queue functions for a waiting thread, which sleeps on the baton, swaps the
 * whole list out and runs it unlocked.
 */
#include "tavrin/futures/BlockingWaitQueue.h"

#include <utility>

namespace tavrin::futures::detail {

void BlockingWaitQueue::add(Function<void()> function) noexcept {
  {
    std::lock_guard lock(mutex_);
    if (detached_) return;
    functions_.push_back(std::move(function));
    // An earlier function is still waiting, so its signal covers this one.
    if (functions_.size() > 1) return;
  }
  baton_.signal();
}

bool BlockingWaitQueue::keepAliveAcquire() noexcept {
  references_.fetch_add(1, std::memory_order_relaxed);
  return true;
}

void BlockingWaitQueue::keepAliveRelease() noexcept {
  if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
}

Try<bool> BlockingWaitQueue::driveUntil(TimePoint deadline) {
  if (!baton_.waitUntil(deadline)) return Try<bool>(false);
  Try<void> drained = drain();
  return drained.hasException() ? Try<bool>(std::move(drained.exception())) : Try<bool>(true);
}

Try<void> BlockingWaitQueue::drain() {
  // Before the swap: a function added after it finds the list empty and signals anew, which a
  // later reset would wipe out.
  baton_.reset();
  std::vector<Function<void()>> functions;
  {
    std::lock_guard lock(mutex_);
    functions.swap(functions_);
  }
  return captureTry([&] {
    for (auto& function : functions) std::exchange(function, nullptr)();
  });
}

void BlockingWaitQueue::detach() noexcept {
  // Outlives the lock, so what the functions hold is destroyed unlocked.
  std::vector<Function<void()>> dropped;
  std::lock_guard lock(mutex_);
  detached_ = true;
  dropped.swap(functions_);
}

}  // namespace tavrin::futures::detail
