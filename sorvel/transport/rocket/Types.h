#pragma once

#include <algorithm>
#include <cstdint>
#include <exception>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "tavrin/io/IOBuf.h"
#include "tavrin/io/async/fdsock/SocketFds.h"

namespace sorvel::rocket {

// Names a stream within a connection; 0 is the connection itself, odd ids are the client's.
using StreamId = uint32_t;

enum class FrameType : uint8_t {
  SETUP = 1,
  KEEPALIVE = 3,
  REQUEST_RESPONSE = 4,
  REQUEST_FNF = 5,
  REQUEST_STREAM = 6,
  REQUEST_CHANNEL = 7,
  REQUEST_N = 8,
  CANCEL = 9,
  PAYLOAD = 10,
  ERROR = 11,
  METADATA_PUSH = 12,
  EXT = 63,
};

// The low ten bits of a frame's third word.
class Flags {
 public:
  static constexpr uint16_t kNext = 0x020, kComplete = 0x040, kFollows = 0x080, kMetadata = 0x100, kIgnore = 0x200;
  static constexpr uint16_t kReserved = 0x01f;
  // The same bit means something else in these frames.
  static constexpr uint16_t kRespond = kFollows, kResumeToken = kFollows;

  constexpr Flags() = default;
  constexpr explicit Flags(uint16_t bits) : bits_(bits) {}
  constexpr uint16_t bits() const { return bits_; }
  constexpr bool has(uint16_t bit) const { return bits_ & bit; }
  constexpr Flags with(uint16_t bit, bool on = true) const {
    return Flags(static_cast<uint16_t>(on ? bits_ | bit : bits_ & ~bit));
  }
  constexpr bool next() const { return has(kNext); }
  constexpr bool complete() const { return has(kComplete); }
  constexpr bool follows() const { return has(kFollows); }
  constexpr bool metadata() const { return has(kMetadata); }
  constexpr bool ignore() const { return has(kIgnore); }

  friend constexpr bool operator==(Flags, Flags) = default;

 private:
  uint16_t bits_ = 0;
};

enum class ErrorCode : uint32_t {
  RESERVED = 0x000,
  INVALID_SETUP = 0x001,
  UNSUPPORTED_SETUP = 0x002,
  REJECTED_SETUP = 0x003,
  REJECTED_RESUME = 0x004,
  CONNECTION_ERROR = 0x101,
  CONNECTION_CLOSE = 0x102,
  APPLICATION_ERROR = 0x201,
  REJECTED = 0x202,
  CANCELED = 0x203,
  INVALID = 0x204,
  RESERVED_EXT = 0xFFFFFFFF,
};
// "UNKNOWN" for a value without a name.
std::string_view errorCodeName(ErrorCode code);

// One chain: metadata, then data. Never null.
class Payload {
 public:
  Payload() : Payload(nullptr, 0) {}
  static Payload makeFromData(std::unique_ptr<tavrin::IOBuf> data) { return Payload(std::move(data), 0); }
  static Payload makeFromMetadataAndData(std::unique_ptr<tavrin::IOBuf> metadata, std::unique_ptr<tavrin::IOBuf> data);
  static Payload makeCombined(std::unique_ptr<tavrin::IOBuf> metadataAndData, size_t metadataSize) {
    return Payload(std::move(metadataAndData), metadataSize);
  }

  size_t metadataSize() const { return metadataSize_; }
  // A peer may announce more metadata than it sent.
  size_t dataSize() const { return metadataAndDataSize_ - std::min(metadataSize_, metadataAndDataSize_); }
  size_t metadataAndDataSize() const { return metadataAndDataSize_; }
  bool hasNonemptyMetadata() const { return metadataSize_ > 0; }
  const tavrin::IOBuf* buffer() const { return buffer_.get(); }
  std::unique_ptr<tavrin::IOBuf> takeBuffer() && { return std::move(buffer_); }
  // Joins the next fragment. Small ones are copied together: a peer that sends many can't make them costly to keep.
  void append(Payload&& fragment);

  tavrin::SocketFds fds;

 private:
  Payload(std::unique_ptr<tavrin::IOBuf> buffer, size_t metadataSize);

  std::unique_ptr<tavrin::IOBuf> buffer_;
  size_t metadataSize_ = 0;
  size_t metadataAndDataSize_ = 0;
};

// An ERROR frame: the peer's, or one to send. Copies share the data.
class RocketException : public std::exception {
 public:
  explicit RocketException(ErrorCode code, std::unique_ptr<tavrin::IOBuf> data = nullptr)
      : code_(code), data_(std::move(data)) {}
  RocketException(ErrorCode code, std::string_view text) : code_(code), data_(tavrin::IOBuf::copyBuffer(text)) {}
  RocketException(const RocketException& other)
      : code_(other.code_), data_(other.data_ ? other.data_->clone() : nullptr) {}
  RocketException(RocketException&&) noexcept = default;

  const char* what() const noexcept override { return "RocketException"; }
  ErrorCode getErrorCode() const noexcept { return code_; }
  // May be null.
  const tavrin::IOBuf* getErrorData() const noexcept { return data_.get(); }
  std::unique_ptr<tavrin::IOBuf> moveErrorData() noexcept { return std::move(data_); }

 private:
  ErrorCode code_;
  std::unique_ptr<tavrin::IOBuf> data_;
};

// The largest payload that is joined from fragments, or uncompressed, of what a peer sends.
inline constexpr uint64_t kMaxReceivedPayload = uint64_t{1} << 30;

}  // namespace sorvel::rocket
