#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace tavrin {

namespace detail {

// Memory straight from the system: no heap, no lock, so it can be asked for at any moment, even from inside malloc().
// Small blocks are cut from regions and come back only when the last copy of the handle goes; large ones are mappings
// of their own. Fatal when the system has no memory left.
class ReentrantMemory {
 public:
  // Both sizes as powers of two. A region must have room for a small block, its own header and the alignment.
  explicit ReentrantMemory(unsigned regionSizeLog2, unsigned largeSizeLog2);
  ReentrantMemory(const ReentrantMemory& other) noexcept;
  ReentrantMemory& operator=(const ReentrantMemory& other) noexcept {
    ReentrantMemory copy(other);
    std::swap(control_, copy.control_);
    return *this;
  }
  ~ReentrantMemory();

  void* allocate(size_t size, size_t alignment) noexcept;
  void deallocate(void* block, size_t size) noexcept;

  friend bool operator==(const ReentrantMemory&, const ReentrantMemory&) = default;

 private:
  struct Region;
  struct Control;
  Control* control_;
};

}  // namespace detail

// The same for the standard containers.
template <typename T>
class reentrant_allocator {
 public:
  using value_type = T;

  reentrant_allocator(unsigned regionSizeLog2, unsigned largeSizeLog2) : memory_(regionSizeLog2, largeSizeLog2) {}
  template <typename U>
  reentrant_allocator(const reentrant_allocator<U>& other) noexcept : memory_(other.memory_) {}

  T* allocate(size_t count) noexcept { return static_cast<T*>(memory_.allocate(count * sizeof(T), alignof(T))); }
  void deallocate(T* block, size_t count) noexcept { memory_.deallocate(block, count * sizeof(T)); }

  template <typename U>
  friend bool operator==(const reentrant_allocator& a, const reentrant_allocator<U>& b) noexcept {
    return a.memory_ == b.memory_;
  }

 private:
  template <typename>
  friend class reentrant_allocator;
  detail::ReentrantMemory memory_;
};

}  // namespace tavrin
