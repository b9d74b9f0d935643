#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <span>

#include "tavrin/ThreadLocal.h"

namespace tavrin {

// A reference count for what is referenced often and released rarely. Each thread counts for itself, so that threads
// don't disturb each other, but nobody can see the sum reach zero. Therefore the owner switches to one counter for all,
// once, before it gives its own reference back.
//
// Starts at 1, for the owner.
class TLRefCount {
 public:
  TLRefCount();
  TLRefCount(const TLRefCount&) = delete;
  TLRefCount& operator=(const TLRefCount&) = delete;
  ~TLRefCount();

  // 0 when the count is zero, and then it stays so. Otherwise some positive number.
  [[nodiscard]] int64_t increment();
  // 0 when that was the last reference.
  [[nodiscard]] int64_t decrement();

  void switchToGlobal() {
    TLRefCount* self = this;
    switchToGlobal({&self, 1});
  }
  // Several at once, which waits for the other threads only once.
  static void switchToGlobal(std::span<TLRefCount* const> counts);

 private:
  enum class Mode { Local, Collecting, Global };
  class LocalRefCount;

  bool updateLocal(int change);
  void waitForSwitch();
  void collectLocalCounts();

  std::atomic<Mode> mode_{Mode::Local};
  std::atomic<int64_t> globalCount_{1};
  std::atomic<int> uncollected_{0};  // threads' counters that are not yet part of the global one
  std::mutex globalMutex_;           // held by a switch
  ThreadLocal<LocalRefCount, TLRefCount> threadCounts_;
};

}  // namespace tavrin
