#pragma once

#include <atomic>
#include <utility>

namespace tavrin::detail {

// A stack through its elements' own links. Any thread may push, and any may take all there is. It owns nothing.
template <typename T, T* T::*next>
class AtomicStack {
 public:
  constexpr AtomicStack() = default;

  void push(T* element) noexcept { push(element, element); }
  // A chain, whose last element's link is overwritten.
  void push(T* first, T* last) noexcept {
    last->*next = head_.load(std::memory_order_relaxed);
    while (!head_.compare_exchange_weak(last->*next, first, std::memory_order_release, std::memory_order_relaxed)) {
    }
  }

  // The chain, the newest first.
  T* takeAll() noexcept { return head_.exchange(nullptr, std::memory_order_acquire); }
  bool empty() const noexcept { return !head_.load(std::memory_order_relaxed); }

  // The function may free the element, or put it elsewhere.
  template <typename Use>
  static void forEach(T* chain, Use&& use) {
    while (chain) use(*std::exchange(chain, chain->*next));
  }

 private:
  std::atomic<T*> head_{nullptr};
};

}  // namespace tavrin::detail
