/*
 * Exercises the striped allocator from a single thread, taking blocks under a Guard that names the
 * stripe and giving them back after it has ended, so that freeing mustn't depend on one.
 */
#include "tavrin/concurrency/CoreAllocator.h"

#include <cstdint>
#include <cstring>
#include <memory>
#include <set>
#include <vector>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

using detail::CoreMemory;

TEST(CoreAllocatorTest, BlocksDontOverlapAndFindTheirWayBack) {
  for (size_t size : {0, 1, 8, 16, 24, 32, 33, 64, 65, 100, 5000}) {
    std::vector<void*> blocks;
    std::set<void*> distinct;
    for (int i = 0; i < 600; ++i) {
      CoreMemory::Guard guard(4, i % 4);
      blocks.push_back(CoreMemory::allocate(size));
      distinct.insert(blocks.back());
      // The fill tells the stripes apart: block 5 gets 5 % 4 + 1 = 2, so a block of another stripe
      // that ran over its last byte would show.
      std::memset(blocks.back(), i % 4 + 1, size);
    }
    EXPECT_EQ(distinct.size(), blocks.size());
    // Size 0 is skipped, as it has no last byte.
    for (int i = 0; i < 600 && size; ++i) ASSERT_EQ(static_cast<char*>(blocks[i])[size - 1], i % 4 + 1);
    for (void* block : blocks) CoreMemory::deallocate(block);
  }
  CoreMemory::deallocate(nullptr);
}

TEST(CoreAllocatorTest, AStripeGetsItsOwnPagesAndItsLastBlockAgain) {
  auto allocate = [](size_t stripe) {
    CoreMemory::Guard guard(2, stripe);
    return CoreMemory::allocate(24);
  };
  auto page = [](void* block) { return reinterpret_cast<uintptr_t>(block) / 4096; };
  void* first = allocate(0);
  void* second = allocate(1);
  EXPECT_NE(page(first), page(second));
  CoreMemory::deallocate(first);
  // This takes the block again, which is why it may be freed a second time below.
  EXPECT_EQ(allocate(0), first);
  CoreMemory::deallocate(first);
  CoreMemory::deallocate(second);
}

TEST(CoreAllocatorTest, SharedObjectsOutliveTheGuard) {
  std::shared_ptr<int> shared;
  {
    CoreAllocator<int>::Guard guard(1, 0);
    // Object and control block share one allocation, made under the guard and released when the
    // test returns.
    shared = std::allocate_shared<int>(CoreAllocator<int>(), 7);
  }
  EXPECT_EQ(*shared, 7);
}

TEST(CoreAllocatorDeathTest, NeedsExactlyOneGuard) {
  EXPECT_DEATH(CoreMemory::allocate(8), "without an active Guard");
  CoreMemory::Guard guard(1, 0);
  EXPECT_DEATH(CoreMemory::Guard(1, 0), "cannot be used recursively");
}

}  // namespace
}  // namespace tavrin
