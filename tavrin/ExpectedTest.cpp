/*
 * Tests the types that hold a value or the lack of one: Expected, Optional and Try. Each is read
 * in the wrong state to check which exception comes out, then given a value to show that it can be
 * used again.
 */
#include "tavrin/Expected.h"

#include <memory>
#include <string>

#include <gtest/gtest.h>

#include "tavrin/Optional.h"
#include "tavrin/Try.h"

namespace tavrin {
namespace {

TEST(Expected, TellsWhatWasReadWrongly) {
  Expected<std::string, int> value = "text", error = makeUnexpected(7), empty;
  EXPECT_EQ(*value, "text");
  EXPECT_EQ(value.valueOr("other"), "text");
  EXPECT_EQ(error.valueOr("other"), "other");
  EXPECT_EQ(error.error(), 7);
  try {
    error.value();
    ADD_FAILURE();
  } catch (const BadExpectedAccess<int>& e) {
    EXPECT_EQ(e.error(), 7);
    EXPECT_STREQ(e.what(), "bad expected access");
  }
  // Neither a value nor an empty Expected has an error to hand over, so the exception is the form
  // without one.
  for (auto* wrong : {&value, &empty}) EXPECT_THROW(wrong->error(), BadExpectedAccess<void>);
  EXPECT_THROW(empty.value(), BadExpectedAccess<void>);
  // The text converts to a new Expected that replaces the error; it is 11 characters long.
  error = "now a value";
  EXPECT_EQ(error->size(), 11u);
}

TEST(Optional, ThrowsItsOwnException) {
  Optional<int> number;
  EXPECT_FALSE(number);
  try {
    number.value();
    ADD_FAILURE();
  } catch (const OptionalEmptyException& e) {
    EXPECT_STREQ(OptionalEmptyException(e).what(), "Empty Optional cannot be unwrapped");
  }
  number = 3;
  EXPECT_EQ(number.value(), 3);
}

TEST(Try, HoldsWhatCameOfIt) {
  Try<std::unique_ptr<int>> value(std::make_unique<int>(3));
  EXPECT_EQ(**value, 3);
  EXPECT_THROW(value.exception(), TryException);
  auto failed = captureTry([]() -> int { throw std::runtime_error("x"); });
  EXPECT_TRUE(failed.hasException<std::exception>());
  EXPECT_FALSE(failed.hasException<std::logic_error>());
  EXPECT_THROW(failed.value(), std::runtime_error);
  EXPECT_THROW(Try<int>().value(), UsingUninitializedTry);
  failed.emplace(4);
  EXPECT_EQ(*failed, 4);

  EXPECT_TRUE(captureTry([] {}).hasValue());
  // A returned exception_wrapper is an ordinary value; only a throw makes the Try a failure.
  EXPECT_TRUE(captureTry([] { return exception_wrapper(); }).hasValue());
  // Exceptions not derived from std::exception keep their type as well.
  EXPECT_THROW(captureTry([] { throw 1; }).value(), int);
}

}  // namespace
}  // namespace tavrin
