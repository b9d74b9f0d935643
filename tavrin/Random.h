#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>

#include "tavrin/SingletonThreadLocal.h"

namespace tavrin {

struct RandomTag;

namespace detail {

// Eight xoshiro256++ generators side by side, which give 16 numbers at a time.
class RandomBlocks {
 public:
  RandomBlocks();  // from the operating system
  explicit RandomBlocks(uint64_t seed);

  uint32_t next() {
    if (index_ == kWords) refill();
    return words_[index_++];
  }

 private:
  static constexpr size_t kLanes = 8;
  static constexpr size_t kWords = 2 * kLanes;

  void refill();

  uint32_t words_[kWords];
  uint64_t state_[4][kLanes];
  size_t index_ = kWords;
};

}  // namespace detail

// The calling thread's fast generator, for samples and the like but not for secrets. All objects of a thread share it.
// Its numbers repeat in a fork's child.
class ThreadLocalPRNG {
 public:
  using result_type = uint32_t;
  static constexpr result_type min() { return 0; }
  static constexpr result_type max() { return std::numeric_limits<result_type>::max(); }

  result_type operator()() { return SingletonThreadLocal<detail::RandomBlocks, RandomTag>::get().next(); }
};

namespace Random {

// Bytes fit for keys. The first form asks the operating system only once for many small requests.
void secureBytes(void* data, size_t size);
void osRandomBytes(void* data, size_t size);

// One of the numbers below n, all equally likely; 0 for 0. The generator gives 32 bits at a time.
template <typename Generator>
uint64_t uniformBelow(Generator&& generator, uint64_t n) {
  const bool isShort = n - 1 <= std::numeric_limits<uint32_t>::max();
  const uint64_t mask = isShort ? std::numeric_limits<uint32_t>::max() : std::numeric_limits<uint64_t>::max();
  auto drawTimesN = [&] {
    uint64_t drawn = generator();
    if (!isShort) drawn = drawn << 32 | generator();
    return static_cast<unsigned __int128>(drawn) * n;
  };
  // The upper half is the result. Some of them would come once too often, which the lowest lower halves tell.
  auto product = drawTimesN();
  if ((static_cast<uint64_t>(product) & mask) < n) {
    const uint64_t surplus = (mask - n + 1) % n;
    while ((static_cast<uint64_t>(product) & mask) < surplus) product = drawTimesN();
  }
  return static_cast<uint64_t>(product >> (isShort ? 32 : 64));
}

}  // namespace Random

}  // namespace tavrin
