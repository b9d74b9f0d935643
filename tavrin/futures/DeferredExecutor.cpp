/*
 * Settles the race between a producer with a function to run and a consumer that picks an executor
 * or walks away. One atomic state decides it: the side that changes it first leaves behind a
 * function, an executor or a refusal, and the other side finds that and finishes the job.
 */
#include "tavrin/futures/DeferredExecutor.h"

#include <utility>

#include "tavrin/fibers/FiberManager.h"
#include "tavrin/futures/Core.h"

namespace tavrin::futures::detail {

void DeferredExecutor::addFrom(Executor::KeepAlive&& completing, Task task) {
  State state = state_.load(std::memory_order_acquire);
  if (state == Empty) {
    task_ = std::move(task);
    if (state_.compare_exchange_strong(state, HasFunction)) return;
    // The consumer decided meanwhile. The failed exchange has put its decision in state, and the
    // task comes back to be handled below.
    task = std::move(task_);
  }
  if (state == Detached) return;
  if (state != HasExecutor) unexpectedState("DeferredExecutor::addFrom", state);
  if (completing.get() == executor_.get() && !fibers::onFiber()) {
    task(std::move(completing));
  } else {
    addToExecutor(Executor::KeepAlive(executor_), std::move(task));
  }
}

void DeferredExecutor::setExecutor(Executor::KeepAlive executor) {
  for (auto& nested : std::exchange(nested_, {})) nested->setExecutor(executor);
  State state = state_.load(std::memory_order_acquire);
  if (state != Empty && state != HasFunction) unexpectedState("DeferredExecutor::setExecutor", state);
  // Written before the exchange, since a producer that sees HasExecutor reads it at once.
  executor_ = std::move(executor);
  if (state == Empty && state_.compare_exchange_strong(state, HasExecutor)) return;
  if (state != HasFunction || !state_.compare_exchange_strong(state, HasExecutor)) {
    unexpectedState("DeferredExecutor::setExecutor", state);
  }
  addToExecutor(Executor::KeepAlive(executor_), std::move(task_));
}

void DeferredExecutor::detach() noexcept {
  for (auto& nested : std::exchange(nested_, {})) nested->detach();
  State state = Empty;
  if (state_.compare_exchange_strong(state, Detached)) return;
  if (state != HasFunction || !state_.compare_exchange_strong(state, Detached)) {
    unexpectedState("DeferredExecutor::detach", state);
  }
  task_ = nullptr;
}

}  // namespace tavrin::futures::detail
