/*
 * Runs values of many tags through copying, clearing, moving and assigning, then looks at single
 * promises: released storage, unchanged targets after a failed copy, and references that check
 * what they point to. One template does the common part for each tag, and a string type whose copy
 * throws provokes the failure.
 */
#include "sorvel/type/Erased.h"

#include <limits>
#include <string>

#include <gtest/gtest.h>

namespace sorvel::type {
namespace {

using detail::AnyDataBox;

// Longer than the buffer inside common std::string implementations, so it needs allocated storage.
const std::string kLong(100, 'x');

// Empty, other and cleared values of each tag.
template <typename Tag>
void expectHolds(typename Tag::native_type value, typename Tag::native_type other) {
  // `value` must be neither empty nor identical to `other`, or the checks below fail.
  ErasedValue held = ErasedValue::of<Tag>(value), same = ErasedValue::of<Tag>(value),
              another = ErasedValue::of<Tag>(other);
  EXPECT_EQ(held.type(), Tag::typeStruct());
  EXPECT_EQ(held.data().asException(), nullptr);
  EXPECT_TRUE(held.data().identical(same.data()));
  EXPECT_FALSE(held.data().identical(another.data()));
  EXPECT_FALSE(held.data().empty());

  ErasedValue copy = held;
  held = held;
  // Must not reach `copy`, which owns a value of its own.
  held.data().clear();
  EXPECT_TRUE(held.data().empty());
  EXPECT_TRUE(copy.data().identical(same.data()));

  ErasedValue moved = std::move(copy);
  EXPECT_TRUE(moved.data().identical(same.data()));
  // The move left this box with nothing; the assignment below makes it usable again.
  EXPECT_THROW(copy.data().clear(), tavrin::BadPolyAccess);
  EXPECT_THROW((void)copy.data().empty(), tavrin::BadPolyAccess);
  EXPECT_THROW(copy.as<Tag>(), tavrin::BadPolyAccess);
  copy = moved;
  EXPECT_TRUE(copy.data().identical(same.data()));
}

TEST(ErasedValues, EveryKind) {
  expectHolds<bool_t>(true, false);
  expectHolds<byte_t>(-1, 1);
  expectHolds<i16_t>(-1, 1);
  expectHolds<i32_t>(-1, 1);
  expectHolds<i64_t>(-1, 1);
  // identical() has to tell -0.0 from 0.0, which == calls equal, and the NaN below has to be
  // identical to itself, which == denies.
  expectHolds<float_t>(-0.0f, 0.0f);
  expectHolds<double_t>(std::numeric_limits<double>::quiet_NaN(), 0);
  expectHolds<string_t>(kLong, "x");
  expectHolds<binary_t>("x", kLong);

  ErasedValue none;
  EXPECT_EQ(none.type(), TypeStruct());
  EXPECT_TRUE(none.data().empty());
  EXPECT_TRUE(none.data().identical(ErasedValue().data()));
  // Two different kinds are an error, not just unequal.
  EXPECT_THROW(ErasedValue::of<bool_t>(true).data().identical(ErasedValue::of<i32_t>(1).data()), tavrin::BadPolyCast);
}

TEST(ErasedValues, AClearedTextKeepsNoStorage) {
  ErasedValue value = ErasedValue::of<string_t>(kLong);
  value.data().clear();
  // A string may keep its capacity when emptied, so the size alone would not show that the storage
  // is gone.
  EXPECT_LT(value.as<string_t>().capacity(), kLong.size());
}

// Can be moved into a box but not copied out of it, so building the source works and copying it
// fails.
struct NotCopied : std::string {
  NotCopied() = default;
  NotCopied(const NotCopied&) : std::string() { throw std::bad_alloc(); }
  NotCopied(NotCopied&&) = default;
};
// Inherits the operations and the type record of string_t and replaces only the stored C++ type.
struct NotCopiedTag : string_t {
  using native_type = NotCopied;
};

TEST(ErasedValues, AFailedCopyChangesNothing) {
  const ErasedValue source = ErasedValue::of<NotCopiedTag>(NotCopied());
  ErasedValue value = ErasedValue::of<i32_t>(1);
  // The temporary copy throws before type or box of `value` is assigned.
  EXPECT_THROW(value = source, std::bad_alloc);
  EXPECT_EQ(value.type(), i32_t::typeStruct());
  EXPECT_EQ(value.as<i32_t>(), 1);
}

TEST(ErasedValues, References) {
  ErasedValue value = ErasedValue::of<string_t>(kLong);
  ErasedRef(value).as<string_t>() = "a";
  EXPECT_EQ(ErasedConstRef(value).as<string_t>(), "a");
  EXPECT_THROW(ErasedRef(value).as<binary_t>(), tavrin::BadPolyCast);
  // Bound to the ErasedValue, not to its string, so it finds the binary value assigned next.
  const ErasedRef later(value);
  value = ErasedValue::of<binary_t>(kLong);
  EXPECT_EQ(later.as<binary_t>(), kLong);
  int32_t number = 1;
  ErasedRef::to<i32_t>(number).as<i32_t>() = 2;
  EXPECT_EQ(ErasedConstRef::to<i32_t>(number).as<i32_t>(), 2);

  // These tell C++ types apart, not tags.
  std::string text = "a";
  EXPECT_EQ(RuntimeConstRef::to<string_t>(text).as<std::string>(), "a");
  EXPECT_THROW(RuntimeConstRef::to<string_t>(text).as<int32_t>(), std::bad_any_cast);
  EXPECT_THROW(RuntimeRef().as<int32_t>(), std::bad_any_cast);
  // as_const selects the const overload; the type matches, and as() still refuses.
  EXPECT_THROW(RuntimeRef::to<string_t>(std::as_const(text)).as<std::string>(), std::logic_error);
}

}  // namespace
}  // namespace sorvel::type
