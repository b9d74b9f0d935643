#include <atomic>
#include <memory>
#include <utility>

#include <boost/lockfree/queue.hpp>

#include "bench/Comparison.h"
#include "bench/HandOver.h"
#include "sorvel/async/StreamCallbacks.h"
#include "sorvel/async/TwoWayBridge.h"
#include "tavrin/Try.h"

// The queue between a stream's transport and its consumer, used as streams do: the elements are payloads (here without
// data), and never more than the usual credit of 100 are under way. The credits travel back through the same counter on
// both sides. The consumers here ask again and again: how a sleeping one is woken is the executor's part.
namespace bench {
namespace {

using Element = tavrin::Try<sorvel::StreamPayload>;

struct Consumer {
  void consume() {}
  void canceled() {}
};

// What the producer may still send. Like a stream's consumer, this one returns credits when half of them are used.
class CreditWindow {
 public:
  // The producer's. Waits for a credit.
  void take() {
    while (sent_ == allowed_) allowed_ = granted_.load(std::memory_order_acquire);
    ++sent_;
  }
  // The consumer's, for every element.
  void giveBack() {
    if (++used_ < kCredits / 2) return;
    granted_.fetch_add(std::exchange(used_, 0), std::memory_order_release);
  }

 private:
  static constexpr int64_t kCredits = 100;

  alignas(64) int64_t sent_ = 0;
  int64_t allowed_ = kCredits;
  alignas(64) std::atomic<int64_t> granted_{kCredits};
  alignas(64) int64_t used_ = 0;
};

// push(element) on one thread; on the other takeSome(function) calls the function for each element that is there.
template <typename Push, typename TakeSome>
void passElements(State& state, Push&& push, TakeSome&& takeSome) {
  CreditWindow window;
  handOver(
      state, 1,
      [&] {
        window.take();
        push(Element(sorvel::StreamPayload()));
      },
      [&](int64_t count) {
        while (count > 0) {
          takeSome([&](Element& element) {
            benchmark::DoNotOptimize(element);
            window.giveBack();
            --count;
          });
        }
      });
}

void passThroughBridge(State& state) {
  sorvel::detail::BridgeQueue<Consumer, Element> queue;
  passElements(
      state, [&](Element&& element) { queue.push(std::move(element)); },
      [&](auto&& take) {
        for (auto messages = queue.getMessages(); !messages.empty(); messages.popFront()) take(messages.front());
      });
}
void passThroughMutexQueue(State& state) {
  MutexQueue<Element> queue;
  passElements(
      state, [&](Element&& element) { queue.push(std::move(element)); },
      [&](auto&& take) {
        if (auto element = queue.tryPop()) take(*element);
      });
}
// It holds only trivial types, so the elements travel as pointers.
void passThroughLockFreeQueue(State& state) {
  boost::lockfree::queue<Element*> queue(128);
  passElements(
      state, [&](Element&& element) { queue.push(new Element(std::move(element))); },
      [&](auto&& take) {
        queue.consume_all([&](Element* pointer) {
          std::unique_ptr<Element> element(pointer);
          take(*element);
        });
      });
}

const Comparisons rows = {
    {"stream bridge", "mutex and std::deque", 1.43, 1, passThroughBridge, passThroughMutexQueue},
    {"stream bridge", "boost::lockfree::queue", 0.83, 1, passThroughBridge, passThroughLockFreeQueue},
};

}  // namespace
}  // namespace bench
