#include <boost/lockfree/queue.hpp>

#include "bench/Comparison.h"
#include "bench/HandOver.h"
#include "sorvel/async/TwoWayBridge.h"

// The queue between a stream's transport and its consumer. The consumers here ask again and again: how a sleeping one
// is woken is the executor's part.
namespace bench {
namespace {

struct Consumer {
  void consume() {}
  void canceled() {}
};

void passThroughBridge(State& state) {
  sorvel::detail::BridgeQueue<Consumer, int64_t> queue;
  handOver(
      state, 1, [&] { queue.push(1); },
      [&](int64_t count) {
        while (count > 0) {
          for (auto messages = queue.getMessages(); !messages.empty(); messages.popFront()) count -= messages.front();
        }
      });
}
void passThroughMutexQueue(State& state) {
  MutexQueue<int64_t> queue;
  handOver(
      state, 1, [&] { queue.push(1); },
      [&](int64_t count) {
        while (count > 0) count -= queue.tryPop().value_or(0);
      });
}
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
