/*
 * Checks that a rounded size can be written in full and freed by that size, and that a reallocated
 * buffer keeps its contents.
 */
#include "tavrin/memory/Malloc.h"

#include <cstring>
#include <string>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

// Holds with every allocator: run it with jemalloc or tcmalloc preloaded, too.
TEST(Malloc, WhatIsRoundedUpCanBeUsed) {
  EXPECT_EQ(roundToAllocationSize(0), 0u);
  for (size_t request : {1, 17, 100, 4097, 1000000}) {
    size_t size = roundToAllocationSize(request);
    EXPECT_GE(size, request);
    if (!detectSizedFree()) {
      EXPECT_EQ(size, request);
    }
    void* block = std::malloc(size);
    // Touches every byte of the rounded size, so that an answer larger than the real block can
    // show up as heap damage.
    std::memset(block, 'x', size);
    freeSized(block, size);
  }
  EXPECT_EQ(detectSizedFree(), usingJeMalloc() || usingTcMalloc());
  freeSized(nullptr, 8);
}

TEST(Malloc, ReallocatingKeepsTheUsedBytes) {
  // Of 100 bytes, 10 used lead to a fresh block and a copy, 90 used to realloc(), so both paths
  // run.
  for (size_t used : {10, 90}) {
    auto* buffer = static_cast<char*>(detail::mallocOrThrow(100));
    std::memset(buffer, 'x', used);
    buffer = static_cast<char*>(detail::reallocateWithSlackCheck(buffer, used, 100, 5000));
    std::memset(buffer + used, 'y', 5000 - used);
    EXPECT_EQ(std::string(buffer, used), std::string(used, 'x'));
    std::free(buffer);
  }
}

}  // namespace
}  // namespace tavrin
