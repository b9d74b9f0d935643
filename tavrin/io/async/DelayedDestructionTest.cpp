/*
 * Checks that deletion waits for the last guard; the counter that ~Object() raises shows at which
 * step each object went.
 */
#include "tavrin/io/async/DelayedDestruction.h"

#include <optional>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

struct Object : DelayedDestruction {
  explicit Object(int& destroyed) : destroyed(destroyed) {}
  ~Object() override { ++destroyed; }
  int& destroyed;
};

TEST(DelayedDestruction, TheLastGuardDeletesWhatWasDestroyedMeanwhile) {
  using Guard = DelayedDestructionBase::DestroyGuard;
  int destroyed = 0;
  (new Object(destroyed))->destroy();
  EXPECT_EQ(destroyed, 1);

  auto* object = new Object(destroyed);
  { Guard nobodyAsked(object); }
  EXPECT_EQ(destroyed, 1);
  std::optional<Guard> outer(std::in_place, object);
  {
    // The guard count is 2 here and 1 after the brace, so both destroy() calls only mark the
    // object.
    Guard copy(*outer);
    object->destroy();
    object->destroy();
  }
  EXPECT_EQ(destroyed, 1);
  // A move hands over the hold without counting, so resetting the emptied outer deletes nothing.
  Guard moved(std::move(*outer));
  outer.reset();
  EXPECT_EQ(destroyed, 1);
  moved = Guard();
  EXPECT_EQ(destroyed, 2);
  Guard ofNull(nullptr);
}

}  // namespace
}  // namespace tavrin
