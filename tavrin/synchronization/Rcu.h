#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>

#include "tavrin/Function.h"
#include "tavrin/ThreadLocal.h"
#include "tavrin/detail/AtomicStack.h"
#include "tavrin/detail/RateLimit.h"

namespace tavrin {

namespace detail {
struct ThreadCachedTag;
}

// Lets threads read a published object without a lock while another one replaces it. Readers mark the span in which
// they read; what was replaced is freed once everybody who may have seen it has ended that span.
//
//   RcuReader reading;                         old = published.exchange(fresh);
//   use(*published.load());                    rcu_domain::shared().retire(old);
//
// Against hazard pointers: a read costs less for many objects, but a reader that stays holds back all memory.
//
// Time is cut into epochs. One ends when nobody reads any more who began in the one before; what was retired is freed
// two epochs later. Only retiring moves them on, every few seconds.
class rcu_domain {
 public:
  static rcu_domain& shared();

  rcu_domain();
  rcu_domain(const rcu_domain&) = delete;
  rcu_domain& operator=(const rcu_domain&) = delete;

  // Around each read, on the same thread. They nest.
  void enterReader();
  void exitReader();

  // Deletes the object when nobody can be reading it any more. It is leaked when memory runs out: somebody may be
  // reading it.
  template <typename T>
  void retire(T* object) {
    deferCallback([object] { delete object; });
  }
  // Calls the function then. It must not throw.
  void deferCallback(Function<void()> callback);

  // Ends the epoch if nobody is in the way, and calls what is due. Never waits for readers.
  void tryAdvanceEpoch();

 private:
  struct Node {
    Function<void()> callback;
    Node* next;
  };
  using Nodes = detail::AtomicStack<Node, &Node::next>;
  class ReaderWord;
  class PendingNodes;

  bool noReadersInEpoch(uint64_t parity);
  void gatherPending();

  std::atomic<uint64_t> version_{0};
  std::atomic<uint64_t> orphanReader_{0};  // of a thread that ended while it read
  ThreadLocal<ReaderWord, detail::ThreadCachedTag> readers_;

  ThreadLocal<PendingNodes, detail::ThreadCachedTag> pending_;
  Nodes orphans_;  // of threads that ended

  std::mutex advancing_;
  Node* queues_[2] = {};                                          // retired in this epoch, and in the last
  detail::OncePer advanceGate_{std::chrono::milliseconds(3200)};  // for retirements
};

// A read section for the scope.
class RcuReader {
 public:
  RcuReader() { rcu_domain::shared().enterReader(); }
  RcuReader(const RcuReader&) = delete;
  RcuReader& operator=(const RcuReader&) = delete;
  ~RcuReader() { rcu_domain::shared().exitReader(); }
};

}  // namespace tavrin
