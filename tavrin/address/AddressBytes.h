#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <stdexcept>
#include <utility>

#include <fmt/format.h>

#include "tavrin/Exceptions.h"

// What IPv4 and IPv6 addresses do alike: arithmetic on N bytes, the most significant first.
namespace tavrin::detail {

template <size_t N>
using AddressBytes = std::array<uint8_t, N>;

// The first `length` bits set; `length` is at most 8 * N.
template <size_t N>
constexpr AddressBytes<N> prefixMask(size_t length) {
  AddressBytes<N> mask{};
  std::fill_n(mask.begin(), length / 8, 0xff);
  if (length % 8) mask[length / 8] = static_cast<uint8_t>(0xff00 >> length % 8);
  return mask;
}

template <size_t N>
constexpr AddressBytes<N> maskedBytes(AddressBytes<N> bytes, const AddressBytes<N>& mask) {
  for (size_t i = 0; i < N; ++i) bytes[i] &= mask[i];
  return bytes;
}

// The bits that both networks begin with, the rest zero, and their number: at most the shorter of the two prefixes.
template <size_t N>
std::pair<AddressBytes<N>, uint8_t> commonPrefixBytes(const AddressBytes<N>& one, uint8_t oneLength,
                                                      const AddressBytes<N>& two, uint8_t twoLength) {
  constexpr size_t kBits = 8 * N;
  if (size_t longer = std::max(oneLength, twoLength); longer > kBits) {
    throwException<std::invalid_argument>(
        fmt::format("Invalid mask length: {}. Mask length must be <= {}", longer, kBits));
  }
  size_t same = std::mismatch(one.begin(), one.end(), two.begin()).first - one.begin();
  size_t length = 8 * same;
  if (same < N) length += std::countl_zero(static_cast<uint8_t>(one[same] ^ two[same]));
  length = std::min<size_t>({length, oneLength, twoLength});
  return {maskedBytes(one, prefixMask<N>(length)), static_cast<uint8_t>(length)};
}

[[noreturn]] inline void throwByteIndexOutOfRange(size_t last, const char* family) {
  throwException<std::invalid_argument>(
      fmt::format("Byte index must be <= {} for addresses of type: {}", last, family));
}

}  // namespace tavrin::detail
