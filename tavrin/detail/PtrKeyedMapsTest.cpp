/*
 * Checks that a cache slot keeps its address until the last lifetime tracking it is released, or
 * until the maps themselves are destroyed.
 */
#include "tavrin/detail/PtrKeyedMaps.h"

#include <gtest/gtest.h>

namespace tavrin::detail {
namespace {

TEST(PtrKeyedMaps, SlotsAreClearedWithTheirLastLifetimeOrTheObject) {
  int object = 0, first = 0, second = 0;
  void* shared = nullptr;
  void* twice = nullptr;
  void* left = nullptr;
  {
    PtrKeyedMaps maps;
    maps.track(&first, shared, &object);
    maps.track(&second, shared, &object);
    maps.track(&first, twice, &object);
    // The same pair again must not count twice, or the single release of this lifetime below would
    // leave the slot set.
    maps.track(&first, twice, &object);
    maps.track(&second, left, &object);
    EXPECT_EQ(twice, &object);

    maps.release(&object);  // tracks nothing
    maps.release(&first);
    EXPECT_EQ(twice, nullptr);
    EXPECT_EQ(shared, &object);
    maps.release(&second);
    EXPECT_EQ(shared, nullptr);
    EXPECT_EQ(left, nullptr);
    // Tracked again after its release, so that the destructor has a slot to clear.
    maps.track(&second, left, &object);
  }
  EXPECT_EQ(left, nullptr);
}

}  // namespace
}  // namespace tavrin::detail
