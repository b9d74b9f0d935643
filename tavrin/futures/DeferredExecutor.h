#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "tavrin/Executor.h"
#include "tavrin/Function.h"

namespace tavrin::futures::detail {

// Stands in for an executor that the consumer has not chosen yet. It keeps the one function that waits for it, and
// hands on what comes later.
class DeferredExecutor {
 public:
  // Gets the executor it runs on.
  using Task = Function<void(Executor::KeepAlive&&)>;
  struct Release {
    void operator()(DeferredExecutor* executor) const noexcept { executor->release(); }
  };
  using Reference = std::unique_ptr<DeferredExecutor, Release>;

  static Reference create() { return Reference(new DeferredExecutor()); }
  Reference acquire() noexcept {
    references_.fetch_add(1, std::memory_order_relaxed);
    return Reference(this);
  }

  // Producer's side. The task runs here and now when the executor is the completing one; but not on a fiber, whose
  // stack would not last for many tasks one inside another.
  void addFrom(Executor::KeepAlive&& completing, Task task);

  // Consumer's side: one of these, once. A waiting task goes to the executor, or is dropped unrun.
  void setExecutor(Executor::KeepAlive executor);
  void detach() noexcept;

  // Others that learn the same decision.
  void setNestedExecutors(std::vector<Reference> nested) { nested_ = std::move(nested); }

  // Null before setExecutor().
  Executor* executorPointer() const noexcept { return executor_.get(); }

 private:
  enum State : uint32_t { Empty, HasFunction, HasExecutor, Detached };

  DeferredExecutor() = default;
  ~DeferredExecutor() = default;
  void release() noexcept {
    if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
  }

  std::atomic<State> state_{Empty};
  Task task_;                      // whoever leaves HasFunction takes it
  Executor::KeepAlive executor_;   // written before HasExecutor
  std::vector<Reference> nested_;  // consumer's side only
  std::atomic<size_t> references_{1};
};

// Adds a task that gets a keep-alive of its own. The given one must last until the call returns: the task may be done
// and gone before add() is.
template <typename Task>
void addToExecutor(const Executor::KeepAlive& executor, Task task) {
  executor->add([executor = Executor::KeepAlive(executor), task = std::move(task)]() mutable {
    // What the task holds goes with its call, however long the executor keeps the function.
    Task running = std::move(task);
    running(std::move(executor));
  });
}

// Where a core's continuation runs: nowhere in particular, on an executor, or on one still to be chosen.
class ExecutorOrDeferred {
 public:
  ExecutorOrDeferred() = default;
  explicit ExecutorOrDeferred(Executor::KeepAlive executor) noexcept : executor_(std::move(executor)) {}
  explicit ExecutorOrDeferred(DeferredExecutor::Reference deferred) noexcept : deferred_(std::move(deferred)) {}

  bool hasExecutor() const noexcept { return executor_ || deferred_; }
  Executor::KeepAlive& executor() noexcept { return executor_; }
  DeferredExecutor* deferred() const noexcept { return deferred_.get(); }
  DeferredExecutor::Reference stealDeferred() noexcept { return std::move(deferred_); }

 private:
  // At most one is set.
  Executor::KeepAlive executor_;
  DeferredExecutor::Reference deferred_;
};

}  // namespace tavrin::futures::detail
