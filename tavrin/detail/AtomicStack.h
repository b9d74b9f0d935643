#pragma once

#include <atomic>
#include <utility>

namespace tavrin::detail {

// A stack through its elements' own links. Any thread may push, and any may take all there is. It owns nothing.
template <typename T, T* T::*next>
class AtomicStack {
 public:
  constexpr AtomicStack() = default;

  // Both answer whether the stack was empty. The elements may be gone when they return.
  bool push(T* element) noexcept { return push(element, element); }
  // A chain, whose last element's link is overwritten.
  bool push(T* first, T* last) noexcept {
    T* head = head_.load(std::memory_order_relaxed);
    do {
      last->*next = head;
    } while (!head_.compare_exchange_weak(head, first, std::memory_order_release, std::memory_order_relaxed));
    return !head;
  }

  // The chain, the newest first.
  T* takeAll() noexcept { return head_.exchange(nullptr, std::memory_order_acquire); }
  // The chain, the oldest first.
  T* takeAllOldestFirst() noexcept {
    T* oldestFirst = nullptr;
    if (!empty()) forEach(takeAll(), [&](T& element) { element.*next = std::exchange(oldestFirst, &element); });
    return oldestFirst;
  }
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
