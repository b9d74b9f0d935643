#include "tavrin/synchronization/TLRefCount.h"

#include <thread>
#include <vector>

#include "tavrin/ScopeGuard.h"
#include "tavrin/detail/FullFence.h"
#include "tavrin/synchronization/Spin.h"

namespace tavrin {
namespace {
// What a change of a thread's own counter answers: nobody knows the sum, but it isn't zero.
constexpr int64_t kSomeReferences = 42;
}  // namespace

// Changed by its thread alone. A switch reads it, and so learns of every change that was made before the mode changed:
// of the two fences, one comes first.
class TLRefCount::LocalRefCount {
 public:
  explicit LocalRefCount(TLRefCount& owner) : owner_(owner) {
    std::lock_guard lock(owner.globalMutex_);
    counts_ = owner.mode_.load(std::memory_order_relaxed) == Mode::Local;
    if (counts_) owner.uncollected_.fetch_add(1, std::memory_order_relaxed);
  }
  // Also when the thread ends.
  ~LocalRefCount() { collect(); }

  bool update(int change) {
    if (owner_.mode_.load(std::memory_order_acquire) != Mode::Local) return false;
    updating_.store(true, std::memory_order_relaxed);
    auto done = makeGuard([this] { updating_.store(false, std::memory_order_release); });
    const int64_t count = count_.load(std::memory_order_relaxed) + change;
    count_.store(count, std::memory_order_release);
    detail::fullFence();
    if (owner_.mode_.load(std::memory_order_acquire) == Mode::Local) return true;
    // Collected already? Then with this change or without it.
    std::lock_guard lock(mutex_);
    return counts_ || collectedCount_ == count;
  }

  void collect() {
    std::lock_guard lock(mutex_);
    if (!counts_) return;
    collectedCount_ = count_.load(std::memory_order_acquire);
    counts_ = false;
    owner_.globalCount_.fetch_add(collectedCount_, std::memory_order_relaxed);
    // The owner may be gone after this.
    owner_.uncollected_.fetch_sub(1, std::memory_order_release);
  }
  // A thread in update() may still look at this counter and its owner.
  void waitForUpdate() const {
    for (detail::Patience patience; updating_.load(std::memory_order_acquire);) patience.pause();
  }

 private:
  TLRefCount& owner_;
  std::atomic<int64_t> count_{0};
  std::atomic<bool> updating_{false};
  std::mutex mutex_;
  bool counts_;  // false: its value was added to the global count
  int64_t collectedCount_ = 0;
};

TLRefCount::TLRefCount() : threadCounts_([this] { return LocalRefCount(*this); }) {}

TLRefCount::~TLRefCount() {
  // A thread that ends right now may still be adding its counter to the global one.
  if (mode_.load(std::memory_order_acquire) == Mode::Local) switchToGlobal();
}

bool TLRefCount::updateLocal(int change) {
  return mode_.load(std::memory_order_acquire) == Mode::Local && threadCounts_->update(change);
}

void TLRefCount::waitForSwitch() {
  if (mode_.load(std::memory_order_acquire) == Mode::Collecting) std::lock_guard lock(globalMutex_);
}

int64_t TLRefCount::increment() {
  if (updateLocal(1)) return kSomeReferences;
  waitForSwitch();
  int64_t count = globalCount_.load(std::memory_order_acquire);
  while (count != 0 && !globalCount_.compare_exchange_weak(count, count + 1, std::memory_order_acq_rel)) {
  }
  return count == 0 ? 0 : count + 1;
}

int64_t TLRefCount::decrement() {
  if (updateLocal(-1)) return kSomeReferences;
  waitForSwitch();
  return globalCount_.fetch_sub(1, std::memory_order_acq_rel) - 1;
}

void TLRefCount::switchToGlobal(std::span<TLRefCount* const> counts) {
  std::vector<std::unique_lock<std::mutex>> locks;
  locks.reserve(counts.size());
  for (TLRefCount* count : counts) {
    locks.emplace_back(count->globalMutex_);
    count->mode_.store(Mode::Collecting, std::memory_order_release);
  }
  detail::fullFence();
  for (TLRefCount* count : counts) count->collectLocalCounts();
}

void TLRefCount::collectLocalCounts() {
  // Again for the counters of threads that begin or end meanwhile: they are in no list for a moment.
  while (uncollected_.load(std::memory_order_acquire) != 0) {
    for (LocalRefCount& local : threadCounts_.accessAllThreads()) {
      local.collect();
      local.waitForUpdate();
    }
    std::this_thread::yield();
  }
  mode_.store(Mode::Global, std::memory_order_release);
}

}  // namespace tavrin
