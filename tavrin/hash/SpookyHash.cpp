/*
 * Hashes bytes to 128 bits, at once or piece by piece. Inputs below 192 bytes go through a state
 * of four words, longer ones through twelve words, in blocks of 96 bytes with a padded last one.
 * The incremental form has to make the same choice, so it holds input back until 192 bytes are
 * there, then mixes whole blocks and keeps the rest for the next update() or finish().
 */
#include "tavrin/hash/SpookyHash.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <utility>

namespace tavrin {
namespace {

// load() takes words in the machine's byte order, so a big-endian machine would give other hashes.
static_assert(std::endian::native == std::endian::little);

constexpr uint64_t kConstant = 0xdeadbeefdeadbeef;
constexpr size_t kWords = 12;
constexpr size_t kBlockSize = kWords * 8;
constexpr size_t kBufferSize = 2 * kBlockSize;

using State = std::array<uint64_t, kWords>;

uint64_t load(const uint8_t* data) {
  uint64_t word;
  std::memcpy(&word, data, sizeof word);
  return word;
}

// The steps have their indexes as template arguments, so that the state stays in registers.
template <size_t I>
[[gnu::always_inline]] inline void mixWord(State& s, const uint8_t* block) {
  constexpr int kRotations[] = {11, 32, 43, 31, 17, 28, 39, 57, 55, 54, 22, 46};
  s[I] += load(block + 8 * I);
  s[(I + 2) % 12] ^= s[(I + 10) % 12];
  s[(I + 11) % 12] ^= s[I];
  s[I] = std::rotl(s[I], kRotations[I]);
  s[(I + 11) % 12] += s[(I + 1) % 12];
}

template <size_t I>
[[gnu::always_inline]] inline void endWord(State& s) {
  constexpr int kRotations[] = {44, 15, 34, 21, 38, 33, 10, 13, 38, 53, 42, 54};
  s[(I + 11) % 12] += s[(I + 1) % 12];
  s[(I + 2) % 12] ^= s[(I + 11) % 12];
  s[(I + 1) % 12] = std::rotl(s[(I + 1) % 12], kRotations[I]);
}

[[gnu::always_inline]] inline void mixBlock(State& s, const uint8_t* block) {
  // The comma fold runs the steps from 0 to 11. Steps read words that earlier ones changed, so
  // their order is part of the hash.
  [&]<size_t... I>(std::index_sequence<I...>) { (mixWord<I>(s, block), ...); }
  (std::make_index_sequence<kWords>());
}

State initialState(uint64_t seed1, uint64_t seed2) {
  State s;
  for (size_t i = 0; i < kWords; i += 3) {
    s[i] = seed1;
    s[i + 1] = seed2;
    s[i + 2] = kConstant;
  }
  return s;
}

const uint8_t* mixBlocks(State& state, const uint8_t* data, const uint8_t* end) {
  State s = state;
  for (; end - data >= static_cast<ptrdiff_t>(kBlockSize); data += kBlockSize) mixBlock(s, data);
  state = s;
  return data;
}

// Ends the long form with what is left of the input, less than a block.
void finishLong(State& s, const uint8_t* rest, size_t length, uint64_t* hash1, uint64_t* hash2) {
  uint8_t last[kBlockSize] = {};
  std::memcpy(last, rest, length);
  // The last byte is free, as length is at most 95 here; the length stored in it tells input bytes
  // of zero from padding. Of 200 bytes of input 8 are left, and last[95] becomes 8.
  last[kBlockSize - 1] = static_cast<uint8_t>(length);
  for (size_t i = 0; i < kWords; ++i) s[i] += load(last + 8 * i);
  for (int round = 0; round < 3; ++round) {
    [&]<size_t... I>(std::index_sequence<I...>) { (endWord<I>(s), ...); }
    (std::make_index_sequence<kWords>());
  }
  *hash1 = s[0];
  *hash2 = s[1];
}

struct ShortState {
  uint64_t h[4];

  template <size_t I>
  [[gnu::always_inline]] void step(int rotation) {
    // Step 0 turns h[2] by 50, adds h[3] and xors the sum into h[0]. Each further step moves on by
    // one word, so the twelve steps of mix() go round three times.
    constexpr size_t kTurned = (I + 2) % 4, kNext = (I + 3) % 4, kChanged = I % 4;
    h[kTurned] = std::rotl(h[kTurned], rotation) + h[kNext];
    h[kChanged] ^= h[kTurned];
  }
  [[gnu::always_inline]] void mix() {
    constexpr int kRotations[] = {50, 52, 30, 41, 54, 48, 38, 37, 62, 34, 5, 36};
    [&]<size_t... I>(std::index_sequence<I...>) { (step<I>(kRotations[I]), ...); }
    (std::make_index_sequence<12>());
  }

