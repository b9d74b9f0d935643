/*
 * Tests the raw memory with sizes around the limit between shared regions and single mappings, and
 * then the container allocator beyond the life of the object it was copied from.
 */
#include "tavrin/detail/ReentrantAllocator.h"

#include <cstring>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

namespace tavrin::detail {
namespace {

TEST(ReentrantAllocatorTest, BlocksFromRegionsAndOnTheirOwn) {
  ReentrantMemory memory(13, 12);
  std::vector<char*> blocks;
  // Regions have 8192 bytes and blocks from 4096 on get their own mapping. The first 4095 ends at
  // 4143, so the second doesn't fit any more and opens a new region.
  for (size_t size : {1, 24, 4095, 4095, 4096, 100000, 8}) {
    auto* block = static_cast<char*>(memory.allocate(size, 8));
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 8, 0u);
    std::memset(block, static_cast<int>(blocks.size()), size);
    blocks.push_back(block);
  }
  for (size_t i = 0; i < blocks.size(); ++i) EXPECT_EQ(blocks[i][0], static_cast<char>(i));
  memory.deallocate(blocks[4], 4096);
  memory.deallocate(blocks[5], 100000);
  memory.deallocate(memory.allocate(0, 8), 0);
  EXPECT_DEATH(memory.deallocate(memory.allocate(0, 8), 1), "unexpected non-zero size");
}

TEST(ReentrantAllocatorTest, LivesAsLongAsAContainerThatUsesIt) {
  auto* allocator = new reentrant_allocator<int>(16, 12);
  std::vector<int, reentrant_allocator<int>> numbers(*allocator);
  // The vector's copy of the allocator holds a reference, which keeps the memory mapped.
  delete allocator;
  std::vector<int, reentrant_allocator<int>> copy(numbers);
  for (int i = 0; i < 5000; ++i) numbers.push_back(i);
  copy = numbers;
  EXPECT_EQ(copy.back(), 4999);
}

}  // namespace
}  // namespace tavrin::detail
