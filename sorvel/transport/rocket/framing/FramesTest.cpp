/*
 * Checks frames against bytes written out by hand, in both directions. One table pairs wire bytes
 * with the code that writes them and the text that tellFrame gives for them; a second lists input
 * that must be refused and the message expected. The last test sends payloads around the size
 * limit through the parser, joins the pieces again and compares flags, sizes and content. In the
 * hex strings the length comes first only where a whole wire frame is meant; the readers get
 * frames without it.
 */
#include "sorvel/transport/rocket/framing/Frames.h"

#include <gtest/gtest.h>

#include "sorvel/transport/rocket/framing/FrameRig.h"
#include "sorvel/transport/rocket/framing/FrameSerializer.h"
#include "sorvel/transport/rocket/framing/ParserStrategy.h"

namespace sorvel::rocket {
namespace {

using protocol::test::bytes;
using protocol::test::hex;
using tavrin::IOBuf;
using test::tellFrame;

std::unique_ptr<IOBuf> text(std::string_view text) { return IOBuf::copyBuffer(text); }

// With the room in front that packing leaves, or without.
Payload payload(std::string_view metadata, std::string_view data, size_t headroom) {
  // Metadata and data share one buffer, with the metadata's size as the border between them.
  std::string both = std::string(metadata) + std::string(data);
  return Payload::makeCombined(IOBuf::copyBuffer(both, headroom), metadata.size());
}

// For SetupFrame and ExtFrame, which have no serialize().
template <typename Frame>
std::unique_ptr<IOBuf> written(Frame frame) {
  FrameSerializer serializer;
  std::move(frame).writeInto(serializer);
  return std::move(serializer).move();
}

Flags flags(uint16_t bits) { return Flags(bits); }

TEST(Frames, Bytes) {
  // From the type and flags on: 0400 is type 1 without flags. Rows with flags cut these four
  // digits off with substr(4) and put their own word there, 0500 for metadata or 0480 for a resume
  // token.
  const std::string setup = "0400 0001 0000 7fffffff 7fffffff ";
  // Each name follows its length in one byte: 25 is 37 characters, 24 is 36, 1c is 28 and 0a is
  // 10.
  const std::string compact = "25" + hex("application/x-rocket-metadata+compact");
  const std::string binary = "24" + hex("application/x-rocket-metadata+binary");
  const std::string data = "1c" + hex("application/x-rocket-payload");
  const std::string plain = "0a" + hex("text/plain");

  // `wire` includes the length. `write` gets the headroom to build its payload with; rows without
  // a payload to place ignore it. `read` is the frame as tellFrame describes it.
  struct Row {
    std::string wire;
    std::function<std::unique_ptr<IOBuf>(size_t headroom)> write;
    std::string read;
    bool looksLikeFrame = true;
  };
  // In the first row the length 15 is 21 bytes: 6 of header, 3 of metadata size, 5 of metadata and
  // 7 of data. 1100 is type 4 << 10 with the metadata flag, 100, which the caller never set.
  const Row rows[] = {
      {"000015 00000001 1100 000005 6d6d6d6d6d 64646464646464",
       [](size_t room) { return RequestResponseFrame(1, payload("mmmmm", "ddddddd", room)).serialize(); },
       "type 4 stream 1 flags 100 payload 5+7 6d6d6d6d6d64646464646464"},
      {"000008 00000003 1400 6464", [](size_t room) { return RequestFnfFrame(3, payload("", "dd", room)).serialize(); },
       "type 5 stream 3 flags 000 payload 0+2 6464"},
      {"00000f 00000005 1900 00000064 000001 6d 64",
       [](size_t room) { return RequestStreamFrame(5, payload("m", "d", room), 100).serialize(); },
       "type 6 stream 5 flags 100 payload 1+1 6d64 n 100"},
      {"00000e 00000007 1d40 00000001 000001 6d",
       [](size_t room) {
         // kNext is not sent on this type: 1d40 holds only metadata (100) and complete (40) beside
         // the type.
         return RequestChannelFrame(7, payload("m", "", room), 1, flags(Flags::kComplete | Flags::kNext)).serialize();
       },
       "type 7 stream 7 flags 140 payload 1+0 6d n 1"},
      {"00000a 00000003 2000 00000005", [](size_t) { return RequestNFrame(3, 5).serialize(); }, "type 8 stream 3 n 5"},
      {"000006 00000003 2400", [](size_t) { return CancelFrame(3).serialize(); }, "type 9 stream 3 cancel 3"},
      {"00000b 00000009 2960 000001 6d 64",
       [](size_t room) {
         // kIgnore, 200, is dropped from a PAYLOAD, whereas the EXT row below keeps it.
         return PayloadFrame(9, payload("m", "d", room), flags(Flags::kNext | Flags::kComplete | Flags::kIgnore))
             .serialize();
       },
       "type 10 stream 9 flags 160 payload 1+1 6d64"},
      {"000006 00000009 2840", [](size_t) { return PayloadFrame(9, Payload(), flags(Flags::kComplete)).serialize(); },
       "type 10 stream 9 flags 040 payload 0+0 "},
      {"00000d 00000001 2c00 00000202 6e6f 21",
       [](size_t) { return ErrorFrame(1, RocketException(ErrorCode::REJECTED, "no!")).serialize(); },
       "type 11 stream 1 REJECTED payload 0+3 6e6f21"},
      {"000009 00000000 3100 6d6d6d",
       [](size_t) { return MetadataPushFrame(MetadataPushFrame::FromMetadata(), text("mmm")).serialize(); },
       "type 12 stream 0 6d6d6d"},
      {"00000e 00000000 0c80 0000000000000000",
       [](size_t) { return KeepAliveFrame(flags(Flags::kRespond), nullptr).serialize(); },
       "type 3 stream 0 flags 080 "},
      // Extended types are not understood: all read as 0.
      {"00000f 0000000b ff00 00000007 000001 6d 64",
       [](size_t room) { return written(ExtFrame(11, payload("m", "d", room), flags(Flags::kIgnore), 7)); },
       "type 63 stream 11 flags 300 extended 0 payload 1+1 6d64"},
      {"000055 00000000 " + setup + compact + data, [](size_t) { return written(SetupFrame(Payload())); },
       "type 1 stream 0 compact payload 0+0 "},
      {"000058 00000000 " + std::string("0500") + setup.substr(4) + binary + data + "000001 6d",
       [](size_t room) { return written(SetupFrame(payload("m", "", room), true)); },
       "type 1 stream 0 binary payload 1+0 6d"},
      {"00002c 00000000 " + std::string("0480") + setup.substr(4) + "0002 746f" + plain + plain,
       [](size_t) {
         // The inner parentheses are needed: without them this line would declare a function.
         SetupFrame frame((Payload()));
         frame.flags = flags(Flags::kResumeToken);
         frame.resumeIdentificationToken = "to";
         frame.rocketMimeTypes = false;
         return written(std::move(frame));
       },
       "type 1 stream 0 plain payload 0+0 "},
  };
  for (const Row& row : rows) {
    SCOPED_TRACE(row.read);
    std::string wire = bytes(row.wire);
    // 16 bytes is just enough to write the start of a stream request in place, and 15 is one too
    // few, though plenty for types without a field, which need 12. The bytes must not depend on
    // which way was taken.
    for (size_t headroom : {0, 15, 16}) EXPECT_EQ(hex(row.write(headroom).get()), hex(wire));
    auto read = [](const IOBuf& frame) { return tellFrame(frame.clone()); };
    // Readers take a frame without its three length bytes.
    EXPECT_EQ(protocol::test::expectSameSplit(read, std::string_view(wire).substr(3)), row.read);
    EXPECT_TRUE(looksLikeRocketFrame(*text(wire)));
    // One byte too many is enough to be refused, as the length must match exactly.
    EXPECT_FALSE(looksLikeRocketFrame(*text(wire + "x")));
  }
}

TEST(Frames, Refused) {
  // Frames without their length, most of them broken off inside some field: the stream id, a
  // number, the metadata size, the resume token or a type name. In 2810 the type is valid and flag
  // 16 is reserved; 0800 and 3400 are types 2 and 13.
  const std::pair<const char*, const char*> rows[] = {
      {"", "underflow"},
      {"000000", "underflow"},
      {"00000001 2810", "received invalid flags 16"},
      {"00000001 0800", "Parsed unexpected frame type: 2"},
      {"00000001 3400", "Parsed unexpected frame type: 13"},
      {"00000001 2000 000000", "underflow"},
      {"00000001 2c00 0000", "underflow"},
      {"00000000 0c00 00000000000000", "underflow"},
      {"00000001 2900 0000", "underflow"},
      {"00000001 0400 0001 0000", "SETUP frame has non zero stream id 1"},
      {"00000000 0400 0001 0002", "SETUP frame received with unsupported version 1.2"},
      {"00000000 0480 0001 0000 7fffffff 7fffffff ffff 00", "underflow"},
      {"00000000 0400 0001 0000 7fffffff 7fffffff 05 00", "string underflow"},
  };
  for (auto [frame, problem] : rows) {
    EXPECT_EQ(
        protocol::test::expectSameSplit([](const IOBuf& frame) { return tellFrame(frame.clone()); }, bytes(frame)),
        std::string("throws ") + problem)
        << frame;
  }
  // The metadata's size is checked when the payload is unpacked.
  EXPECT_EQ(tellFrame(text(bytes("00000001 2900 000009 6d"))), "type 10 stream 1 flags 100 payload 9+0 6d");
  // An error's flags mean nothing.
  EXPECT_EQ(tellFrame(text(bytes("00000001 2d00 00000203 000001 6d"))),
            "type 11 stream 1 CANCELED payload 0+4 0000016d");

  // In turn: two that are too short, an even stream id, CANCEL on stream 0, a flag of 1, SETUP on
  // stream 1, type 2, and two more that are under nine bytes.
  for (const char* other : {"", "0000", "000006 00000002 2400", "000006 00000000 2400", "000006 00000001 2401",
                            "000006 00000001 0400", "000006 00000001 0800", "000005 00000001 24", "474554202f"}) {
    EXPECT_FALSE(looksLikeRocketFrame(*text(bytes(other)))) << other;
  }
}

// Payloads too large for a frame come back whole.
TEST(Frames, Fragments) {
  // The same value as kLargestPiece in Frames.cpp, which can't be reached from here. The two have
  // to change together.
  constexpr size_t kLargest = 0xFFFDFF;
  // Lists each frame as type, flags and metadata+data sizes, then the sizes of the joined payload.
  auto sizes = [](const IOBuf& chain) {
    auto strategy = makeParserStrategy(ParserMode::STRATEGY, nullptr);
    strategy->append(chain.clone());
    std::string result;
    Payload joined;
    while (auto frame = strategy->takeFrame()) {
      tavrin::io::Cursor cursor(frame.get());
      // Past the stream id, to the type and flags.
      cursor.skip(4);
      auto [type, flags] = readFrameTypeAndFlags(cursor);
      // Only REQUEST_CHANNEL has a number before its payload here. REQUEST_RESPONSE is laid out
      // like PAYLOAD, so PayloadFrame can read both.
      size_t start = type == FrameType::REQUEST_CHANNEL ? 4 : 0;
      Payload piece = start ? RequestChannelFrame(std::move(frame)).payload : PayloadFrame(std::move(frame)).payload;
      result += fmt::format("{} {:03x} {}+{}, ", static_cast<int>(type), flags.bits(), piece.metadataSize(),
                            piece.dataSize());
      joined.append(std::move(piece));
    }
    std::string content = joined.buffer()->toString();
    // Each byte must fit its position. 251 doesn't divide the size of a full piece (114 remain),
    // so pieces in the wrong order would break the pattern.
    for (size_t i = 0; i < content.size(); ++i) {
      // The casts matter where char is signed: bytes from 128 on would compare as negative
      // numbers.
      if (static_cast<uint8_t>(content[i]) != static_cast<uint8_t>(i % 251)) return result + "damaged";
    }
    return fmt::format("{}joined {}+{}", result, joined.metadataSize(), joined.dataSize());
  };
  // `size` is the total, of which the first metadataSize bytes are metadata.
  auto numbered = [](size_t metadataSize, size_t size) {
    auto buffer = IOBuf::create(size);
    for (size_t i = 0; i < size; ++i) buffer->writableData()[i] = static_cast<uint8_t>(i % 251);
    // The bytes count as content only from here on.
    buffer->extendData(size);
    return Payload::makeCombined(std::move(buffer), metadataSize);
  };
  Flags last = flags(Flags::kNext | Flags::kComplete);

  // Exactly the limit, metadata included: one frame.
  EXPECT_EQ(sizes(*PayloadFrame(1, numbered(5, kLargest), last).serialize()), "10 160 5+16776698, joined 5+16776698");
  // One byte more. The first frame has follows (80) and next (20) but not complete; that waits for
  // the last, 060.
  EXPECT_EQ(sizes(*PayloadFrame(1, numbered(5, kLargest + 1), last).serialize()),
            "10 1a0 5+16776698, 10 060 0+1, joined 5+16776699");
  // Without kNext from the caller no piece gets it.
  EXPECT_EQ(sizes(*PayloadFrame(1, numbered(0, kLargest + 1), flags(Flags::kComplete)).serialize()),
            "10 080 0+16776703, 10 040 0+1, joined 0+16776704");
  // Metadata can fill a whole frame and go on in the next, which then has the metadata flag as
  // well.
  EXPECT_EQ(sizes(*RequestResponseFrame(1, numbered(kLargest + 1, kLargest + 1)).serialize()),
            "4 180 16776703+0, 10 120 1+0, joined 16776704+0");
  // Complete (40) is in both the request and the last piece, and the PAYLOAD frames have next
  // although the caller didn't ask for it.
  EXPECT_EQ(sizes(*RequestChannelFrame(1, numbered(1, 2 * kLargest + 1), 1, flags(Flags::kComplete)).serialize()),
            "7 1c0 1+16776702, 10 0a0 0+16776703, 10 060 0+1, joined 1+33553406");

  // These can't travel in pieces.
  auto length = [](std::unique_ptr<IOBuf> frame) {
    return fmt::format("{} {}", hex(frame->toString().substr(0, 3)), frame->totalChainLength());
  };
  // 16777216 bytes, one more than a length can say even before any header.
  auto large = [&] { return numbered(0, 0x1000000); };
  // 3 + 16777215 bytes in all: the end of the data is cut so that the frame has the largest
  // length, ffffff.
  EXPECT_EQ(length(ErrorFrame(1, ErrorCode::REJECTED, large()).serialize()), "ffffff 16777218");
  EXPECT_EQ(length(MetadataPushFrame(MetadataPushFrame::FromMetadata(), large().takeBuffer()).serialize()),
            "ffffff 16777218");

  FrameSerializer serializer;
  // One byte above what EXT takes, though a PAYLOAD of this size would still fit one frame.
  EXPECT_THROW(ExtFrame(1, numbered(0, kLargest), Flags(), 1).writeInto(serializer), std::runtime_error);
}

}  // namespace
}  // namespace sorvel::rocket
