/*
 * Tests which names and hash sizes validate() accepts, how descriptions are ordered, and what
 * createSorvelTypeInfo makes of a list of names.
 */
#include "sorvel/type/TypeInfo.h"

#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace sorvel {
namespace {

std::string problemOf(const SorvelTypeInfo& info) {
  try {
    info.validate();
  } catch (const std::invalid_argument& problem) {
    return problem.what();
  }
  return "";
}

TEST(TypeInfo, Validation) {
  const std::string uri = "a.b/c/D";
  // Two rows break two rules each and so fix the order of the checks: the short name "b" is
  // reported before the duplicate, and the duplicate before the size -5.
  const std::pair<SorvelTypeInfo, std::string> cases[] = {
      {{{}, uri, {"a.b/c/E"}, int8_t{100}}, ""},
      {{{}, uri, {}, int8_t{0}}, ""},
      {{}, "not enough path segments"},
      {{{}, uri, {uri, "b"}, {}}, "not enough path segments"},
      {{{}, uri, {uri}, int8_t{-5}}, "duplicate uri: " + uri},
      {{{}, uri, {}, int8_t{7}}, "Hash size must be >= 8, was 7."},
  };
  for (const auto& [info, problem] : cases) EXPECT_EQ(problemOf(info), problem);
  // An absent size sorts before any present one, even a negative one.
  EXPECT_TRUE((SorvelTypeInfo{{}, uri, {}, {}}) < (SorvelTypeInfo{{}, uri, {}, int8_t{-5}}));
  // Names decide before sizes: {"x"} is the start of {"x", "y"}, so the 9 doesn't matter.
  EXPECT_TRUE((SorvelTypeInfo{{}, uri, {"x"}, int8_t{9}}) < (SorvelTypeInfo{{}, uri, {"x", "y"}, {}}));
}

TEST(TypeInfo, FromNames) {
  const std::vector<std::string_view> names = {"A", "B", "B"};
  EXPECT_EQ(conformance::createSorvelTypeInfo(names), (SorvelTypeInfo{{}, "A", {"B"}, {}}));
  EXPECT_EQ(conformance::createSorvelTypeInfo(names, 0), (SorvelTypeInfo{{}, "A", {"B"}, int8_t{0}}));
  EXPECT_THROW(conformance::createSorvelTypeInfo({}), std::invalid_argument);
}

}  // namespace
}  // namespace sorvel
