/*
 * Runs four producers against one consumer and then against four, with items that encode their
 * producer and position, so that a lost, repeated or, with one consumer, reordered item shows.
 */
#include <algorithm>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/concurrency/UnboundedTaskQueue.h"

namespace tavrin {
namespace {

constexpr int kProducers = 4;
constexpr int kEach = 50000;
constexpr int kStop = -1;

template <typename Queue>
void produce(Queue& queue, std::vector<std::thread>& threads) {
  for (int p = 0; p < kProducers; ++p) {
    threads.emplace_back([&, p] {
      // Item 3 of producer 2 is 3 * 4 + 2 = 14, and 14 / 4 and 14 % 4 give both back. Together the
      // producers cover 0 to 199999 once, so kStop can't be an item.
      for (int i = 0; i < kEach; ++i) queue.enqueue(i * kProducers + p);
    });
  }
}

TEST(UnboundedTaskQueueRaceTest, OneConsumerSeesEachProducersOrder) {
  UnboundedTaskQueue<int> queue;
  std::vector<std::thread> threads;
  produce(queue, threads);
  int next[kProducers] = {};
  for (int i = 0; i < kProducers * kEach; ++i) {
    int item = queue.dequeue();
    ASSERT_EQ(item / kProducers, next[item % kProducers]++);
  }
  for (auto& thread : threads) thread.join();
}

TEST(UnboundedTaskQueueRaceTest, ManyConsumersGetEachItemOnce) {
  UnboundedTaskQueue<int, true> queue;
  std::vector<std::thread> producers;
  std::vector<std::thread> consumers;
  std::vector<int> seen[4];
  for (auto& items : seen) {
    consumers.emplace_back([&] {
      for (int item; (item = queue.dequeue()) != kStop;) items.push_back(item);
    });
  }
  produce(queue, producers);
  for (auto& thread : producers) thread.join();
  // The producers are done, so the stops hold the last tickets. A consumer leaves at its first
  // stop, so one apiece ends them all.
  for (size_t i = 0; i < consumers.size(); ++i) queue.enqueue(kStop);
  for (auto& thread : consumers) thread.join();
  std::vector<int> all;
  for (auto& items : seen) all.insert(all.end(), items.begin(), items.end());
  std::sort(all.begin(), all.end());
  ASSERT_EQ(all.size(), size_t{kProducers * kEach});
  for (int i = 0; i < kProducers * kEach; ++i) ASSERT_EQ(all[i], i);
}

}  // namespace
}  // namespace tavrin
