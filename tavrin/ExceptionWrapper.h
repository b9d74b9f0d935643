#pragma once

#include <exception>
#include <type_traits>
#include <utility>

#include "tavrin/Exceptions.h"

namespace tavrin {

// An exception as a value, or none. Copies share the exception object.
class exception_wrapper {
 public:
  exception_wrapper() noexcept = default;
  explicit exception_wrapper(std::exception_ptr exception) noexcept : exception_(std::move(exception)) {}
  template <typename E>
  requires(!std::is_same_v<std::decay_t<E>, exception_wrapper> &&
           !std::is_same_v<std::decay_t<E>, std::exception_ptr>) explicit exception_wrapper(E&& exception)
      : exception_(std::make_exception_ptr(std::forward<E>(exception))) {}

  // The exception being handled; only inside a catch block.
  static exception_wrapper current() noexcept { return exception_wrapper(std::current_exception()); }

  explicit operator bool() const noexcept { return exception_ != nullptr; }
  void reset() noexcept { exception_ = nullptr; }
  const std::exception_ptr& exceptionPtr() const noexcept { return exception_; }

  // The held object as an E, which may be a base of its type; null when it is none.
  template <typename E>
  E* get() const noexcept {
    return static_cast<E*>(exceptionPtrObjectAs(exception_, &typeid(E)));
  }
  template <typename E>
  bool is() const noexcept {
    return get<E>() != nullptr;
  }

  // Ends the process on an empty wrapper.
  [[noreturn]] void throw_exception() const {
    if (!exception_) onEmptyUse("throw_exception");
    std::rethrow_exception(exception_);
  }

  // Calls the first handler whose one argument, (const) E&, the held exception can be caught as; a handler that takes
  // const exception_wrapper& gets everything. Throws the exception when no handler fits.
  template <typename... Handlers>
  void handle(Handlers&&... handlers) const {
    if (!exception_) onEmptyUse("handle");
    if (!(tryHandler(handlers) || ...)) throw_exception();
  }

  // "Type: what()", the type alone where there is no what(), nothing when empty.
  basic_tvstring describe() const;
  basic_tvstring whatInto() const { return describe(); }

 private:
  [[noreturn]] static void onEmptyUse(const char* operation);

  template <typename R, typename C, typename A>
  static A argumentOf(R (C::*)(A) const);
  template <typename R, typename C, typename A>
  static A argumentOf(R (C::*)(A));

  template <typename Handler>
  bool tryHandler(Handler& handler) const {
    using E = std::remove_cvref_t<decltype(argumentOf(&Handler::operator()))>;
    if constexpr (std::is_same_v<E, exception_wrapper>) {
      handler(*this);
      return true;
    } else {
      auto* exception = get<E>();
      if (exception) handler(*exception);
      return exception != nullptr;
    }
  }

  std::exception_ptr exception_;
};

template <typename E, typename... Args>
exception_wrapper makeExceptionWrapper(Args&&... args) {
  return exception_wrapper(E(std::forward<Args>(args)...));
}

}  // namespace tavrin
