/*
 * Keeps the objects of thread-local variables in an array per thread, indexed by the variable's
 * id, and links their slots into a set per id. A thread that ends walks its array, and a variable
 * that is destroyed walks its set; whichever takes the slot disposes of the object. Locks are
 * taken in the order fork lock, set lock, registry mutex, and destructors run with none of them
 * held. After a fork the child drops the slots of the other threads from the sets.
 */
#include "tavrin/detail/ThreadLocalDetail.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "tavrin/Exceptions.h"
#include "tavrin/detail/AtFork.h"
#include "tavrin/portability/Threads.h"

namespace tavrin::threadlocal_detail {
namespace {

// The calling thread's entries, of all tags. One key for all of them: the end of the thread then handles them together,
// however often their destructors make new objects under other tags.
constinit thread_local ThreadEntry* threadEntries = nullptr;

// The key is made on the first call, with that call's function, so all callers must pass the same
// one. When creation throws, the next call tries again.
pthread_key_t exitKey(void (*onExit)(void*)) {
  static const pthread_key_t key = [&] {
    pthread_key_t created;
    if (int error = portability::pthread_key_create(&created, onExit)) {
      throwSystemErrorWithCode(error, "pthread_key_create failed");
    }
    return created;
  }();
  return key;
}

// The slot last: a thread that finds it gone may free the whole array.
void clearElement(Element& element) {
  element.object = nullptr;
  std::atomic_ref(element.slot).store(nullptr, std::memory_order_release);
}

}  // namespace

StaticMetaBase::StaticMetaBase() {
  exitKey(&onThreadExit);
  detail::AtFork::addHandlers(
      this,
      [this] {
        // The set locks are only taken here under a shared hold of the fork lock, so holding it
        // exclusively means that no set is half changed when the process forks.
        if (!forkLock_.try_lock()) return false;
        mutex_.lock();
        return true;
      },
      [this] {
        mutex_.unlock();
        forkLock_.unlock();
      },
      [this] {
        mutex_.unlock();
        keepOnlyThisThread();
        forkLock_.unlock();
      });
}

uint32_t StaticMetaBase::assignEntryId(std::atomic<uint32_t>& word) {
  std::lock_guard lock(mutex_);
  // Looked up again under the mutex, since another thread may have assigned the id meanwhile.
  uint32_t id = word.load(std::memory_order_relaxed);
  if (id != kNoId) return id;
  if (freeIds_.empty()) {
    // Room to give back every id, and its set: destroying a ThreadLocal must not fail.
    if (freeIds_.capacity() < nextId_) freeIds_.reserve(2 * nextId_);
    // Makes the set before the id is counted, so that a failed allocation leaves the id unused.
    entrySet(nextId_);
    id = nextId_++;
  } else {
    id = freeIds_.back();
    freeIds_.pop_back();
  }
  word.store(id, std::memory_order_release);
  return id;
}

// Block n holds the sets of the ids from 2^n to 2^(n+1) - 1: id 5 has bit width 3, so it is at
// index 1 of block 2. Blocks never move, which keeps references to sets valid while others are
// added. The id must not be 0.
EntrySet& StaticMetaBase::entrySet(uint32_t id) {
  int block = std::bit_width(id) - 1;
  uint32_t first = uint32_t{1} << block;
  EntrySet* sets = sets_[block].load(std::memory_order_acquire);
  if (!sets) {
    auto created = std::make_unique<EntrySet[]>(first);
    // The loser of a race gets the winner's block in the pointer and frees its own.
    if (sets_[block].compare_exchange_strong(sets, created.get(), std::memory_order_acq_rel)) sets = created.release();
  }
  return sets[id - first];
}

ThreadEntry& StaticMetaBase::createThreadEntry(StaticMetaBase& registry, ThreadEntry*& current) {
  auto entry = std::make_unique<ThreadEntry>();
  entry->registry = &registry;
  entry->current = &current;
  entry->next = threadEntries;
  entry->osThreadId = currentOsThreadId();
  // Only whether there is a value matters: onThreadExit() finds the entries itself.
  if (int error = portability::pthread_setspecific(exitKey(&onThreadExit), &threadEntries)) {
    throwSystemErrorWithCode(error, "pthread_setspecific failed");
  }
  // Published only after everything that can throw; until then the unique_ptr frees the entry.
  current = threadEntries = entry.get();
  return *entry.release();
}

void StaticMetaBase::reserveElementArray(ThreadEntry& entry, uint32_t id) {
  if (id < entry.capacity) return;
  size_t capacity = static_cast<size_t>((id + 5) * 1.7);
  std::unique_lock lock(mutex_);
  // Grows generously only while that many ids exist. For id 10 the capacity is 25, or 16 when 25
  // is more than the next id.
  if (capacity > nextId_) capacity = static_cast<size_t>((id + 5) * 1.1);
  lock.unlock();
  std::unique_ptr<Element[]> elements = std::make_unique<Element[]>(capacity);
  lock.lock();
  // Copied and swapped under the mutex, because destroyEntry() clears elements of other threads'
  // arrays under it. Without it, a clear could hit the old array and be lost.
  std::copy_n(entry.elements, entry.capacity, elements.get());
  std::unique_ptr<Element[]> old(std::exchange(entry.elements, elements.release()));
  entry.capacity = capacity;
}

void StaticMetaBase::installElement(std::atomic<uint32_t>& word, ThreadEntry*& current, void* object,
                                    Function<void(void*, TLPDestructionMode)> deleter) {
  uint32_t id = assignEntryId(word);
  ThreadEntry& entry = current == &noEntry ? createThreadEntry(*this, current) : *current;
  reserveElementArray(entry, id);
  EntrySet& set = entrySet(id);
  Element& element = entry.elements[id];
  std::unique_ptr<Slot> created;
  if (!element.slot) {
    if (!object) return;
    // Allocated before the locks are taken, so that nothing in the locked part has to wait for it.
    created = std::make_unique<Slot>(entry);
  }
  {
    SharedHolder<> fork(forkLock_);
    ExclusiveGuard<> lock(set.lock);
    if (created) set.slots.push_back(*(element.slot = created.release()));
    element.object = object;
    // The swaps leave the previous object and its deleter in the local variables. They run after
    // the unlock, as a destructor may use thread-local variables itself.
    std::swap(element.slot->object, object);
    std::swap(element.slot->deleter, deleter);
  }
  if (object) [&]() noexcept { deleter(object, TLPDestructionMode::THIS_THREAD); }();
}

void StaticMetaBase::destroyEntry(std::atomic<uint32_t>& word) noexcept {
  detail::IntrusiveList<Slot> slots;
  {
    SharedHolder<> fork(forkLock_);
    // The exchange lets only one caller go on with the id; a variable that never got one has
    // nothing to destroy.
    uint32_t id = word.exchange(kNoId, std::memory_order_relaxed);
    if (id == kNoId) return;
    EntrySet& set = entrySet(id);
    ExclusiveGuard<> setLock(set.lock);
    slots.splice(set.slots);
    std::lock_guard lock(mutex_);
    for (Slot& slot : slots) clearElement(slot.thread->elements[id]);
    // The id may be reused at once: its set is empty and each element cleared, while the objects
    // wait in the local list. Room for it was reserved in assignEntryId().
    freeIds_.push_back(id);
  }
  while (std::unique_ptr<Slot> slot{slots.pop_front()}) slot->dispose(TLPDestructionMode::ALL_THREADS);
}

// An object stays in its place until its turn comes, for the destructors that run before.
bool StaticMetaBase::disposeElements(ThreadEntry& entry) noexcept {
  bool any = false;
  // The capacity is read anew each time, since a destructor may install objects and so replace the
  // array.
  for (size_t id = 1; id < entry.capacity; ++id) {
    if (!std::atomic_ref(entry.elements[id].slot).load(std::memory_order_acquire)) continue;
    std::unique_ptr<Slot> slot;
    {
      // The ThreadLocal may be going away right now, and take the slot.
      SharedHolder<> fork(forkLock_);
      ExclusiveGuard<> lock(entrySet(static_cast<uint32_t>(id)).lock);
      // Read again under the set's lock, because destroyEntry() may have taken the slot since the
      // check above.
      slot.reset(entry.elements[id].slot);
      if (!slot) continue;
      slot->unlink();
      clearElement(entry.elements[id]);
    }
    slot->dispose(TLPDestructionMode::THIS_THREAD);
    any = true;
  }
  return any;
}

void StaticMetaBase::onThreadExit(void*) {
  bool any;
  // Destructors may create new objects, even in entries added at the front of the list, so passes
  // repeat until one finds nothing.
  do {
    any = false;
    for (ThreadEntry* entry = threadEntries; entry; entry = entry->next) {
      any = entry->registry->disposeElements(*entry) || any;
    }
  } while (any);
  // A later use on this thread finds noEntry and makes a fresh entry.
  while (std::unique_ptr<ThreadEntry> entry{threadEntries}) {
    threadEntries = entry->next;
    *entry->current = &noEntry;
    delete[] entry->elements;
  }
}

// In a fork's child. What other threads had stays where it is: nobody is left to destroy it.
void StaticMetaBase::keepOnlyThisThread() noexcept {
  ThreadEntry* own = threadEntries;
  while (own && own->registry != this) own = own->next;
  // Without an entry of its own the thread has no slots here, and the sets below all end up empty.
  if (own) own->osThreadId = currentOsThreadId();
  for (size_t block = 0; block < sets_.size(); ++block) {
    EntrySet* sets = sets_[block].load(std::memory_order_relaxed);
    for (size_t i = 0; sets && i < size_t{1} << block; ++i) {
      // Each list is emptied into a local one and the thread's own slots are put back in their old
      // order.
      detail::IntrusiveList<Slot> all(std::move(sets[i].slots));
      while (Slot* slot = all.pop_front()) {
        if (slot->thread == own) sets[i].slots.push_back(*slot);
      }
    }
  }
}

}  // namespace tavrin::threadlocal_detail
