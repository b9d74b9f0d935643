/*
 * Hands out memory so that small blocks for one stripe lie together, away from those of other
 * stripes. The active guard's stripe selects a core, and the rounded size selects one of its four
 * slab allocators, each with its own lock and free list. Larger blocks go straight to operator
 * new. Freeing needs no guard: the address tells the kind of block, and the start of its slab
 * leads to the owner.
 */
#include "tavrin/concurrency/CoreAllocator.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <mutex>
#include <new>
#include <utility>

#include "tavrin/concurrency/CacheLocality.h"
#include "tavrin/logging/Log.h"

namespace tavrin::detail {
namespace {

constexpr size_t kSlabSize = 4096;
// Large blocks are aligned to this, small ones never are: so a block tells by itself where it belongs.
constexpr size_t kLargeAlignment = 128;

// Blocks of one size for one core. A slab begins with its owner's address.
class CoreSlabAllocator {
 public:
  void* allocate(size_t blockSize) {
    std::lock_guard lock(mutex_);
    if (free_) return std::exchange(free_, free_->next);
    // Only 8-byte blocks get here within a slab: they start at offset 8 and reach 128, which would
    // look like a large block, so 136 is used instead.
    if (next_ % kLargeAlignment == 0) next_ += sizeof(this);
    if (next_ + blockSize > end_) {
      void* slab = ::operator new (kSlabSize, std::align_val_t{kSlabSize});
      *static_cast<CoreSlabAllocator**>(slab) = this;
      next_ = reinterpret_cast<uintptr_t>(slab) + sizeof(this);
      end_ = reinterpret_cast<uintptr_t>(slab) + kSlabSize;
    }
    return reinterpret_cast<void*>(std::exchange(next_, next_ + blockSize));
  }

  static void deallocate(void* block) noexcept {
    // Slabs are aligned to their own size, so clearing the low 12 bits of a block's address gives
    // the start of its slab.
    auto* slab = reinterpret_cast<CoreSlabAllocator**>(reinterpret_cast<uintptr_t>(block) & ~(kSlabSize - 1));
    CoreSlabAllocator& owner = **slab;
    std::lock_guard lock(owner.mutex_);
    // The link is stored in the freed block itself, which is why no block is smaller than a
    // pointer.
    owner.free_ = new (block) FreeBlock{owner.free_};
  }

 private:
  struct FreeBlock {
    FreeBlock* next;
  };

  std::mutex mutex_;
  FreeBlock* free_ = nullptr;
  // What is left of the newest slab; slabs are never given back.
  uintptr_t next_ = 1;
  uintptr_t end_ = 0;
};

constinit thread_local const CoreMemory::Guard* currentGuard = nullptr;

}  // namespace

CoreMemory::Guard::Guard(size_t stripeCount, size_t stripe) : stripeCount_(stripeCount), stripe_(stripe) {
  TAVRIN_CHECK(currentGuard == nullptr) << "CoreAllocator::Guard cannot be used recursively";
  currentGuard = this;
}

CoreMemory::Guard::~Guard() { currentGuard = nullptr; }

void* CoreMemory::allocate(size_t size) {
  TAVRIN_CHECK(currentGuard != nullptr) << "CoreAllocator::allocator called without an active Guard";
  if (size > 64) {
    // Rounds up to whole multiples of 128, so 200 becomes 256.
    size = (size + kLargeAlignment - 1) & ~(kLargeAlignment - 1);
    return ::operator new (size, std::align_val_t{kLargeAlignment});
  }
  constexpr size_t kCores = CpuStripeTable::kMaxStripes;
  // For blocks of 8, 16, 32 and 64 bytes.
  using Core = std::array<CoreSlabAllocator, 4>;
  // Never destroyed, because slabs keep pointing at their owners and blocks may be freed late in
  // the process's exit.
  static auto& cores = *new std::array<Core, kCores>;
  size_t core =
      currentGuard->stripe_ * std::min(CacheLocality::forThisMachine().cpuCount, kCores) / currentGuard->stripeCount_;
  size_t blockSize = std::bit_ceil(std::max<size_t>(size, 8));
  // 20 bytes become a block of 32, which is 2^5 and so takes allocator 2.
  return cores[core][std::countr_zero(blockSize) - 3].allocate(blockSize);
}

void CoreMemory::deallocate(void* block) noexcept {
  if (!block) return;
  if (reinterpret_cast<uintptr_t>(block) % kLargeAlignment == 0) {
    ::operator delete (block, std::align_val_t{kLargeAlignment});
  } else {
    CoreSlabAllocator::deallocate(block);
  }
}

}  // namespace tavrin::detail
