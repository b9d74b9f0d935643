#pragma once

#include <cstddef>
#include <unordered_map>
#include <unordered_set>

namespace tavrin::detail {

// The cache slots that hold the address of one thread's object, and the lifetimes that keep them valid. A slot becomes
// null when its last lifetime is released, or when the object, and these maps with it, goes. One thread uses them.
class PtrKeyedMaps {
 public:
  using CacheSlot = void*;

  PtrKeyedMaps() = default;
  PtrKeyedMaps(const PtrKeyedMaps&) = delete;
  PtrKeyedMaps& operator=(const PtrKeyedMaps&) = delete;
  ~PtrKeyedMaps() {
    for (const auto& [slot, count] : slotCounts_) *slot = nullptr;
  }

  void track(const void* lifetime, CacheSlot& slot, void* object) {
    size_t& count = slotCounts_[&slot];
    if (lifetimes_[lifetime].insert(&slot).second) ++count;
    slot = object;
  }

  void release(const void* lifetime) {
    const auto entry = lifetimes_.extract(lifetime);
    if (entry.empty()) return;
    for (CacheSlot* slot : entry.mapped()) {
      const auto counted = slotCounts_.find(slot);
      if (--counted->second != 0) continue;
      slotCounts_.erase(counted);
      *slot = nullptr;
    }
  }

 private:
  std::unordered_map<CacheSlot*, size_t> slotCounts_;  // by how many lifetimes
  std::unordered_map<const void*, std::unordered_set<CacheSlot*>> lifetimes_;
};

}  // namespace tavrin::detail
