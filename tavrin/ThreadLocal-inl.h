/*
 * Template bodies for per-thread objects: replacing the calling thread's object, and walking those
 * of all threads. Objects are stored as void* together with a deleter that casts them back to T.
 * An Accessor holds its locks from construction until release or destruction, and its iterators
 * are meant for use only in between.
 */
#pragma once

#include "tavrin/ThreadLocal.h"

namespace tavrin {

// An id still at kNoId has no entry to destroy, so Meta isn't touched.
template <typename T, typename Tag>
ThreadLocalPtr<T, Tag>::~ThreadLocalPtr() {
  if (id_.load(std::memory_order_relaxed) != threadlocal_detail::kNoId) Meta::instance().destroyEntry(id_);
}

template <typename T, typename Tag>
void ThreadLocalPtr<T, Tag>::reset(T* object) {
  // Owns the object until it is installed, so a throwing installElement doesn't leak it; release
  // comes only afterwards.
  std::unique_ptr<T> owned(object);
  Meta::instance().installElement(id_, Meta::current, object,
                                  [](void* old, TLPDestructionMode) { delete static_cast<T*>(old); });
  owned.release();
}

// Takes over `object` even on failure: the deleter is then run on it before the exception goes on.
template <typename T, typename Tag>
void ThreadLocalPtr<T, Tag>::reset(T* object, Function<void(T*, TLPDestructionMode)> deleter) {
  std::shared_ptr<Function<void(T*, TLPDestructionMode)>> shared;
  try {
    shared = std::make_shared<Function<void(T*, TLPDestructionMode)>>(std::move(deleter));
    Meta::instance().installElement(id_, Meta::current, object, [shared](void* old, TLPDestructionMode mode) {
      (*shared)(static_cast<T*>(old), mode);
    });
  } catch (...) {
    // If make_shared could not allocate, `deleter` hasn't been moved from and is still usable;
    // otherwise `shared` holds it. A null object is skipped.
    if (object) (shared ? *shared : deleter)(object, TLPDestructionMode::THIS_THREAD);
    throw;
  }
}

template <typename T, typename Tag>
class ThreadLocalPtr<T, Tag>::Accessor {
  using Slots = detail::IntrusiveList<threadlocal_detail::Slot>;

 public:
  // Walks the slots of one entry set and stops only at those that hold an object.
  class Iterator {
   public:
    using iterator_category = std::forward_iterator_tag;
    using value_type = T;
    using difference_type = ptrdiff_t;
    using pointer = T*;
    using reference = T&;

    T& operator*() const { return *static_cast<T*>(slot_->object); }
    T* operator->() const { return &**this; }
    // Whose object it is.
    uint64_t osThreadId() const { return slot_->thread->osThreadId; }

    Iterator& operator++() {
      ++slot_;
      skipEmpty();
      return *this;
    }
    friend bool operator==(const Iterator& a, const Iterator& b) { return a.slot_ == b.slot_; }

   private:
    friend class Accessor;
    // Skipping here already makes begin() land on the first object, or equal end() when there is
    // none.
    Iterator(Slots::iterator slot, Slots::iterator end) : slot_(slot), end_(end) { skipEmpty(); }
    void skipEmpty() {
      while (slot_ != end_ && !slot_->object) ++slot_;
    }

    Slots::iterator slot_;
    Slots::iterator end_;
  };

  // Nulls the source's `set_`, so only the new accessor unlocks the set.
  Accessor(Accessor&& other) noexcept : fork_(std::move(other.fork_)), set_(std::exchange(other.set_, nullptr)) {}
  ~Accessor() { release(); }

  Iterator begin() const { return {set_->slots.begin(), set_->slots.end()}; }
  Iterator end() const { return {set_->slots.end(), set_->slots.end()}; }

  // Lets the threads go on before the accessor ends; it can't be walked any more.
  void release() {
    // The exchange makes a second call, such as the destructor's after an explicit release, skip
    // the unlock.
    if (auto* set = std::exchange(set_, nullptr)) set->lock.unlock();
    fork_.release();
  }

 private:
  friend class ThreadLocalPtr;
  explicit Accessor(std::atomic<uint32_t>& id)
      : fork_(Meta::instance().forkLock()), set_(&Meta::instance().entrySet(Meta::instance().assignEntryId(id))) {
    set_->lock.lock();
  }

  // Declared before `set_` and thus initialised first: the fork lock comes before the set's lock,
  // and release lets go in the opposite order.
  SharedHolder<> fork_;
  threadlocal_detail::EntrySet* set_;
};

template <typename T, typename Tag>
typename ThreadLocalPtr<T, Tag>::Accessor ThreadLocalPtr<T, Tag>::accessAllThreads() const {
  // The accessor may assign an id on the way, even though this method is const.
  return Accessor(id_);
}

// Runs constructor_ before the slot is touched, so if it throws, the slot keeps what it had. The
// reference is good until the object is replaced or destroyed.
template <typename T, typename Tag>
T& ThreadLocal<T, Tag>::create() const {
  T* object = new T(constructor_());
  object_.reset(object);
  return *object;
}

}  // namespace tavrin
