/*
 * Keeps the hazard records and the retired objects, and decides when a pass reclaims. Retiring
 * splices objects into a shard, adds to a shared count, and starts a pass, through the executor or
 * directly, when the count reaches a threshold or the period is over. The pass takes the lists,
 * snapshots the hazards, frees unprotected untagged objects and hands unprotected tagged ones to
 * their cohort. Whoever swaps the count to zero carries it as a balance and adds the remainder
 * back. Objects must be unlinked before they are retired, and taken off the lists before the
 * hazards are read.
 */
#include "tavrin/synchronization/HazptrDomain.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <vector>

#include "tavrin/Flags.h"
#include "tavrin/detail/FullFence.h"
#include "tavrin/detail/RateLimit.h"
#include "tavrin/hash/Mix.h"
#include "tavrin/logging/Log.h"
#include "tavrin/synchronization/HazptrExecutor.h"

TAVRIN_DEFINE_bool(tavrin_hazptr_use_executor, true, "Use an executor for hazptr asynchronous reclamation");

namespace tavrin {
namespace {

constexpr int kThreshold = 1000;
constexpr int64_t kSyncPeriod = 2'000'000'000;
constexpr uintptr_t kLocked = 1;

// The addresses that readers use right now.
class Hazards {
 public:
  explicit Hazards(const HazptrRec* records) {
    // Records are only ever added to this list, so it can be walked without a lock.
    for (; records; records = records->next) {
      if (const void* hazard = records->hazard.load(std::memory_order_acquire)) addresses_.push_back(hazard);
    }
    std::sort(addresses_.begin(), addresses_.end());
  }
  bool contains(const void* address) const { return std::binary_search(addresses_.begin(), addresses_.end(), address); }

