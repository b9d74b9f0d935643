/*
 * Turns payloads and whole frames into one line of text, so that tests can compare them as
 * strings. tellFrame() peeks at the header to learn the type, then gives the untouched frame to
 * the class for that type and prints the fields it read. Payloads go through tell(), which shows
 * bytes in hex.
 */
#pragma once

#include <memory>
#include <string>
#include <utility>

#include <fmt/format.h>

#include "sorvel/protocol/InputRig.h"
#include "sorvel/transport/rocket/framing/Frames.h"

// For tests of everything that reads frames.
namespace sorvel::rocket::test {

// The two sizes show where metadata and data part, which the bytes alone do not: 2+3 and 3+2
// differ even with the same hex.
inline std::string tell(const Payload& payload) {
  std::string bytes = payload.buffer()->toString();
  return fmt::format("{}+{} {}", payload.metadataSize(), payload.dataSize(), protocol::test::hex(bytes));
}

// Reads a frame, which comes without its length, and tells everything that its record holds.
inline std::string tellFrame(std::unique_ptr<tavrin::IOBuf> frame) {
  // The cursor only reads, so the frame still has its header when a frame class parses it.
  tavrin::io::Cursor cursor(frame.get());
  StreamId streamId = readStreamId(cursor);
  FrameType type = readFrameTypeAndFlags(cursor).first;
  std::string start = fmt::format("type {} stream {}", static_cast<int>(type), streamId);
  // Takes any frame class with flags and a payload. Flags are padded to three hex digits, so 60 is
  // shown as 060.
  auto tellPayloadFrame = [&](auto read) {
    return fmt::format("{} flags {:03x} payload {}", start, read.flags.bits(), tell(read.payload));
  };
  auto tellStreamStart = [&](auto read) {
    // Copied before the frame is moved into the call below.
    int32_t n = read.initialRequestN;
    return fmt::format("{} n {}", tellPayloadFrame(std::move(read)), n);
  };
  switch (type) {
    case FrameType::SETUP: {
      SetupFrame read(std::move(frame));
      // Without rocketMimeTypes the kind is "plain", whatever encodeMetadataUsingBinary says.
      std::string kind = read.rocketMimeTypes ? read.encodeMetadataUsingBinary ? "binary" : "compact" : "plain";
      return fmt::format("{} {} payload {}", start, kind, tell(read.payload));
    }
    case FrameType::REQUEST_RESPONSE:
      return tellPayloadFrame(RequestResponseFrame(std::move(frame)));
    case FrameType::REQUEST_FNF:
      return tellPayloadFrame(RequestFnfFrame(std::move(frame)));
    case FrameType::PAYLOAD:
      return tellPayloadFrame(PayloadFrame(std::move(frame)));
    case FrameType::REQUEST_STREAM:
      return tellStreamStart(RequestStreamFrame(std::move(frame)));
    case FrameType::REQUEST_CHANNEL:
      return tellStreamStart(RequestChannelFrame(std::move(frame)));
    case FrameType::REQUEST_N:
      return fmt::format("{} n {}", start, RequestNFrame(std::move(frame)).requestN);
    case FrameType::CANCEL:
      // The id appears twice, once from the header read above and once from CancelFrame, so a
      // difference between them would show.
      return fmt::format("{} cancel {}", start, CancelFrame(std::move(frame)).streamId);
    case FrameType::ERROR: {
      ErrorFrame read(std::move(frame));
      return fmt::format("{} {} payload {}", start, errorCodeName(read.errorCode), tell(read.payload));
    }
    case FrameType::METADATA_PUSH:
      return fmt::format("{} {}", start, protocol::test::hex(MetadataPushFrame(std::move(frame)).metadata.get()));
    case FrameType::KEEPALIVE: {
      KeepAliveFrame read(std::move(frame));
      return fmt::format("{} flags {:03x} {}", start, read.flags.bits(), protocol::test::hex(read.data.get()));
    }
    case FrameType::EXT: {
      ExtFrame read(std::move(frame));
      return fmt::format("{} flags {:03x} extended {} payload {}", start, read.flags.bits(), read.extFrameType,
                         tell(read.payload));
    }
  }
  // Reached by a type number outside the cases; only the type and stream are told.
  return start;
}

}  // namespace sorvel::rocket::test
