/*
 * Publishes a pointer in the holder's hazard record, then confirms that the source still has it.
 */
#pragma once

#include "tavrin/detail/FullFence.h"
#include "tavrin/synchronization/Hazptr.h"

namespace tavrin {

template <typename T>
T* HazptrHolder::protect(const std::atomic<T*>& source) {
  T* object = source.load(std::memory_order_relaxed);
  while (true) {
    record_->hazard.store(static_cast<const HazptrObj*>(object), std::memory_order_release);
    // Without the fence the second load could come before the hazard is visible, and a pass could
    // miss it.
    detail::fullFence();
    T* again = source.load(std::memory_order_acquire);
    if (again == object) return object;
    object = again;
  }
}

}  // namespace tavrin
