/*
 * Checks which erased values count as empty and that a second plain registration throws.
 */
#include "sorvel/object/Registration.h"

#include <stdexcept>

#include <gtest/gtest.h>

#include "sorvel/object/ValueRig.h"
#include "sorvel/type/Erased.h"

namespace sorvel::protocol::test {
namespace {

using protocol::detail::ObjectTag;
using protocol::detail::ValueTag;
using type::ErasedValue;

TEST(ObjectRegistration, EmptyValues) {
  // No members means empty, even with a type name; a default EncodedValue isn't empty.
  EXPECT_TRUE(ErasedValue::of<ObjectTag>({{{}, "a", ObjectMembers()}}).data().empty());
  EXPECT_TRUE(ErasedValue::of<ValueTag>({}).data().empty());
  EXPECT_FALSE(ErasedValue::of<type::struct_t<EncodedValue>>({}).data().empty());
}

TEST(ObjectRegistration, OnlyOnce) {
  detail::registerObjectOnce();
  detail::registerMaskedProtocolDataOnce();
  try {
    // The type is registered by now, so the plain function must throw; FAIL catches a silent
    // return.
    detail::registerObject();
    FAIL();
  } catch (const std::runtime_error& problem) {
    EXPECT_STREQ(problem.what(), "Could not register: sorvel.example/sorvel/protocol/Object");
  }
}

}  // namespace
}  // namespace sorvel::protocol::test
