#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <utility>

#include "tavrin/Function.h"
#include "tavrin/Unit.h"

namespace tavrin {

enum class TLPDestructionMode { THIS_THREAD, ALL_THREADS };

// One object a thread, made on the thread's first use and destroyed at its end or with the ThreadLocal. Unlike a native
// thread_local it may be a member, and all threads' objects can be walked.
template <typename T, typename Tag = void>
class ThreadLocal {
 public:
  // Holds every thread's object in place while it lives: no thread can end, none can get a new object.
  class Accessor;

  ThreadLocal();
  explicit ThreadLocal(Function<T()> constructor);
  ThreadLocal(const ThreadLocal&) = delete;
  ThreadLocal& operator=(const ThreadLocal&) = delete;
  ~ThreadLocal();

  T& get() const;
  T& operator*() const { return get(); }
  T* operator->() const { return &get(); }
  // Null when this thread has none yet.
  T* getIfExists() const;
  // Replaces this thread's object; null removes it.
  void reset(T* object = nullptr);

  Accessor accessAllThreads() const;

 private:
  mutable std::atomic<uint32_t> id_{UINT32_MAX};
  mutable Function<T()> constructor_;
};

}  // namespace tavrin

#include "tavrin/ThreadLocal-inl.h"
