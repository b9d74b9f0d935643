#pragma once

#include <atomic>
#include <utility>

namespace tavrin::fibers {

// Objects that any thread hands to one thread, linked through a member of theirs.
template <typename T, T* T::*next>
class RemoteStack {
 public:
  bool empty() const noexcept { return !head_.load(std::memory_order_acquire); }

  // Any thread. True when the stack was empty. The object may be gone when this returns.
  bool push(T& object) noexcept {
    T* head = head_.load(std::memory_order_relaxed);
    do {
      object.*next = head;
    } while (!head_.compare_exchange_weak(head, &object, std::memory_order_acq_rel, std::memory_order_relaxed));
    return !head;
  }

  // Takes all out and gives them to the function, the oldest first. It may destroy them.
  template <typename Use>
  void takeAll(Use&& use) {
    T* newestFirst = empty() ? nullptr : head_.exchange(nullptr, std::memory_order_acquire);
    T* oldestFirst = nullptr;
    while (newestFirst) {
      T* object = std::exchange(newestFirst, newestFirst->*next);
      object->*next = std::exchange(oldestFirst, object);
    }
    while (oldestFirst) use(*std::exchange(oldestFirst, oldestFirst->*next));
  }

 private:
  std::atomic<T*> head_{nullptr};
};

}  // namespace tavrin::fibers
