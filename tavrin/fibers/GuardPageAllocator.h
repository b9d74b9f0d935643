#pragma once

#include <cstddef>
#include <memory>

namespace tavrin::fibers {

class GuardedStackCache;

// Makes stacks with inaccessible pages below them, so that running off a stack ends the process. The first hundred of
// one size are guarded; further ones come from the heap, as do all when a hundred allocators have guarded ones already.
// One thread at a time.
class GuardPageAllocator {
 public:
  // 0: every stack comes from the heap.
  explicit GuardPageAllocator(size_t guardPagesPerStack) noexcept;
  GuardPageAllocator(const GuardPageAllocator&) = delete;
  GuardPageAllocator& operator=(const GuardPageAllocator&) = delete;
  // Takes the guarded stacks with it.
  ~GuardPageAllocator();

  // The lowest address of the stack.
  std::byte* allocate(size_t size);
  void deallocate(std::byte* limit, size_t size);

 private:
  const size_t guardPagesPerStack_;
  std::unique_ptr<GuardedStackCache> cache_;
};

// Whether the address lies in a guard page of a stack, for whoever handles faults.
bool isInGuardPage(const void* address);

}  // namespace tavrin::fibers
