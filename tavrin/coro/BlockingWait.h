#pragma once

#include <chrono>
#include <optional>
#include <utility>

#include "tavrin/coro/Task.h"
#include "tavrin/futures/BlockingWaitQueue.h"

namespace tavrin::coro {

// Runs the task on the calling thread and waits for its outcome. For tests, and for threads that may block.
template <typename T>
Try<T> blockingWaitTry(Task<T> task, CancelToken cancelToken = {}) {
  std::optional<Try<T>> result;
  futures::detail::BlockingWaitQueue::Owner queue;
  std::move(task).start(queue.keepAlive(), std::move(cancelToken),
                        [&result](Try<T>&& outcome) { result.emplace(std::move(outcome)); });
  while (!result) queue->driveUntil(std::chrono::steady_clock::time_point::max()).value();
  return std::move(*result);
}

template <typename T>
T blockingWait(Task<T> task, CancelToken cancelToken = {}) {
  return blockingWaitTry(std::move(task), std::move(cancelToken)).value();
}

}  // namespace tavrin::coro
