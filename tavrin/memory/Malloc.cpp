/*
 * Finds out whether jemalloc or tcmalloc serves malloc(), and wraps their calls for sizes. Each
 * probe looks the calls up by name, then allocates one byte and watches the allocator's own
 * counter. decideExtendedAllocator() keeps the answer in a flag that the header's inline functions
 * read. The extended functions may be called only after a yes, since their pointers can be null
 * otherwise.
 */
#include "tavrin/memory/Malloc.h"

#include <cstring>
#include <new>

#include "tavrin/Exceptions.h"
#include "tavrin/memory/AllocatorCall.h"

namespace tavrin {
namespace {

struct Bindings {
  detail::AllocatorCall<size_t(size_t, int)> nallocx{"nallocx"};
  detail::AllocatorCall<void(void*, size_t, int)> sdallocx{"sdallocx"};
  detail::AllocatorCall<int(const char*, void*, size_t*, void*, size_t)> mallctl{"mallctl"};
  detail::AllocatorCall<bool(const char*, size_t*)> tcmallocProperty{"MallocExtension_GetNumericProperty"};
};

// Filled on first use, as static initialisers of other files may ask before those of this file
// have run.
const Bindings& bindings() {
  static const Bindings found;
  return found;
}

// The compiler must not remove the allocation that the counters are to show.
void* volatile probeBlock;

bool probeJeMalloc() {
  const Bindings& calls = bindings();
  if (!calls.nallocx || !calls.sdallocx || !calls.mallctl) return false;
  const volatile uint64_t* allocated = nullptr;
  size_t length = sizeof allocated;
  if (calls.mallctl("thread.allocatedp", &allocated, &length, nullptr, 0) != 0 || length != sizeof allocated) {
    return false;
  }
  // The library may be loaded without serving malloc().
  uint64_t before = *allocated;
  probeBlock = std::malloc(1);
  if (!probeBlock) return false;
  std::free(probeBlock);
  // This counter belongs to the calling thread and only grows, so neither other threads nor the
  // free() above can hide the allocation.
  return *allocated != before;
}

bool probeTcMalloc() {
  const Bindings& calls = bindings();
  if (!calls.nallocx || !calls.sdallocx || !calls.tcmallocProperty) return false;
  static constexpr char kAllocated[] = "generic.current_allocated_bytes";
  size_t before = 0, after = 0;
  calls.tcmallocProperty(kAllocated, &before);
  probeBlock = std::malloc(1);
  if (!probeBlock) return false;
  // Read before the block is freed, because this counter goes down again with free().
  calls.tcmallocProperty(kAllocated, &after);
  std::free(probeBlock);
  return after != before;
}

}  // namespace

bool usingJeMalloc() noexcept {
  static const bool answer = probeJeMalloc();
  return answer;
}

bool usingTcMalloc() noexcept {
  static const bool answer = probeTcMalloc();
  return answer;
}

namespace detail {

std::atomic<int8_t> extendedAllocator{0};

bool decideExtendedAllocator() noexcept {
  bool answer = usingJeMalloc() || usingTcMalloc();
  // Threads that race here store the same answer, as each probe runs once. Relaxed order is
  // enough: the flag publishes no other data.
  extendedAllocator.store(answer ? 1 : -1, std::memory_order_relaxed);
  return answer;
}

// A thread that began this might not be in a fork's child, which would then wait for the answer for ever.
[[maybe_unused]] const bool decidedAtLoad = decideExtendedAllocator();

size_t extendedAllocationSize(size_t size) noexcept {
  size_t real = bindings().nallocx(size, 0);
  // nallocx() answers 0 for a size that it can't serve; the request then stays as it was.
  return real ? real : size;
}

void extendedFree(void* block, size_t size) noexcept { bindings().sdallocx(block, size, 0); }

void* mallocOrThrow(size_t size) {
  void* block = std::malloc(size);
  if (!block) throwException<std::bad_alloc>();
  return block;
}

void* reallocateWithSlackCheck(void* buffer, size_t used, size_t capacity, size_t size) {
  // Copies by hand when the slack is more than half of the used bytes. With 10 of 100 used, 180 >
  // 10, so only 10 bytes are copied; with 90 used, 20 > 90 fails and realloc() may even grow the
  // block in place. Needs used <= capacity, or the difference wraps, and used <= size, or the copy
  // overruns.
  if ((capacity - used) * 2 > used) {
    void* fresh = mallocOrThrow(size);
    std::memcpy(fresh, buffer, used);
    std::free(buffer);
    return fresh;
  }
  void* moved = std::realloc(buffer, size);
  if (!moved) throwException<std::bad_alloc>();
  return moved;
}

}  // namespace detail
}  // namespace tavrin
