#pragma once

#include "tavrin/ThreadLocal.h"
#include "tavrin/detail/StaticSingletonManager.h"

namespace tavrin {

// One T a thread and tag for the whole process, value-initialised on the thread's first use and destroyed at its end.
template <typename T, typename Tag = T>
class SingletonThreadLocal {
 public:
  using Accessor = typename ThreadLocal<T, Tag>::Accessor;

  static T& get() { return object().get(); }
  // Null when this thread has none yet.
  static T* getIfExists() { return object().getIfExists(); }
  static Accessor accessAllThreads() { return object().accessAllThreads(); }

 private:
  static ThreadLocal<T, Tag>& object() {
    return detail::StaticSingletonManagerWithRtti::create<ThreadLocal<T, Tag>, SingletonThreadLocal>();
  }
};

}  // namespace tavrin
