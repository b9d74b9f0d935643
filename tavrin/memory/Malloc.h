#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>

namespace tavrin {

// Whether the process runs on jemalloc or tcmalloc, which tell the real size of a block and free faster when told it.
// Looked up once in the process.
bool usingJeMalloc() noexcept;
bool usingTcMalloc() noexcept;

namespace detail {

// Either of the two: 0 while nobody has asked, then 1 for yes and -1 for no.
extern std::atomic<int8_t> extendedAllocator;
bool decideExtendedAllocator() noexcept;
size_t extendedAllocationSize(size_t size) noexcept;
void extendedFree(void* block, size_t size) noexcept;

}  // namespace detail

inline bool detectSizedFree() noexcept {
  int8_t known = detail::extendedAllocator.load(std::memory_order_relaxed);
  return known ? known > 0 : detail::decideExtendedAllocator();
}

// How many bytes malloc() would really give for a request of `size`.
inline size_t roundToAllocationSize(size_t size) noexcept {
  return size && detectSizedFree() ? detail::extendedAllocationSize(size) : size;
}

// free() for a block from malloc(`size`).
inline void freeSized(void* block, size_t size) noexcept {
  if (block && detectSizedFree()) {
    detail::extendedFree(block, size);
  } else {
    std::free(block);
  }
}

namespace detail {

// malloc() that throws std::bad_alloc.
void* mallocOrThrow(size_t size);

// Gives the malloc()ed buffer a new size, keeping `used` bytes. A mostly empty buffer is not worth copying whole, as
// realloc() would. Throws std::bad_alloc, the old buffer then stays.
void* reallocateWithSlackCheck(void* buffer, size_t used, size_t capacity, size_t size);

}  // namespace detail
}  // namespace tavrin
