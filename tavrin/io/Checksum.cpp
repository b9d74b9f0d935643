#include "tavrin/io/Checksum.h"

#include <algorithm>
#include <array>
#include <cstring>

#include <immintrin.h>

#include <boost/crc.hpp>

#include "tavrin/io/IOBuf.h"

// Registers are polynomials modulo P in reflected form: the highest bit is the coefficient of x^0. Moving a register
// past n further bytes multiplies it by x^(8n). The fast routines cut the input into parts, run them side by side, and
// move their results together with such products.
//
// The carry-less product of two reflected values is, read as a reflected value of twice the width, x times their
// product. The constants below make up for that factor.

#define CRC_HARDWARE __attribute__((target("sse4.2,pclmul")))
#define CRC_INLINE CRC_HARDWARE __attribute__((always_inline)) inline

namespace tavrin {

namespace {

constexpr uint32_t kCrc32c = 0x82F63B78;
constexpr uint32_t kCrc32 = 0xEDB88320;
constexpr uint32_t kOne = 0x80000000;
constexpr size_t kLargestNarrow = 4096;

constexpr uint32_t timesX(uint32_t value, uint32_t poly) { return value >> 1 ^ (value & 1 ? poly : 0); }

constexpr uint32_t multiply(uint32_t a, uint32_t b, uint32_t poly) {
  uint32_t product = 0;
  for (; a; a <<= 1) {
    if (a & kOne) product ^= b;
    b = timesX(b, poly);
  }
  return product;
}

constexpr uint32_t xPower(uint64_t n, uint32_t poly) {
  uint32_t result = kOne;
  for (uint32_t square = kOne >> 1; n; n >>= 1) {
    if (n & 1) result = multiply(result, square, poly);
    square = multiply(square, square, poly);
  }
  return result;
}

// Entry k is x^(32 * 2^k).
constexpr std::array<uint32_t, 62> powersOf(uint32_t poly) {
  std::array<uint32_t, 62> powers{};
  powers[0] = poly;
  for (size_t k = 1; k < powers.size(); ++k) powers[k] = multiply(powers[k - 1], powers[k - 1], poly);
  return powers;
}

constexpr auto crc32cPowers = powersOf(kCrc32c);
constexpr auto crc32Powers = powersOf(kCrc32);

template <typename Update>
uint32_t combine(uint32_t crc1, uint32_t crc2, size_t length2, uint32_t poly, const std::array<uint32_t, 62>& powers,
                 Update update) {
  crc1 = update("\0\0\0", length2 % 4, crc1);
  for (size_t k = 0, words = length2 / 4; words; ++k, words >>= 1) {
    if (words & 1) crc1 = multiply(crc1, powers[k], poly);
  }
  return crc1 ^ crc2;
}

template <uint32_t Poly>
uint32_t tableDriven(const void* data, size_t length, uint32_t start) {
  // The engine takes its initial value unreflected.
  uint32_t unreflected = 0;
  for (int bit = 0; bit < 32; ++bit) unreflected |= (start >> bit & 1) << (31 - bit);
  boost::crc_optimal<32, Poly, 0, 0, true, true> engine(unreflected);
  engine.process_bytes(data, length);
  return static_cast<uint32_t>(engine.checksum());
}

// ---- With the processor's help

template <typename T>
CRC_INLINE T load(const uint8_t* data) {
  T value;
  std::memcpy(&value, data, sizeof value);
  return value;
}

CRC_INLINE __m128i load128(const uint8_t* data) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(data)); }

CRC_INLINE uint64_t step64(uint64_t crc, uint64_t value) { return _mm_crc32_u64(crc, value); }

CRC_INLINE uint64_t carrylessProduct(uint32_t a, uint32_t b) {
  return static_cast<uint64_t>(_mm_cvtsi128_si64(
      _mm_clmulepi64_si128(_mm_cvtsi32_si128(static_cast<int>(a)), _mm_cvtsi32_si128(static_cast<int>(b)), 0)));
}

