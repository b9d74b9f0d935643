/*
 * Hides value() without overriding it: through a reference to std::optional, an empty object still
 * throws std::bad_optional_access, and operator* isn't checked here either.
 */
#pragma once

#include <optional>

#include "tavrin/Exceptions.h"

namespace tavrin {

// std::optional whose value() throws OptionalEmptyException.
template <typename T>
class Optional : public std::optional<T> {
 public:
  using std::optional<T>::optional;

  T& value() & { return check(), **this; }
  const T& value() const& { return check(), **this; }
  T&& value() && { return check(), *std::move(*this); }

 private:
  void check() const {
    if (!this->has_value()) throwException<OptionalEmptyException>();
  }
};

}  // namespace tavrin
