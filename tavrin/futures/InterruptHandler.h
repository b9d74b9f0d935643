#pragma once

#include <atomic>
#include <cstddef>
#include <type_traits>
#include <utility>

#include "tavrin/ExceptionWrapper.h"

namespace tavrin::futures::detail {

// What a producer does when its consumers ask it to give up. The cores of a chain share one.
class InterruptHandler {
 public:
  virtual ~InterruptHandler() = default;

  void acquire() noexcept { references_.fetch_add(1, std::memory_order_relaxed); }
  void release() noexcept {
    if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
  }

  // Acts once, whichever core is interrupted first.
  void handle(const exception_wrapper& reason) {
    if (claim()) run(exception_wrapper(reason));
  }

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

}  // namespace tavrin::futures::detail
