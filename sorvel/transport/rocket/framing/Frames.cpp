/*
 * Turns frame structs into wire bytes and received frames back into structs. Payloads end up in
 * writeWhole, which puts a FrameStart and then the payload's buffer into a FrameSerializer; those
 * too large for one frame get there through writeInPieces. Frames that can't be split use
 * writePlain, and SETUP, with its strings, writes itself. serializeFrame has a shorter way that
 * puts the start into the payload's own buffer. The reading constructors first read their numbers
 * through short-lived cursors and give the frame away last, to takePayload or takeRest, because
 * that call takes ownership of it.
 */
#include "sorvel/transport/rocket/framing/Frames.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <stdexcept>
#include <string_view>
#include <type_traits>

#include <fmt/format.h>

#include "sorvel/transport/rocket/framing/FrameSerializer.h"
#include "tavrin/Exceptions.h"
#include "tavrin/io/IOBufQueue.h"

namespace sorvel::rocket {

using tavrin::ByteRange;
using tavrin::IOBuf;
using tavrin::io::Cursor;

namespace {

constexpr size_t kHeaderSize = 6;     // stream id, type and flags
constexpr size_t kFrameSizeSize = 3;  // the length in front of a frame, and that of metadata
// The most that three bytes can say: 16777215. A frame's length doesn't count its own three bytes.
constexpr size_t kLargestFrame = 0xFFFFFF;
// A larger payload travels in pieces of this size.
constexpr size_t kLargestPiece = 0xFFFDFF;
// EXT frames are not split, so a larger payload is refused.
constexpr size_t kLargestExtPayload = kLargestPiece - 1;

constexpr uint16_t kMajorVersion = 1, kMinorVersion = 0;
// Sent for both the keep-alive interval and the lifetime; the reader skips the two.
constexpr uint32_t kForever = 0x7FFFFFFF;
constexpr std::string_view kBinaryMetadataType = "application/x-rocket-metadata+binary";
constexpr std::string_view kCompactMetadataType = "application/x-rocket-metadata+compact";
constexpr std::string_view kPayloadType = "application/x-rocket-payload";
constexpr std::string_view kPlainType = "text/plain";

// What stands in front of a frame's payload.
class FrameStart {
 public:
  FrameStart(StreamId streamId, FrameType type, Flags flags) {
    // Leaves room for the length, which is known only in finish().
    size_ = kFrameSizeSize;
    add(streamId);
    // Six bits of type above ten of flags: PAYLOAD (10) with flags 0x160 gives 0x2960.
    add(static_cast<uint16_t>(static_cast<uint16_t>(type) << 10 | flags.bits()));
  }

  // Appends the low `width` bytes, highest first: add(5, 3) gives 00 00 05. A negative number
  // keeps its two's complement form, as the widening to 64 bits only adds bytes above `width`.
  template <typename T>
  void add(T value, size_t width = sizeof(T)) {
    for (auto bits = static_cast<uint64_t>(value); width != 0;) {
      bytes_[size_++] = static_cast<uint8_t>(bits >> 8 * --width);
    }
  }
  // The last step: `rest` bytes follow in the frame.
  ByteRange finish(size_t rest) {
    // Going back to position 0 lets add() fill in the length. This works once: a second call would
    // take the frame for empty. The range points into this object and is valid only as long as it
    // lives.
    size_t size = std::exchange(size_, 0) - kFrameSizeSize;
    add(size + rest, kFrameSizeSize);
    return {bytes_.data(), kFrameSizeSize + size};
  }

