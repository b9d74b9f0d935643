/*
 * Tells guarded stacks from those of the heap by asking isInGuardPage() about the byte just below
 * each one.
 */
#include "tavrin/fibers/GuardPageAllocator.h"

#include <unistd.h>

#include <cstdint>
#include <vector>

#include <gtest/gtest.h>

namespace tavrin::fibers {
namespace {

const size_t kPage = ::sysconf(_SC_PAGESIZE);
const size_t kStack = 4 * kPage;

TEST(GuardPageAllocator, HundredGuardedStacksThenTheHeap) {
  GuardPageAllocator allocator(1);
  std::vector<std::byte*> stacks;
  for (int i = 0; i < 101; ++i) stacks.push_back(allocator.allocate(kStack));
  // The second stack lies below the first with a guard page between them: 4 + 1 = 5 pages apart.
  EXPECT_EQ(stacks[0] - stacks[1], static_cast<ptrdiff_t>(kStack + kPage));
  for (int i = 0; i < 101; ++i) {
    stacks[i][0] = stacks[i][kStack - 1] = std::byte(1);
    // Index 100 is the 101st stack, one past the guarded hundred.
    EXPECT_EQ(isInGuardPage(stacks[i] - 1), i < 100) << i;
    EXPECT_FALSE(isInGuardPage(stacks[i]));
  }

  std::byte* otherSize = allocator.allocate(2 * kStack);
  EXPECT_FALSE(isInGuardPage(otherSize - 1));
  allocator.deallocate(otherSize, 2 * kStack);

  // A guarded stack that was given back is handed out again before the heap is used.
  allocator.deallocate(stacks[40], kStack);
  EXPECT_EQ(allocator.allocate(kStack), stacks[40]);
  for (std::byte* stack : stacks) allocator.deallocate(stack, kStack);
}

TEST(GuardPageAllocator, UnguardedWhenAskedOrWhenTooManyAreGuarded) {
  auto isGuarded = [](GuardPageAllocator& allocator) {
    std::byte* stack = allocator.allocate(kStack);
    bool result = isInGuardPage(stack - 1);
    allocator.deallocate(stack, kStack);
    return result;
  };
  GuardPageAllocator none(0);
  EXPECT_FALSE(isGuarded(none));

  std::vector<std::unique_ptr<GuardPageAllocator>> many;
  for (int i = 0; i < 100; ++i) EXPECT_TRUE(isGuarded(*many.emplace_back(std::make_unique<GuardPageAllocator>(1))));
  GuardPageAllocator late(1);
  EXPECT_FALSE(isGuarded(late));
  // Destroying one of the hundred frees its place, which `late` takes although it got an unguarded
  // stack before.
  many.pop_back();
  EXPECT_TRUE(isGuarded(late));
}

}  // namespace
}  // namespace tavrin::fibers
