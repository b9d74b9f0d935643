/*
 * Checks lookups of enumerator names and values, and of field names, with attention to misses. A
 * miss must report failure where there is a result to return, and must leave the output arguments
 * untouched.
 */
#include "sorvel/EnumLookup.h"

#include <gtest/gtest.h>

#include "sorvel/metadata/RpcMetadata.h"

namespace sorvel {
namespace {

TEST(EnumLookup, BothWays) {
  for (int round = 0; round < 2; ++round) {  // the first lookup builds the maps
    std::string_view name;
    EXPECT_TRUE(findName(TTransform::ZSTD_MORE, name));
    EXPECT_EQ(name, "ZSTD_MORE");
    // No enumerator has the value 2, so the name from the lookup before must survive.
    EXPECT_FALSE(findName(static_cast<TTransform>(2), name));
    EXPECT_EQ(name, "ZSTD_MORE");
    auto value = TTransform::LZ4;
    // Names are case-sensitive: "zlib" misses where "ZLIB" is found.
    EXPECT_FALSE(findValue("zlib", value));
    EXPECT_FALSE(findValue("", value));
    EXPECT_EQ(value, TTransform::LZ4);
    EXPECT_TRUE(findValue("ZLIB", value));
    EXPECT_EQ(value, TTransform::ZLIB);
  }
  std::string_view name;
  // DrainCode{} is 0, which has no name.
  EXPECT_FALSE(findName(DrainCode{}, name));
  EXPECT_TRUE(findName(PayloadExceptionMetadata::Type::anyException, name));
  EXPECT_EQ(name, "anyException");
  EXPECT_EQ(detail::enumerators<ResponseErrorCode>.size(), 22u);
  // The array keeps the order of definition, so back() is the last enumerator written.
  EXPECT_EQ(detail::enumerators<ResponseErrorCode>.back().value, 22);
}

TEST(EnumLookup, FieldNames) {
  static constexpr detail::FieldName fields[] = {{"name", 3, protocol::TType::STRING},
                                                 {"names", 4, protocol::TType::LIST}};
  int16_t id = -1;
  auto type = protocol::TType::STOP;
  // Near misses: a prefix of "name", another word of equal length, and a longer one that begins
  // with "names".
  for (const char* unknown : {"", "nam", "namf", "namesx"}) detail::translateFieldName(unknown, fields, id, type);
  detail::translateFieldName("name", {}, id, type);
  EXPECT_EQ(id, -1);
  detail::translateFieldName("names", fields, id, type);
  EXPECT_EQ(id, 4);
  EXPECT_EQ(type, protocol::TType::LIST);
}

}  // namespace
}  // namespace sorvel
