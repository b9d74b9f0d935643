#pragma once

#include "tavrin/ThreadLocal.h"
#include "tavrin/detail/PtrKeyedMaps.h"
#include "tavrin/detail/StaticSingletonManager.h"
#include "tavrin/detail/UniqueInstance.h"

namespace tavrin {

namespace detail {
template <typename T>
struct DefaultMake {
  T operator()() const { return T(); }
};
}  // namespace detail

// One T a thread and tag for the whole process, made by a Make on the thread's first use and destroyed at its end.
template <typename T, typename Tag = T, typename Make = detail::DefaultMake<T>>
class SingletonThreadLocal {
  struct Wrapper {
    operator T&() { return object; }

    T object = Make()();
    detail::PtrKeyedMaps caches;
  };

 public:
  static T& get() {
    if (!cache_) [[unlikely]]
      fillCache();
    return *static_cast<T*>(cache_);
  }
  // Null when this thread has none yet.
  static T* getIfExists() {
    Wrapper* wrapper = wrappers().getIfExists();
    return wrapper ? &wrapper->object : nullptr;
  }
  // Walks all threads' objects; what it gives converts to T&.
  static auto accessAllThreads() { return wrappers().accessAllThreads(); }

 private:
  using Wrappers = ThreadLocal<Wrapper, Tag>;

  static Wrappers& wrappers() {
    static_cast<void>(&unique_);
    return detail::StaticSingletonManagerWithRtti::create<Wrappers, tag_t<T, Tag>>();
  }
  [[gnu::noinline]] static void fillCache() {
    Wrapper& wrapper = wrappers().get();
    wrapper.caches.track(&cache_, cache_, &wrapper.object);
  }

  static inline const bool unique_ =
      detail::UniqueInstance::check<SingletonThreadLocal>(tag_t<T, Tag>(), tag_t<Make>());
  // Null again before the object is destroyed.
  static inline constinit thread_local void* cache_ = nullptr;
};

}  // namespace tavrin
