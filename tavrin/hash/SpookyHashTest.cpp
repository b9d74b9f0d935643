/*
 * Pins the hash to fixed values and checks that hashing in pieces agrees with hashing at once,
 * with lengths around the points where the code takes another path.
 */
#include "tavrin/hash/SpookyHash.h"

#include <numeric>
#include <vector>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

using Hash = std::pair<uint64_t, uint64_t>;

std::vector<uint8_t> message(size_t length) {
  std::vector<uint8_t> bytes(length);
  // The bytes count up from 128 and wrap from 255 to 0, so longer messages repeat every 256 bytes.
  std::iota(bytes.begin(), bytes.end(), 128);
  return bytes;
}

Hash hashOf(const std::vector<uint8_t>& bytes) {
  Hash hash = {0, 0};
  SpookyHasher::hash128(bytes.data(), bytes.size(), &hash.first, &hash.second);
  return hash;
}

TEST(SpookyHash, GivesThePublishedValues) {
  // The low 32 bits of the first half, for lengths 0 to 11.
  const uint32_t lowHalves[] = {0x6bf50919, 0x70de1d26, 0xa2b37298, 0x35bc5fbf, 0x8223b279, 0x5bcb315e,
                                0x53fe88a1, 0xf9f1a233, 0xee193982, 0x54f86f29, 0xc8772d36, 0x9ed60886};
  for (size_t length = 0; length < std::size(lowHalves); ++length) {
    EXPECT_EQ(static_cast<uint32_t>(hashOf(message(length)).first), lowHalves[length]) << length;
  }
  EXPECT_EQ(hashOf(message(0)), Hash(0x232706fc6bf50919, 0x8b72ee65b4e851c7));
  EXPECT_EQ(hashOf(message(31)), Hash(0xf99c41b7027bca7c, 0xb7f22776b43a1e77));
  // 191 bytes is the longest input that takes the short form, 192 the shortest that takes the long
  // one.
  EXPECT_EQ(hashOf(message(191)), Hash(0x57067b56e13d9e19, 0x2f4af0dc8be304d6));
  EXPECT_EQ(hashOf(message(192)), Hash(0x246ed6ee77e012bd, 0xd3aeed226839e477));
  EXPECT_EQ(hashOf(message(1000)), Hash(0xa7b4843f78852c1b, 0x6644df49ececbd74));
}

TEST(SpookyHash, PiecesHashLikeTheWhole) {
  for (size_t length : {0, 1, 15, 16, 31, 32, 95, 96, 191, 192, 193, 287, 288, 1000}) {
    auto bytes = message(length);
    // 96 is exactly one block; 200 overfills the 192-byte buffer in a single update().
    for (size_t piece : {1, 7, 96, 200}) {
      SpookyHasher hasher;
      hasher.init(0, 0);
      for (size_t at = 0; at < length; at += piece) hasher.update(&bytes[at], std::min(piece, length - at));
      // The second result would differ if the first finish() had changed the hasher.
      for (int call = 0; call < 2; ++call) {
        Hash hash;
        hasher.finish(&hash.first, &hash.second);
        EXPECT_EQ(hash, hashOf(bytes)) << length << " bytes in pieces of " << piece;
      }
    }
  }
}

}  // namespace
}  // namespace tavrin