// For CRC-32C alone: the crc32 instruction reduces.
CRC_INLINE uint32_t multiplyCrc32c(uint32_t a, uint32_t b) {
  uint64_t product = carrylessProduct(a, b) << 1;
  return static_cast<uint32_t>(product >> 32) ^ _mm_crc32_u32(0, static_cast<uint32_t>(product));
}

// Fewer than 8 bytes, or the few that a faster routine left.
CRC_INLINE uint32_t finishCrc32c(const uint8_t* data, size_t length, uint64_t crc) {
  for (; length >= 8; data += 8, length -= 8) crc = step64(crc, load<uint64_t>(data));
  auto result = static_cast<uint32_t>(crc);
  if (length & 4) {
    result = _mm_crc32_u32(result, load<uint32_t>(data));
    data += 4;
  }
  if (length & 2) {
    result = _mm_crc32_u16(result, load<uint16_t>(data));
    data += 2;
  }
  if (length & 1) result = _mm_crc32_u8(result, *data);
  return result;
}

// Factors that move the first and the second of three streams to the end of the third, for streams of 1 to 128 words.
constexpr size_t kLongestStream = 128;
constexpr auto kMergeFactors = [] {
  std::array<std::array<uint32_t, 2>, kLongestStream + 1> factors{};
  for (size_t words = 1; words <= kLongestStream; ++words) {
    factors[words] = {xPower(128 * words - 33, kCrc32c), xPower(64 * words - 33, kCrc32c)};
  }
  return factors;
}();

// Factors that move the halves of 128 bits of data ahead by a distance, for the carry-less product of 64 bits.
struct Fold {
  uint64_t low, high;
};
constexpr Fold foldBy(size_t bytes, uint32_t poly) {
  return {uint64_t{xPower(8 * bytes + 63, poly)} << 32, uint64_t{xPower(8 * bytes - 1, poly)} << 32};
}

CRC_INLINE __m128i factorsOf(Fold fold) {
  return _mm_set_epi64x(static_cast<long long>(fold.high), static_cast<long long>(fold.low));
}

CRC_INLINE __m128i moveAhead(__m128i value, __m128i factors) {
  return _mm_xor_si128(_mm_clmulepi64_si128(value, factors, 0x00), _mm_clmulepi64_si128(value, factors, 0x11));
}

}  // namespace

