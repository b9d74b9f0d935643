/*
 * Checks the generated registry against exact bytes. Values are encoded into an AnyStruct in three
 * protocols and decoded again by the type and protocol stored beside the data. The later tests
 * cover an AnyStruct without a type, input that ends too early, and the messages for unknown types
 * or protocols. Tests that register something use a registry of their own, so the shared one stays
 * as it was.
 */
#include "sorvel/type/TypeRegistry.h"

#include <any>
#include <functional>
#include <limits>
#include <string>

#include <gtest/gtest.h>

#include "sorvel/protocol/InputRig.h"

namespace sorvel::type {
namespace {

using protocol::test::bytes;
using protocol::test::hex;
using protocol::test::problemOf;

// expectTravels() pairs these by index with its expected texts, so both must keep the same order.
constexpr StandardProtocol kProtocols[] = {StandardProtocol::Binary, StandardProtocol::Compact,
                                           StandardProtocol::SimpleJson};

const TypeRegistry& registry() { return detail::getGeneratedTypeRegistry(); }

// Encodes, and decodes in every way there is.
template <typename Tag>
void expectTravels(typename Tag::native_type value, std::string_view binary, std::string_view compact,
                   std::string_view json) {
  using T = typename Tag::native_type;
  // The first two are given as hex digits, JSON as the very text.
  const std::string expected[] = {bytes(binary), bytes(compact), std::string(json)};
  const ErasedValue held = ErasedValue::of<Tag>(value);
  for (size_t i = 0; i < 3; ++i) {
    const ProtocolUnion& protocol = getStandardProtocol(kProtocols[i]);
    AnyStruct any = registry().encodeAny(RuntimeConstRef::to<Tag>(value), protocol);
    EXPECT_EQ(hex(any.data.toString()), hex(expected[i]));
    ErasedValue decoded = registry().decodeAny(any);
    EXPECT_EQ(decoded.type(), Tag::typeStruct());
    EXPECT_TRUE(decoded.data().identical(held.data()));

    // The target already holds a value of the right type, which decoding has to overwrite.
    decoded = ErasedValue::of<Tag>(T());
    registry().decodeAnyInto(any, decoded);
    EXPECT_TRUE(decoded.data().identical(held.data()));
    T target{};
    registry().decodeAnyIntoRef(any, RuntimeRef::to<Tag>(target));
    EXPECT_TRUE(Tag::identical(target, value));

    // The serializer used directly, without an AnyStruct around the data, must write the same
    // bytes.
    tavrin::IOBufQueue queue;
    registry().serializersFor(any.type).serializerFor(protocol).encode(held, tavrin::io::QueueWriter(&queue, 64));
    EXPECT_EQ(queue.move()->toString(), expected[i]);
  }
}

TEST(TypeRegistry, ValuesTravelInEveryProtocol) {
  expectTravels<bool_t>(true, "01", "01", "true");
  expectTravels<bool_t>(false, "00", "02", "false");
  expectTravels<byte_t>(-128, "80", "80", "-128");
  // Compact integers are zigzag varints: 1 becomes 2 and -1 becomes 1, so small numbers of either
  // sign stay short.
  expectTravels<i16_t>(1, "0001", "02", "1");
  expectTravels<i16_t>(-1, "ffff", "01", "-1");
  // Zigzag turns 2147483647 into 4294967294, which takes five groups of 7 bits, the lowest first.
  expectTravels<i32_t>(2147483647, "7fffffff", "fe ff ff ff 0f", "2147483647");
  expectTravels<i64_t>(-2, "fffffffffffffffe", "03", "-2");
  // JSON has no number for infinity, so it travels as a string.
  expectTravels<float_t>(std::numeric_limits<float>::infinity(), "7f800000", "7f800000", "\"Infinity\"");
  expectTravels<double_t>(0.5, "3fe0000000000000", "3fe0000000000000", "0.5");
  expectTravels<string_t>("a\"", "00000002 6122", "02 6122", R"("a\"")");
  // The byte ff is no valid UTF-8, so JSON carries binary data as Base64 without padding: 61 ff
  // gives the 6-bit values 24, 31 and 60, which are Y, f and 8.
  expectTravels<binary_t>("a\xff", "00000002 61ff", "02 61ff", "\"Yf8\"");
}

TEST(TypeRegistry, NoValue) {
  // Without a type the data isn't looked at: garbage decodes to an empty value and raises no
  // error.
  AnyStruct nothing{{}, {}, {}, std::move(*tavrin::IOBuf::copyBuffer("garbage"))};
  EXPECT_EQ(registry().decodeAny(nothing).type(), TypeStruct());
  EXPECT_EQ(registry().encodeAny({}, kNoProtocol), AnyStruct());
  // An empty target accepts the missing value, while one that holds an i32 is a type mismatch.
  ErasedValue none, number = ErasedValue::of<i32_t>(1);
  registry().decodeAnyInto(nothing, none);
  EXPECT_THROW(registry().decodeAnyInto(nothing, number), std::bad_any_cast);
}

TEST(TypeRegistry, FailedDecoding) {
  const op::Serializer& i32 =
      registry().serializersFor(i32_t::typeStruct()).serializerFor(getStandardProtocol(StandardProtocol::Binary));
  // One byte short of the four that a binary i32 takes.
  auto chain = tavrin::IOBuf::copyBuffer("\1\2\3");
  tavrin::io::Cursor in(chain.get());
  ErasedValue value;
  // The wrong type is refused before the value is touched, so it stays empty.
  EXPECT_THROW(i32.decode(i64_t::typeStruct(), in, value), std::bad_any_cast);
  EXPECT_EQ(value.type(), TypeStruct());
  // With the right type the value is set to a default i32 before the read fails, hence the 0
  // below. The cursor doesn't move.
  EXPECT_THROW(i32.decode(i32_t::typeStruct(), in, value), std::out_of_range);
  EXPECT_EQ(value.as<i32_t>(), 0);
  EXPECT_EQ(in.position(), 0u);
  const int32_t constant = 0;
  EXPECT_EQ(problemOf([&] { i32.decode(in, RuntimeRef::to<i32_t>(constant)); }), "cannot modify a const ref");
  EXPECT_THROW(i32.decode(in, RuntimeRef::to<i64_t>(int64_t{})), std::bad_any_cast);
}

TEST(TypeRegistry, Problems) {
  TypeStruct scoped, list;
  scoped.name.emplace<TypeName::Type::structType>().emplace<TypeUri::Type::scopedName>("a.B");
  list.name.emplace<TypeName::Type::listType>();
  auto decode = [](const TypeStruct& type, const ProtocolUnion& protocol) {
    return problemOf([&] { registry().decodeAny({{}, type, protocol, {}}); });
  };
  EXPECT_EQ(decode(scoped, kNoProtocol), "Not Implemented");
  // The type is looked up before the protocol: neither is known here, and the type is what gets
  // reported.
  EXPECT_EQ(decode(list, kNoProtocol), "Type not registered.");
  EXPECT_EQ(decode(bool_t::typeStruct(), kNoProtocol), "Protocol not registered Custom.");
  EXPECT_EQ(decode(bool_t::typeStruct(), getStandardProtocol(StandardProtocol::Json)), "Protocol not registered Json.");

  TypeRegistry own;
  EXPECT_EQ(problemOf([&] { own.registerSerializer(op::StdSerializer<bool_t, StandardProtocol::Binary>(), scoped); }),
            "Can only register types with fill uris.");
  // The flag tells whether a type may be registered twice. With false the second attempt throws;
  // with true it passes and the existing entry stays at its address, so references handed out
  // earlier remain valid.
  detail::registerTypeSerializers<bool_t>(own, false);
  const auto& first = own.serializersFor(bool_t::typeStruct());
  EXPECT_EQ(problemOf([&] { detail::registerTypeSerializers<bool_t>(own, false); }), "Could not register type.");
  detail::registerTypeSerializers<bool_t>(own, true);
  EXPECT_EQ(&own.serializersFor(bool_t::typeStruct()), &first);
  EXPECT_FALSE(own.isRegistered(i32_t::typeStruct()));
}

}  // namespace
}  // namespace sorvel::type
