#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

namespace tavrin::json {

// The first character that can't stand in a JSON string as it is: a quote, a backslash or one below 0x20; with
// NonAsciiToo also one from 0x80 up. `end` when there is none. Looks at eight at a time.
template <bool NonAsciiToo = false>
const char* findSpecial(const char* begin, const char* end) noexcept {
  constexpr uint64_t kOnes = 0x0101010101010101;
  constexpr uint64_t kHighBits = 0x80 * kOnes;
  // Bytes of zero get their high bit set. Behind the first one others may too.
  auto zeros = [](uint64_t bytes) { return (bytes - kOnes) & ~bytes & kHighBits; };
  for (; end - begin >= 8; begin += 8) {
    uint64_t bytes;
    std::memcpy(&bytes, begin, sizeof bytes);
    uint64_t marks =
        zeros(bytes ^ '"' * kOnes) | zeros(bytes ^ '\\' * kOnes) | ((bytes - 0x20 * kOnes) & ~bytes & kHighBits);
    if (NonAsciiToo) marks |= bytes & kHighBits;
    if (marks) return begin + std::countr_zero(marks) / 8;
  }
  for (; begin != end; ++begin) {
    const auto byte = static_cast<uint8_t>(*begin);
    if (byte == '"' || byte == '\\' || byte < 0x20 || (NonAsciiToo && byte >= 0x80)) break;
  }
  return begin;
}

}  // namespace tavrin::json
