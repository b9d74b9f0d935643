#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "sorvel/transport/rocket/Types.h"
#include "tavrin/io/Cursor.h"
#include "tavrin/io/IOBuf.h"

// The frames of a rocket connection. On the wire each follows its length in three bytes; all numbers are big-endian.
//
//   frame            stream id (4), type << 10 | flags (2), then by type:
//   REQUEST_RESPONSE, REQUEST_FNF, PAYLOAD    payload
//   REQUEST_STREAM, REQUEST_CHANNEL           initial request n (4), payload
//   REQUEST_N        n (4)
//   CANCEL           nothing
//   ERROR            error code (4), data
//   METADATA_PUSH    metadata
//   KEEPALIVE        last received position (8), data
//   EXT              extended type (4), payload
//   SETUP            version 1.0 (2 + 2), keep-alive interval (4), lifetime (4), the resume token with its length (2)
//                    when flagged, the types of metadata and data, each with its length (1), payload
//   payload          with the metadata flag: metadata size (3), metadata; then data up to the frame's end
//
// serialize() answers a frame with its length, for the socket; the readers take one without it, as the parser gives it.
// The readers leave it to the caller to tell the frame's type. They throw std::out_of_range when a frame ends early.
namespace sorvel::rocket {

class FrameSerializer;

StreamId readStreamId(tavrin::io::Cursor& cursor);
// Throws for an unknown type and for reserved flags.
std::pair<FrameType, Flags> readFrameTypeAndFlags(tavrin::io::Cursor& cursor);
size_t readFrameOrMetadataSize(tavrin::io::Cursor& cursor);

// Whether the buffer holds exactly one frame, length included. For telling a connection's protocol by its first bytes.
bool looksLikeRocketFrame(const tavrin::IOBuf& buffer);

struct SetupFrame {
  static constexpr FrameType frameType() { return FrameType::SETUP; }
  explicit SetupFrame(Payload payload, bool encodeMetadataUsingBinary = false)
      : payload(std::move(payload)), encodeMetadataUsingBinary(encodeMetadataUsingBinary) {}
  explicit SetupFrame(std::unique_ptr<tavrin::IOBuf> frame);
  void writeInto(FrameSerializer& serializer) &&;

  Flags flags;
  std::string resumeIdentificationToken;
  Payload payload;
  bool rocketMimeTypes = true;
  bool encodeMetadataUsingBinary = false;
};

namespace detail {
// A frame of a stream id, flags and a payload.
template <FrameType Type>
struct PayloadCarryingFrame {
  static constexpr FrameType frameType() { return Type; }

  PayloadCarryingFrame(StreamId streamId, Payload payload, Flags flags = {})
      : streamId(streamId), flags(flags), payload(std::move(payload)) {}
  explicit PayloadCarryingFrame(std::unique_ptr<tavrin::IOBuf> frame);
  // Split into fragments when the payload is too large for one frame.
  std::unique_ptr<tavrin::IOBuf> serialize() &&;
  void writeInto(FrameSerializer& serializer) &&;

  StreamId streamId;
  Flags flags;
  Payload payload;
};

// The same with the number of elements that the server may send at first.
template <FrameType Type>
struct StreamStartingFrame {
  static constexpr FrameType frameType() { return Type; }

  StreamStartingFrame(StreamId streamId, Payload payload, int32_t initialRequestN, Flags flags = {})
      : streamId(streamId), initialRequestN(initialRequestN), flags(flags), payload(std::move(payload)) {}
  explicit StreamStartingFrame(std::unique_ptr<tavrin::IOBuf> frame);
  std::unique_ptr<tavrin::IOBuf> serialize() &&;
  void writeInto(FrameSerializer& serializer) &&;

