#pragma once

#include <atomic>
#include <deque>
#include <stdexcept>
#include <utility>

#include "tavrin/Executor.h"

namespace tavrin {

// For tests: an executor that counts its keep-alives, and does with functions what its kind says.
class TestExecutor : public Executor {
 public:
  enum Kind { Queue, Inline, Throw, InlineThenThrow };
  explicit TestExecutor(Kind kind) : kind_(kind) {}

  void add(Function<void()> function) override {
    if (kind_ == Throw) throw std::runtime_error("no room");
    if (kind_ == Inline) return function();
    if (kind_ == InlineThenThrow) {
      function();
      throw std::runtime_error("no room");
    }
    functions_.push_back(std::move(function));
  }
  bool keepAliveAcquire() noexcept override { return ++keepAlives; }
  void keepAliveRelease() noexcept override { --keepAlives; }

  // Queue only, which one thread at a time uses.
  void drain() {
    while (!functions_.empty()) {
      auto function = std::move(functions_.front());
      functions_.pop_front();
      function();
    }
  }

  std::atomic<int> keepAlives{0};

 private:
  const Kind kind_;
  std::deque<Function<void()>> functions_;
};

}  // namespace tavrin
