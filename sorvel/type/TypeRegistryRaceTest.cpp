/*
 * Eight threads at once send one value of each of nine primitive types through the shared
 * generated registry. Each value is encoded and decoded in three protocols and must come back
 * equal, with its type intact.
 */
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "sorvel/type/TypeRegistry.h"

namespace sorvel::type {
namespace {

template <typename Tag>
void passAround(typename Tag::native_type value) {
  // Each thread asks for the registry itself, so the first calls may overlap too.
  const TypeRegistry& registry = detail::getGeneratedTypeRegistry();
  for (auto protocol : {StandardProtocol::Binary, StandardProtocol::Compact, StandardProtocol::SimpleJson}) {
    const AnyStruct any = registry.encodeAny(RuntimeConstRef::to<Tag>(value), getStandardProtocol(protocol));
    EXPECT_EQ(registry.decodeAny(any).template as<Tag>(), value);
    EXPECT_EQ(typeDisplayName(any.type), typeDisplayName(Tag::typeStruct()));
  }
}

TEST(TypeRegistryRace, AnyThreadMayReadIt) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([] {
      passAround<bool_t>(true);
      passAround<byte_t>(1);
      passAround<i16_t>(2);
      passAround<i32_t>(3);
      passAround<i64_t>(4);
      passAround<float_t>(0.5f);
      passAround<double_t>(0.25);
      passAround<string_t>("text");
      passAround<binary_t>(std::string(100, 'x'));
    });
  }
  // Destroying a thread that is still joinable would end the program.
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace sorvel::type
