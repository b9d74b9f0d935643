#pragma once

#include <mutex>
#include <utility>

#include "tavrin/synchronization/ReadWriteMutex.h"

namespace tavrin::detail {

inline constinit thread_local bool loggerBusy = false;

// Locks and allocators log too. What they say inside such a scope isn't delivered: it would wait for this thread.
class BusyScope {
 public:
  BusyScope() = default;
  BusyScope(const BusyScope&) = delete;
  BusyScope& operator=(const BusyScope&) = delete;
  ~BusyScope() { loggerBusy = outer_; }

 private:
  const bool outer_ = std::exchange(loggerBusy, true);
};

// Holds the lock of a database's categories.
template <typename Hold>
class CategoriesLock {
 public:
  explicit CategoriesLock(ReadWriteMutex& mutex) : hold_(mutex) {}

 private:
  BusyScope busy_;
  Hold hold_;
};
using ExclusiveCategories = CategoriesLock<std::lock_guard<ReadWriteMutex>>;
using SharedCategories = CategoriesLock<SharedHolder<>>;

}  // namespace tavrin::detail
