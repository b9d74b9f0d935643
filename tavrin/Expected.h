#pragma once

#include <type_traits>
#include <utility>
#include <variant>

#include "tavrin/Exceptions.h"
#include "tavrin/Unit.h"

namespace tavrin {

template <typename E>
struct Unexpected {
  E error;
};

template <typename E>
Unexpected<std::decay_t<E>> makeUnexpected(E&& error) {
  return {std::forward<E>(error)};
}

// A value or an error. Reading the wrong one throws BadExpectedAccess: with the error in place of the value (when it can
// be copied), without one otherwise. Empty only when default-constructed, or when an assignment threw.
template <typename T, typename E>
class Expected {
 public:
  using value_type = T;
  using error_type = E;

  Expected() = default;
  template <typename U = T>
  requires(std::is_convertible_v<U&&, T> && !std::is_same_v<std::remove_cvref_t<U>, Expected>) Expected(U&& value)
      : state_(std::in_place_index<1>, std::forward<U>(value)) {}
  template <typename U>
  requires std::is_convertible_v<U&&, E> Expected(Unexpected<U> error)
      : state_(std::in_place_index<2>, std::move(error.error)) {}
  Expected(const Expected&) = default;
  Expected(Expected&&) = default;
  Expected& operator=(const Expected&) = default;
  Expected& operator=(Expected&&) = default;
  // Not trivial, so that small ones are returned in memory: packing one into registers takes longer than most parsing.
  ~Expected() {}

  bool hasValue() const noexcept { return state_.index() == 1; }
  bool hasError() const noexcept { return state_.index() == 2; }
  explicit operator bool() const noexcept { return hasValue(); }

  T& value() & { return requireValue(), *std::get_if<1>(&state_); }
  const T& value() const& { return requireValue(), *std::get_if<1>(&state_); }
  T&& value() && { return requireValue(), std::move(*std::get_if<1>(&state_)); }
  E& error() & { return requireError(), *std::get_if<2>(&state_); }
  const E& error() const& { return requireError(), *std::get_if<2>(&state_); }
  E&& error() && { return requireError(), std::move(*std::get_if<2>(&state_)); }

  T& operator*() & { return value(); }
  const T& operator*() const& { return value(); }
  T&& operator*() && { return std::move(*this).value(); }
  T* operator->() { return &value(); }
  const T* operator->() const { return &value(); }

  template <typename U>
  T valueOr(U&& otherwise) const& {
    return hasValue() ? **this : static_cast<T>(std::forward<U>(otherwise));
  }

 private:
  void requireValue() const {
    if (hasValue()) [[likely]]
      return;
    if constexpr (std::is_copy_constructible_v<E>) {
      if (hasError()) throwException<BadExpectedAccess<E>>(*std::get_if<2>(&state_));
    }
    throwException<BadExpectedAccess<void>>();
  }
  void requireError() const {
    if (!hasError()) throwException<BadExpectedAccess<void>>();
  }

  std::variant<std::monostate, T, E> state_;
};

}  // namespace tavrin
