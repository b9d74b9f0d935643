/*
 * Runs numbers of different lengths through both writers and the bounded reader, compares them
 * with protozero, and checks the ends of the zigzag and clamp ranges.
 */
#include "sorvel/util/Varint.h"

#include <gtest/gtest.h>
#include <protozero/varint.hpp>

#include "sorvel/Exceptions.h"

namespace sorvel::util {
namespace {

TEST(Varint, EveryLength) {
  for (int bits = 0; bits < 64; ++bits) {
    uint64_t power = uint64_t{1} << bits;
    // Values on both sides of a length change: 7 bits give 128 and 127, two bytes and one. Zero
    // comes from power - 1 at 0 bits.
    for (uint64_t value : {power, power - 1, ~power, 0x123456789abcdef0u >> bits}) {
      uint8_t plain[kMaxVarint64];
      uint8_t wide[kMaxVarint64];
      size_t size = writeVarint64(value, plain);
      ASSERT_EQ(writeVarintWide(value, wide), size) << value;
      // Compares the used bytes alone, since the wide writer may touch more.
      EXPECT_TRUE(std::equal(plain, plain + size, wide)) << value;
      uint64_t read;
      EXPECT_EQ(readVarintBounded(plain, read, plain + size), size);
      EXPECT_EQ(read, value);
      // One byte short must throw; for a single byte that is an empty range.
      EXPECT_THROW(readVarintBounded(plain, read, plain + size - 1), TApplicationException);

      // Another implementation of the same encoding
      const char* next = reinterpret_cast<const char*>(plain);
      EXPECT_EQ(protozero::decode_varint(&next, next + size), value);
      EXPECT_EQ(protozero::encode_zigzag64(static_cast<int64_t>(value)), zigzagEncode(static_cast<int64_t>(value)));
    }
  }
  uint8_t out[kMaxVarint32];
  EXPECT_EQ(writeVarint32(127, out), 1u);
  EXPECT_EQ(writeVarint32(128, out), 2u);
  EXPECT_EQ(out[0], 0x80);
  EXPECT_EQ(writeVarint32(UINT32_MAX, out), 5u);
  uint16_t narrow;
  EXPECT_EQ(readVarintBounded(out, narrow, out + 5), 5u);
  EXPECT_EQ(narrow, 0xffff);
}

TEST(Varint, ZigzagAndClamp) {
  EXPECT_EQ(zigzagEncode(int32_t{-1}), 1u);
  // Shifting drops the only set bit, and the sign then flips all 32 zeros.
  EXPECT_EQ(zigzagEncode(INT32_MIN), UINT32_MAX);
  for (int64_t value : {int64_t{0}, int64_t{-1}, int64_t{1}, INT64_MIN, INT64_MAX}) {
    EXPECT_EQ(zigzagDecode(zigzagEncode(value)), value);
  }
  EXPECT_EQ(clampToU32(-5), 0u);
  EXPECT_EQ(clampToU32(0x100000000), UINT32_MAX);
}

}  // namespace
}  // namespace sorvel::util
