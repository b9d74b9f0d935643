/*
 * Checks the framing from both sides with bytes spelled out in hex. readAll turns an input into
 * one line of text, listing its messages and then what is missing, and the table of inputs and the
 * damage test both go through it. Other tests write frames, compare them byte by byte or read them
 * back, and look at what remains in the queue or the header after a refusal. Helpers such as
 * bytes, hex and chainOf come from the input rig.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "sorvel/metadata/Compression.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/protocol/InputRig.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"
#include "sorvel/transport/THeader.h"
#include "sorvel/util/THttpParser.h"

// AddressSanitizer calls this at startup in builds that have it. A single allocation above 64 MB
// then counts as an error, so a damaged length that is believed without a check shows up.
extern "C" [[gnu::visibility("default")]] const char* __asan_default_options() { return "max_allocation_size_mb=64"; }

namespace sorvel::transport {
namespace {

using namespace protocol::test;
using tavrin::IOBuf;
using tavrin::IOBufQueue;

// Every message of the input, then what is missing.
std::string readAll(const IOBuf& input, THeader header = THeader(THeader::ALLOW_BIG_FRAMES)) {
  // A message becomes "client type/protocol payload", then the headers k and p if present, then ";
  // ". Exceptions pass through to the caller.
  IOBufQueue queue;
  queue.append(input);
  // Lives as long as the loop, as it would for a connection, so persistent headers of one message
  // reach the next.
  StringMap persistent;
  std::string result;
  uint64_t needed = 0;
  while (!queue.empty()) {
    auto message = header.detectAndReadFrame(&queue, needed, persistent);
    if (!message) return result + "needs " + std::to_string(needed);
    // A caller may rely on needed being zero whenever it gets a message.
    EXPECT_EQ(needed, 0u);
    result +=
        fmt::format("{}/{} {}", static_cast<int>(header.getClientType()), header.getProtocolId(), hex(message.get()));
    for (const char* key : {"k", "p"}) {
      auto found = header.getHeadersOrEmpty().find(key);
      if (found != header.getHeadersOrEmpty().end()) result += fmt::format(" {}={}", key, found->second);
    }
    result += "; ";
  }
  return result;
}
const Decoder kMessages = [](const IOBuf& input) { return readAll(input); };

// 21 bytes: the version word, the name "a" behind its length and sequence id 7 make 13; the struct
// has field 1 with the value 5 and a stop byte, 8 in all.
const char kBinary[] = "80010001 00000001 61 00000007 08 0001 00000005 00";
// The same name, sequence id and field in 8 bytes; 0A is 5 in zigzag form.
const char kCompact[] = "8221 07 01 61 15 0A 00";
// The prefix is hex and goes in front of the length. With "BIGF" and four zero bytes there, the 4
// bytes of length become the lower half of an 8-byte one.
std::string framed(std::string message, const char* prefix = "") {
  return bytes(prefix + fmt::format("{:08X}", message.size())) + message;
}

TEST(HeaderFrames, KindsOfClients) {
  const std::string binary = bytes(kBinary), compact = bytes(kCompact);
  const std::string binaryHex = hex(binary), compactHex = hex(compact);
  // Fills in the size in words, so the variable part has to be given with its padding. Flags are 3
  // and the sequence id is 9.
  auto headerFrame = [](const char* variable, const char* payload = "6162") {
    std::string rest = bytes(variable);
    EXPECT_EQ(rest.size() % 4, 0u);
    return framed(bytes(fmt::format("0FFF 0003 00000009 {:04X}", rest.size() / 4)) + rest + bytes(payload));
  };
  // Inputs and what readAll makes of them. The first number is the client type: 0 header, 1 and 5
  // framed, 2 and 8 unframed, 3 and 4 HTTP. An HTTP response leaves the protocol id alone, hence
  // the default 2 in "4/2".
  const std::pair<std::string, std::string> rows[] = {
      {"ab", "needs 2"},
      {binary + binary, "2/0 " + binaryHex + "; 2/0 " + binaryHex + "; "},
      {binary.substr(0, 12), "needs 1"},
      {compact + compact, "8/2 " + compactHex + "; 8/2 " + compactHex + "; "},
      {framed(binary) + framed(compact), "1/0 " + binaryHex + "; 5/2 " + compactHex + "; "},
      {framed(binary).substr(0, 14), "needs " + std::to_string(binary.size() - 10)},
      {framed(compact, "42494746 00000000"), "5/2 " + compactHex + "; "},  // "BIGF"
      {bytes("42494746 00000000"), "needs 4"},
      {"POST / HTTP/1.1\r\n", "3/0 " + hex("POST / HTTP/1.1\r\n") + "; "},
      {"HTTP/1.1 200 OK\r\nk: v\r\nContent-Length: 2\r\n\r\nabHTTP", "4/2 6162 k=v; needs 1"},
      {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nab", "needs 7"},
      // Own and persistent pairs, the latter also with the next message
      {headerFrame("02 00 01 01 016B 0176 02 01 0170 0171 0000") + headerFrame("02 00 02 01 0170 0172", ""),
       "0/2 6162 k=v p=q; 0/2  p=r; "},
      {headerFrame("01 00 00 00"), "throws Unknown protocol in header"},
      {headerFrame("FFFFFF 00"), "throws invalid varint read"},
      {headerFrame("02 01 02 00"), "throws Unknown TTransform enum value: 2"},
      {headerFrame("02 01 01 00"), "throws decompression failure: "},
      {headerFrame("02 00 01 01 7F 616263"), "throws String size 127 is larger than available 3 bytes"},
      {framed(bytes("0FFF 0000 00000000 0002 02000000")), "throws Header size is larger than frame"},
      {framed(bytes("0FFF 0000 00000000")), "throws Header transport frame is too small: 8"},
      {framed("abc") + binary, "throws Header transport frame is too small: 3"},
      {framed("abcdefghijk"), "throws Could not detect client transport type: magic 0x61626364"},
      {"\x7f\1\2\3", "throws Header transport frame is too large: 2130772483 (hex 0x7f010203)"},
      {"SSH-", "throws Header transport frame is too large: 1397966893 (hex 0x5353482d, ascii 'SSH-')"},
      {"ap HTTP/1.1\r\n",
       "throws The Sorvel server received an ASCII request 'ap HTTP/1.1' and safely ignored it. In all likelihood, "
       "this isn't the reason of your problem (probably a local daemon sending HTTP content to all listening ports)."},
  };
  for (const auto& [input, expected] : rows) {
    std::string result = expectSameSplit(kMessages, input);
    // An expected text that ends in ": " is compared as a beginning, because the codec's own words
    // follow it.
    EXPECT_EQ(expected.ends_with(": ") ? result.substr(0, expected.size()) : result, expected) << hex(input);
  }
  // The same frame passes in the table, where readAll allows big frames by default.
  EXPECT_THROW(readAll(*chainOf({framed(compact, "42494746 00000000")}), THeader()), TTransportException);

  THeader forced;
  forced.setClientType(SORVEL_FRAMED_CLIENT_TYPE);
  forced.forceClientType(true);
  // Detection would refuse one byte as too small a frame; a forced type is handled before that
  // check.
  EXPECT_EQ(readAll(*chainOf({framed("x")}), std::move(forced)), "1/0 78; ");
}

TEST(HeaderFrames, AMessageThatCannotBeJoinedStaysInTheQueue) {
  IOBufQueue queue;
  queue.append(IOBuf::copyBuffer(bytes(kBinary)));
  // Just the length is claimed, with no such memory behind it. The joining has to fail before it
  // reads from here.
  queue.append(IOBuf::makeWrapped("", SIZE_MAX / 2));  // more than any memory
  THeader header;
  uint64_t needed;
  StringMap persistent;
  EXPECT_ANY_THROW(header.detectAndReadFrame(&queue, needed, persistent));
  EXPECT_FALSE(queue.empty());
}

TEST(HeaderFrames, FirstBytes) {
  // The two rows that start with 00000010 differ in the second word: with 2 of its bytes nothing
  // can be told, with 4 it shows the magic.
  const std::pair<std::string, CLIENT_TYPE> rows[] = {
      {bytes(kBinary), SORVEL_UNFRAMED_CLIENT_TYPE},
      {framed(bytes(kCompact)), SORVEL_FRAMED_COMPACT_CLIENT_TYPE},
      {"GET /", SORVEL_HTTP_SERVER_TYPE},
      {bytes("00000010 0FFF"), SORVEL_UNKNOWN_CLIENT_TYPE},
      {bytes("00000010 0FFF0000"), SORVEL_HEADER_CLIENT_TYPE},
      {bytes("000006 00000001 2400"), SORVEL_ROCKET_CLIENT_TYPE},  // a cancel frame
      {"abc", SORVEL_UNKNOWN_CLIENT_TYPE},
  };
  for (const auto& [input, type] : rows) EXPECT_EQ(THeader::analyzeFirstBytes(*chainOf({input})), type) << hex(input);
}

TEST(HeaderFrames, WrittenMessages) {
  const StringMap extra{{"p", "q"}};
  THeader header;
  header.setSequenceNumber(9);
  header.putHeader("k", "v");
  header.setExtraWriteHeaders(&extra);
  // 1C is 28: 10 fixed bytes, 16 of variable part and 2 of payload. The pairs take the variable
  // part to 14, so 2 zero bytes follow.
  EXPECT_EQ(hex(header.writeFrame(IOBuf::copyBuffer("ab")).get()),
            hex(bytes("0000001C 0FFF 0000 00000009 0004 02 00 01 01 016B 0176 01 01 0170 0171 0000 6162")));
  EXPECT_TRUE(header.writeHeadersEmpty());
  // The extra headers outlast a message and must be taken away by hand, unlike those from
  // putHeader.
  header.setExtraWriteHeaders(nullptr);

  // Transforms are undone in reverse order and kept for the reply.
  header.addWriteTransform(static_cast<uint16_t>(TTransform::ZLIB));
  header.addWriteTransform(static_cast<uint16_t>(TTransform::ZSTD));
  auto frame = header.writeFrame(IOBuf::copyBuffer(std::string(1000, 'x')));
  EXPECT_LT(frame->totalChainLength(), 100u);
  IOBufQueue queue;
  queue.append(std::move(frame));
  THeader reader;
  uint64_t needed;
  StringMap persistent;
  EXPECT_EQ(reader.detectAndReadFrame(&queue, needed, persistent)->toString(), std::string(1000, 'x'));
  // The reader was given no transforms; it took these from the frame, in the order of writing.
  EXPECT_EQ(reader.getWriteTransforms(), (std::vector<uint16_t>{1, 5}));

  // One without a name, one without a codec.
  for (const char* transform : {"02", "06"}) {
    // Starts at the magic, as readHeaderFrame expects no length field. Transform 2 fails when its
    // algorithm is looked up, 6 when the payload is to be uncompressed.
    auto refused = IOBuf::copyBuffer(bytes("0FFF 0000 00000000 0001 02 01" + std::string(transform) + "00"));
    EXPECT_THROW(reader.readHeaderFrame(std::move(refused), persistent), TApplicationException);
    // Works because neither was added to the write transforms; otherwise the reply would fail for
    // what the peer sent.
    EXPECT_NO_THROW(reader.writeFrame(IOBuf::copyBuffer("a reply")));
  }

  reader.setClientType(SORVEL_FRAMED_CLIENT_TYPE);
  // The write transforms from above are still set but apply to header frames alone.
  EXPECT_EQ(hex(reader.writeFrame(IOBuf::copyBuffer("ab")).get()), "000000026162");
  reader.setClientType(SORVEL_UNFRAMED_CLIENT_TYPE);
  EXPECT_EQ(reader.writeFrame(IOBuf::copyBuffer("ab"))->toString(), "ab");
  reader.setClientType(SORVEL_HTTP_CLIENT_TYPE);
  // writeFrame checks that a parser is there before it builds a request.
  reader.setHttpClientParser(std::make_shared<util::THttpClientParser>());
  reader.setIdentity("me");
  // A null payload counts as an empty one, so the request ends with the blank line behind its
  // headers.
  EXPECT_TRUE(reader.writeFrame(nullptr)->toString().ends_with("\r\nid_version: 1\r\nidentity: me\r\n\r\n"));
}

TEST(HeaderFrames, RefusedMessages) {
  std::string big(1 << 16, 'x');
  // 2^14 buffers of 2^16 bytes give exactly 2^30, the first size that needs the long field. They
  // share one block of 64 KB, so the test takes little memory.
  auto huge = IOBuf::makeWrapped(big.data(), big.size());
  for (int i = 1; i < 1 << 14; ++i) huge->appendChainAtTail(IOBuf::makeWrapped(big.data(), big.size()));
  auto errorOf = [](THeader& header, std::unique_ptr<IOBuf> payload) -> std::string {
    try {
      auto frame = header.writeFrame(std::move(payload));
      // 12 bytes cover "BIGF" and its length.
      return hex(std::string_view(reinterpret_cast<const char*>(frame->data()), 12));
    } catch (const TTransportException& exception) {
      return exception.what();
    }
  };
  THeader header;
  EXPECT_EQ(errorOf(header, huge->clone()), "Big frames not allowed");
  THeader bigFrames(THeader::ALLOW_BIG_FRAMES);
  // 0x4000000e is 2^30 + 14: 10 fixed bytes and a variable part of 4, which is protocol, transform
  // count and 2 of padding.
  EXPECT_EQ(errorOf(bigFrames, huge->clone()), "42494746000000004000000e");
  header.setClientType(SORVEL_FRAMED_CLIENT_TYPE);
  EXPECT_EQ(errorOf(header, std::move(huge)), "Attempting to send non-header frame that is too large");
  header.setClientType(SORVEL_ROCKET_CLIENT_TYPE);
  EXPECT_EQ(errorOf(header, nullptr), "Unknown client type");
  header.setProtocolId(1);
  // The client type is still one that can't be written, so this also shows that the protocol is
  // checked first.
  EXPECT_EQ(errorOf(header, nullptr), "Trying to send JSON without HTTP");
  // The size of the headers has 16 bits.
  bigFrames.putHeader("k", std::string(262'140, 'x'));
  EXPECT_EQ(errorOf(bigFrames, nullptr), "Headers of 262152 bytes don't fit a frame");
  // The refused message leaves its headers in place.
  EXPECT_FALSE(bigFrames.writeHeadersEmpty());
}

// Each of these steps stays far below the limit.
TEST(HeaderFrames, TransformsShareOneLimit) {
  // Random bytes hardly compress, so each of the 70 steps gives back about 16 MiB and the sum
  // passes 1 GiB. The generator has its default seed, so the data is the same in each run.
  std::string random(16 << 20, '\0');
  std::generate(random.begin(), random.end(), std::minstd_rand());
  std::vector<uint16_t> transforms(70, static_cast<uint16_t>(TTransform::ZSTD_LESS));
  auto payload = THeader::transformInPlace(IOBuf::copyBuffer(random), transforms, 0);
  // 0x12 is 18 words or 72 bytes: the protocol, the count 0x46 = 70 and 70 transforms of one byte.
  // That is a whole number of words without padding.
  auto frame = IOBuf::copyBuffer(bytes("0FFF 0000 00000000 0012 02 46") + std::string(70, '\x09'));
  frame->appendChainAtTail(std::move(payload));
  StringMap persistent;
  try {
    THeader().readHeaderFrame(std::move(frame), persistent);
    // Reached if the data was accepted.
    ADD_FAILURE();
  } catch (const TApplicationException& exception) {
    EXPECT_STREQ(exception.what(), "decompression failure: the data is too large");
  }
}

// Everything that reads a peer's bytes here: frames, HTTP, protocols over byte transports, and records as JSON.
TEST(HeaderFrames, DamagedInput) {
  THeader header;
  header.putHeader("k", "v");
  // With a transform, damage to the written frame can reach the codec and not just the header.
  header.addWriteTransform(static_cast<uint16_t>(TTransform::ZSTD));
  const std::string binary = bytes(kBinary), compact = bytes(kCompact);
  // Codecs name the damage in other words when the data is split.
  Decoder messages = [](const IOBuf& input) {
    try {
      return readAll(input);
    } catch (const TApplicationException& exception) {
      // The first 21 characters are "decompression failure", without the part that varies.
      return std::string(exception.what(), 21);
    }
  };
  // Whole messages to start from, one or more per kind of framing, with a chunked body and an
  // interim response among them.
  mutate(messages,
         {binary + binary, compact + compact, framed(binary) + framed(compact), framed(compact, "42494746 00000000"),
          header.writeFrame(IOBuf::copyBuffer("abcabcabcabc"))->toString(),
          "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nab\r\n0\r\n\r\n",
          "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nab"},
         20'000);

  auto json = [](const IOBuf& input) {
    SimpleJSONProtocolReader reader(&input);
    ClientMetadata metadata;
    metadata.readSimpleJson(reader);
    reader.skip(protocol::TType::STOP, 0);
    // The bytes left over are part of the result, so two runs that stop at different places count
    // as different.
    return std::to_string(reader.cursor().totalLength()) + metadata.agent.valueOr("");
  };
  // Two values in a row: the first is read as a record, the second is skipped whatever it
  // contains.
  mutate(json,
         {R"({"agent":"a\"\u00e9\n","otherMetadata":{"k":"v"},"x":null} {"y":[1,-2.5e3,"NaN",{"z":[true,null]}]})"},
         20'000);
}

}  // namespace
}  // namespace sorvel::transport
