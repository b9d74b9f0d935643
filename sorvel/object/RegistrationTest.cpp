#include "sorvel/object/Registration.h"

#include <any>
#include <string>

#include <gtest/gtest.h>

#include "sorvel/conformance/AnyRegistry.h"
#include "sorvel/object/ValueRig.h"
#include "sorvel/type/TypeRegistry.h"

namespace sorvel::protocol::test {
namespace {

using protocol::detail::ObjectTag;
using protocol::detail::ValueTag;
using type::ErasedValue;
using type::StandardProtocol;

const conformance::AnyRegistry& anys() { return conformance::detail::getGeneratedAnyRegistry(); }
const type::TypeRegistry& types() { return type::detail::getGeneratedTypeRegistry(); }

// Through both registries, in every protocol.
template <typename Tag>
void expectTravels(typename Tag::native_type value, std::string_view uri) {
  using T = typename Tag::native_type;
  EXPECT_EQ(anys().getTypeUri(typeid(T)), uri);
  const ErasedValue held = ErasedValue::of<Tag>(value);
  for (auto protocol : {StandardProtocol::Binary, StandardProtocol::Compact, StandardProtocol::SimpleJson}) {
    const type::AnyStruct any =
        types().encodeAny(type::RuntimeConstRef::to<Tag>(value), type::getStandardProtocol(protocol));
    EXPECT_TRUE(types().decodeAny(any).data().identical(held.data()));
    EXPECT_EQ(any.type, Tag::typeStruct());

    const conformance::Any record =
        anys().store(conformance::ValueRef(&value), conformance::standardProtocol(protocol));
    EXPECT_EQ(std::any_cast<T>(anys().load(record)), value);
    EXPECT_EQ(record.data, any.data);
  }
}

TEST(ObjectRegistration, EveryTypeTravels) {
  expectTravels<ObjectTag>({{{}, "a", ObjectMembers{{1, i32(5)}}}}, "sorvel.example/sorvel/protocol/Object");
  expectTravels<ValueTag>({i32(5)}, "sorvel.example/sorvel/protocol/Value");
  const MaskedData masked = MaskedData::of<MaskedData::Type::full>(1);
  expectTravels<type::union_t<MaskedData>>(masked, "sorvel.example/sorvel/protocol/MaskedData");
  expectTravels<type::struct_t<EncodedValue>>({{}, 1, {}}, "sorvel.example/sorvel/protocol/EncodedValue");
  expectTravels<type::struct_t<MaskedProtocolData>>({{}, {}, masked, {{}}, {i32(5)}},
                                                    "sorvel.example/sorvel/protocol/MaskedProtocolData");
  EXPECT_EQ(ValueTag::typeStruct().name.getType(), type::TypeName::Type::unionType);
  EXPECT_EQ(ObjectTag::typeStruct().name.getType(), type::TypeName::Type::structType);
}

TEST(ObjectRegistration, EmptyValues) {
  EXPECT_TRUE(ErasedValue::of<ObjectTag>({{{}, "a", ObjectMembers()}}).data().empty());
  EXPECT_TRUE(ErasedValue::of<ValueTag>({}).data().empty());
  EXPECT_FALSE(ErasedValue::of<type::struct_t<EncodedValue>>({}).data().empty());
}

TEST(ObjectRegistration, OnlyOnce) {
  detail::registerObjectOnce();
  detail::registerMaskedProtocolDataOnce();
  try {
    detail::registerObject();
    FAIL();
  } catch (const std::runtime_error& problem) {
    EXPECT_STREQ(problem.what(), "Could not register: sorvel.example/sorvel/protocol/Object");
  }
}

}  // namespace
}  // namespace sorvel::protocol::test
