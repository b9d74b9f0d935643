#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string>
#include <type_traits>

#include "tavrin/io/IOBuf.h"
#include "tavrin/io/IOBufQueue.h"

namespace tavrin::io {

template <typename T>
T byteSwap(T value) {
  if constexpr (sizeof(T) == 1) return value;
  if constexpr (sizeof(T) == 2) return std::bit_cast<T>(__builtin_bswap16(std::bit_cast<uint16_t>(value)));
  if constexpr (sizeof(T) == 4) return std::bit_cast<T>(__builtin_bswap32(std::bit_cast<uint32_t>(value)));
  if constexpr (sizeof(T) == 8) return std::bit_cast<T>(__builtin_bswap64(std::bit_cast<uint64_t>(value)));
}

// Reads a chain as one run of bytes. A value: copying it keeps the place. The chain must not change meanwhile.
// Reading beyond the end throws std::out_of_range "underflow".
class Cursor {
 public:
  explicit Cursor(const IOBuf* chain);
  // At most `length` bytes of the chain.
  Cursor(const IOBuf* chain, size_t length);
  Cursor(const Cursor& start, size_t length);

  // The bytes that can be read without leaving the current buffer.
  const uint8_t* data() const { return pos_; }
  size_t length() const { return static_cast<size_t>(rangeEnd_ - pos_); }
  // The same, after moving on from a buffer that is used up; empty only at the end.
  ByteRange peekBytes();
  bool isAtEnd();
  size_t position() const { return passed_ + static_cast<size_t>(pos_ - rangeBegin_); }
  // Walks the chain.
  size_t totalLength() const;
  bool canAdvance(size_t n) const;

  template <typename T>
  T read() {
    static_assert(std::is_arithmetic_v<T> && sizeof(T) <= 8);
    if (length() > sizeof(T)) [[likely]] {
      T value;
      std::memcpy(&value, pos_, sizeof(T));
      pos_ += sizeof(T);
      return value;
    }
    if constexpr (sizeof(T) == 1) return std::bit_cast<T>(readU8Slow());
    if constexpr (sizeof(T) == 2) return std::bit_cast<T>(readU16Slow());
    if constexpr (sizeof(T) == 4) return std::bit_cast<T>(readU32Slow());
    if constexpr (sizeof(T) == 8) return std::bit_cast<T>(readU64Slow());
  }
  template <typename T>
  T readBE() {
    return std::endian::native == std::endian::little ? byteSwap(read<T>()) : read<T>();
  }
  template <typename T>
  T readLE() {
    return std::endian::native == std::endian::little ? read<T>() : byteSwap(read<T>());
  }
  // std::out_of_range "string underflow" when there are fewer bytes; the cursor then stays where it is.
  std::string readFixedString(size_t length);

  void skip(size_t n) {
    if (n < length()) [[likely]] {
      pos_ += n;
    } else {
      skipChecked(n);
    }
  }
  size_t skipAtMost(size_t n) { return n < length() ? (pos_ += n, n) : skipAtMostAcrossBuffers(n); }
  void pull(void* destination, size_t n) {
    if (n < length()) [[likely]] {
      std::memcpy(destination, pos_, n);
      pos_ += n;
    } else {
      pullChecked(destination, n);
    }
  }
  size_t pullAtMost(void* destination, size_t n) { return pullAtMostAcrossBuffers(destination, n); }
  // Steps back, at most to the start of the chain.
  void retreat(size_t n) {
    if (n <= static_cast<size_t>(pos_ - rangeBegin_)) [[likely]] {
      pos_ -= n;
    } else {
      retreatAcrossBuffers(n);
    }
  }

  // The next n bytes as a chain that shares them.
  void clone(std::unique_ptr<IOBuf>& out, size_t n);
  void clone(IOBuf& out, size_t n);
  size_t cloneAtMost(std::unique_ptr<IOBuf>& out, size_t n);
  size_t cloneAtMost(IOBuf& out, size_t n);

