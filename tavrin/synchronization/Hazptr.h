#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

#include "tavrin/Executor.h"
#include "tavrin/detail/AtomicStack.h"

// Hazard pointers: readers use an object without a lock or a count, while writers replace it. The writer retires the
// old object; it is deleted once no reader protects it.
namespace tavrin {

class HazptrDomain;
class HazptrObjCohort;
class HazptrObjList;

struct alignas(64) HazptrRec {
  std::atomic<const void*> hazard{nullptr};
  HazptrRec* next = nullptr;
  HazptrRec* nextAvailable = nullptr;
};

// First base of what can be retired.
class HazptrObj {
 public:
  using Reclaim = void (*)(HazptrObj* object, HazptrObjList& children);

  HazptrObj() noexcept : next_(this) {}
  HazptrObj(const HazptrObj&) noexcept : HazptrObj() {}
  HazptrObj& operator=(const HazptrObj&) noexcept { return *this; }

  // The object leaves the owner's hands: `reclaim` frees it when it is safe. Retiring twice ends the process.
  void retire(Reclaim reclaim);
  void retireToCohort(HazptrObjCohort& cohort, Reclaim reclaim);
  // Tagged objects are reclaimed by their cohort alone, at the latest when the cohort goes.
  void setCohort(HazptrObjCohort* cohort, bool tagged);

 private:
  friend class HazptrDomain;
  friend class HazptrObjCohort;
  friend class HazptrObjList;
  static constexpr uintptr_t kTagged = 1;

  void prepareRetire();
  HazptrObjCohort* cohort() const { return reinterpret_cast<HazptrObjCohort*>(cohortTag_ & ~kTagged); }

  Reclaim reclaim_ = nullptr;
  HazptrObj* next_;
  uintptr_t cohortTag_ = 0;

  using Stack = detail::AtomicStack<HazptrObj, &HazptrObj::next_>;
};

// Retired objects on their way from one owner to the next, and the place where a reclaim function puts the children of
// its object: they are then retired in turn. Owns nothing.
class HazptrObjList {
 public:
  HazptrObjList() = default;

  // Retires an object, which `reclaim` will free.
  void push(HazptrObj* object, HazptrObj::Reclaim reclaim) noexcept;

  bool empty() const noexcept { return head_ == nullptr; }

 private:
  friend class HazptrDomain;
  friend class HazptrObjCohort;
  friend class HazptrObj;
  // Takes a chain over.
  explicit HazptrObjList(HazptrObj* chain) noexcept;
  void link(HazptrObj& object) noexcept;
  // Reclaims all of them and then their children, until there are none.
  void reclaimAll() noexcept;

  HazptrObj* head_ = nullptr;
  HazptrObj* tail_ = nullptr;
  int count_ = 0;
};

// Derive from HazptrObjBase<T> to have `delete` as the way to reclaim.
template <typename T>
class HazptrObjBase : public HazptrObj {
 public:
  using HazptrObj::retire;
  void retire() {
    HazptrObj::retire([](HazptrObj* object, HazptrObjList&) { delete static_cast<T*>(object); });
  }
};

// Objects of one owner, handed to the domain in batches. When the owner goes, nobody may read any of them still: the
// cohort reclaims those it has and all tagged ones, protected or not.
class HazptrObjCohort {
 public:
  HazptrObjCohort() = default;
  HazptrObjCohort(const HazptrObjCohort&) = delete;
  HazptrObjCohort& operator=(const HazptrObjCohort&) = delete;
  ~HazptrObjCohort();

  // What the destructor does. Objects retired later are reclaimed at once.
  void shutdownAndReclaim();

 private:
  friend class HazptrDomain;
  friend class HazptrObj;
  static constexpr int kBatch = 20;

  void push(HazptrObj* object) noexcept;
  void reclaimSafe() noexcept;

  HazptrObj::Stack retired_;
  std::atomic<int> count_{0};
  std::atomic<bool> active_{true};
  std::atomic<bool> pushedToDomainTagged_{false};
  HazptrObj::Stack safe_;  // what the domain found unprotected
};

// Protects one object at a time, for the thread that holds it. One that was moved from can only be assigned to.
class HazptrHolder {
 public:
  HazptrHolder();
  HazptrHolder(HazptrHolder&& other) noexcept : record_(std::exchange(other.record_, nullptr)) {}
  HazptrHolder& operator=(HazptrHolder&& other) noexcept {
    std::swap(record_, other.record_);
    return *this;
  }
  ~HazptrHolder();

  // What the source points to, safe to use until reset or the holder's end. May be null.
  template <typename T>
  T* protect(const std::atomic<T*>& source);
  void reset() noexcept { record_->hazard.store(nullptr, std::memory_order_release); }

 private:
  HazptrRec* record_;
};

}  // namespace tavrin

#include "tavrin/synchronization/Hazptr-inl.h"
