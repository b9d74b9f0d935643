/*
 * Checks the text that failed checks give, and at which calls the rate limits open.
 */
#include <gtest/gtest.h>

#include "tavrin/detail/RateLimit.h"
#include "tavrin/detail/SafeAssert.h"
#include "tavrin/detail/ThrowingCheck.h"

namespace tavrin::detail {
namespace {

TEST(ChecksTest, TellWhatFailedAndWhere) {
  TAVRIN_THROWING_CHECK(1 + 1 == 2);
  // The failing check stands two lines further down; lines put between them would break the
  // expected text.
  const int line = __LINE__ + 2;
  try {
    TAVRIN_THROWING_CHECK(1 + 1 == 3);
    FAIL();
  } catch (const std::logic_error& error) {
    EXPECT_EQ(error.what(), "Check failed: 1 + 1 == 3, in tavrin/detail/ChecksTest.cpp:" + std::to_string(line));
  }
  uint64_t number = 42;
  TAVRIN_SAFE_CHECK(number, "never seen");
  EXPECT_DEATH(TAVRIN_SAFE_CHECK(!number, "a number: ", number),
               "Assertion failure: !number\nMessage: a number: 42\nFile: ");
  // The check takes the error's number and name from errno, so it is set just before.
  errno = ENOENT;
  EXPECT_DEATH(TAVRIN_SAFE_CHECK_ERRNO(!number), "Error: 2 \\(ENOENT\\)");
}

TEST(RateLimitTest, OpensForTheFirstAndThenNowAndAgain) {
  OneIn third(3);
  std::string gates;
  // Opens at i = 0, 3 and 6.
  for (int i = 0; i < 7; ++i) gates += third.open() ? 'x' : '.';
  EXPECT_EQ(gates, "x..x..x");

  OncePer hour{std::chrono::hours(1)};
  EXPECT_TRUE(hour.open());
  EXPECT_FALSE(hour.open());
  // An interval of zero is over at once, so both calls find it open.
  OncePer always{std::chrono::nanoseconds(0)};
  EXPECT_TRUE(always.open() && always.open());
}

}  // namespace
}  // namespace tavrin::detail