namespace detail {

bool hasCrcHardware() {
  static const bool answer = [] {
    __builtin_cpu_init();
    return __builtin_cpu_supports("sse4.2") && __builtin_cpu_supports("pclmul");
  }();
  return answer;
}

uint32_t crc32cSoftware(const void* data, size_t length, uint32_t start) {
  return tableDriven<0x1EDC6F41>(data, length, start);
}

uint32_t crc32Software(const void* data, size_t length, uint32_t start) {
  return tableDriven<0x04C11DB7>(data, length, start);
}

CRC_HARDWARE uint32_t crc32cHardware(const void* bytes, size_t length, uint32_t start) {
  const auto* data = static_cast<const uint8_t*>(bytes);
  uint64_t crc = start;
  // Three streams at once hide the instruction's latency; merging them pays from 217 bytes on.
  if (length >= 217) {
    for (size_t words = length / 24; words > 0;) {
      size_t block = words % kLongestStream ? words % kLongestStream : kLongestStream;
      const uint8_t* second = data + 8 * block;
      const uint8_t* third = second + 8 * block;
      uint64_t crc2 = 0, crc3 = 0;
      for (size_t i = 0; i < 8 * (block - 1); i += 8) {
        crc = step64(crc, load<uint64_t>(data + i));
        crc2 = step64(crc2, load<uint64_t>(second + i));
        crc3 = step64(crc3, load<uint64_t>(third + i));
      }
      crc = step64(crc, load<uint64_t>(second - 8));
      crc2 = step64(crc2, load<uint64_t>(third - 8));
      data = third + 8 * block;
      uint64_t moved = carrylessProduct(static_cast<uint32_t>(crc), kMergeFactors[block][0]) ^
                       carrylessProduct(static_cast<uint32_t>(crc2), kMergeFactors[block][1]);
      crc = step64(crc3, load<uint64_t>(data - 8) ^ moved);
      words -= block;
    }
    length %= 24;
  }
  return finishCrc32c(data, length, crc);
}

// The crc32 instruction and the carry-less multiplication run side by side: of each 256 bytes, 64 are folded through
// four lanes and 192 go through three streams, each part over a stretch of its own.
CRC_HARDWARE uint32_t crc32cHardwareWide(const void* bytes, size_t length, uint32_t start) {
  constexpr size_t kLanes = 4;
  constexpr size_t kStreamStep = 64;
  constexpr size_t kRound = 16 * kLanes + 3 * kStreamStep;
  const size_t rounds = length / kRound;
  if (rounds < 2) return crc32cHardware(bytes, length, start);

  const auto* data = static_cast<const uint8_t*>(bytes);
  const uint8_t* stream1 = data + rounds * 16 * kLanes;
  const uint8_t* stream2 = stream1 + rounds * kStreamStep;
  const uint8_t* stream3 = stream2 + rounds * kStreamStep;
  const uint8_t* end = stream3 + rounds * kStreamStep;
  uint64_t crc1 = 0, crc2 = 0, crc3 = 0;
  __m128i lanes[kLanes];
  for (size_t lane = 0; lane < kLanes; ++lane) lanes[lane] = load128(data + 16 * lane);
  lanes[0] = _mm_xor_si128(lanes[0], _mm_cvtsi32_si128(static_cast<int>(start)));

  constexpr Fold kWholeRow = foldBy(16 * kLanes, kCrc32c);
  constexpr Fold kNextLane = foldBy(16, kCrc32c);
  const __m128i wholeRow = factorsOf(kWholeRow);
  for (size_t round = 0;;) {
    for (size_t i = 0; i < kStreamStep; i += 8) {
      crc1 = step64(crc1, load<uint64_t>(stream1 + i));
      crc2 = step64(crc2, load<uint64_t>(stream2 + i));
      crc3 = step64(crc3, load<uint64_t>(stream3 + i));
    }
    stream1 += kStreamStep;
    stream2 += kStreamStep;
    stream3 += kStreamStep;
    if (++round == rounds) break;
    data += 16 * kLanes;
    for (size_t lane = 0; lane < kLanes; ++lane) {
      lanes[lane] = _mm_xor_si128(moveAhead(lanes[lane], wholeRow), load128(data + 16 * lane));
    }
  }
  const __m128i nextLane = factorsOf(kNextLane);
  __m128i folded = lanes[0];
  for (size_t lane = 1; lane < kLanes; ++lane) folded = _mm_xor_si128(moveAhead(folded, nextLane), lanes[lane]);
  auto crc = static_cast<uint32_t>(step64(step64(0, static_cast<uint64_t>(_mm_cvtsi128_si64(folded))),
                                          static_cast<uint64_t>(_mm_extract_epi64(folded, 1))));

  uint32_t pastStream = kOne;
  for (size_t k = 0, words = rounds * kStreamStep / 4; words; ++k, words >>= 1) {
    if (words & 1) pastStream = multiplyCrc32c(pastStream, crc32cPowers[k]);
  }
  crc = multiplyCrc32c(crc, pastStream) ^ static_cast<uint32_t>(crc1);
  crc = multiplyCrc32c(crc, pastStream) ^ static_cast<uint32_t>(crc2);
  crc = multiplyCrc32c(crc, pastStream) ^ static_cast<uint32_t>(crc3);
  return crc32cHardware(end, length % kRound, crc);
}

CRC_HARDWARE uint32_t crc32Hardware(const void* bytes, size_t length, uint32_t start) {
  constexpr size_t kLanes = 4;
  constexpr size_t kRow = 16 * kLanes;
  if (length < 16) return crc32Software(bytes, length, start);

  const auto* data = static_cast<const uint8_t*>(bytes);
  constexpr Fold kWholeRow = foldBy(kRow, kCrc32);
  constexpr Fold kNextLane = foldBy(16, kCrc32);
  const __m128i nextLane = factorsOf(kNextLane);
  __m128i folded = _mm_xor_si128(load128(data), _mm_cvtsi32_si128(static_cast<int>(start)));
  if (length >= 2 * kRow) {
    const __m128i wholeRow = factorsOf(kWholeRow);
    __m128i lanes[kLanes] = {folded};
    for (size_t lane = 1; lane < kLanes; ++lane) lanes[lane] = load128(data + 16 * lane);
    for (data += kRow, length -= kRow; length >= kRow; data += kRow, length -= kRow) {
      for (size_t lane = 0; lane < kLanes; ++lane) {
        lanes[lane] = _mm_xor_si128(moveAhead(lanes[lane], wholeRow), load128(data + 16 * lane));
      }
    }
    folded = lanes[0];
    for (size_t lane = 1; lane < kLanes; ++lane) folded = _mm_xor_si128(moveAhead(folded, nextLane), lanes[lane]);
  } else {
    data += 16;
    length -= 16;
  }
  for (; length >= 16; data += 16, length -= 16) folded = _mm_xor_si128(moveAhead(folded, nextLane), load128(data));

  // Of the four words left, the last three move to where the first 64 bits of a remainder lie, and 4 bytes through the
  // table do the rest.
  constexpr uint32_t kWord1 = xPower(127, kCrc32), kWord2 = xPower(95, kCrc32), kWord3 = xPower(63, kCrc32);
  auto word = [](uint64_t half, int index) { return static_cast<uint32_t>(half >> (32 * index)); };
  auto low = static_cast<uint64_t>(_mm_cvtsi128_si64(folded));
  auto high = static_cast<uint64_t>(_mm_extract_epi64(folded, 1));
  uint64_t rest = carrylessProduct(word(low, 0), kWord1) ^ carrylessProduct(word(low, 1), kWord2) ^
                  carrylessProduct(word(high, 0), kWord3) ^ word(high, 1);
  auto firstHalf = static_cast<uint32_t>(rest);
  return crc32Software(data, length, crc32Software(&firstHalf, 4, 0) ^ static_cast<uint32_t>(rest >> 32));
}

}  // namespace detail

