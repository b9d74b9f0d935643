#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>

#include "tavrin/synchronization/Hazptr.h"

namespace tavrin {

// Owns the records that protect objects and the objects that were retired. There is one, and it outlives every thread:
// what is still retired when the process ends stays where it is, since other threads may be reading it.
//
// Retired objects wait in lists. A pass takes the lists, then looks at all records, and reclaims what none of them
// names. The retiring thread runs it once enough objects wait, or some wait for long enough.
class HazptrDomain {
 public:
  static HazptrDomain& shared() noexcept;

  constexpr HazptrDomain() = default;
  HazptrDomain(const HazptrDomain&) = delete;
  HazptrDomain& operator=(const HazptrDomain&) = delete;

  // A chain through nextAvailable.
  HazptrRec* acquireRecords(uint8_t count);
  void releaseRecord(HazptrRec* record) noexcept;

  void pushRetired(HazptrObjList list) noexcept;
  // Reclaims the objects with this tag, and waits for those that another thread's pass holds.
  void cleanupCohortTag(uintptr_t tag) noexcept;
  // A pass at once, whatever waits.
  void reclaimUnprotected() noexcept;

  int recordCount() const noexcept { return recordCount_.load(std::memory_order_relaxed); }

 private:
  static constexpr int kShards = 8;

  // Pushing needs no lock. Whoever takes objects of a tagged list away keeps it locked until each is back or in the
  // hands of its cohort, so that a cohort that ends can find them all.
  struct TaggedList {
    HazptrObj::Stack objects;
    std::mutex taking;
  };

  static int shardOf(uintptr_t key) noexcept;
  static void push(HazptrObj::Stack& stack, const HazptrObjList& list) noexcept;
  int takeCountOverThreshold() noexcept;
  int takeCountWhenDue() noexcept;
  void checkThresholdAndReclaim() noexcept;
  void invokeReclamationInExecutor(int count);
  void doReclamation(int count) noexcept;
  bool reclaimOnce(int& count) noexcept;

  std::atomic<HazptrRec*> records_{nullptr};
  std::atomic<uintptr_t> available_{0};  // bit 0: locked
  std::atomic<int> recordCount_{0};
  std::array<HazptrObj::Stack, kShards> untagged_{};
  std::array<TaggedList, kShards> tagged_{};
  std::atomic<int> retiredCount_{0};  // may be negative for a moment
  std::atomic<int64_t> dueTime_{0};   // steady clock, ns
  std::atomic<int> executorBacklog_{0};
};

}  // namespace tavrin
