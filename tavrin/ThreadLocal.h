#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <memory>
#include <utility>

#include "tavrin/Function.h"
#include "tavrin/detail/ThreadLocalDetail.h"
#include "tavrin/synchronization/ReadWriteMutex.h"

namespace tavrin {

// A pointer for each thread to an object of its own; null until the thread sets it. The object goes with its thread
// (destruction mode THIS_THREAD, as when it is replaced) or with the ThreadLocalPtr (ALL_THREADS, on the thread that
// destroys that one).
//
// Unlike a native thread_local it may be a member, and all threads' objects can be walked. An object's destructor may
// use thread-locals, also when the thread ends: what it makes is destroyed after it.
template <typename T, typename Tag = void>
class ThreadLocalPtr {
 public:
  // Holds every thread's object in place while it lives: a thread that wants to end, to replace its object or to get
  // its first waits. Walks the objects there are.
  class Accessor;

  ThreadLocalPtr() = default;
  ThreadLocalPtr(const ThreadLocalPtr&) = delete;
  ThreadLocalPtr& operator=(const ThreadLocalPtr&) = delete;
  ~ThreadLocalPtr();

  T* get() const {
    threadlocal_detail::ThreadEntry* entry = Meta::current;
    uint32_t id = id_.load(std::memory_order_acquire);
    return id < entry->capacity ? static_cast<T*>(entry->elements[id].object) : nullptr;
  }
  // Replaces this thread's object; null removes it. The old one is destroyed after the new one is in place. When memory
  // runs out, the new object is destroyed and the old one stays.
  void reset(T* object = nullptr);
  // `deleter` destroys the object, in place of delete.
  void reset(T* object, Function<void(T*, TLPDestructionMode)> deleter);

  Accessor accessAllThreads() const;

 private:
  using Meta = threadlocal_detail::StaticMeta<Tag>;

  mutable std::atomic<uint32_t> id_{threadlocal_detail::kNoId};
};

// One object a thread, made on the thread's first use. Otherwise like a ThreadLocalPtr.
template <typename T, typename Tag = void>
class ThreadLocal {
 public:
  using Accessor = typename ThreadLocalPtr<T, Tag>::Accessor;

  ThreadLocal() : ThreadLocal([] { return T(); }) {}
  // Called on every thread that uses the object, possibly at the same time.
  explicit ThreadLocal(Function<T()> constructor) : constructor_(std::move(constructor)) {}

  T& get() const {
    T* object = object_.get();
    return object ? *object : create();
  }
  T& operator*() const { return get(); }
  T* operator->() const { return &get(); }
  // Null when this thread has none yet.
  T* getIfExists() const { return object_.get(); }
  // Replaces this thread's object; null removes it.
  void reset(T* object = nullptr) { object_.reset(object); }

  Accessor accessAllThreads() const { return object_.accessAllThreads(); }

 private:
  T& create() const;

  mutable ThreadLocalPtr<T, Tag> object_;
  mutable Function<T()> constructor_;
};

}  // namespace tavrin

#include "tavrin/ThreadLocal-inl.h"
