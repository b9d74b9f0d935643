/*
 * Checks that calls, swaps, moves and destruction work alike for callables in the object and on
 * the heap, and that move-only callables and arguments pass through.
 */
#include "tavrin/Function.h"

#include <array>
#include <memory>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

TEST(Function, CallsWhatItHoldsHoweverLarge) {
  auto counter = std::make_shared<int>(0);
  // The two arrays put the callables on either side of the 48-byte limit.
  std::array<int, 4> small = {1, 2, 3, 4};
  std::array<int, 100> large = {5};
  Function<int(int)> functions[] = {
      [counter, small](int x) { return ++*counter, x + small[3]; },
      [counter, large](int x) { return ++*counter, x + large[0]; },
  };
  EXPECT_EQ(functions[0](10), 14);
  EXPECT_EQ(functions[1](10), 15);
  std::swap(functions[0], functions[1]);
  EXPECT_EQ(functions[0](10), 15);
  Function<int(int)> taken = std::move(functions[0]);
  EXPECT_EQ(taken(1), 6);
  EXPECT_FALSE(functions[0]);
  EXPECT_THROW(functions[0](1), std::bad_function_call);
  // Three calls through the array and one through the moved object; the call that threw never
  // reached a callable.
  EXPECT_EQ(*counter, 4);

  taken = std::move(functions[1]);
  // Assigning destroyed the large callable and its share, which leaves the local pointer and the
  // small callable.
  EXPECT_EQ(counter.use_count(), 2);
  taken = nullptr;
  EXPECT_EQ(counter.use_count(), 1);
}

TEST(Function, TakesAndGivesWhatOnlyMoves) {
  Function<std::unique_ptr<int>(std::unique_ptr<int>)> same = [owned =
                                                                   std::make_unique<int>(1)](std::unique_ptr<int> x) {
    *x += *owned;
    return x;
  };
  EXPECT_EQ(*same(std::make_unique<int>(2)), 3);
  int (*none)(int) = nullptr;
  EXPECT_FALSE((Function<int(int)>(none)));
}

}  // namespace
}  // namespace tavrin
