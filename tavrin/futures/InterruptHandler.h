#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <mutex>
#include <type_traits>
#include <utility>

#include "tavrin/ExceptionWrapper.h"

namespace tavrin::futures::detail {

class InterruptRelay;

// What a producer does when its consumers ask it to give up. The cores of a chain share one.
class InterruptHandler {
 public:
  struct Release {
    void operator()(InterruptHandler* handler) const noexcept { handler->release(); }
  };
  using Reference = std::unique_ptr<InterruptHandler, Release>;

  virtual ~InterruptHandler() = default;

  void acquire() noexcept { references_.fetch_add(1, std::memory_order_relaxed); }
  void release() noexcept {
    if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
  }

  // Acts once, whichever core is interrupted first.
  void handle(const exception_wrapper& reason) {
    if (claim()) run(exception_wrapper(reason));
  }
  // Itself where it is one; else null.
  virtual InterruptRelay* relay() noexcept { return nullptr; }

 protected:
  // True once. Whoever else may take from it what it acts on asks first.
  bool claim() noexcept { return !used_.exchange(true); }

 private:
  // Called after claim().
  virtual void run(exception_wrapper reason) = 0;

  std::atomic<size_t> references_{1};
  std::atomic<bool> used_{false};
};

template <typename F>
class InterruptHandlerImpl final : public InterruptHandler {
 public:
  template <typename G>
  explicit InterruptHandlerImpl(G&& function) : function_(std::forward<G>(function)) {}

 private:
  // What the function holds goes with the call, not with the last core.
  void run(exception_wrapper reason) override {
    F function = std::move(function_);
    function(std::move(reason));
  }

  F function_;
};

// For a chained function that may return a future: the producer changes then, and the chain behind it, which may be
// there already, answers through this. Whoever is the producer after an interrupt hears of it too.
class InterruptRelay final : public InterruptHandler {
 public:
  // Null: there is no producer, or it has no handler yet.
  explicit InterruptRelay(Reference producer) noexcept : producer_(std::move(producer)) {}

  void setProducer(Reference producer) {
    setProducerFrom([&] { return std::move(producer); });
  }
  // The function answers the producer. Where it shows this relay to others, they can set only later ones.
  // It runs under the lock, and must not ask any relay.
  template <typename F>
  void setProducerFrom(F&& function) {
    Reference producer;
    exception_wrapper reason;
    {
      std::lock_guard lock(mutex_);
      producer = function();
      producer_.swap(producer);
      reason = reason_;
    }
    if (reason) tellProducer(reason);
  }
  // Empty before an interrupt.
  exception_wrapper reason() {
    std::lock_guard lock(mutex_);
    return reason_;
  }
  InterruptRelay* relay() noexcept override { return this; }

 private:
  void run(exception_wrapper reason) override {
    {
      std::lock_guard lock(mutex_);
      reason_ = reason;
    }
    tellProducer(reason);
  }
  // A handler hears only the first of several calls.
  void tellProducer(const exception_wrapper& reason) {
    Reference producer;
    {
      std::lock_guard lock(mutex_);
      if (!producer_) return;
      producer_->acquire();
      producer.reset(producer_.get());
    }
    producer->handle(reason);
  }

  std::mutex mutex_;
  Reference producer_;        // guarded by mutex_
  exception_wrapper reason_;  // guarded by mutex_
};

}  // namespace tavrin::futures::detail
