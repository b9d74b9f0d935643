#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>

#include "tavrin/Function.h"
#include "tavrin/io/async/Request.h"

namespace tavrin {

// Functions on their way from any thread to one consumer, without a lock. The consumer may arm the empty queue before
// it sleeps: then, and only then, the next push() tells its caller to wake it.
class AtomicNotificationQueue {
 public:
  struct Task {
    Function<void()> function;
    std::shared_ptr<RequestContext> context;
    Task* next;
  };

  AtomicNotificationQueue() = default;
  AtomicNotificationQueue(const AtomicNotificationQueue&) = delete;
  AtomicNotificationQueue& operator=(const AtomicNotificationQueue&) = delete;
  ~AtomicNotificationQueue() { discardAll(); }

  // Any thread. True when the queue was armed. Tasks of one thread stay in order.
  bool push(Function<void()> function, std::shared_ptr<RequestContext> context) {
    auto* task = new Task{std::move(function), std::move(context), nullptr};
    pushedCount_.fetch_add(1, std::memory_order_relaxed);
    Task* newest = pushed_.load(std::memory_order_relaxed);
    do {
      task->next = newest == armedMarker() ? nullptr : newest;
    } while (!pushed_.compare_exchange_weak(newest, task, std::memory_order_release, std::memory_order_relaxed));
    return newest == armedMarker();
  }

  // Any thread. An estimate while others push.
  size_t size() const {
    const int64_t size = static_cast<int64_t>(pushedCount_.load(std::memory_order_relaxed) -
                                              takenCount_.load(std::memory_order_relaxed));
    return size > 0 ? size : 0;
  }

  // The rest is the consumer's.

  // Hands over the tasks that were there at the start, up to the batch limit or until `run` answers false. False when
  // there were none.
  template <typename Run>
  bool runBatch(Run&& run) {
    const Task* const newest = newestPushed();  // later ones wait for the next batch
    if (!taken_ && !newest) return false;
    uint32_t left = batchLimit_;
    bool more;
    do {
      if (!taken_) takePushed();
      if (!taken_) break;  // a task ran the others
      std::unique_ptr<Task> task = popTaken();
      const bool isNewest = task.get() == newest;
      more = run(*task) && !isNewest && --left != 0;
    } while (more && (taken_ || newest));
    return true;
  }

  // Destroys all tasks without running them.
  void discardAll() {
    while (taken_ || (takePushed(), taken_)) popTaken();
  }

  // False when there are tasks.
  bool armIfEmpty() {
    while (!taken_) {
      Task* empty = nullptr;
      if (armed_ || pushed_.compare_exchange_strong(empty, armedMarker(), std::memory_order_relaxed)) {
        armed_ = true;
        return true;
      }
      takePushed();
    }
    return false;
  }

  bool hasTasks() const { return taken_ || newestPushed(); }
  // How many callers of push() were told to wake the consumer, as far as it has seen their tasks.
  uint64_t wakeUps() const { return wakeUps_; }
  // 0: none.
  void setBatchLimit(uint32_t limit) { batchLimit_ = limit; }

 private:
  static Task* armedMarker() { return reinterpret_cast<Task*>(1); }

  const Task* newestPushed() const {
    const Task* newest = pushed_.load(std::memory_order_relaxed);
    return newest == armedMarker() ? nullptr : newest;
  }
  // Ends the armed state. The newest task comes first in pushed_, the oldest one in taken_.
  void takePushed() {
    Task* task = pushed_.exchange(nullptr, std::memory_order_acquire);
    const bool wasArmed = std::exchange(armed_, false);
    if (task == armedMarker() || !task) return;
    wakeUps_ += wasArmed;
    while (task) {
      Task* older = std::exchange(task->next, taken_);
      taken_ = std::exchange(task, older);
    }
  }
  std::unique_ptr<Task> popTaken() {
    takenCount_.store(takenCount_.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
    return std::unique_ptr<Task>(std::exchange(taken_, taken_->next));
  }

  static constexpr size_t kCacheLine = 64;
  alignas(kCacheLine) std::atomic<Task*> pushed_{nullptr};
  std::atomic<uint64_t> pushedCount_{0};
  alignas(kCacheLine) Task* taken_ = nullptr;
  std::atomic<uint64_t> takenCount_{0};
  uint64_t wakeUps_ = 0;
  uint32_t batchLimit_ = 10;
  bool armed_ = false;
};

}  // namespace tavrin
