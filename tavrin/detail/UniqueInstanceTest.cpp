/*
 * Announces instantiations of two templates that are only declared, and expects the process to end
 * when template and keys agree but the trailing types differ, or when a record meets one of
 * another template.
 */
#include "tavrin/detail/UniqueInstance.h"

#include <gtest/gtest.h>

namespace tavrin::detail {
namespace {

template <typename... T>
struct Thing;
template <typename... T>
struct Other;

TEST(UniqueInstanceDeathTest, TwoThatDifferOnlyInWhatIsNoKey) {
  const tag_t<int, char> keys;
  UniqueInstance::check<Thing>(keys, tag_t<double>());
  UniqueInstance::check<Thing>(keys, tag_t<double>());
  UniqueInstance::check<Thing>(tag_t<int>(), tag_t<>());
  UniqueInstance::check<Other>(keys, tag_t<>());
  EXPECT_DEATH(UniqueInstance::check<Thing>(keys, tag_t<float>()),
               "Overloaded unique instance over <int, char, ...> with differing trailing arguments:\n"
               "  .*Thing<int, char, double>\n  .*Thing<int, char, float>\n");
  EXPECT_DEATH(UniqueInstance::check<Thing>(keys, tag_t<>()), "Thing<int, char, >\n");

  // Built by hand, because check() picks the record by template and keys and so never brings two
  // templates together.
  UniqueInstance::Value recorded{&typeid(int), {}, {}};
  EXPECT_DEATH(UniqueInstance::checkConsistent(recorded, {&typeid(char), {}, {}}), "mismatched unique instance");
}

}  // namespace
}  // namespace tavrin::detail
