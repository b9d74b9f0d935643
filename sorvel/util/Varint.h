#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>

// Numbers in groups of 7 bits, the lowest first. Every byte but the last has its high bit set.
namespace sorvel::util {

inline constexpr size_t kMaxVarint32 = 5;
inline constexpr size_t kMaxVarint64 = 10;

constexpr size_t varintSize(uint64_t value) { return (static_cast<size_t>(std::bit_width(value | 1)) * 9 + 64) / 64; }

// Answer the bytes written, at most 5 and 10.
size_t writeVarint32(uint32_t value, uint8_t* out);
size_t writeVarint64(uint64_t value, uint8_t* out);

// As above, without a loop. It may touch 8 bytes of `out`, or 10 for a uint64_t.
template <typename T>
size_t writeVarintWide(T value, uint8_t* out) {
  size_t size = varintSize(value);
  // Spread groups of 28, 14 and then 7 bits over the bytes.
  uint64_t groups = value & 0x00ff'ffff'ffff'ffff;
  groups = (groups & 0x00ff'ffff'f000'0000) << 4 | (groups & 0x0000'0000'0fff'ffff);
  groups = (groups & 0x0fff'c000'0fff'c000) << 2 | (groups & 0x0000'3fff'0000'3fff);
  groups = (groups & 0x3f80'3f80'3f80'3f80) << 1 | (groups & 0x007f'007f'007f'007f);
  if (sizeof(T) == 4 || size <= 8) {
    groups |= 0x0080'8080'8080'8080 >> (64 - 8 * size);
  } else {
    groups |= 0x8080'8080'8080'8080;
    out[8] = static_cast<uint8_t>(uint64_t{value} >> 56);  // bit 63 lands where a tenth byte is announced
    out[9] = 1;
  }
  static_assert(std::endian::native == std::endian::little);
  std::memcpy(out, &groups, sizeof(groups));
  return size;
}

// Reads a varint that must end before `end`, else TApplicationException "Trying to read past header boundary".
// Answers the bytes consumed. T: uint16_t, uint32_t or uint64_t.
template <typename T>
size_t readVarintBounded(const uint8_t* begin, T& value, const uint8_t* end);

// std::out_of_range "invalid varint read"
[[noreturn]] void raiseInvalidVarint();

constexpr uint32_t clampToU32(int64_t value) {
  return static_cast<uint32_t>(std::clamp<int64_t>(value, 0, UINT32_MAX));
}

// Small numbers of either sign as small unsigned ones.
constexpr uint32_t zigzagEncode(int32_t value) {
  return static_cast<uint32_t>(value) << 1 ^ static_cast<uint32_t>(value >> 31);
}
constexpr uint64_t zigzagEncode(int64_t value) {
  return static_cast<uint64_t>(value) << 1 ^ static_cast<uint64_t>(value >> 63);
}
constexpr int32_t zigzagDecode(uint32_t value) { return static_cast<int32_t>(value >> 1 ^ (0 - (value & 1))); }
constexpr int64_t zigzagDecode(uint64_t value) { return static_cast<int64_t>(value >> 1 ^ (0 - (value & 1))); }

}  // namespace sorvel::util
