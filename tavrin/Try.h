/*
 * Holds the outcome of a call so that it can be passed on and looked at later. captureTry() runs a
 * function and stores what it returns or throws; value() then gives the value back or throws the
 * stored exception again. The general form keeps its state in the index of a variant (0 nothing, 1
 * value, 2 exception), while the void form needs just a flag and the exception. Accessors check
 * the state before they touch the contents.
 */
#pragma once

#include <stdexcept>
#include <type_traits>
#include <utility>
#include <variant>

#include "tavrin/ExceptionWrapper.h"
#include "tavrin/Unit.h"

namespace tavrin {

class TryException : public std::logic_error {
 public:
  using std::logic_error::logic_error;
};

class UsingUninitializedTry : public TryException {
 public:
  UsingUninitializedTry() : TryException("Using uninitialized try") {}
};

// The outcome of an operation: a value, an exception, or nothing yet.
// Reading the value throws the exception held, or UsingUninitializedTry when there is nothing.
template <typename T>
class Try {
 public:
  using element_type = T;

  Try() = default;
  // Leaves out Try itself, so that copies and moves go to their own constructors even where T can
  // be made from anything, and exception_wrapper, which means a failure here.
  template <typename U = T>
  requires(std::is_constructible_v<T, U&&> && !std::is_same_v<std::remove_cvref_t<U>, Try> &&
           !std::is_same_v<std::remove_cvref_t<U>, exception_wrapper>) explicit Try(U&& value)
      : contents_(std::in_place_index<1>, std::forward<U>(value)) {}
  explicit Try(exception_wrapper exception) noexcept : contents_(std::in_place_index<2>, std::move(exception)) {}

  bool hasValue() const noexcept { return contents_.index() == 1; }
  bool hasException() const noexcept { return contents_.index() == 2; }
  template <typename E>
  bool hasException() const noexcept {
    // The index is checked first, so get_if() can't return null.
    return hasException() && std::get_if<2>(&contents_)->template is<E>();
  }

  // The comma makes the check run first; it throws unless a value is held, so the pointer isn't
  // null.
  T& value() & { return requireValue(), *std::get_if<1>(&contents_); }
  const T& value() const& { return requireValue(), *std::get_if<1>(&contents_); }
  T&& value() && { return requireValue(), std::move(*std::get_if<1>(&contents_)); }
  T& operator*() & { return value(); }
  const T& operator*() const& { return value(); }
  T&& operator*() && { return std::move(*this).value(); }
  T* operator->() { return &value(); }
  const T* operator->() const { return &value(); }

  // Throws TryException when there is none.
  exception_wrapper& exception() & { return requireException(), *std::get_if<2>(&contents_); }
  const exception_wrapper& exception() const& { return requireException(), *std::get_if<2>(&contents_); }
  exception_wrapper&& exception() && { return requireException(), std::move(*std::get_if<2>(&contents_)); }

  template <typename... Args>
  T& emplace(Args&&... args) {
    // Drops the old contents first. If T's constructor then throws, the Try has neither a value
    // nor an exception. The arguments must not refer to the old value.
    contents_.template emplace<0>();
    return contents_.template emplace<1>(std::forward<Args>(args)...);
  }
  // Taken by value, so an exception copied or moved out of this same Try outlives the clearing
  // below.
  void emplaceException(exception_wrapper exception) noexcept {
    contents_.template emplace<0>();
    contents_.template emplace<2>(std::move(exception));
  }

 private:
  void requireValue() const {
    if (hasValue()) [[likely]]
      return;
    // Gets past this line only with nothing held, which includes a variant left without contents
    // by a constructor that threw.
    if (hasException()) std::get_if<2>(&contents_)->throw_exception();
    throwException<UsingUninitializedTry>();
  }
  void requireException() const {
    if (!hasException()) throwException<TryException>("Try does not contain an exception");
  }

  std::variant<std::monostate, T, exception_wrapper> contents_;
};

// Success or an exception. Default-constructed: success.
template <>
class Try<void> {
 public:
  using element_type = void;

  Try() = default;
  explicit Try(exception_wrapper exception) noexcept : failed_(true), exception_(std::move(exception)) {}

  bool hasValue() const noexcept { return !failed_; }
  bool hasException() const noexcept { return failed_; }
  template <typename E>
  bool hasException() const noexcept {
    return failed_ && exception_.is<E>();
  }
  void value() const {
    if (failed_) exception_.throw_exception();
  }
  exception_wrapper& exception() & { return requireException(), exception_; }
  const exception_wrapper& exception() const& { return requireException(), exception_; }

 private:
  void requireException() const {
    if (!failed_) throwException<TryException>("Try does not contain an exception");
  }

  // Kept apart from the wrapper: a Try made from an exception_wrapper counts as failed without a
  // look at what it holds.
  bool failed_ = false;
  exception_wrapper exception_;
};

// What the function returns, or the exception it throws.
template <typename F>
auto captureTry(F&& function) -> Try<std::invoke_result_t<F>> {
  using Result = std::invoke_result_t<F>;
  try {
    // A default-made Try<void> is a success, whereas a default-made Try of another type holds
    // nothing and must be filled.
    if constexpr (std::is_void_v<Result>) {
      std::forward<F>(function)();
      return Try<void>();
    } else {
      // Also where the result is an exception_wrapper: it is a value here.
      Try<Result> outcome;
      // Inside the try block, so what the move of the result into the Try throws is caught as
      // well.
      outcome.emplace(std::forward<F>(function)());
      return outcome;
    }
  } catch (...) {
    return Try<Result>(exception_wrapper::current());
  }
}

}  // namespace tavrin
