/*
 * Hands hazard records to holders and carries retired objects to where they are reclaimed. Holders
 * draw records from a small per-thread cache that falls back on the shared domain. A retired
 * object goes straight to the domain, or first to its cohort, which passes on batches and reclaims
 * what the domain gives back as unprotected. While retired, an object is linked through next_;
 * before that, next_ points to the object itself, which is how a second retirement is noticed.
 */
#include "tavrin/synchronization/Hazptr.h"

#include "tavrin/detail/SafeAssert.h"
#include "tavrin/portability/Threads.h"
#include "tavrin/synchronization/HazptrDomain.h"

namespace tavrin {
namespace {

// Free records that the thread keeps for its next holders.
class RecordCache {
 public:
  static HazptrRec* take() {
    HazptrRec* record = free_;
    if (!record) return HazptrDomain::shared().acquireRecords(1);
    free_ = record->nextAvailable;
    --count_;
    return record;
  }

  static void give(HazptrRec* record) noexcept {
    if (count_ == limit_) {
      // No room: the cache is full, or not open yet (limit 0). It opens at the first give, but
      // only if the thread's end can empty it; after close() records go straight back to the
      // domain.
      if (limit_ != 0 || closed_ || !closeAtThreadExit()) return HazptrDomain::shared().releaseRecord(record);
      limit_ = kLimit;
    }
    record->hazard.store(nullptr, std::memory_order_release);
    record->nextAvailable = free_;
    free_ = record;
    ++count_;
  }

 private:
  // With a key, since the first holder may come when the thread's native thread-locals are gone: in the destructor of a
  // ThreadLocal. Holders may also still come and go after close().
  static bool closeAtThreadExit() noexcept {
    struct Key {
      Key() : valid(portability::pthread_key_create(&key, close) == 0) {}
      portability::pthread_key_t key;
      bool valid;
    };
    static const Key exit;
    // The value must not be null, since a key's destructor is skipped for null; the address of the
    // key object serves.
    return exit.valid && portability::pthread_setspecific(exit.key, &exit) == 0;
  }
  static void close(void*) noexcept {
    closed_ = true;
    limit_ = count_ = 0;
    while (HazptrRec* record = std::exchange(free_, free_ ? free_->nextAvailable : nullptr)) {
      HazptrDomain::shared().releaseRecord(record);
    }
  }

  static constexpr int kLimit = 8;
  static inline constinit thread_local HazptrRec* free_ = nullptr;
  static inline constinit thread_local int count_ = 0;
  static inline constinit thread_local int limit_ = 0;
  static inline constinit thread_local bool closed_ = false;
};

}  // namespace

HazptrHolder::HazptrHolder() : record_(RecordCache::take()) {}

HazptrHolder::~HazptrHolder() {
  if (record_) RecordCache::give(record_);
}

void HazptrObj::prepareRetire() {
  TAVRIN_SAFE_CHECK(next_ == this,
                    "an object was retired twice, or destroyed before: ", reinterpret_cast<uintptr_t>(this),
                    " with next ", reinterpret_cast<uintptr_t>(next_));
  next_ = nullptr;
}

void HazptrObj::retire(Reclaim reclaim) {
  if (HazptrObjCohort* own = cohort()) return retireToCohort(*own, reclaim);
  HazptrObjList list;
  list.push(this, reclaim);
  HazptrDomain::shared().pushRetired(list);
}

void HazptrObj::retireToCohort(HazptrObjCohort& cohort, Reclaim reclaim) {
  prepareRetire();
  reclaim_ = reclaim;
  cohort.push(this);
}

void HazptrObj::setCohort(HazptrObjCohort* cohort, bool tagged) {
  // Alignment leaves the pointer's low bit free for the tag.
  cohortTag_ = cohort ? reinterpret_cast<uintptr_t>(cohort) | (tagged ? kTagged : 0) : 0;
}

void HazptrObjList::push(HazptrObj* object, HazptrObj::Reclaim reclaim) noexcept {
  object->prepareRetire();
  object->reclaim_ = reclaim;
  link(*object);
}

HazptrObjList::HazptrObjList(HazptrObj* chain) noexcept {
  HazptrObj::Stack::forEach(chain, [this](HazptrObj& object) { link(object); });
}

void HazptrObjList::link(HazptrObj& object) noexcept {
  object.next_ = head_;
  head_ = &object;
  if (!tail_) tail_ = &object;
  ++count_;
}

// The list is emptied before each round, so that reclaim functions can put children into it for
// the next one. Deep structures thus need no recursion.
void HazptrObjList::reclaimAll() noexcept {
  while (HazptrObj* chain = head_) {
    *this = {};
    HazptrObj::Stack::forEach(chain, [this](HazptrObj& object) { object.reclaim_(&object, *this); });
  }
}

HazptrObjCohort::~HazptrObjCohort() {
  if (active_.load(std::memory_order_relaxed)) shutdownAndReclaim();
}

void HazptrObjCohort::push(HazptrObj* object) noexcept {
  if (!active_.load(std::memory_order_acquire)) {
    HazptrObjList alone;
    alone.link(*object);
    return alone.reclaimAll();
  }
  retired_.push(object);
  int count = count_.fetch_add(1, std::memory_order_relaxed) + 1;
  // The thread that brings the count from 20 or more to 0 takes the batch. One that loses the
  // exchange sees the new count, and leaves if that is below 20.
  while (count >= kBatch && !count_.compare_exchange_weak(count, 0, std::memory_order_relaxed)) {
  }
  if (count >= kBatch) {
    HazptrObjList batch(retired_.takeAll());
    if (batch.head_ && (batch.head_->cohortTag_ & HazptrObj::kTagged)) {
      pushedToDomainTagged_.store(true, std::memory_order_relaxed);
    }
    HazptrDomain::shared().pushRetired(batch);
  }
  if (!safe_.empty()) reclaimSafe();
}

void HazptrObjCohort::reclaimSafe() noexcept {
  HazptrObjList children;
  HazptrObj::Stack::forEach(safe_.takeAll(), [&](HazptrObj& object) { object.reclaim_(&object, children); });
  if (active_.load(std::memory_order_acquire)) {
    HazptrDomain::shared().pushRetired(children);
  } else {
    children.reclaimAll();
  }
}

// The order matters. Clearing active_ makes later retirements and children reclaim at once. The
// tag cleanup then waits for a pass that may still be adding to safe_, so safe_ must be emptied
// after it.
void HazptrObjCohort::shutdownAndReclaim() {
  active_.store(false, std::memory_order_release);
  if (pushedToDomainTagged_.load(std::memory_order_relaxed)) {
    HazptrDomain::shared().cleanupCohortTag(reinterpret_cast<uintptr_t>(this) | HazptrObj::kTagged);
  }
  reclaimSafe();
  HazptrObjList(retired_.takeAll()).reclaimAll();
}

}  // namespace tavrin
