#pragma once

#include <cstddef>
#include <cstdint>

namespace tavrin {

// SpookyHash version 2: a fast 128-bit hash for tables and contents, not for secrets.
// The pieces given to update() hash like their concatenation given to hash128().
class SpookyHasher {
 public:
  // *hash1 and *hash2 hold the seeds on entry and the two halves of the result on return.
  static void hash128(const void* data, size_t length, uint64_t* hash1, uint64_t* hash2) noexcept;
  // The form for short inputs: hash128() takes it below 192 bytes.
  static void hashShort(const void* data, size_t length, uint64_t* hash1, uint64_t* hash2) noexcept;

  // Must come first.
  void init(uint64_t seed1, uint64_t seed2) noexcept;
  void update(const void* data, size_t length) noexcept;
  // Changes nothing: more updates may follow.
  void finish(uint64_t* hash1, uint64_t* hash2) const noexcept;

 private:
  static constexpr size_t kVariables = 12;

  uint64_t buffer_[2 * kVariables];  // input that waits for a full buffer
  uint64_t state_[kVariables];       // until the first buffer was full, only the two seeds
  size_t length_;
  uint8_t remainder_;  // bytes in buffer_
};

}  // namespace tavrin
