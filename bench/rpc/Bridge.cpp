#include <semaphore>

#include <boost/lockfree/queue.hpp>

#include "bench/Comparison.h"
#include "bench/HandOver.h"
#include "sorvel/async/TwoWayBridge.h"

namespace bench {
namespace {

// Sleeps until the bridge has messages.
struct Consumer {
  void consume() { messages.release(); }
  void canceled() {}
  std::binary_semaphore messages{0};
};

void passThroughBridge(State& state) {
  sorvel::detail::BridgeQueue<Consumer, int64_t> queue;
  Consumer consumer;
  handOver(
      state, 1, [&] { queue.push(1); },
      [&](int64_t count) {
        while (count > 0) {
          if (queue.wait(&consumer)) consumer.messages.acquire();
          for (auto messages = queue.getMessages(); !messages.empty(); messages.popFront()) count -= messages.front();
        }
      });
}
void passThroughMutexQueue(State& state) {
  MutexQueue<int64_t> queue;
  handOver(
      state, 1, [&] { queue.push(1); },
      [&](int64_t count) {
        while (count > 0) count -= queue.pop();
      });
}
// Never sleeps.
void passThroughLockFreeQueue(State& state) {
  boost::lockfree::queue<int64_t> queue(128);
  handOver(
      state, 1, [&] { queue.push(1); },
      [&](int64_t count) {
        while (count > 0) queue.consume_all([&](int64_t message) { count -= message; });
      });
}

const Comparisons rows = {
    {"stream bridge", "mutex and std::deque", 1.43, 1, passThroughBridge, passThroughMutexQueue},
    {"stream bridge", "boost::lockfree::queue", 0.83, 1, passThroughBridge, passThroughLockFreeQueue},
};

}  // namespace
}  // namespace bench
