#include "tavrin/TimedDrivableExecutor.h"

#include <utility>

namespace tavrin {

TimedDrivableExecutor::~TimedDrivableExecutor() { runUntilEmpty(); }

void TimedDrivableExecutor::waitForTask() noexcept {
  if (!next_) next_ = queue_.dequeue();
}

bool TimedDrivableExecutor::tryTakeTask() noexcept { return next_ || queue_.tryDequeue(next_); }

size_t TimedDrivableExecutor::runReady() noexcept {
  const size_t queued = queue_.size();
  size_t count = 0;
  // A function taken earlier counts as one of the queued, though the queue has it no more.
  while ((next_ || count < queued) && tryTakeTask()) {
    std::exchange(next_, nullptr)();
    ++count;
  }
  return count;
}

size_t TimedDrivableExecutor::runUntilEmpty() noexcept {
  size_t total = 0;
  while (size_t count = runReady()) total += count;
  return total;
}

void TimedDrivableExecutor::driveQueue() noexcept {
  waitForTask();
  runReady();
}

bool TimedDrivableExecutor::tryDriveQueue() noexcept { return tryTakeTask() && runReady() > 0; }

}  // namespace tavrin
