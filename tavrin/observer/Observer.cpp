/*
 * Ends a callback's calls and breaks the ownership cycle between its context and its core.
 */
#include "tavrin/observer/Observer.h"

namespace tavrin::observer {

void CallbackHandle::cancel() {
  // Emptying the handle first makes a repeated cancel(), such as the destructor's, do nothing.
  auto context = std::exchange(context_, nullptr);
  if (!context) return;
  std::shared_ptr<observer_detail::Core> core;  // released after the lock
  std::lock_guard lock(context->mutex);
  context->cancelled = true;
  core = std::move(context->core);
}

}  // namespace tavrin::observer