 private:
  // SETUP has the longest start, 3 + 6 + 12 = 21 bytes. add() relies on the room, so check this
  // when a type gets more fields.
  std::array<uint8_t, 24> bytes_;
  size_t size_;
};

// The metadata flag follows the payload, and the metadata size is written under the same
// condition, since a reader expects those three bytes exactly when the flag is set. Empty metadata
// counts as none.
template <typename... Fields>
FrameStart startOf(StreamId streamId, FrameType type, Flags flags, const Payload& payload, Fields... fields) {
  FrameStart start(streamId, type, flags.with(Flags::kMetadata, payload.hasNonemptyMetadata()));
  (start.add(fields), ...);
  // Comes after the type's own fields, directly in front of the metadata.
  if (payload.hasNonemptyMetadata()) start.add(payload.metadataSize(), kFrameSizeSize);
  return start;
}

// Expects a payload that fits; nothing is split or cut here.
template <typename... Fields>
void writeWhole(FrameSerializer& serializer, StreamId streamId, FrameType type, Flags flags, Payload payload,
                Fields... fields) {
  // The size is taken before the next line gives the buffer away. The temporary FrameStart lives
  // to the end of this statement, which is long enough for write() to use its bytes.
  serializer.write(startOf(streamId, type, flags, payload, fields...).finish(payload.metadataAndDataSize()));
  serializer.writeChain(std::move(payload).takeBuffer());
}

// For frames whose rest has no metadata of its own. What doesn't fit is cut off: the peer would take it for frames.
template <typename... Fields>
void writePlain(FrameSerializer& serializer, StreamId streamId, FrameType type, Flags flags,
                std::unique_ptr<IOBuf> rest, Fields... fields) {
  FrameStart start(streamId, type, flags);
  (start.add(fields), ...);
  // What the header and fields leave of the largest frame: for ERROR, with its four-byte code,
  // 16777215 - 6 - 4 = 16777205.
  constexpr size_t kMost = kLargestFrame - kHeaderSize - (sizeof(Fields) + ... + 0);
  size_t size = rest ? rest->totalChainLength() : 0;
  if (size > kMost) {
    tavrin::IOBufQueue queue;
    queue.append(std::move(rest));
    // Keeps the front; the remainder goes away with the queue.
    rest = queue.split(kMost);
    size = kMost;
  }
  serializer.write(start.finish(size));
  serializer.writeChain(std::move(rest));
}

// Drops the flags that a type doesn't send, such as kNext on REQUEST_CHANNEL. The metadata flag is
// missing from the lists because startOf sets it from the payload.
Flags sentFlags(FrameType type, Flags flags) {
  uint16_t known = type == FrameType::PAYLOAD           ? Flags::kFollows | Flags::kComplete | Flags::kNext
                   : type == FrameType::REQUEST_CHANNEL ? Flags::kFollows | Flags::kComplete
                                                        : Flags::kFollows;
  return Flags(flags.bits() & known);
}

// The first piece in a frame of the type asked for, the others in PAYLOAD frames. Metadata fills the first pieces.
template <typename... Fields>
void writeInPieces(FrameSerializer& serializer, StreamId streamId, FrameType type, Flags flags, Payload payload,
                   Fields... fields) {
  // Both sizes must be read before takeBuffer() below empties the payload.
  size_t metadataLeft = payload.metadataSize();
  size_t left = payload.metadataAndDataSize();
  tavrin::IOBufQueue queue;
  queue.append(std::move(payload).takeBuffer());
  // Cuts the next piece off the front and counts both sizes down. With 1 byte of metadata and
  // 33553406 of data the pieces are 1+16776702, 0+16776703 and 0+1.
  auto nextPiece = [&] {
    size_t size = std::min(left, kLargestPiece);
    size_t metadataSize = std::min(metadataLeft, size);
    left -= size;
    metadataLeft -= metadataSize;
    return Payload::makeCombined(queue.split(size), metadataSize);
  };

  bool isPayload = type == FrameType::PAYLOAD;
  // A split PAYLOAD says complete only in its last piece. A REQUEST_CHANNEL says it in the first
  // frame too, so there the flag appears twice.
  Flags first = flags.with(Flags::kFollows).with(Flags::kComplete, flags.complete() && !isPayload);
  writeWhole(serializer, streamId, type, first, nextPiece(), fields...);
  // The pieces after a request are marked next though the request has no such flag; those after a
  // PAYLOAD repeat what the caller chose.
  Flags further = Flags().with(Flags::kNext, flags.next() || !isPayload);
  while (left != 0) {
    Payload piece = nextPiece();
    // nextPiece() has already lowered `left`, so this has to come after it.
    bool last = left == 0;
    writeWhole(serializer, streamId, FrameType::PAYLOAD,
               further.with(Flags::kFollows, !last).with(Flags::kComplete, last && flags.complete()), std::move(piece));
  }
}

template <typename... Fields>
void writeFrame(FrameSerializer& serializer, StreamId streamId, FrameType type, Flags flags, Payload payload,
                Fields... fields) {
  // Done before the choice below, so that both ways see the same flags.
  flags = sentFlags(type, flags);
  // A payload of exactly 0xFFFDFF bytes still goes whole; one byte more makes two frames.
  if (payload.metadataAndDataSize() > kLargestPiece) {
    writeInPieces(serializer, streamId, type, flags, std::move(payload), fields...);
  } else {
    writeWhole(serializer, streamId, type, flags, std::move(payload), fields...);
  }
}

// Most frames get their start written into the room that packing left in front of the metadata.
template <typename... Fields>
std::unique_ptr<IOBuf> serializeFrame(StreamId streamId, FrameType type, Flags flags, Payload payload,
                                      Fields... fields) {
  // The longest start for these fields, metadata size included: 12 bytes without fields, 16 with
  // an initial request n.
  constexpr size_t kStartSize = kFrameSizeSize + kHeaderSize + (sizeof(Fields) + ... + 0) + kFrameSizeSize;
  const IOBuf& buffer = *payload.buffer();
  // A shared buffer is not written to, as another holder may be using the bytes in front. Only the
  // chain's first buffer matters, for only its headroom is filled. Whatever fails a condition
  // takes the way through the serializer, with the same bytes as result.
  if (payload.hasNonemptyMetadata() && payload.metadataAndDataSize() <= kLargestPiece &&
      buffer.headroom() >= kStartSize && !buffer.isSharedSingle()) {
    FrameStart start = startOf(streamId, type, sentFlags(type, flags), payload, fields...);
    ByteRange bytes = start.finish(payload.metadataAndDataSize());
    std::unique_ptr<IOBuf> chain = std::move(payload).takeBuffer();
    // Moves the beginning of the data back over the headroom, so that writableData() below is
    // where the start belongs. Copying first would overwrite the metadata.
    chain->extendDataBack(bytes.size());
    std::memcpy(chain->writableData(), bytes.data(), bytes.size());
    return chain;
  }
  FrameSerializer serializer;
  writeFrame(serializer, streamId, type, flags, std::move(payload), fields...);
  return std::move(serializer).move();
}

// For frames that only need writeInto: a serializer of their own holds the one frame.
template <typename Frame>
std::unique_ptr<IOBuf> serializeAlone(Frame&& frame) {
  FrameSerializer serializer;
  std::forward<Frame>(frame).writeInto(serializer);
  return std::move(serializer).move();
}

// ---- Reading

StreamId streamIdOf(const IOBuf& frame) {
  Cursor cursor(&frame);
  return readStreamId(cursor);
}

// Also the check of a frame's header: it throws for unknown types and reserved flags. Some
// constructors call it for that alone and drop the result.
Flags flagsOf(const IOBuf& frame) {
  Cursor cursor(&frame);
  cursor.skip(sizeof(StreamId));
  return readFrameTypeAndFlags(cursor).second;
}

// The number right behind the header, at byte 6.
template <typename T>
T firstFieldOf(const IOBuf& frame) {
  Cursor cursor(&frame);
  cursor.skip(kHeaderSize);
  return cursor.readBE<T>();
}

std::unique_ptr<IOBuf> takeRest(std::unique_ptr<IOBuf> frame, size_t position) {
  // Only here to throw when the frame ends before `position`. A frame that ends exactly there
  // passes and has an empty rest.
  Cursor(frame.get()).skip(position);
  return dropFront(std::move(frame), position);
}

// Without the metadata flag all that follows `position` is data. With it, three bytes of size come
// first and are dropped too. The size is handed on as read, not compared with what is left.
Payload takePayload(std::unique_ptr<IOBuf> frame, size_t position, Flags flags) {
  if (!flags.metadata()) return Payload::makeFromData(takeRest(std::move(frame), position));
  Cursor cursor(frame.get());
  cursor.skip(position);
  size_t metadataSize = readFrameOrMetadataSize(cursor);
  return Payload::makeCombined(dropFront(std::move(frame), position + kFrameSizeSize), metadataSize);
}

}  // namespace

StreamId readStreamId(Cursor& cursor) { return cursor.readBE<StreamId>(); }

std::pair<FrameType, Flags> readFrameTypeAndFlags(Cursor& cursor) {
  auto word = cursor.readBE<uint16_t>();
  // The reverse of the FrameStart constructor: 0x2960 gives flags 0x160 and type 10. Flags are
  // checked first, so a word wrong in both respects is reported for its flags.
  Flags flags(word & 0x3FF);
  if (flags.has(Flags::kReserved)) {
    tavrin::throwException<std::runtime_error>(fmt::format("received invalid flags {}", flags.bits()));
  }
  auto type = static_cast<uint8_t>(word >> 10);
  // Lets through 1, 3 to 12 and 63, the values that looksLikeRocketFrame has cases for.
  if (type == 0 || type == 2 || (type > 12 && type != 63)) {
    tavrin::throwException<std::runtime_error>(fmt::format("Parsed unexpected frame type: {}", type));
  }
  return {static_cast<FrameType>(type), flags};
}

size_t readFrameOrMetadataSize(Cursor& cursor) {
  // A statement of its own, because the operands of | may be evaluated in either order and each
  // read moves the cursor.
  size_t high = cursor.readBE<uint16_t>();
  return high << 8 | cursor.read<uint8_t>();
}

bool looksLikeRocketFrame(const IOBuf& buffer) {
  // Nine bytes cover every read below, so none of them can throw.
  if (buffer.length() < kFrameSizeSize + kHeaderSize) return false;
  // Wraps the first buffer only, so the cursor can't run on into the rest of a chain.
  IOBuf alone(IOBuf::WrapRange(), buffer.bytes());
  Cursor cursor(&alone);
  if (readFrameOrMetadataSize(cursor) + kFrameSizeSize != buffer.length()) return false;
  StreamId streamId = readStreamId(cursor);
  if (streamId != 0 && streamId % 2 == 0) return false;
  // Read by hand, since readFrameTypeAndFlags would throw where this has to answer false.
  auto word = cursor.readBE<uint16_t>();
  auto flags = word & 0x3FF;
  // Refuses flags that lie entirely in the lowest five bits, such as 1 or 16.
  if (flags != 0 && flags < 32) return false;
  switch (static_cast<FrameType>(word >> 10)) {
    case FrameType::SETUP:
    case FrameType::KEEPALIVE:
    case FrameType::METADATA_PUSH:
      return streamId == 0;
    case FrameType::REQUEST_RESPONSE:
    case FrameType::REQUEST_FNF:
    case FrameType::REQUEST_STREAM:
    case FrameType::REQUEST_CHANNEL:
    case FrameType::REQUEST_N:
    case FrameType::CANCEL:
    case FrameType::PAYLOAD:
      return streamId != 0;
    case FrameType::ERROR:
    case FrameType::EXT:
      return true;
  }
  // Reached by type numbers without a case, such as 2 or 13.
  return false;
}

// ---- SETUP

SetupFrame::SetupFrame(std::unique_ptr<IOBuf> frame) {
  Cursor cursor(frame.get());
  if (StreamId streamId = readStreamId(cursor)) {
    tavrin::throwException<std::runtime_error>(fmt::format("SETUP frame has non zero stream id {}", streamId));
  }
  flags = readFrameTypeAndFlags(cursor).second;
  auto major = cursor.readBE<uint16_t>();
  auto minor = cursor.readBE<uint16_t>();
  if (major != kMajorVersion || minor != kMinorVersion) {
    tavrin::throwException<std::runtime_error>(
        fmt::format("SETUP frame received with unsupported version {}.{}", major, minor));
  }
  cursor.skip(2 * sizeof(kForever));
  // The inner read moves past the two length bytes before skip() passes the token itself. The
  // token isn't kept: resumeIdentificationToken stays empty in a frame that was read.
  if (flags.has(Flags::kResumeToken)) cursor.skip(cursor.readBE<uint16_t>());
  std::string metadataType = cursor.readFixedString(cursor.read<uint8_t>());
  std::string dataType = cursor.readFixedString(cursor.read<uint8_t>());
  // Unknown type names are no error; they only leave rocketMimeTypes false.
  encodeMetadataUsingBinary = metadataType == kBinaryMetadataType;
  rocketMimeTypes = (encodeMetadataUsingBinary || metadataType == kCompactMetadataType) && dataType == kPayloadType;
  payload = takePayload(std::move(frame), cursor.position(), flags);
}

void SetupFrame::writeInto(FrameSerializer& serializer) && {
  // Of the caller's flags only the resume token's is sent.
  Flags sent = Flags(flags.bits() & Flags::kResumeToken).with(Flags::kMetadata, payload.hasNonemptyMetadata());
  FrameStart start(0, frameType(), sent);
  start.add(kMajorVersion);
  start.add(kMinorVersion);
  start.add(kForever);
  start.add(kForever);

  std::string rest;
  // Appends a text behind its length, highest byte first: "to" with a two-byte length becomes 00
  // 02 74 6f. The type names are at most 37 bytes long, so one byte is enough for them.
  auto add = [&](std::string_view text, size_t lengthSize) {
    for (size_t i = lengthSize; i-- != 0;) rest += static_cast<char>(text.size() >> 8 * i);
    rest += text;
  };
  if (sent.has(Flags::kResumeToken)) add(resumeIdentificationToken, 2);
  // Without rocketMimeTypes both types are text/plain and encodeMetadataUsingBinary makes no
  // difference.
  add(!rocketMimeTypes ? kPlainType : encodeMetadataUsingBinary ? kBinaryMetadataType : kCompactMetadataType, 1);
  add(rocketMimeTypes ? kPayloadType : kPlainType, 1);
  // Zero exactly when the metadata flag above is off, so flag and size agree.
  if (size_t size = payload.metadataSize()) {
    for (size_t i = kFrameSizeSize; i-- != 0;) rest += static_cast<char>(size >> 8 * i);
  }

  // For an empty payload and compact metadata: 6 + 12 for the start, 38 + 29 for the two names, 85
  // in all.
  serializer.write(start.finish(rest.size() + payload.metadataAndDataSize()));
  serializer.write(tavrin::TextRange(rest).bytes());
  serializer.writeChain(std::move(payload).takeBuffer());
}

// ---- Frames with a payload

namespace detail {

// Members are initialized in the order the struct declares them. payload has to stay last there:
// it takes the frame that the others read, and it needs flags.
template <FrameType Type>
PayloadCarryingFrame<Type>::PayloadCarryingFrame(std::unique_ptr<IOBuf> frame)
    : streamId(streamIdOf(*frame)),
      flags(flagsOf(*frame)),
      payload(takePayload(std::move(frame), kHeaderSize, flags)) {}

template <FrameType Type>
std::unique_ptr<IOBuf> PayloadCarryingFrame<Type>::serialize() && {
  return serializeFrame(streamId, Type, flags, std::move(payload));
}

template <FrameType Type>
void PayloadCarryingFrame<Type>::writeInto(FrameSerializer& serializer) && {
  writeFrame(serializer, streamId, Type, flags, std::move(payload));
}

// The same dependence on declaration order, with four more bytes to pass before the payload.
template <FrameType Type>
StreamStartingFrame<Type>::StreamStartingFrame(std::unique_ptr<IOBuf> frame)
    : streamId(streamIdOf(*frame)),
      initialRequestN(firstFieldOf<int32_t>(*frame)),
      flags(flagsOf(*frame)),
      payload(takePayload(std::move(frame), kHeaderSize + sizeof(initialRequestN), flags)) {}

template <FrameType Type>
std::unique_ptr<IOBuf> StreamStartingFrame<Type>::serialize() && {
  return serializeFrame(streamId, Type, flags, std::move(payload), initialRequestN);
}

template <FrameType Type>
void StreamStartingFrame<Type>::writeInto(FrameSerializer& serializer) && {
  writeFrame(serializer, streamId, Type, flags, std::move(payload), initialRequestN);
}

// The member templates are defined only in this file, so each alias in the header needs its
// instantiation here to link.
template struct PayloadCarryingFrame<FrameType::REQUEST_RESPONSE>;
template struct PayloadCarryingFrame<FrameType::REQUEST_FNF>;
template struct PayloadCarryingFrame<FrameType::PAYLOAD>;
template struct StreamStartingFrame<FrameType::REQUEST_STREAM>;
template struct StreamStartingFrame<FrameType::REQUEST_CHANNEL>;

}  // namespace detail

ExtFrame::ExtFrame(std::unique_ptr<IOBuf> frame)
    : streamId(streamIdOf(*frame)),
      flags(flagsOf(*frame)),
      extFrameType(0),
      payload(takePayload(std::move(frame), kHeaderSize + sizeof(extFrameType), flags)) {}

void ExtFrame::writeInto(FrameSerializer& serializer) && {
  // Checked before anything is written, so a refused frame leaves the serializer as it was.
  if (payload.metadataAndDataSize() > kLargestExtPayload) {
    tavrin::throwException<std::runtime_error>("EXT frame payload too large.");
  }
  // Skips sentFlags: the caller's flags, kIgnore among them, go out as given.
  writeWhole(serializer, streamId, frameType(), flags, std::move(payload), extFrameType);
}

// ---- Frames without

RequestNFrame::RequestNFrame(std::unique_ptr<IOBuf> frame)
    : streamId(streamIdOf(*frame)), requestN((flagsOf(*frame), firstFieldOf<int32_t>(*frame))) {}

std::unique_ptr<IOBuf> RequestNFrame::serialize() && { return serializeAlone(std::move(*this)); }

void RequestNFrame::writeInto(FrameSerializer& serializer) && {
  writePlain(serializer, streamId, frameType(), Flags(), nullptr, requestN);
}

// The result is dropped; the call is there to throw for a bad header.
CancelFrame::CancelFrame(std::unique_ptr<IOBuf> frame) : streamId(streamIdOf(*frame)) { flagsOf(*frame); }

std::unique_ptr<IOBuf> CancelFrame::serialize() && { return serializeAlone(std::move(*this)); }

void CancelFrame::writeInto(FrameSerializer& serializer) && {
  writePlain(serializer, streamId, frameType(), Flags(), nullptr);
}

ErrorFrame::ErrorFrame(StreamId streamId, RocketException&& exception)
    : ErrorFrame(streamId, exception.getErrorCode(), Payload::makeFromData(exception.moveErrorData())) {}

// takePayload gets empty flags, so everything behind the code is data even if the frame has the
// metadata flag.
ErrorFrame::ErrorFrame(std::unique_ptr<IOBuf> frame)
    : streamId(streamIdOf(*frame)),
      errorCode((flagsOf(*frame), static_cast<ErrorCode>(firstFieldOf<uint32_t>(*frame)))),
      payload(takePayload(std::move(frame), kHeaderSize + sizeof(errorCode), Flags())) {}

std::unique_ptr<IOBuf> ErrorFrame::serialize() && { return serializeAlone(std::move(*this)); }

void ErrorFrame::writeInto(FrameSerializer& serializer) && {
  // The cast fixes the code at four bytes; both the written width and the size limit follow from
  // the argument's type.
  writePlain(serializer, streamId, frameType(), Flags(), std::move(payload).takeBuffer(),
             static_cast<uint32_t>(errorCode));
}

MetadataPushFrame::MetadataPushFrame(std::unique_ptr<IOBuf> frame) {
  // Has to precede the next line, which gives the frame away.
  flagsOf(*frame);
  metadata = takeRest(std::move(frame), kHeaderSize);
}

std::unique_ptr<IOBuf> MetadataPushFrame::serialize() && { return serializeAlone(std::move(*this)); }

void MetadataPushFrame::writeInto(FrameSerializer& serializer) && {
  // All of the rest is metadata, so the flag is set but no size is written.
  writePlain(serializer, streamId, frameType(), Flags(Flags::kMetadata), std::move(metadata));
}

// flags is declared before data, so it is read while the frame is still here. The eight bytes of
// position are passed over.
KeepAliveFrame::KeepAliveFrame(std::unique_ptr<IOBuf> frame)
    : flags(flagsOf(*frame)), data(takeRest(std::move(frame), kHeaderSize + sizeof(uint64_t))) {}

std::unique_ptr<IOBuf> KeepAliveFrame::serialize() && { return serializeAlone(std::move(*this)); }

void KeepAliveFrame::writeInto(FrameSerializer& serializer) && {
  constexpr uint64_t kLastReceivedPosition = 0;
  // Only kRespond is sent. Without data the frame is 6 + 8 = 14 bytes long.
  writePlain(serializer, streamId, frameType(), Flags(flags.bits() & Flags::kRespond), std::move(data),
             kLastReceivedPosition);
}

}  // namespace sorvel::rocket
