/*
 * Provides fiber stacks, with guard pages at their low end where an overflowing stack runs into
 * them. Each allocator has at most one cache, a single mapping cut into equal slots for the stack
 * size it was first asked for. What the cache can't serve comes from the heap, and deallocate()
 * tells the two apart by address. The count of caches and the set of protected ranges are shared
 * by the whole process.
 */
#include "tavrin/fibers/GuardPageAllocator.h"

#include <unistd.h>

#include <atomic>
#include <iterator>
#include <map>
#include <mutex>
#include <shared_mutex>
#include <vector>

#include "tavrin/String.h"
#include "tavrin/logging/Log.h"
#include "tavrin/portability/Mappings.h"
#include "tavrin/synchronization/ReadWriteMutex.h"

namespace tavrin::fibers {
namespace {

constexpr size_t kNumGuarded = 100;
// Each protected guard splits its mapping, so 100 caches of 100 slots can take some 20,000 kernel
// mappings; the limit keeps it at that.
constexpr size_t kMaxCaches = 100;

constinit std::atomic<size_t> liveCaches{0};

size_t pagesize() {
  static const size_t size = ::sysconf(_SC_PAGESIZE);
  return size;
}

// The guard regions that are protected now.
class ProtectedGuardRanges {
 public:
  static ProtectedGuardRanges& instance() {
    // Never deleted, so allocators that are destroyed at process exit can still use it.
    static auto* ranges = new ProtectedGuardRanges();
    return *ranges;
  }
  void add(const std::byte* begin, size_t size) {
    std::lock_guard lock(mutex_);
    endOf_[begin] = begin + size;
  }
  void remove(const std::byte* begin) {
    std::lock_guard lock(mutex_);
    endOf_.erase(begin);
  }
  bool contains(const std::byte* address) {
    std::shared_lock lock(mutex_);
    // The ranges don't overlap, so only the last one that begins at or before the address can hold
    // it. Its end is exclusive.
    auto next = endOf_.upper_bound(address);
    return next != endOf_.begin() && address < std::prev(next)->second;
  }

 private:
  ReadWriteMutex mutex_;
  std::map<const std::byte*, const std::byte*> endOf_;
};

}  // namespace

// Equal slots in one mapping, each a stack with its guard pages below.
class GuardedStackCache {
 public:
  GuardedStackCache(size_t stackSize, size_t guardPagesPerStack)
      : guardPagesPerStack_(guardPagesPerStack), allocSize_(allocSize(stackSize)) {
    void* p = ::mmap(nullptr, allocSize_ * kNumGuarded, PROT_READ | PROT_WRITE,
                     MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_STACK, -1, 0);
    TAVRIN_CHECK(p != (void*)(-1));
    storage_ = static_cast<std::byte*>(p);
    free_.reserve(kNumGuarded);
    for (size_t i = 0; i < kNumGuarded; ++i) free_.push_back({storage_ + i * allocSize_, false});
  }
  ~GuardedStackCache() {
    // Must precede the unmapping: afterwards another thread may be given the same addresses, and
    // its entry would be erased. Slots that were never protected have no entry, which does no
    // harm.
    for (size_t i = 0; i < kNumGuarded; ++i) ProtectedGuardRanges::instance().remove(storage_ + i * allocSize_);
    TAVRIN_CHECK(0 == ::munmap(storage_, allocSize_ * kNumGuarded)) << errnoDescription(errno);
  }

  // Null when there is none of that size.
  std::byte* borrowStack(size_t size) {
    if (allocSize(size) != allocSize_ || free_.empty()) return nullptr;
    Slot slot = free_.back();
    // Guards are set when a slot is first used and stay until the cache goes, so reuse costs no
    // system call.
    if (!slot.isProtected) protect(slot.start);
    free_.pop_back();
    return slot.start + allocSize_ - size;
  }
  // False when the stack isn't one of these.
  bool returnStack(std::byte* limit, size_t size) {
    if (limit <= storage_ || limit >= storage_ + allocSize_ * kNumGuarded) return false;
    // Reverses borrowStack(): limit + size is the slot's end, so the size must be the one that was
    // borrowed.
    free_.push_back({limit + size - allocSize(size), true});
    return true;
  }

 private:
  struct Slot {
    std::byte* start;
    bool isProtected;
  };

  size_t allocSize(size_t stackSize) const {
    // Rounds up to whole pages. With pages of 4096 bytes and one guard, 65536 bytes take 69631 /
    // 4096 + 1 = 17 pages, and 65537 take 18.
    return pagesize() * ((stackSize + guardPagesPerStack_ * pagesize() - 1) / pagesize() + 1);
  }
  void protect(std::byte* p) {
    TAVRIN_CHECK(0 == ::mprotect(p, pagesize() * guardPagesPerStack_, PROT_NONE)) << errnoDescription(errno);
    ProtectedGuardRanges::instance().add(p, pagesize() * guardPagesPerStack_);
  }

  const size_t guardPagesPerStack_;
  const size_t allocSize_;
  std::byte* storage_;
  std::vector<Slot> free_;  // the last one goes first: its memory is warm
};

GuardPageAllocator::GuardPageAllocator(size_t guardPagesPerStack) noexcept : guardPagesPerStack_(guardPagesPerStack) {}

GuardPageAllocator::~GuardPageAllocator() {
  if (cache_) liveCaches.fetch_sub(1);
}

std::byte* GuardPageAllocator::allocate(size_t size) {
  if (guardPagesPerStack_ != 0 && !cache_) {
    size_t live = liveCaches.load();
    // A failed exchange reloads live, while a successful one leaves the old count in it. Below the
    // limit afterwards therefore means that a place was won.
    while (live < kMaxCaches && !liveCaches.compare_exchange_weak(live, live + 1)) {
    }
    if (live < kMaxCaches) cache_ = std::make_unique<GuardedStackCache>(size, guardPagesPerStack_);
  }
  if (std::byte* stack = cache_ ? cache_->borrowStack(size) : nullptr) return stack;
  return size ? new std::byte[size] : nullptr;
}

void GuardPageAllocator::deallocate(std::byte* limit, size_t size) {
  if (!cache_ || !cache_->returnStack(limit, size)) delete[] limit;
}

bool isInGuardPage(const void* address) {
  return ProtectedGuardRanges::instance().contains(static_cast<const std::byte*>(address));
}

}  // namespace tavrin::fibers