uint32_t crc32c(const void* data, size_t length, uint32_t start) {
  if (!detail::hasCrcHardware()) return detail::crc32cSoftware(data, length, start);
  return length <= kLargestNarrow ? detail::crc32cHardware(data, length, start)
                                  : detail::crc32cHardwareWide(data, length, start);
}

uint32_t crc32(const void* data, size_t length, uint32_t start) {
  return detail::hasCrcHardware() ? detail::crc32Hardware(data, length, start)
                                  : detail::crc32Software(data, length, start);
}

uint32_t crc32Type(const void* data, size_t length, uint32_t start) { return ~crc32(data, length, start); }

uint32_t crc32cCombine(uint32_t crc1, uint32_t crc2, size_t length2) {
  return combine(crc1, crc2, length2, kCrc32c, crc32cPowers, crc32c);
}

uint32_t crc32Combine(uint32_t crc1, uint32_t crc2, size_t length2) {
  return combine(crc1, crc2, length2, kCrc32, crc32Powers, crc32);
}

uint32_t crc32cOfChainFrom(const IOBuf& chain, size_t skip) {
  uint32_t crc = ~0U;
  for (ByteRange bytes : chain) {
    size_t skipped = std::min(skip, bytes.size());
    skip -= skipped;
    crc = crc32c(bytes.data() + skipped, bytes.size() - skipped, crc);
  }
  return crc;
}

}  // namespace tavrin