  template <size_t I>
  [[gnu::always_inline]] void endStep(int rotation) {
    constexpr size_t kTurned = (I + 2) % 4, kChanged = (I + 3) % 4;
    h[kChanged] ^= h[kTurned];
    h[kTurned] = std::rotl(h[kTurned], rotation);
    h[kChanged] += h[kTurned];
  }
  void end() {
    constexpr int kRotations[] = {15, 52, 26, 51, 28, 9, 47, 54, 32, 25, 63};
    [&]<size_t... I>(std::index_sequence<I...>) { (endStep<I>(kRotations[I]), ...); }
    (std::make_index_sequence<11>());
  }
};

}  // namespace

void SpookyHasher::hashShort(const void* data, size_t length, uint64_t* hash1, uint64_t* hash2) noexcept {
  auto* bytes = static_cast<const uint8_t*>(data);
  ShortState s = {{*hash1, *hash2, kConstant, kConstant}};
  size_t left = length;
  for (; left >= 32; left -= 32, bytes += 32) {
    s.h[2] += load(bytes);
    s.h[3] += load(bytes + 8);
    s.mix();
    s.h[0] += load(bytes + 16);
    s.h[1] += load(bytes + 24);
  }
  if (left >= 16) {
    s.h[2] += load(bytes);
    s.h[3] += load(bytes + 8);
    s.mix();
    bytes += 16;
    left -= 16;
  }
  // Only the low 8 bits of the length survive the shift, enough for the lengths below 192 that
  // hash128() sends here. The tail has at most 15 bytes, so its sixteenth, which would share these
  // bits, stays zero.
  s.h[3] += static_cast<uint64_t>(length) << 56;
  if (left) {
    uint8_t tail[16] = {};
    std::memcpy(tail, bytes, left);
    s.h[2] += load(tail);
    s.h[3] += load(tail + 8);
  } else {
    // Lengths that are multiples of 16 leave no tail. Zero is one of them, and then nothing is
    // read from data.
    s.h[2] += kConstant;
    s.h[3] += kConstant;
  }
  s.end();
  *hash1 = s.h[0];
  *hash2 = s.h[1];
}

void SpookyHasher::hash128(const void* data, size_t length, uint64_t* hash1, uint64_t* hash2) noexcept {
  if (length < kBufferSize) return hashShort(data, length, hash1, hash2);
  auto* bytes = static_cast<const uint8_t*>(data);
  State state = initialState(*hash1, *hash2);
  const uint8_t* rest = mixBlocks(state, bytes, bytes + length);
  finishLong(state, rest, bytes + length - rest, hash1, hash2);
}

void SpookyHasher::init(uint64_t seed1, uint64_t seed2) noexcept {
  length_ = 0;
  remainder_ = 0;
  state_[0] = seed1;
  state_[1] = seed2;
}

void SpookyHasher::update(const void* data, size_t length) noexcept {
  if (length == 0) return;
  auto* bytes = static_cast<const uint8_t*>(data);
  auto* end = bytes + length;
  auto* held = reinterpret_cast<uint8_t*>(buffer_);
  if (remainder_ + length < kBufferSize) {
    std::memcpy(held + remainder_, bytes, length);
    length_ += length;
    // The sum is below 192 here, so it fits a uint8_t.
    remainder_ += static_cast<uint8_t>(length);
    return;
  }
  State state;
  // Tested before length_ grows: below 192 bytes nothing has been mixed yet, and state_ holds only
  // the seeds.
  if (length_ < kBufferSize) {
    state = initialState(state_[0], state_[1]);
  } else {
    std::copy(std::begin(state_), std::end(state_), state.begin());
  }
  length_ += length;
  if (remainder_) {
    // After an update of 200 bytes 8 are held. With 200 more, 184 fill the buffer, its two blocks
    // are mixed, and the last 16 are held.
    size_t missing = kBufferSize - remainder_;
    std::memcpy(held + remainder_, bytes, missing);
    bytes += missing;
    mixBlocks(state, held, held + kBufferSize);
  }
  bytes = mixBlocks(state, bytes, end);
  remainder_ = static_cast<uint8_t>(end - bytes);
  std::memcpy(held, bytes, remainder_);
  std::copy(state.begin(), state.end(), state_);
}

void SpookyHasher::finish(uint64_t* hash1, uint64_t* hash2) const noexcept {
  auto* held = reinterpret_cast<const uint8_t*>(buffer_);
  if (length_ < kBufferSize) {
    *hash1 = state_[0];
    *hash2 = state_[1];
    // Nothing has been mixed yet, so the buffer holds the whole input.
    return hashShort(held, length_, hash1, hash2);
  }
  State state;
  std::copy(std::begin(state_), std::end(state_), state.begin());
  // Up to 191 bytes may be held, so there can be a whole block among them: of 100 bytes, 96 are
  // mixed here and 4 go to finishLong().
  const uint8_t* rest = mixBlocks(state, held, held + remainder_);
  finishLong(state, rest, held + remainder_ - rest, hash1, hash2);
}

}  // namespace tavrin
