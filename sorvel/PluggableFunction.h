#pragma once

#include <atomic>
#include <utility>

namespace sorvel::detail {

// A function of the library that a process may put its own in place of. Called like a function.
template <typename Signature>
class PluggableFunction;

template <typename R, typename... Args>
class PluggableFunction<R(Args...)> {
 public:
  using Function = R (*)(Args...);

  // The name must live as long. The usual default gives a value made of nothing.
  constexpr explicit PluggableFunction(const char* name, Function byDefault = &giveNothing)
      : default_(byDefault), name_(name) {}
  PluggableFunction(const PluggableFunction&) = delete;
  PluggableFunction& operator=(const PluggableFunction&) = delete;

  R operator()(Args... args) {
    Function function = installed_.load(std::memory_order_acquire);
    if (!function) [[unlikely]]
      function = loadPluggableFunction(*this);
    return function(std::forward<Args>(args)...);
  }
  // False when the slot was used, or filled, already: its function stays for good.
  bool install(Function function) {
    Function empty = nullptr;
    return installed_.compare_exchange_strong(empty, function);
  }
  const char* name() const { return name_; }

  // What the slot holds, which is the default from now on if it held nothing.
  friend Function loadPluggableFunction(PluggableFunction& slot) {
    slot.install(slot.default_);
    return slot.installed_.load(std::memory_order_acquire);
  }

 private:
  static R giveNothing(Args...) { return R(); }

  std::atomic<Function> installed_{nullptr};
  Function default_;
  const char* name_;
};

}  // namespace sorvel::detail
