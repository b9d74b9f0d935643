#pragma once

#include <utility>

namespace tavrin::fibers {

class Fiber;

// Runs fibers on one thread. No loop for them exists yet, so no manager can be made and no code runs on a fiber.
class FiberManager {
 public:
  FiberManager() = delete;

  // The calling thread's slot; null where the thread runs no fibers.
  static FiberManager*& getCurrentFiberManager() noexcept {
    static constinit thread_local FiberManager* current = nullptr;
    return current;
  }
  // The fiber that runs now; null on the thread's main stack.
  Fiber* activeFiber() const noexcept { return activeFiber_; }

 private:
  Fiber* activeFiber_;
};

// Whether the caller runs on a fiber.
inline bool onFiber() noexcept {
  FiberManager* manager = FiberManager::getCurrentFiberManager();
  return manager && manager->activeFiber();
}

// Runs the function on the thread's main stack, where stack space is plenty, and hands back what it returns or throws.
template <typename F>
decltype(auto) runInMainContext(F&& function) {
  return std::forward<F>(function)();
}

}  // namespace tavrin::fibers
