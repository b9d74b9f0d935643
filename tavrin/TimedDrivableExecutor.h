#pragma once

#include <cstddef>

#include "tavrin/Executor.h"
#include "tavrin/concurrency/UnboundedTaskQueue.h"

namespace tavrin {

// A queue of functions that its owner runs by hand. Any thread may add; all else belongs to one thread at a time.
// The functions must not throw. The destructor runs what is queued.
class TimedDrivableExecutor : public DrivableExecutor {
 public:
  TimedDrivableExecutor() = default;
  ~TimedDrivableExecutor() override;

  void add(Function<void()> function) override { queue_.enqueue(std::move(function)); }

  // Take the next function out of the queue, to be run first. Nothing happens when one was taken before.
  void waitForTask() noexcept;
  bool tryTakeTask() noexcept;

  // Runs as many functions as are queued now, at least one taken before, and answers how many it ran. What they add
  // waits for the next call.
  size_t runReady() noexcept;
  size_t runUntilEmpty() noexcept;

  // Waits until there is work.
  void driveQueue() noexcept override;
  // False when there was none.
  bool tryDriveQueue() noexcept;

 private:
  UnboundedTaskQueue<> queue_;
  Function<void()> next_;
};

}  // namespace tavrin
