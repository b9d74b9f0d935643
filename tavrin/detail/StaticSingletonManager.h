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
    static TypeRecord record{{nullptr}, &typeid(Src<T, Tag>), [] { return static_cast<void*>(new T()); }, nullptr};
    void* instance = record.cache.load(std::memory_order_acquire);
    return *static_cast<T*>(instance ? instance : getOrCreate(record));
  }

  struct TypeRecord {
    std::atomic<void*> cache;
    const std::type_info* key;
    void* (*make)();
    void** debugSlot;
  };

  static void* getOrCreate(TypeRecord& record);
  static void* getOrCreateNoexcept(TypeRecord& record) noexcept;
  // Null when it was not made yet.
  static void* lookup(TypeRecord& record);

 private:
  template <typename T, typename Tag>
  struct Src {};
};

}  // namespace tavrin::detail
