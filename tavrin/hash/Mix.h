#pragma once

#include <cstddef>
#include <cstdint>

namespace tavrin::hash {

// Thomas Wang's mix: spreads the bits of one integer.
constexpr uint64_t mix64(uint64_t x) noexcept {
  x = ~x + (x << 21);
  x ^= x >> 24;
  x += (x << 3) + (x << 8);
  x ^= x >> 14;
  x += (x << 2) + (x << 4);
  x ^= x >> 28;
  x += x << 31;
  return x;
}

// One step of MurmurHash2: adds a value to a hash, order counts.
constexpr uint64_t combine64(uint64_t hash, uint64_t value) noexcept {
  constexpr uint64_t kMultiplier = 0xc6a4a7935bd1e995;
  value *= kMultiplier;
  value ^= value >> 47;
  value *= kMultiplier;
  hash ^= value;
  hash *= kMultiplier;
  return hash + 0xe6546b64;
}

// Two values into one.
constexpr uint64_t mix128to64(uint64_t upper, uint64_t lower) noexcept {
  constexpr uint64_t kMultiplier = 0x9ddfea08eb382d69;
  uint64_t a = (lower ^ upper) * kMultiplier;
  a ^= a >> 47;
  uint64_t b = (upper ^ a) * kMultiplier;
  b ^= b >> 47;
  return b * kMultiplier;
}

// FNV-1a over the bytes of an unsigned integer, the lowest first.
template <typename U>
constexpr uint64_t fnv1a64(U value) noexcept {
  uint64_t hash = 0xcbf29ce484222325;
  for (size_t i = 0; i < sizeof value; ++i) {
    hash ^= static_cast<uint8_t>(value >> 8 * i);
    hash *= 0x100000001b3;
  }
  return hash;
}

}  // namespace tavrin::hash
