#pragma once

#include <array>
#include <atomic>

namespace tavrin::detail {

// Functions that are called with every new T, in the order in which they came. For the whole process, never removed.
template <typename T>
class ConstructorCallbackList {
 public:
  using Callback = void (*)(T*);

  // Any thread. False when all places are taken.
  static bool add(Callback callback) {
    for (auto& place : callbacks_) {
      Callback empty = nullptr;
      if (place.compare_exchange_strong(empty, callback, std::memory_order_release)) return true;
    }
    return false;
  }
  static void run(T* object) {
    for (const auto& place : callbacks_) {
      const Callback callback = place.load(std::memory_order_acquire);
      if (!callback) return;
      callback(object);
    }
  }

 private:
  static constinit inline std::array<std::atomic<Callback>, 4> callbacks_{};
};

}  // namespace tavrin::detail
