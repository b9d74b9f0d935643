#pragma once

#include "tavrin/Executor.h"

namespace tavrin {

// The flag tavrin_hazptr_use_executor.
bool hazptrUseExecutor() noexcept;

namespace detail {

// Runs tasks on the thread that adds them, but never one inside another: reclaimed objects may retire more.
class HazptrDefaultExecutor : public InlineLikeExecutor {
 public:
  void add(Function<void()> task) override;
};

Executor::KeepAlive hazptrDefaultExecutor();

}  // namespace detail
}  // namespace tavrin
