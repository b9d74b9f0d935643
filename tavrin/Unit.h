#pragma once

namespace tavrin {

// The value of an operation that has nothing to tell.
struct Unit {
  friend constexpr bool operator==(Unit, Unit) { return true; }
};

}  // namespace tavrin
