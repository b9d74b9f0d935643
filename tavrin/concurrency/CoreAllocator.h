#pragma once

#include <cstddef>

namespace tavrin {

namespace detail {

// Small blocks that lie together when they were asked for on behalf of the same stripe, so that the copies which a
// striped structure keeps for its stripes share no cache lines.
class CoreMemory {
 public:
  // While it lives, this thread allocates for one stripe of so many. Guards don't nest.
  class Guard {
   public:
    Guard(size_t stripeCount, size_t stripe);
    Guard(const Guard&) = delete;
    Guard& operator=(const Guard&) = delete;
    ~Guard();

   private:
    friend class CoreMemory;
    const size_t stripeCount_;
    const size_t stripe_;
  };

  // Needs a guard. Throws std::bad_alloc.
  static void* allocate(size_t size);
  // On any thread, with or without a guard.
  static void deallocate(void* block) noexcept;
};

}  // namespace detail

// For the standard containers and std::allocate_shared.
template <typename T>
class CoreAllocator {
  static_assert(alignof(T) <= 8);

 public:
  using value_type = T;
  using Guard = detail::CoreMemory::Guard;

  CoreAllocator() = default;
  template <typename U>
  CoreAllocator(const CoreAllocator<U>&) noexcept {}

  T* allocate(size_t count) { return static_cast<T*>(detail::CoreMemory::allocate(count * sizeof(T))); }
  void deallocate(T* block, size_t) noexcept { detail::CoreMemory::deallocate(block); }

  friend bool operator==(const CoreAllocator&, const CoreAllocator&) { return true; }
};

}  // namespace tavrin
