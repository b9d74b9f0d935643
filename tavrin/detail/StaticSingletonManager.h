#pragma once

#include <atomic>
#include <typeinfo>

namespace tavrin::detail {

// One instance of a type for each tag in the process, made on first use and never destroyed. In place of a function's
// static where several loaded libraries, or several templates, must find the same one.
class StaticSingletonManagerWithRtti {
 public:
  template <typename T, typename Tag = void>
  static T& create() {
    TypeRecord& record = recordOf<T, Tag>;
    void* instance = record.cache.load(std::memory_order_acquire);
    return *static_cast<T*>(instance ? instance : getOrCreate(record));
  }
  // Null when it was not made yet.
  template <typename T, typename Tag = void>
  static T* createdAlready() {
    return static_cast<T*>(lookup(recordOf<T, Tag>));
  }

  struct TypeRecord {
    std::atomic<void*> cache;
    const std::type_info* key;
    void* (*make)();
  };

  // An exception of the constructor leaves everything as it was: the next request tries again. The constructor may
  // request other instances, but not its own.
  static void* getOrCreate(TypeRecord& record);
  static void* getOrCreateNoexcept(TypeRecord& record) noexcept;
  // Null when it was not made yet.
  static void* lookup(TypeRecord& record);

 private:
  template <typename T, typename Tag>
  struct Src {};
  template <typename T, typename Tag>
  static inline constinit TypeRecord recordOf{
      {nullptr}, &typeid(Src<T, Tag>), [] { return static_cast<void*>(new T()); }};
};

}  // namespace tavrin::detail
