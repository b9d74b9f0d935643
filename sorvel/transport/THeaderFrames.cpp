/*
 * Cuts received bytes into messages and puts outgoing payloads behind what their client type
 * needs. Reading starts in detectAndReadFrame, which tells the kind of peer from the first one or
 * two words, then lets removeByClientType take a plain message off the queue or readHeaderFrame
 * open a header frame. Bytes stay queued until a message is complete; a null result comes with the
 * number of bytes still needed. Reading leaves client type, protocol, sequence id and transforms
 * in c_, where writeFrame finds them, so a reply has the form of the request read before it.
 */
#include <algorithm>
#include <array>

#include <fmt/format.h>

#include "sorvel/metadata/Compression.h"
#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/protocol/TransportProtocols.h"
#include "sorvel/transport/THeader.h"
#include "sorvel/transport/rocket/Types.h"
#include "sorvel/transport/rocket/framing/Frames.h"
#include "sorvel/transport/rocket/payload/PayloadCompression.h"
#include "sorvel/util/THttpParser.h"
#include "sorvel/util/Varint.h"
#include "tavrin/Exceptions.h"
#include "tavrin/compression/Compression.h"
#include "tavrin/io/Cursor.h"
#include "tavrin/logging/Log.h"

// The header format. Numbers are big-endian or varints.
//   4       length of what follows; from 2^30 on "BIGF" and 8 bytes of length
//   2 2 4   magic 0x0fff, flags, sequence id
//   2       size of the variable part in words of 4 bytes
//   varints protocol id, number of transforms, the transforms in the order they were applied
//   any     groups of headers: varints kind and count, then key and value of each behind their lengths
//   1 to 4  zero bytes, up to a whole word
//   rest    payload
// Framed messages are behind a length of 4 bytes; others end where their protocol says.
namespace sorvel::transport {

using tavrin::IOBuf;
using tavrin::IOBufQueue;
using tavrin::io::Cursor;

// In front of a message.
struct THeader::FrameLength {
  uint64_t length;
  size_t fieldSize = 4;
};

namespace {

// Magic and flags share one word: the upper 16 bits are compared through kMagicMask, the lower 16
// are the flags.
constexpr uint32_t kMagic = 0x0fff0000;
constexpr uint32_t kMagicMask = 0xffff0000;
// Also the bound that separates a length from other first words: "BIGF", the HTTP words and the
// protocol starts have larger values as numbers, so a plain length below it can't be confused with
// them.
constexpr uint64_t kBigFrameSize = 1 << 30;
// Magic 2, flags 2, sequence id 4, size of the variable part 2.
constexpr size_t kFixedHeaderSize = 10;  // behind the length
constexpr uint32_t kPairs = 1;
constexpr uint32_t kPersistentPairs = 2;

// Packs four characters in the order readBE gives them, so "BIGF" becomes 0x42494746 and can be
// compared with a word from the wire. The array has 5 places because of the literal's closing
// zero.
constexpr uint32_t word(const char (&text)[5]) {
  uint32_t result = 0;
  for (int i = 0; i < 4; ++i) result = result << 8 | static_cast<uint8_t>(text[i]);
  return result;
}
constexpr uint32_t kBigFrame = word("BIGF");

[[noreturn]] void raise(TTransportException::Type type, std::string message) {
  tavrin::throwException<TTransportException>(type, std::move(message));
}
[[noreturn]] void raiseSize(std::string message) { raise(TTransportException::INVALID_FRAME_SIZE, std::move(message)); }

// A first word that is neither a length nor the start of a known protocol.
[[noreturn]] void raiseTooLarge(uint32_t first, Cursor input) {
  // The cursor still stands at the first word, so the quoted text includes it. It ends at 32
  // characters or at the first unprintable one: "ap HTTP/1.1\r\n" is quoted as "ap HTTP/1.1".
  if (first == word("ap H") || first == word("lloc")) {
    std::string request;
    while (request.size() < 32 && !input.isAtEnd()) {
      char c = input.read<char>();
      if (c < ' ' || c > '~') break;
      request += c;
    }
    raiseSize("The Sorvel server received an ASCII request '" + request +
              "' and safely ignored it. In all likelihood, this isn't the reason of your problem (probably a local "
              "daemon sending HTTP content to all listening ports).");
  }
  std::string message = fmt::format("Header transport frame is too large: {} (hex 0x{:08x}", first, first);
  std::string text;
  for (int shift = 24; shift >= 0; shift -= 8) text += static_cast<char>(first >> shift);
  // The first character needs no test against ' ', since a word that gets here is at least 2^30
  // and so begins with 0x40 or more.
  if (std::ranges::all_of(text, [](char c) { return c >= 0; }) &&
      std::all_of(text.begin() + 1, text.end(), [](char c) { return c >= ' '; })) {
    message += fmt::format(", ascii '{}'", text);
  }
  raiseSize(message + ")");
}

// The queue's first message of a protocol that tells no length in front; null while bytes are missing.
template <typename Protocol>
std::unique_ptr<IOBuf> removeUnframed(IOBufQueue& queue, uint64_t& needed) {
  // The protocol reads from one contiguous range, so the chain is joined first. Nothing is removed
  // before split, hence an exception up to there leaves the message in the queue.
  queue.coalesceFront(queue.front()->totalChainLength());
  tavrin::ByteRange bytes = queue.front()->bytes();
  Protocol protocol(
      std::make_shared<TMemoryBuffer>(bytes.data(), static_cast<uint32_t>(std::min<size_t>(bytes.size(), UINT32_MAX))));
  try {
    std::string name;
    MessageType type;
    int32_t sequenceId;
    // The length is found by parsing: what the message's beginning took plus what its struct took.
    // With 13 and 8 bytes, 21 are split off and the next message stays.
    uint32_t size = protocol.readMessageBegin(name, type, sequenceId);
    size += protocol.skip(protocol::TType::STRUCT);
    return queue.split(size);
  } catch (const TTransportException& exception) {
    if (exception.getType() != TTransportException::END_OF_FILE) throw;
    // How much is missing can't be known here, so one more byte is asked for; the next call parses
    // from the start again.
    needed = 1;
    return nullptr;
  }
}

// Seven bits per byte, lowest group first, and a byte below 0x80 ends the number: AC 02 is 44 + (2
// << 7) = 300. If maxSize bytes all have the high bit set, it throws without looking at the next
// one.
uint32_t readVarint(Cursor& in, int maxSize) {
  uint32_t value = 0;
  for (int i = 0; i < maxSize; ++i) {
    auto byte = in.read<uint8_t>();
    value |= static_cast<uint32_t>(byte & 0x7f) << (7 * i);
    if (byte < 0x80) return value;
  }
  util::raiseInvalidVarint();
}

std::string readText(Cursor& in) {
  size_t size = readVarint(in, util::kMaxVarint32);
  // Tested before the string is read, so a false length can't ask for more than the variable part
  // holds.
  if (!in.canAdvance(size)) {
    raise(TTransportException::CORRUPTED_DATA,
          fmt::format("String size {} is larger than available {} bytes", size, in.totalLength()));
  }
  return in.readFixedString(size);
}

void readPairs(Cursor& in, StringMap& headers) {
  for (uint32_t count = readVarint(in, util::kMaxVarint32); count != 0; --count) {
    // The key is read in a statement of its own because two reads among the arguments of one call
    // could run in either order. A key that comes again replaces the earlier value.
    std::string key = readText(in);
    headers.insert_or_assign(std::move(key), readText(in));
  }
}

void appendVarint(std::string& out, uint32_t value) {
  uint8_t bytes[util::kMaxVarint32];
  out.append(reinterpret_cast<const char*>(bytes), util::writeVarint32(value, bytes));
}

void appendPairs(std::string& out, const StringMap* headers) {
  // An empty map writes no group at all, not one with a count of zero.
  if (!headers || headers->empty()) return;
  appendVarint(out, kPairs);
  appendVarint(out, static_cast<uint32_t>(headers->size()));
  for (const auto& [key, value] : *headers) {
    for (const std::string* text : {&key, &value}) {
      appendVarint(out, static_cast<uint32_t>(text->size()));
      out += *text;
    }
  }
}

// The type of the argument sets how many bytes go out, which is why callers cast: uint16_t gives
// 2, uint32_t gives 4.
template <typename T>
void appendBE(std::string& out, T value) {
  value = tavrin::io::byteSwap(value);
  out.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// The prefix gets a buffer of its own at the head of the chain, so the payload isn't copied.
std::unique_ptr<IOBuf> withPrefix(std::string_view prefix, std::unique_ptr<IOBuf> payload) {
  auto result = IOBuf::copyBuffer(prefix);
  result->appendChainAtTail(std::move(payload));
  return result;
}

}  // namespace

// The top byte must be the protocol's id and the masked byte below it version 1 or 2. The lower 16
// bits don't matter.
bool THeader::isCompactWord(uint32_t word) {
  uint32_t version = word >> 16 & protocol::kCompactVersionMask;
  return word >> 24 == protocol::kCompactMessageId && (version == 1 || version == 2);
}

// Empty means that the word has to be a frame length, and the caller must look at the word after
// it.
std::optional<CLIENT_TYPE> THeader::unframedClientType(uint32_t firstWord) {
  if ((firstWord & kMagicMask) == BinaryProtocolWriter::kVersion) return SORVEL_UNFRAMED_CLIENT_TYPE;
  if (isCompactWord(firstWord)) return SORVEL_UNFRAMED_COMPACT_CLIENT_TYPE;
  for (uint32_t method : {word("GET "), word("HEAD"), word("POST")}) {
    if (firstWord == method) return SORVEL_HTTP_SERVER_TYPE;
  }
  if (firstWord == word("HTTP")) return SORVEL_HTTP_CLIENT_TYPE;
  return {};
}

CLIENT_TYPE THeader::framedClientType(uint32_t secondWord) {
  if ((secondWord & kMagicMask) == BinaryProtocolWriter::kVersion) return SORVEL_FRAMED_CLIENT_TYPE;
  if (isCompactWord(secondWord)) return SORVEL_FRAMED_COMPACT_CLIENT_TYPE;
  return (secondWord & kMagicMask) == kMagic ? SORVEL_HEADER_CLIENT_TYPE : SORVEL_UNKNOWN_CLIENT_TYPE;
}

// Only peeks: the buffer is left as it is. With fewer than 4 bytes, or fewer than 8 when the first
// word decides nothing, the answer is unknown. Bytes that also look like a rocket frame count as
// rocket, except where HTTP or the header format fits too; then the type stays unknown.
CLIENT_TYPE THeader::analyzeFirstBytes(const IOBuf& buffer) {
  Cursor in(&buffer);
  if (!in.canAdvance(4)) return SORVEL_UNKNOWN_CLIENT_TYPE;
  auto type = unframedClientType(in.readBE<uint32_t>());
  if (!type) {
    if (!in.canAdvance(4)) return SORVEL_UNKNOWN_CLIENT_TYPE;
    type = framedClientType(in.readBE<uint32_t>());
  }
  if (!rocket::looksLikeRocketFrame(buffer)) return *type;
  bool ambiguous =
      type == SORVEL_HTTP_SERVER_TYPE || type == SORVEL_HTTP_CLIENT_TYPE || type == SORVEL_HEADER_CLIENT_TYPE;
  return ambiguous ? SORVEL_UNKNOWN_CLIENT_TYPE : SORVEL_ROCKET_CLIENT_TYPE;
}

std::unique_ptr<IOBuf> THeader::detectAndReadFrame(IOBufQueue* queue, uint64_t& needed,
                                                   StringMap& persistentReadHeaders) {
  const IOBuf* chain = queue->front();
  size_t held = chain ? chain->totalChainLength() : 0;
  // Sets needed in both cases. The first call therefore also clears the caller's old value, and
  // removeUnframed relies on that zero when it succeeds.
  auto incomplete = [&](uint64_t size) {
    needed = size > held ? size - held : 0;
    return needed != 0;
  };
  if (incomplete(4)) return nullptr;
  Cursor in(chain);
  auto first = in.readBE<uint32_t>();

  if (c_.forceClientType_) {
    // Widened to 64 bits before adding, as a length near 2^32 would wrap to a small sum and pass
    // for complete.
    if (isFramedClientType(c_.clientType_) && incomplete(uint64_t{first} + 4)) return nullptr;
    if (auto message = removeByClientType(*queue, needed, c_.clientType_, {first})) return message;
    // Null with nothing needed means that removeByClientType doesn't handle the forced type, for
    // example the header type. Detection then goes on below and sets the client type itself.
    if (needed != 0) return nullptr;
  }
  if (auto type = unframedClientType(first)) {
    c_.clientType_ = *type;
    return removeByClientType(*queue, needed, *type, {0});
  }

  FrameLength frame{first};
  // Must come before the comparison with kBigFrameSize, which "BIGF" would fail as a number.
  if (first == kBigFrame) {
    if (!c_.allowBigFrames_) raiseSize("Big frames not allowed");
    if (incomplete(12)) return nullptr;
    // 4 bytes of "BIGF" and 8 of length. The length may be small: such a frame is accepted for 8
    // bytes of payload too.
    frame = {in.readBE<uint64_t>(), 12};
  } else if (first >= kBigFrameSize) {
    raiseTooLarge(first, Cursor(chain));
  }
  // Written as a subtraction because a 64-bit length plus the field could wrap. The field is known
  // to be held, so the right side can't go below zero. With a length of 21 and 14 bytes held, 21 -
  // (14 - 4) = 11 are needed.
  if (frame.length > held - frame.fieldSize) {
    needed = frame.length - (held - frame.fieldSize);
    return nullptr;
  }
  // Too small to tell what it is; beyond it the next message begins.
  if (frame.length < 4) raiseSize(fmt::format("Header transport frame is too small: {}", frame.length));
  auto second = in.readBE<uint32_t>();
  c_.clientType_ = framedClientType(second);
  // Returns for the framed types. A header frame or an unknown one gives null here and takes
  // nothing off the queue.
  if (auto message = removeByClientType(*queue, needed, c_.clientType_, frame)) return message;

  if (c_.clientType_ == SORVEL_UNKNOWN_CLIENT_TYPE) {
    raise(TTransportException::INVALID_ARGUMENTS,
          fmt::format("Could not detect client transport type: magic 0x{:08x}", second));
  }
  if (frame.length < kFixedHeaderSize) {
    raiseSize(fmt::format("Header transport frame is too small: {}", frame.length));
  }
  c_.flags_ = static_cast<uint16_t>(second);
  c_.seqId_ = in.readBE<uint32_t>();
  // The length field goes first, then exactly the frame; a following message stays. If
  // readHeaderFrame throws, this frame is already off the queue.
  queue->trimStart(frame.fieldSize);
  return readHeaderFrame(queue->split(frame.length), persistentReadHeaders);
}

std::unique_ptr<IOBuf> THeader::removeByClientType(IOBufQueue& queue, uint64_t& needed, CLIENT_TYPE type,
                                                   FrameLength frame) {
  switch (type) {
    case SORVEL_FRAMED_CLIENT_TYPE:
    case SORVEL_FRAMED_COMPACT_CLIENT_TYPE:
      c_.protoId_ = type == SORVEL_FRAMED_CLIENT_TYPE ? kBinaryProtocol : kCompactProtocol;
      queue.trimStart(frame.fieldSize);
      // An empty frame must still give a buffer, since null tells the caller that no message was
      // removed.
      return frame.length ? queue.split(frame.length) : IOBuf::create(0);
    case SORVEL_UNFRAMED_CLIENT_TYPE:
      c_.protoId_ = kBinaryProtocol;
      return removeUnframed<protocol::TBinaryProtocolT>(queue, needed);
    case SORVEL_UNFRAMED_COMPACT_CLIENT_TYPE:
      c_.protoId_ = kCompactProtocol;
      return removeUnframed<protocol::TCompactProtocolT>(queue, needed);
    case SORVEL_HTTP_SERVER_TYPE:
      c_.protoId_ = kBinaryProtocol;
      // Takes the whole queue, however much of the request has arrived; its end isn't looked for
      // here.
      return queue.move();
    case SORVEL_HTTP_CLIENT_TYPE:
      return removeHttpResponse(queue, needed);
    default:
      return nullptr;
  }
}

// A response that isn't complete yet is parsed anew each time.
std::unique_ptr<IOBuf> THeader::removeHttpResponse(IOBufQueue& queue, uint64_t& needed) {
  util::THttpClientParser parser;
  TMemoryBuffer body;
  parser.setDataBuffer(&body);
  size_t fed = 0;
  for (tavrin::ByteRange bytes : *queue.front()) {
    // The parser offers a buffer of its own size, so one range may take several rounds.
    while (!bytes.empty()) {
      uint8_t* buffer;
      size_t size;
      parser.getReadBuffer(&buffer, &size);
      size = std::min(size, bytes.size());
      std::copy_n(bytes.data(), size, buffer);
      bytes = bytes.subspan(size);
      fed += size;
      if (!parser.readDataAvailable(size)) continue;
      // What the parser was fed but didn't use belongs to the next response and stays queued.
      // Until this point the queue is unchanged.
      queue.trimStart(fed - parser.unparsedSize());
      c_.readHeaders_ = parser.readHeaders();
      const uint8_t* data;
      uint32_t length;
      body.computeRead(UINT32_MAX, &data, &length);
      // Copied because body ends with this call.
      return IOBuf::copyBuffer(data, length);
    }
  }
  needed = static_cast<uint64_t>(parser.getMinBytesRequired());
  return nullptr;
}

// Expects the frame from the magic on, without its length field. Magic, flags and sequence id are
// skipped here, as detectAndReadFrame has taken them already.
std::unique_ptr<IOBuf> THeader::readHeaderFrame(std::unique_ptr<IOBuf> frame, StringMap& persistentReadHeaders) {
  c_.readTrans_.clear();
  c_.readHeaders_.reset();
  Cursor fixed(frame.get());
  if (!fixed.canAdvance(kFixedHeaderSize)) raiseSize("Header size is larger than frame");
  fixed.skip(kFixedHeaderSize - 2);
  size_t variableSize = size_t{4} * fixed.readBE<uint16_t>();
  if (!fixed.canAdvance(variableSize)) raiseSize("Header size is larger than frame");

  // Bounded to the variable part, so that no count or length in it can reach into the payload.
  Cursor in(fixed, variableSize);
  uint32_t protocolId = readVarint(in, 3);
  if (protocolId != kBinaryProtocol && protocolId != kCompactProtocol && protocolId != 5) {
    raise(TTransportException::INVALID_STATE, "Unknown protocol in header");
  }
  c_.protoId_ = static_cast<uint16_t>(protocolId);
  for (uint32_t count = readVarint(in, 3); count != 0; --count) {
    uint32_t transform = readVarint(in, util::kMaxVarint32);
    // Refused before the casts below, which would turn 65537 into transform 1.
    if (transform > UINT16_MAX) detail::raiseUnknownEnumValue("TTransform", transform);
    auto algorithm = detail::compressionAlgorithmFromTransform(static_cast<TTransform>(transform));
    c_.readTrans_.push_back(static_cast<uint16_t>(transform));
    // A reply uses the same ones. What has no codec here is refused below, and must not get there.
    if (tavrin::compression::isCodecSupported(detail::codecForCompressionAlgorithm(algorithm).first)) {
      addWriteTransform(static_cast<uint16_t>(transform));
    }
  }
  while (!in.isAtEnd()) {
    uint32_t kind = readVarint(in, util::kMaxVarint32);
    // Padding reads as kind 0 and ends the groups. Any other unknown kind ends them too, as its
    // layout can't be told; the payload is still found through variableSize.
    if (kind != kPairs && kind != kPersistentPairs) break;
    readPairs(in, kind == kPairs ? mutableReadHeaders() : persistentReadHeaders);
  }
  // The caller keeps this map from message to message. insert leaves existing keys alone, so a
  // message's own header wins over a persistent one of the same name.
  if (!persistentReadHeaders.empty()) {
    mutableReadHeaders().insert(persistentReadHeaders.begin(), persistentReadHeaders.end());
  }

  auto payload = dropFront(std::move(frame), kFixedHeaderSize + variableSize);
  // The limit for one payload holds for all steps together: each may grow its input a thousandfold.
  uint64_t uncompressed = 0;
  // Backwards, because the frame lists the transforms in the order they were applied.
  for (auto transform = c_.readTrans_.rbegin(); transform != c_.readTrans_.rend(); ++transform) {
    auto algorithm = detail::compressionAlgorithmFromTransform(static_cast<TTransform>(*transform));
    payload = rocket::uncompressPayloadBuffer(*payload, algorithm);
    uncompressed += payload->totalChainLength();
    if (uncompressed > rocket::kMaxReceivedPayload) {
      tavrin::throwException<TApplicationException>(TApplicationException::INVALID_TRANSFORM,
                                                    "decompression failure: the data is too large");
    }
  }
  return payload;
}

std::unique_ptr<IOBuf> THeader::writeFrame(std::unique_ptr<IOBuf> payload, bool transform) {
  constexpr uint16_t kJsonProtocol = 1;
  if (!payload) payload = IOBuf::create(0);
  // A copy, so c_.writeTrans_ stays as it is for later messages. With transform false the payload
  // goes out as given but the header still lists these, so the caller must have applied them
  // already.
  std::vector<uint16_t> transforms = c_.writeTrans_;
  if (c_.clientType_ == SORVEL_HEADER_CLIENT_TYPE && transform) {
    payload = transformInPlace(std::move(payload), transforms, 0);
  }
  uint64_t length = payload->totalChainLength();
  if (c_.protoId_ == kJsonProtocol && c_.clientType_ != SORVEL_HTTP_SERVER_TYPE) {
    raise(TTransportException::INVALID_ARGUMENTS, "Trying to send JSON without HTTP");
  }
  // A reader takes a first word from 2^30 on for something other than a length, and only the
  // header format has the longer field. The length is measured after the transforms.
  if (length >= kBigFrameSize && c_.clientType_ != SORVEL_HEADER_CLIENT_TYPE) {
    raiseSize("Attempting to send non-header frame that is too large");
  }
  // Has to precede the switch, where the header and HTTP forms read the write headers. The framed
  // and unframed forms neither send nor clear them.
  if (!c_.identity_.empty()) {
    putHeader("identity", c_.identity_);
    putHeader("id_version", "1");
  }
  switch (c_.clientType_) {
    case SORVEL_HEADER_CLIENT_TYPE:
      return writeHeaderFrame(std::move(payload), transforms);
    case SORVEL_FRAMED_CLIENT_TYPE:
    case SORVEL_FRAMED_COMPACT_CLIENT_TYPE: {
      std::string prefix;
      appendBE(prefix, static_cast<uint32_t>(length));
      return withPrefix(prefix, std::move(payload));
    }
    case SORVEL_HTTP_CLIENT_TYPE: {
      TAVRIN_CHECK(c_.httpClientParser_.get() != nullptr);
      auto request =
          c_.httpClientParser_->constructHeader(std::move(payload), getWriteHeadersOrEmpty(), c_.extraWriteHeaders_);
      // The headers are for one message; the extra ones are held by pointer and stay set.
      clearWriteHeaders();
      return request;
    }
    case SORVEL_HTTP_SERVER_TYPE:
    case SORVEL_UNFRAMED_CLIENT_TYPE:
    case SORVEL_UNFRAMED_COMPACT_CLIENT_TYPE:
      return payload;
    default:
      raise(TTransportException::INVALID_ARGUMENTS, "Unknown client type");
  }
}

std::unique_ptr<IOBuf> THeader::writeHeaderFrame(std::unique_ptr<IOBuf> payload,
                                                 const std::vector<uint16_t>& transforms) {
  std::string variable;
  appendVarint(variable, static_cast<uint32_t>(static_cast<int16_t>(c_.protoId_)));
  appendVarint(variable, static_cast<uint32_t>(transforms.size()));
  for (uint16_t transform : transforms) appendVarint(variable, transform);
  appendPairs(variable, &getWriteHeadersOrEmpty());
  // Written after the message's own pairs as a second group of the same kind, so in readPairs an
  // extra header replaces one with the same key.
  appendPairs(variable, c_.extraWriteHeaders_);
  // Adds at least one byte: 14 bytes grow to 16, and 16 grow to 20.
  variable.append(4 - variable.size() % 4, '\0');
  // The size field has 16 bits, so 65535 words or 262140 bytes fit. Throwing here, before
  // clearWriteHeaders, keeps the headers.
  if (variable.size() / 4 > UINT16_MAX) {
    raiseSize(fmt::format("Headers of {} bytes don't fit a frame", variable.size()));
  }

  // Doesn't count the length field itself, as on the reading side.
  uint64_t length = kFixedHeaderSize + variable.size() + payload->totalChainLength();
  std::string header;
  if (length < kBigFrameSize) {
    appendBE(header, static_cast<uint32_t>(length));
  } else {
    if (!c_.allowBigFrames_) raiseSize("Big frames not allowed");
    appendBE(header, kBigFrame);
    appendBE(header, length);
  }
  appendBE(header, kMagic | c_.flags_);
  appendBE(header, c_.seqId_);
  appendBE(header, static_cast<uint16_t>(variable.size() / 4));
  // Comes after the last check that can refuse the message.
  clearWriteHeaders();
  return withPrefix(header + variable, std::move(payload));
}

}  // namespace sorvel::transport
