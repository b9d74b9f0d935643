#pragma once

#include <sys/types.h>

#include "tavrin/Function.h"

namespace tavrin::detail {

// What locks and per-process state need around a fork: `prepare` runs before it, the last registration first, then
// `parent` or `child` in the respective process, the first registration first. They run only for forks made through
// runFork(), not for programs that are started.
//
// A prepare that can't get its lock answers false: those that ran are undone through `parent`, and all begin again.
// Any of the three may be empty; none may throw, or add or remove handlers.
class AtFork {
 public:
  // The handle names the registration for its removal; null when it stays. Throws std::invalid_argument when the handle
  // is taken.
  static void addHandlers(const void* handle, Function<bool()> prepare, Function<void()> parent,
                          Function<void()> child);
  // Throws std::out_of_range for an unknown handle. Null does nothing.
  static void removeHandlers(const void* handle);
  static bool contains(const void* handle);

  // Calls `fork`, which answers as fork() does, and returns its answer. Inside another runFork() of the same thread it
  // runs no handlers.
  static pid_t runFork(Function<pid_t()> fork);
};

}  // namespace tavrin::detail
