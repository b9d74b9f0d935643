#pragma once

#include <type_traits>
#include <utility>

namespace tavrin {

// Runs an action when the scope ends, unless dismissed. Made by makeGuard(). The action must not throw: the process
// ends when it does.
class ScopeGuard {
 public:
  void dismiss() noexcept { active_ = false; }

 protected:
  ScopeGuard() = default;
  ScopeGuard(ScopeGuard&& other) noexcept : active_(std::exchange(other.active_, false)) {}
  ScopeGuard& operator=(ScopeGuard&&) = delete;

  // Only inside a catch block: tells on standard error what happened and ends the process with that exception.
  [[noreturn]] static void terminateOnCallbackThrow() noexcept;

  bool active_ = true;
};

namespace detail {

template <typename Action>
class [[nodiscard]] ScopedAction : public ScopeGuard {
 public:
  explicit ScopedAction(Action action) : action_(std::move(action)) {}
  ScopedAction(ScopedAction&&) = default;
  ~ScopedAction() {
    if (!active_) return;
    try {
      action_();
    } catch (...) {
      terminateOnCallbackThrow();
    }
  }

 private:
  Action action_;
};

}  // namespace detail

template <typename Action>
detail::ScopedAction<std::decay_t<Action>> makeGuard(Action&& action) {
  return detail::ScopedAction<std::decay_t<Action>>(std::forward<Action>(action));
}

}  // namespace tavrin
