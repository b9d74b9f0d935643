/*
 * Starts eight threads that send the same five types through both registries, without calling a
 * register function themselves, so that first uses may coincide. expectTravels takes one value to
 * an Any and back by each registry in three protocols; sendEveryType lists the values and their
 * URIs.
 */
#include <any>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "sorvel/conformance/AnyRegistry.h"
#include "sorvel/object/Registration.h"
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
    // any_cast throws if load gives another C++ type than T.
    EXPECT_EQ(std::any_cast<T>(anys().load(record)), value);
    // The two registries must agree byte for byte on the encoded value.
    EXPECT_EQ(record.data, any.data);
  }
}

void sendEveryType() {
  // The outer braces make the wrapper that is the tag's native type, the inner ones the Object
  // with its base, type and members.
  expectTravels<ObjectTag>({{{}, "a", ObjectMembers{{1, i32(5)}}}}, "sorvel.example/sorvel/protocol/Object");
  expectTravels<ValueTag>({i32(5)}, "sorvel.example/sorvel/protocol/Value");
  const MaskedData masked = MaskedData::of<MaskedData::Type::full>(1);
  expectTravels<type::union_t<MaskedData>>(masked, "sorvel.example/sorvel/protocol/MaskedData");
  expectTravels<type::struct_t<EncodedValue>>({{}, 1, {}}, "sorvel.example/sorvel/protocol/EncodedValue");
  expectTravels<type::struct_t<MaskedProtocolData>>({{}, {}, masked, {{}}, {i32(5)}},
                                                    "sorvel.example/sorvel/protocol/MaskedProtocolData");
  // An adapted tag still names the kind of the type beneath it.
  EXPECT_EQ(ValueTag::typeStruct().name.getType(), type::TypeName::Type::unionType);
  EXPECT_EQ(ObjectTag::typeStruct().name.getType(), type::TypeName::Type::structType);
}

TEST(ObjectRegistrationRace, EveryTypeTravels) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) threads.emplace_back(sendEveryType);
  // A thread still joinable when the vector is destroyed would end the program.
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace sorvel::protocol::test
