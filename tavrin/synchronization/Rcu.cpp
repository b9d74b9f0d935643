/*
 * Frees replaced objects once the readers that may have seen them are gone. Each thread keeps a
 * word that marks its read section and a stack of callbacks it has deferred. Advancing the epoch
 * gathers those stacks into the first of two queues, looks for readers in the way, shifts the
 * queues by one and runs what falls out of the second. Threads that end leave their callbacks, and
 * the mark of an open section, with the domain.
 */
#include "tavrin/synchronization/Rcu.h"

#include <memory>
#include <utility>

#include "tavrin/Executor.h"
#include "tavrin/detail/FullFence.h"
#include "tavrin/detail/StaticSingletonManager.h"

namespace tavrin {
namespace {

// A reader's word: how deep its sections nest, and the epoch in which the outermost began.
constexpr uint64_t kDepth = UINT32_MAX;
// The depth is in the low half and the epoch in the high half. For example, (5 << 32) + 2 is a
// reader nested twice since epoch 5, which matches parity 1. At depth 0 the epoch left in the word
// means nothing.
bool readsInEpoch(uint64_t word, uint64_t parity) { return (word & kDepth) != 0 && (word >> 32 & 1) == parity; }

}  // namespace

// Changed by its thread alone.
class rcu_domain::ReaderWord {
 public:
  explicit ReaderWord(rcu_domain& domain) : domain_(domain) {}
  ~ReaderWord() {
    // The mark of one such thread does for all: nothing gets past it.
    const uint64_t left = word.load(std::memory_order_relaxed);
    uint64_t none = 0;
    if (left & kDepth) domain_.orphanReader_.compare_exchange_strong(none, left);
  }
  std::atomic<uint64_t> word{0};

 private:
  rcu_domain& domain_;
};

class rcu_domain::PendingNodes {
 public:
  explicit PendingNodes(rcu_domain& domain) : domain_(domain) {}
  ~PendingNodes() {
    // The callbacks don't run on the ending thread; the next gatherPending takes them from
    // orphans_.
    Nodes::forEach(nodes.takeAll(), [this](Node& node) { domain_.orphans_.push(&node); });
  }
  Nodes nodes;

 private:
  rcu_domain& domain_;
};

rcu_domain::rcu_domain()
    : readers_([this] { return ReaderWord(*this); }), pending_([this] { return PendingNodes(*this); }) {}

rcu_domain& rcu_domain::shared() { return detail::StaticSingletonManagerWithRtti::create<rcu_domain>(); }

void rcu_domain::enterReader() {
  std::atomic<uint64_t>& word = readers_->word;
  const uint64_t old = word.load(std::memory_order_relaxed);
  const uint64_t outermost = version_.load(std::memory_order_acquire) << 32;
  // A nested section keeps the epoch of the outermost. Taking the current one would hide that this
  // thread may still hold pointers it read earlier.
  word.store((old & kDepth ? old : outermost) + 1, std::memory_order_release);
  // Whoever doesn't see this yet has replaced what is read from here on.
  detail::fullFence();
}

void rcu_domain::exitReader() {
  std::atomic<uint64_t>& word = readers_->word;
  // Needs an enterReader before it on the same thread: at depth 0 the subtraction would borrow
  // from the epoch.
  word.store(word.load(std::memory_order_relaxed) - 1, std::memory_order_release);
}

void rcu_domain::deferCallback(Function<void()> callback) {
  pending_->nodes.push(new Node{std::move(callback), nullptr});
  if (advanceGate_.open()) tryAdvanceEpoch();
}

void rcu_domain::tryAdvanceEpoch() {
  // Taken out under the lock but run after it is released: a callback that retires can come back
  // into this function, and the mutex is not recursive.
  Node* finished;
  {
    std::lock_guard lock(advancing_);
    gatherPending();
    const uint64_t next = version_.load(std::memory_order_relaxed) + 1;
    // Going from epoch 4 to 5 asks for parity 1, so readers from epoch 3 are in the way and those
    // from 4 are not. On failure the gathered callbacks stay in queues_[0] for a later try.
    if (!noReadersInEpoch(next & 1)) return;
    // The inner exchange runs first. A callback gathered in epoch 4 moves to queues_[1] on the
    // step to 5, and is due on the step to 6.
    finished = std::exchange(queues_[1], std::exchange(queues_[0], nullptr));
    version_.store(next, std::memory_order_release);
  }
  // What they free may retire more.
  Nodes::forEach(finished, [](Node& node) {
    std::unique_ptr<Node> owned(&node);
    QueuedImmediateExecutor::shared().add(std::move(node.callback));
  });
}

void rcu_domain::gatherPending() {
  auto gather = [this](Nodes& nodes) {
    Nodes::forEach(nodes.takeAll(), [this](Node& node) { node.next = std::exchange(queues_[0], &node); });
  };
  for (PendingNodes& pending : pending_.accessAllThreads()) gather(pending.nodes);
  gather(orphans_);
}

bool rcu_domain::noReadersInEpoch(uint64_t parity) {
  detail::fullFence();
  if (readsInEpoch(orphanReader_.load(std::memory_order_acquire), parity)) return false;
  for (ReaderWord& reader : readers_.accessAllThreads()) {
    if (readsInEpoch(reader.word.load(std::memory_order_acquire), parity)) return false;
  }
  return true;
}

}  // namespace tavrin
