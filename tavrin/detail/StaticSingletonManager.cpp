/*
 * Keeps one map for the process from a type key to its instance, and fills the caches in the
 * callers' records. The map's mutex covers only the search, while each entry has a mutex of its
 * own for the construction, so a constructor can request other instances.
 */
#include "tavrin/detail/StaticSingletonManager.h"

#include <cstddef>
#include <functional>
#include <map>
#include <mutex>
#include <new>
#include <typeindex>

#include "tavrin/detail/ReentrantAllocator.h"

namespace tavrin::detail {
namespace {

struct Entry {
  std::atomic<void*> instance{nullptr};
  std::mutex creation;
};

// Its own memory comes past the heap: an allocator may have statics here.
struct Manager {
  using Node = std::pair<const std::type_index, Entry>;

  std::mutex mutex;
  std::map<std::type_index, Entry, std::less<>, reentrant_allocator<Node>> entries{reentrant_allocator<Node>(16, 12)};
};

// Built in static storage by placement new, so no destructor runs at exit and late callers still
// find the map.
Manager& manager() {
  alignas(Manager) static std::byte storage[sizeof(Manager)];
  static Manager& instance = *new (storage) Manager;
  return instance;
}

}  // namespace

void* StaticSingletonManagerWithRtti::getOrCreate(TypeRecord& record) {
  Entry* entry;
  {
    std::lock_guard lock(manager().mutex);
    // Entries are never erased and map nodes don't move, so the pointer stays valid after the
    // unlock.
    entry = &manager().entries[*record.key];
  }
  void* instance = entry->instance.load(std::memory_order_acquire);
  if (!instance) {
    std::lock_guard lock(entry->creation);
    // Another thread may have finished while this one waited for the mutex. If make() throws, the
    // instance stays null and the next caller tries again.
    instance = entry->instance.load(std::memory_order_relaxed);
    if (!instance) entry->instance.store(instance = record.make(), std::memory_order_release);
  }
  record.cache.store(instance, std::memory_order_release);
  return instance;
}

// An exception from the constructor ends the process here.
void* StaticSingletonManagerWithRtti::getOrCreateNoexcept(TypeRecord& record) noexcept { return getOrCreate(record); }

void* StaticSingletonManagerWithRtti::lookup(TypeRecord& record) {
  std::lock_guard lock(manager().mutex);
  auto found = manager().entries.find(*record.key);
  if (found == manager().entries.end()) return nullptr;
  // An entry can exist without an instance, while its constructor runs or after it threw.
  void* instance = found->second.instance.load(std::memory_order_acquire);
  if (instance) record.cache.store(instance, std::memory_order_release);
  return instance;
}

}  // namespace tavrin::detail
