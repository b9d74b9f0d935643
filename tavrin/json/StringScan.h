#pragma once

#include <emmintrin.h>

#include <bit>
#include <cstdint>

namespace tavrin::json {

// The first character that can't stand in a JSON string as it is: a quote, a backslash and, as asked for, one below
// 0x20 or from 0x80 up. `end` when there is none. Looks at 16 at a time.
template <bool Controls = true, bool NonAscii = false>
const char* findSpecial(const char* begin, const char* end) noexcept {
  auto marks = [](__m128i bytes) {
    auto equal = [&](char c) { return _mm_cmpeq_epi8(bytes, _mm_set1_epi8(c)); };
    __m128i special = _mm_or_si128(equal('"'), equal('\\'));
    if (Controls) special = _mm_or_si128(special, _mm_cmpeq_epi8(_mm_min_epu8(bytes, _mm_set1_epi8(0x1f)), bytes));
    if (NonAscii) special = _mm_or_si128(special, bytes);  // the highest bits are what counts
    return static_cast<uint32_t>(_mm_movemask_epi8(special));
  };
  for (; end - begin >= 16; begin += 16) {
    const uint32_t found = marks(_mm_loadu_si128(reinterpret_cast<const __m128i*>(begin)));
    if (found) return begin + std::countr_zero(found);
  }
  if (end - begin >= 8) {
    const uint32_t found = marks(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(begin))) & 0xff;
    if (found) return begin + std::countr_zero(found);
    begin += 8;
  }
  for (; begin != end; ++begin) {
    const auto byte = static_cast<uint8_t>(*begin);
    if (byte == '"' || byte == '\\' || (Controls && byte < 0x20) || (NonAscii && byte >= 0x80)) break;
  }
  return begin;
}

}  // namespace tavrin::json
