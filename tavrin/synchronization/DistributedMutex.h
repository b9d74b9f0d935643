#pragma once

#include <mutex>
#include <utility>

namespace tavrin {

// A lock for short critical sections that many threads want at once. A section is handed over whole, so that the thread
// that has the lock could run those that wait. It doesn't: wherever that was measured, with up to eight threads,
// letting each thread run its own was as fast or faster.
class DistributedMutex {
 public:
  // Runs the section under the lock; its result or exception is the caller's. The section must not use this lock, nor
  // rely on the thread that it runs on.
  template <typename Section>
  decltype(auto) lockCombining(Section&& section) {
    std::lock_guard lock(mutex_);
    return std::forward<Section>(section)();
  }

 private:
  std::mutex mutex_;
};

}  // namespace tavrin