 private:
  std::vector<const void*> addresses_;
};

int64_t steadyNanoseconds() { return std::chrono::steady_clock::now().time_since_epoch().count(); }

}  // namespace

bool hazptrUseExecutor() noexcept { return FLAGS_tavrin_hazptr_use_executor; }

HazptrDomain& HazptrDomain::shared() noexcept {
  // Never destroyed: threads may still retire objects while the process exits.
  static constinit union Storage {
    constexpr Storage() : domain() {}
    constexpr ~Storage() {}
    HazptrDomain domain;
  } storage;
  return storage.domain;
}

// Takes records from the free list under its lock bit, then allocates the shortfall. With two free
// and three asked for, the walk ends with count at 1, so one is new. Without the bit, another
// thread could change the list between the read of nextAvailable and the exchange.
HazptrRec* HazptrDomain::acquireRecords(uint8_t count) {
  HazptrRec* chain = nullptr;
  uintptr_t head = available_.load(std::memory_order_acquire);
  while (head && count) {
    if (head & kLocked) {
      std::this_thread::yield();
      head = available_.load(std::memory_order_acquire);
    } else if (available_.compare_exchange_weak(head, head | kLocked, std::memory_order_acquire)) {
      chain = reinterpret_cast<HazptrRec*>(head);
      HazptrRec* last = chain;
      while (--count && last->nextAvailable) last = last->nextAvailable;
      HazptrRec* rest = std::exchange(last->nextAvailable, nullptr);
      available_.store(reinterpret_cast<uintptr_t>(rest), std::memory_order_release);
      break;
    }
  }
  for (; count; --count) {
    auto* record = new HazptrRec;
    record->next = records_.load(std::memory_order_relaxed);
    while (!records_.compare_exchange_weak(record->next, record, std::memory_order_release)) {
    }
    recordCount_.fetch_add(1, std::memory_order_relaxed);
    record->nextAvailable = chain;
    chain = record;
  }
  return chain;
}

void HazptrDomain::releaseRecord(HazptrRec* record) noexcept {
  record->hazard.store(nullptr, std::memory_order_release);
  uintptr_t head = available_.load(std::memory_order_relaxed);
  while (true) {
    // A record pushed while the bit is set would be lost when acquireRecords stores the rest of
    // the list.
    if (head & kLocked) {
      std::this_thread::yield();
      head = available_.load(std::memory_order_relaxed);
      continue;
    }
    record->nextAvailable = reinterpret_cast<HazptrRec*>(head);
    if (available_.compare_exchange_weak(head, reinterpret_cast<uintptr_t>(record), std::memory_order_release)) return;
  }
}

int HazptrDomain::shardOf(uintptr_t key) noexcept { return static_cast<int>((hash::fnv1a64(key) >> 8) % kShards); }

void HazptrDomain::push(HazptrObj::Stack& stack, const HazptrObjList& list) noexcept {
  if (!list.empty()) stack.push(list.head_, list.tail_);
}

void HazptrDomain::pushRetired(HazptrObjList list) noexcept {
  if (list.empty()) return;
  // The caller has unlinked the objects; a reader that still finds one has published it by now.
  detail::fullFence();
  // The first object's tag decides for the whole list. Tagged lists are sharded by tag, so that a
  // cohort's cleanup searches a single shard; untagged ones may lie in any, as a pass takes them
  // all.
  uintptr_t tag = list.head_->cohortTag_;
  if (tag & HazptrObj::kTagged) {
    push(tagged_[shardOf(tag)].objects, list);
  } else {
    push(untagged_[shardOf(reinterpret_cast<uintptr_t>(list.head_))], list);
  }
  // Pushed before counted, so a pass may subtract these objects first and drive the count below
  // zero.
  retiredCount_.fetch_add(list.count_, std::memory_order_release);
  checkThresholdAndReclaim();
}

int HazptrDomain::takeCountOverThreshold() noexcept {
  int count = retiredCount_.load(std::memory_order_acquire);
  // A record protects at most one object, so at twice the record count about half can be freed.
  // 700 records give a threshold of 1400, 300 the floor of 1000.
  while (count >= std::max(kThreshold, 2 * recordCount())) {
    if (retiredCount_.compare_exchange_weak(count, 0, std::memory_order_acq_rel)) {
      dueTime_.store(steadyNanoseconds() + kSyncPeriod, std::memory_order_relaxed);
      return count;
    }
  }
  return 0;
}

int HazptrDomain::takeCountWhenDue() noexcept {
  int64_t now = steadyNanoseconds();
  int64_t due = dueTime_.load(std::memory_order_acquire);
  // Of the threads that find the time due, one wins the exchange and moves it on; the others go
  // their way.
  if (now < due || !dueTime_.compare_exchange_strong(due, now + kSyncPeriod, std::memory_order_acq_rel)) return 0;
  int count = retiredCount_.exchange(0, std::memory_order_acq_rel);
  if (count >= 0) return count;
  // A pass was quicker to take objects off than their owner was to count them.
  retiredCount_.fetch_add(count, std::memory_order_release);
  return 0;
}

void HazptrDomain::checkThresholdAndReclaim() noexcept {
  int count = takeCountOverThreshold();
  if (!count) count = takeCountWhenDue();
  if (!count) return;
  if (hazptrUseExecutor()) {
    invokeReclamationInExecutor(count);
  } else {
    doReclamation(count);
  }
}

void HazptrDomain::invokeReclamationInExecutor(int count) {
  // Counts the requests since a task last began, as each task sets it back to 0.
  int backlog = executorBacklog_.fetch_add(1, std::memory_order_relaxed);
  detail::hazptrDefaultExecutor()->add([this, count] {
    executorBacklog_.store(0, std::memory_order_relaxed);
    doReclamation(count);
  });
  static detail::OneIn warning(10000);
  if (backlog > 9 && warning.open()) {
    TAVRIN_LOG(WARNING) << backlog << " request backlog for hazptr asynchronous reclamation executor";
  }
}

void HazptrDomain::reclaimUnprotected() noexcept {
  doReclamation(retiredCount_.exchange(0, std::memory_order_acq_rel));
}

// The count is a balance. From 1000, freeing 990 and finding 4 children leaves 14, which goes back
// to retiredCount_. If the next round starts from 0 and frees those 4, it adds -4, and the 10
// protected objects stay counted.
void HazptrDomain::doReclamation(int count) noexcept {
  while (true) {
    bool again = reclaimOnce(count);
    if (count) retiredCount_.fetch_add(count, std::memory_order_release);
    count = takeCountOverThreshold();
    if (!count && !again) return;
  }
}

// Subtracts what it reclaims from the count. True when there is something new to look at: the children of what was
// reclaimed, or what was retired meanwhile.
bool HazptrDomain::reclaimOnce(int& count) noexcept {
  std::array<HazptrObj*, kShards> untagged;
  std::array<HazptrObj*, kShards> tagged{};
  bool any = false;
  for (int shard = 0; shard < kShards; ++shard) {
    untagged[shard] = untagged_[shard].takeAll();
    TaggedList& list = tagged_[shard];
    // A list that another thread holds is skipped, and its objects stay for a later pass. If
    // objects are taken, the lock is kept until the loop below has placed each of them.
    if (!list.objects.empty() && list.taking.try_lock()) {
      tagged[shard] = list.objects.takeAll();
      if (!tagged[shard]) list.taking.unlock();
    }
    any = any || untagged[shard] || tagged[shard];
  }
  if (!any) return false;

  // Works with the fence in protect(): either the hazard is seen here, or the reader's second load
  // finds the object unlinked and tries again.
  detail::fullFence();
  const Hazards hazards(records_.load(std::memory_order_acquire));
  for (int shard = 0; shard < kShards; ++shard) {
    if (!tagged[shard]) continue;
    HazptrObjList kept;
    HazptrObj::Stack::forEach(tagged[shard], [&](HazptrObj& object) {
      if (hazards.contains(&object)) return kept.link(object);
      // The cohort can't go away here: its shutdown waits in cleanupCohortTag for the lock that
      // this pass holds.
      object.cohort()->safe_.push(&object);
      --count;
    });
    push(tagged_[shard].objects, kept);
    tagged_[shard].taking.unlock();
  }

  HazptrObjList kept;
  HazptrObjList children;
  for (HazptrObj* list : untagged) {
    HazptrObj::Stack::forEach(list, [&](HazptrObj& object) {
      if (hazards.contains(&object)) return kept.link(object);
      object.reclaim_(&object, children);
      --count;
    });
  }
  // Asked before the kept objects go back. Otherwise one protected object would make doReclamation
  // spin until its reader is done.
  bool again = !children.empty();
  for (const HazptrObj::Stack& stack : untagged_) again = again || !stack.empty();
  count += children.count_;
  push(untagged_[0], kept);
  push(untagged_[0], children);
  return again;
}

void HazptrDomain::cleanupCohortTag(uintptr_t tag) noexcept {
  int shard = shardOf(tag);
  TaggedList& list = tagged_[shard];
  HazptrObjList mine;
  HazptrObjList others;
  {
    std::lock_guard lock(list.taking);
    HazptrObj::Stack::forEach(list.objects.takeAll(),
                              [&](HazptrObj& object) { (object.cohortTag_ == tag ? mine : others).link(object); });
    // Put back under the lock, so that another cohort of this shard finds its objects when it
    // ends.
    push(list.objects, others);
  }
  retiredCount_.fetch_sub(mine.count_, std::memory_order_release);
  static detail::OneIn warning(10000);
  int total = mine.count_ + others.count_;
  if (total > 100000 && warning.open()) {
    TAVRIN_LOG(WARNING) << "Hazptr retired list too large: ftag=" << tag << " shard=" << shard << " count=" << total;
  }
  // Runs after the unlock, as a reclaim function may end another cohort of this shard, which would
  // need the same lock.
  mine.reclaimAll();
}

}  // namespace tavrin
