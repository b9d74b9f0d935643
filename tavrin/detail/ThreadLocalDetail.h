#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "tavrin/Function.h"
#include "tavrin/detail/IntrusiveList.h"
#include "tavrin/detail/StaticSingletonManager.h"
#include "tavrin/synchronization/ReadWriteMutex.h"

// The machinery under ThreadLocal. Each tag has a registry that numbers its ThreadLocals. A thread that uses a tag has
// an entry there: an array with its objects, by number. Other threads reach an object through its slot, which stands in
// the set of its number.
//
// Locks, outermost first: fork lock, a set's lock, registry mutex. No deleter runs under any of them.
namespace tavrin {

enum class TLPDestructionMode { THIS_THREAD, ALL_THREADS };

namespace threadlocal_detail {

class StaticMetaBase;
struct ThreadEntry;

constexpr uint32_t kNoId = UINT32_MAX;

struct Slot : detail::ListHook<> {
  explicit Slot(ThreadEntry& thread) : thread(&thread) {}
  void dispose(TLPDestructionMode mode) noexcept {
    if (object) deleter(object, mode);
  }

  void* object = nullptr;
  Function<void(void*, TLPDestructionMode)> deleter;
  ThreadEntry* thread;
};

struct Element {
  void* object;
  Slot* slot;
};

struct ThreadEntry {
  // Changed by the thread itself, under the registry mutex. Others change elements under that mutex.
  Element* elements;
  size_t capacity;

  StaticMetaBase* registry;
  ThreadEntry** current;  // the thread's pointer to this entry
  ThreadEntry* next;      // of the same thread
  uint64_t osThreadId;
};

// What a thread has before its first use of a tag, so that reading needs no test for it.
inline constinit ThreadEntry noEntry{};

struct EntrySet {
  ReadWriteMutex lock;
  detail::IntrusiveList<Slot> slots;
};

class StaticMetaBase {
 public:
  StaticMetaBase();
  StaticMetaBase(const StaticMetaBase&) = delete;
  StaticMetaBase& operator=(const StaticMetaBase&) = delete;

  // Replaces the calling thread's object. When it throws, nothing changed and the new object is still the caller's.
  void installElement(std::atomic<uint32_t>& id, ThreadEntry*& current, void* object,
                      Function<void(void*, TLPDestructionMode)> deleter);
  // Destroys every thread's object and gives the number back.
  void destroyEntry(std::atomic<uint32_t>& id) noexcept;

  uint32_t assignEntryId(std::atomic<uint32_t>& id);
  EntrySet& entrySet(uint32_t id);
  // Held shared by whoever changes or walks a set.
  ReadWriteMutex& forkLock() { return forkLock_; }

 private:
  static void onThreadExit(void* firstEntry);
  static ThreadEntry& createThreadEntry(StaticMetaBase& registry, ThreadEntry*& current);
  void reserveElementArray(ThreadEntry& entry, uint32_t id);
  bool disposeElements(ThreadEntry& entry) noexcept;
  void keepOnlyThisThread() noexcept;

  ReadWriteMutex forkLock_;
  std::mutex mutex_;
  uint32_t nextId_ = 1;
  std::vector<uint32_t> freeIds_;
  // Block k holds the sets of the ids from 2^k on; they never move.
  std::array<std::atomic<EntrySet*>, 32> sets_{};
};

template <typename Tag>
class StaticMeta : public StaticMetaBase {
 public:
  static StaticMeta& instance() { return detail::StaticSingletonManagerWithRtti::create<StaticMeta>(); }

  static inline constinit thread_local ThreadEntry* current = &noEntry;
};

}  // namespace threadlocal_detail
}  // namespace tavrin
