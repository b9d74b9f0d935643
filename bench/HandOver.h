#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "bench/Comparison.h"
#include "tavrin/Function.h"

namespace bench {

// What everybody writes first: the yardstick for our queues.
template <typename T>
class MutexQueue {
 public:
  void push(T item) {
    {
      std::lock_guard lock(mutex_);
      items_.push_back(std::move(item));
    }
    filled_.notify_one();
  }
  // Waits for one.
  T pop() {
    std::unique_lock lock(mutex_);
    filled_.wait(lock, [this] { return !items_.empty(); });
    return takeFirst();
  }
  std::optional<T> tryPop() {
    std::lock_guard lock(mutex_);
    if (items_.empty()) return {};
    return takeFirst();
  }

 private:
  T takeFirst() {
    T item = std::move(items_.front());
    items_.pop_front();
    return item;
  }

  std::mutex mutex_;
  std::condition_variable filled_;
  std::deque<T> items_;
};

// Other threads push many items at once, push() by push(), while this one takes them all out: takeAll(how many).
template <typename Push, typename TakeAll>
void handOver(State& state, int producers, Push&& push, TakeAll&& takeAll) {
  constexpr int kEach = 50000;
  for (auto _ : state) {
    std::vector<std::jthread> threads;
    for (int producer = 0; producer < producers; ++producer) {
      threads.emplace_back([&] {
        for (int i = 0; i < kEach; ++i) push();
      });
    }
    takeAll(producers * kEach);
  }
  state.SetItemsProcessed(state.iterations() * producers * kEach);
}

template <int producers>
void handOverThroughMutexQueue(State& state) {
  MutexQueue<tavrin::Function<void()>> queue;
  handOver(
      state, producers, [&] { queue.push([] {}); },
      [&](int count) {
        while (count--) queue.pop()();
      });
}

}  // namespace bench