  // Moves to the next range that holds bytes and returns how many; 0 at the end.
  size_t advanceToNextBuffer();
  size_t skipAtMostAcrossBuffers(size_t n);
  size_t skipChecked(size_t n);
  size_t pullAtMostAcrossBuffers(void* destination, size_t n);
  size_t pullChecked(void* destination, size_t n);
  uint8_t readU8Slow();
  uint16_t readU16Slow();
  uint32_t readU32Slow();
  uint64_t readU64Slow();

  // The distance from an earlier place on the same chain.
  size_t operator-(const Cursor& earlier) const { return position() - earlier.position(); }

 private:
  static constexpr uint64_t kUnbounded = UINT64_MAX;

  bool stepToNextElement();
  void retreatAcrossBuffers(size_t n);
  template <typename Take>
  size_t walkAtMost(size_t n, Take take);
  template <typename T>
  T readSlow();

  const IOBuf* current_;
  const IOBuf* chain_;
  const uint8_t* rangeBegin_;
  const uint8_t* rangeEnd_;
  const uint8_t* pos_;
  uint64_t passed_ = 0;
  uint64_t remaining_ = kUnbounded;  // beyond rangeEnd_
};

// Appends values to a queue. It borrows the free room of the queue's last buffer; any operation of the queue itself
// first takes in what was written. Several writers may share a queue, on one thread.
class QueueWriter {
 public:
  QueueWriter() = default;
  // Buffers are added in sizes of `growth`, doubled each time up to `maxGrowth`.
  QueueWriter(IOBufQueue* queue, uint64_t growth, uint64_t maxGrowth);
  QueueWriter(IOBufQueue* queue, uint64_t growth) : QueueWriter(queue, growth, growth) {}
  QueueWriter(QueueWriter&& other) noexcept;
  QueueWriter& operator=(QueueWriter&& other) noexcept;
  ~QueueWriter();

  void reset(IOBufQueue* queue, uint64_t growth, uint64_t maxGrowth);
  void setGrowth(uint64_t growth, uint64_t maxGrowth);
  uint64_t growth() const { return growth_; }
  IOBufQueue* queue() const { return queue_; }

  uint8_t* writableData() { return cache_.cachedBegin; }
  size_t length() const { return static_cast<size_t>(cache_.cachedEnd - cache_.cachedBegin); }
  void ensureWritable(size_t n) {
    if (length() < n) [[unlikely]]
      ensureWritableSlow(n);
  }
  void ensureWritableSlow(size_t n);
  // n bytes written at writableData() become part of the queue.
  void commit(size_t n) { cache_.cachedBegin += n; }

  template <typename T>
  void write(T value) {
    static_assert(std::is_arithmetic_v<T>);
    ensureWritable(sizeof(T));
    std::memcpy(cache_.cachedBegin, &value, sizeof(T));
    cache_.cachedBegin += sizeof(T);
  }
  template <typename T>
  void writeBE(T value) {
    write(std::endian::native == std::endian::little ? byteSwap(value) : value);
  }
  template <typename T>
  void writeLE(T value) {
    write(std::endian::native == std::endian::little ? value : byteSwap(value));
  }
  void push(const void* data, size_t n) {
    if (n <= length()) [[likely]] {
      if (n) std::memcpy(cache_.cachedBegin, data, n);
      cache_.cachedBegin += n;
    } else {
      pushSlow(static_cast<const uint8_t*>(data), n);
    }
  }
  // Links or packs a whole chain behind what was written.
  void insert(std::unique_ptr<IOBuf> chain, bool pack = true);
  void insert(const IOBuf& chain, bool pack = true);

  // Gives the room back to the queue, if this writer holds it.
  void flushCache();

 private:
  void takeCache();
  void pushSlow(const uint8_t* data, size_t n);

  IOBufQueue::TailCache cache_;
  IOBufQueue* queue_ = nullptr;
  uint64_t growth_ = 0;
  uint64_t maxGrowth_ = 0;
};

}  // namespace tavrin::io
