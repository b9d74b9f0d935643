/*
 * Checks the queue's order, its attempts on an empty queue, and the destruction of leftover items
 * and of the queue itself while a producer may still be returning.
 */
#include "tavrin/concurrency/UnboundedTaskQueue.h"

#include <memory>
#include <thread>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

TEST(UnboundedTaskQueueTest, KeepsTheOrderOverManySegments) {
  UnboundedTaskQueue<int> queue;
  // Tickets 0 to 999 spread over four segments of 256 entries.
  for (int i = 0; i < 1000; ++i) queue.enqueue(i);
  EXPECT_EQ(queue.size(), 1000u);
  for (int i = 0; i < 1000; ++i) ASSERT_EQ(queue.dequeue(), i);
  int item = -1;
  EXPECT_FALSE(queue.tryDequeue(item));
  EXPECT_FALSE(queue.tryDequeueUntil(item, std::chrono::steady_clock::now() + std::chrono::milliseconds(2)));
  EXPECT_TRUE(queue.empty());
  // The failed attempts used up no ticket, so the next one still meets this item.
  queue.enqueue(5);
  EXPECT_TRUE(queue.tryDequeue(item));
  EXPECT_EQ(item, 5);
}

TEST(UnboundedTaskQueueTest, DestroysWhatIsLeftOnce) {
  auto counted = std::make_shared<int>();
  {
    UnboundedTaskQueue<> queue;
    for (int i = 0; i < 700; ++i) queue.enqueue([counted] {});
    for (int i = 0; i < 300; ++i) queue.dequeue()();
    // 400 tasks are left in the queue, plus the local pointer; those that ran died with their
    // statement.
    EXPECT_EQ(counted.use_count(), 401);
  }
  EXPECT_EQ(counted.use_count(), 1);
}

// The consumer's last task ends the queue while its producer may still be inside enqueue().
TEST(UnboundedTaskQueueTest, MayBeDestroyedOnceItsLastItemIsThere) {
  for (int i = 0; i < 2000; ++i) {
    auto queue = std::make_unique<UnboundedTaskQueue<int>>();
    // Captures the plain pointer, as reset() below empties the unique_ptr while this thread may
    // still run.
    std::thread producer([queue = queue.get()] { queue->enqueue(1); });
    queue->dequeue();
    queue.reset();
    producer.join();
  }
}

}  // namespace
}  // namespace tavrin
