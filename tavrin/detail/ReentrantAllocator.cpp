/*
 * Hands out memory from mmap() alone, with atomics in place of locks. Handles share one
 * reference-counted control block, which heads a chain of regions. Small blocks advance the fill
 * mark of the newest region, and large ones are mapped and unmapped singly. The last handle to go
 * unmaps the regions and then the control block.
 */
#include "tavrin/detail/ReentrantAllocator.h"

#include <new>

#include "tavrin/detail/SafeAssert.h"
#include "tavrin/portability/Mappings.h"

namespace tavrin::detail {
namespace {

void* map(size_t size) noexcept {
  TAVRIN_SAFE_CHECK(size, "zero-sized");
  void* address = portability::mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  TAVRIN_SAFE_CHECK_ERRNO(address != MAP_FAILED, "mmap failed");
  return address;
}

void unmap(void* address, size_t size) noexcept {
  int error = portability::munmap(address, size);
  TAVRIN_SAFE_CHECK_ERRNO(!error, "munmap failed");
}

// What a block of no bytes gets.
std::byte emptyBlock;

}  // namespace

struct ReentrantMemory::Region {
  Region* previous;
  std::atomic<size_t> used;  // counts this header
};

struct ReentrantMemory::Control {
  const size_t regionSize;
  const size_t largeSize;
  std::atomic<int64_t> references{1};
  std::atomic<Region*> newest{nullptr};
};

ReentrantMemory::ReentrantMemory(unsigned regionSizeLog2, unsigned largeSizeLog2)
    : control_(new (map(sizeof(Control))) Control{size_t{1} << regionSizeLog2, size_t{1} << largeSizeLog2}) {}

ReentrantMemory::ReentrantMemory(const ReentrantMemory& other) noexcept : control_(other.control_) {
  control_->references.fetch_add(1, std::memory_order_relaxed);
}

ReentrantMemory::~ReentrantMemory() {
  if (control_->references.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
  // The link is read before its region is unmapped, and the control block goes last because it
  // holds the region size.
  for (Region* region = control_->newest.load(std::memory_order_relaxed); region;) {
    unmap(std::exchange(region, region->previous), control_->regionSize);
  }
  unmap(control_, sizeof(Control));
}

void* ReentrantMemory::allocate(size_t size, size_t alignment) noexcept {
  if (size == 0) return &emptyBlock;
  if (size >= control_->largeSize) return map(size);
  Region* region = control_->newest.load(std::memory_order_acquire);
  while (true) {
    if (region) {
      size_t used = region->used.load(std::memory_order_relaxed);
      // Rounds up to the alignment, a power of two. In a region filled to 17, a block of 24
      // aligned to 8 starts at 24 and moves the mark to 48.
      size_t start = (used + alignment - 1) & ~(alignment - 1);
      if (start + size <= control_->regionSize) {
        if (!region->used.compare_exchange_weak(used, start + size, std::memory_order_relaxed)) continue;
        return reinterpret_cast<std::byte*>(region) + start;
      }
    }
    auto* created = new (map(control_->regionSize)) Region{region, sizeof(Region)};
    // When another thread has put up a region first, the failed exchange loads that one into the
    // local pointer. The unused mapping goes back and the loop tries the winner's region.
    if (control_->newest.compare_exchange_strong(region, created, std::memory_order_acq_rel)) {
      region = created;
    } else {
      unmap(created, control_->regionSize);
    }
  }
}

// A small block stays in its region, so the size given here must be the one it was allocated with:
// it alone tells the two kinds apart.
void ReentrantMemory::deallocate(void* block, size_t size) noexcept {
  if (block == &emptyBlock) {
    TAVRIN_SAFE_CHECK(size == 0, "unexpected non-zero size");
  } else if (block && size >= control_->largeSize) {
    unmap(block, size);
  }
}

}  // namespace tavrin::detail
