/*
 * Holds the CRC routines to a slow bit-by-bit model, bytewise(), and to the well-known check
 * values of "123456789". The model works on the register without the final inversion, as crc32c()
 * and crc32() do, so the results compare directly. Combining and chain reading are then compared
 * with the plain routines.
 */
#include "tavrin/io/Checksum.h"

#include <random>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/io/IOBuf.h"

namespace tavrin {
namespace {

// Takes the polynomial bit-reversed, since the register shifts right and its low bit leaves first.
uint32_t bytewise(const uint8_t* data, size_t length, uint32_t crc, uint32_t poly) {
  for (; length > 0; --length) {
    crc ^= *data++;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? poly : 0);
  }
  return crc;
}

std::vector<uint8_t> randomBytes(size_t length) {
  std::mt19937 random(1);
  std::vector<uint8_t> bytes(length);
  for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random());
  return bytes;
}

TEST(ChecksumTest, StandardValues) {
  EXPECT_EQ(~crc32c("123456789", 9), 0xE3069283u);
  EXPECT_EQ(crc32Type("123456789", 9), 0xCBF43926u);
}

TEST(ChecksumTest, EveryRoutineAgreesForEveryLength) {
  using Routine = uint32_t (*)(const void*, size_t, uint32_t);
  std::vector<std::pair<Routine, uint32_t>> routines = {{detail::crc32cSoftware, 0x82F63B78},
                                                        {detail::crc32Software, 0xEDB88320},
                                                        {crc32c, 0x82F63B78},
                                                        {crc32, 0xEDB88320}};
  if (detail::hasCrcHardware()) {
    routines.push_back({detail::crc32cHardware, 0x82F63B78});
    routines.push_back({detail::crc32cHardwareWide, 0x82F63B78});
    routines.push_back({detail::crc32Hardware, 0xEDB88320});
  }
  constexpr size_t kLongest = 9000;
  // The 16 spare bytes leave room for a shift of up to 15, and for bytes[9000], which the last
  // round still feeds to expected.
  auto bytes = randomBytes(kLongest + 16);
  for (size_t i = 0; i < routines.size(); ++i) {
    auto [routine, poly] = routines[i];
    uint32_t expected = 0x12345678;
    for (size_t length = 0; length <= kLongest; ++length) {
      // The alignment changes with the length, and all 16 come at the short lengths.
      size_t shift = length % 16;
      ASSERT_EQ(routine(bytes.data(), length, 0x12345678), expected) << "routine " << i << ", length " << length;
      // The model runs over the whole length here, which is slow, so longer lengths are sampled.
      // 37 shares no factor with 16, so the samples still pass through every shift.
      if (length < 600 || length % 37 == 0) {
        ASSERT_EQ(routine(bytes.data() + shift, length, 7), bytewise(bytes.data() + shift, length, 7, poly))
            << "routine " << i << ", length " << length;
      }
      // One byte per round keeps expected equal to the register of the first `length` bytes
      // without starting over.
      expected = bytewise(bytes.data() + length, 1, expected, poly);
    }
  }
}

TEST(ChecksumTest, CombinesAdjacentRanges) {
  auto bytes = randomBytes(3000);
  for (size_t first : {0, 1, 1000}) {
    for (size_t second : {0, 1, 2, 3, 4, 5, 1023, 1999}) {
      const uint8_t* middle = bytes.data() + first;
      // The second register starts from 0 here. The crc32Type() case below uses the default start
      // for both ranges.
      EXPECT_EQ(crc32cCombine(crc32c(bytes.data(), first), crc32c(middle, second, 0), second),
                crc32c(bytes.data(), first + second));
      EXPECT_EQ(crc32Combine(crc32(bytes.data(), first), crc32(middle, second, 0), second),
                crc32(bytes.data(), first + second));
      EXPECT_EQ(crc32Combine(crc32Type(bytes.data(), first), crc32Type(middle, second), second),
                crc32Type(bytes.data(), first + second));
    }
  }
}

TEST(ChecksumTest, ChainBehindItsFirstBytes) {
  std::string text = "123456789";
  auto chain = IOBuf::copyBuffer("1234");
  // The empty element lies just where a skip of 4 ends, so the sum must go on behind it.
  chain->appendChainAtTail(IOBuf::create(0));
  chain->appendChainAtTail(IOBuf::copyBuffer("56789"));
  for (size_t skip = 0; skip <= text.size(); ++skip) {
    EXPECT_EQ(crc32cOfChainFrom(*chain, skip), crc32c(text.data() + skip, text.size() - skip)) << skip;
  }
}

}  // namespace
}  // namespace tavrin
