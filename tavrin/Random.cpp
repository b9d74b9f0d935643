/*
 * Takes random bytes from the operating system and seeds the fast generators with them. Small
 * requests to secureBytes() are served from a buffer of 128 bytes per thread, large ones go
 * straight to osRandomBytes(). RandomBlocks draws its seed through the same buffer and then
 * computes on its own. A fork raises a shared epoch, by which a buffer learns that its leftover
 * bytes must not be used.
 */
#include "tavrin/Random.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cerrno>
#include <cstring>
#include <random>

#include <pthread.h>
#include <sys/random.h>

#include "tavrin/detail/AtFork.h"
#include "tavrin/logging/Log.h"

namespace tavrin {
namespace {

// Raised in the child of a fork: it must not hand out the same bytes as its parent.
std::atomic<uint64_t> forkEpoch{0};

class BufferedRandomDevice {
 public:
  BufferedRandomDevice() {
    // Static, since a device is made per thread but the handlers are needed once per process.
    static const bool registered = [] {
      auto raise = [] { forkEpoch.fetch_add(1, std::memory_order_relaxed); };
      ::pthread_atfork(nullptr, nullptr, raise);
      detail::AtFork::addHandlers(nullptr, {}, {}, raise);  // not every fork that it runs is the C library's
      return true;
    }();
    static_cast<void>(registered);
  }

  void read(uint8_t* data, size_t size) {
    if (const uint64_t epoch = forkEpoch.load(std::memory_order_relaxed); epoch != epoch_) {
      epoch_ = epoch;
      unread_ = 0;
    }
    // Leaves the buffer as it is. Below this line one refill is enough for any request.
    if (size >= sizeof buffer_) return Random::osRandomBytes(data, size);
    // With 28 bytes unread, a request for 100 takes these, refills, takes 72 more and leaves 56.
    if (size > unread_) {
      const size_t rest = unread_;
      take(data, rest);
      data += rest;
      size -= rest;
      Random::osRandomBytes(buffer_, sizeof buffer_);
      unread_ = sizeof buffer_;
    }
    take(data, size);
  }

 private:
  void take(uint8_t* data, size_t size) {
    std::copy_n(std::end(buffer_) - unread_, size, data);
    unread_ -= size;
  }

  uint64_t epoch_ = ~uint64_t{0};
  size_t unread_ = 0;  // bytes at the buffer's end
  uint8_t buffer_[128];
};

// SplitMix64
uint64_t mixed(uint64_t value) {
  value = (value ^ value >> 30) * 0xbf58476d1ce4e5b9;
  value = (value ^ value >> 27) * 0x94d049bb133111eb;
  return value ^ value >> 31;
}

uint64_t randomSeed() {
  uint32_t entropy[2];
  Random::secureBytes(entropy, sizeof entropy);
  std::seed_seq sequence(std::begin(entropy), std::end(entropy));
  uint64_t seed;
  sequence.generate(&seed, &seed + 1);
  return seed;
}

}  // namespace

namespace detail {

RandomBlocks::RandomBlocks() : RandomBlocks(randomSeed()) {}

RandomBlocks::RandomBlocks(uint64_t seed) {
  for (size_t lane = 0; lane < kLanes; ++lane) {
    // The seed runs on through all 32 words. The step is odd and mixed() maps different inputs to
    // different outputs, so no two words are equal and no lane can start with four zeros, a state
    // it would never leave.
    for (auto& word : state_) word[lane] = mixed(seed += 0x9e3779b97f4a7c15);
  }
}

void RandomBlocks::refill() {
  auto& [s0, s1, s2, s3] = state_;
  uint64_t outputs[kLanes];
  for (size_t i = 0; i < kLanes; ++i) {
    outputs[i] = std::rotl(s0[i] + s3[i], 23) + s0[i];
    const uint64_t shifted = s1[i] << 17;
    s2[i] ^= s0[i];
    s3[i] ^= s1[i];
    s1[i] ^= s2[i];
    s0[i] ^= s3[i];
    s2[i] ^= shifted;
    s3[i] = std::rotl(s3[i], 45);
  }
  // Each 64-bit output becomes two neighbouring words, in the machine's byte order.
  std::memcpy(words_, outputs, sizeof words_);
  index_ = 0;
}

}  // namespace detail

void Random::secureBytes(void* data, size_t size) {
  SingletonThreadLocal<BufferedRandomDevice, RandomTag>::get().read(static_cast<uint8_t*>(data), size);
}

void Random::osRandomBytes(void* data, size_t size) {
  auto* next = static_cast<uint8_t*>(data);
  while (size > 0) {
    // May deliver fewer bytes than asked or be interrupted by a signal, hence the loop.
    const ssize_t got = ::getrandom(next, size, 0);
    TAVRIN_CHECK(got > 0 || errno == EINTR) << "getrandom() failed";
    if (got <= 0) continue;
    next += got;
    size -= static_cast<size_t>(got);
  }
}

}  // namespace tavrin