  StreamId streamId;
  int32_t initialRequestN;
  Flags flags;
  Payload payload;
};
}  // namespace detail

using RequestResponseFrame = detail::PayloadCarryingFrame<FrameType::REQUEST_RESPONSE>;
using RequestFnfFrame = detail::PayloadCarryingFrame<FrameType::REQUEST_FNF>;
using PayloadFrame = detail::PayloadCarryingFrame<FrameType::PAYLOAD>;
using RequestStreamFrame = detail::StreamStartingFrame<FrameType::REQUEST_STREAM>;
using RequestChannelFrame = detail::StreamStartingFrame<FrameType::REQUEST_CHANNEL>;

struct RequestNFrame {
  static constexpr FrameType frameType() { return FrameType::REQUEST_N; }
  RequestNFrame(StreamId streamId, int32_t requestN) : streamId(streamId), requestN(requestN) {}
  explicit RequestNFrame(std::unique_ptr<tavrin::IOBuf> frame);
  std::unique_ptr<tavrin::IOBuf> serialize() &&;
  void writeInto(FrameSerializer& serializer) &&;

  StreamId streamId;
  int32_t requestN;
};

struct CancelFrame {
  static constexpr FrameType frameType() { return FrameType::CANCEL; }
  explicit CancelFrame(StreamId streamId) : streamId(streamId) {}
  explicit CancelFrame(std::unique_ptr<tavrin::IOBuf> frame);
  std::unique_ptr<tavrin::IOBuf> serialize() &&;
  void writeInto(FrameSerializer& serializer) &&;

  StreamId streamId;
};

struct ErrorFrame {
  static constexpr FrameType frameType() { return FrameType::ERROR; }
  ErrorFrame(StreamId streamId, ErrorCode errorCode, Payload payload)
      : streamId(streamId), errorCode(errorCode), payload(std::move(payload)) {}
  ErrorFrame(StreamId streamId, RocketException&& exception);
  explicit ErrorFrame(std::unique_ptr<tavrin::IOBuf> frame);
  std::unique_ptr<tavrin::IOBuf> serialize() &&;
  void writeInto(FrameSerializer& serializer) &&;

  StreamId streamId;
  ErrorCode errorCode;
  Payload payload;
};

struct MetadataPushFrame {
  static constexpr FrameType frameType() { return FrameType::METADATA_PUSH; }
  struct FromMetadata {};
  MetadataPushFrame(FromMetadata, std::unique_ptr<tavrin::IOBuf> metadata) : metadata(std::move(metadata)) {}
  explicit MetadataPushFrame(std::unique_ptr<tavrin::IOBuf> frame);
  std::unique_ptr<tavrin::IOBuf> serialize() &&;
  void writeInto(FrameSerializer& serializer) &&;

  static constexpr StreamId streamId = 0;
  std::unique_ptr<tavrin::IOBuf> metadata;
};

struct KeepAliveFrame {
  static constexpr FrameType frameType() { return FrameType::KEEPALIVE; }
  KeepAliveFrame(Flags flags, std::unique_ptr<tavrin::IOBuf> data) : flags(flags), data(std::move(data)) {}
  explicit KeepAliveFrame(std::unique_ptr<tavrin::IOBuf> frame);
  std::unique_ptr<tavrin::IOBuf> serialize() &&;
  void writeInto(FrameSerializer& serializer) &&;

  static constexpr StreamId streamId = 0;
  Flags flags;
  std::unique_ptr<tavrin::IOBuf> data;
};

struct ExtFrame {
  static constexpr FrameType frameType() { return FrameType::EXT; }
  ExtFrame(StreamId streamId, Payload payload, Flags flags, uint32_t extFrameType)
      : streamId(streamId), flags(flags), extFrameType(extFrameType), payload(std::move(payload)) {}
  explicit ExtFrame(std::unique_ptr<tavrin::IOBuf> frame);
  void writeInto(FrameSerializer& serializer) &&;

  StreamId streamId;
  Flags flags;
  uint32_t extFrameType;
  Payload payload;
};

}  // namespace sorvel::rocket
