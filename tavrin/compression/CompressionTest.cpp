/*
 * Checks the codecs through their public calls: round trips, data written by other tools, damaged
 * data, output limits, bad arguments, header recognition and piecewise streaming. The loops over
 * allCodecs() make a fresh codec for each entry and hold all formats to the same expectations.
 * Text and chain splits come from generators with fixed seeds, so a failure comes back on the next
 * run. Many expectations compare exact exception messages by way of messageOf(), so a changed
 * wording in a codec breaks them.
 */
#include "tavrin/compression/Compression.h"

#include <climits>
#include <functional>
#include <random>
#include <stdexcept>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tavrin/compression/StreamCodec.h"
#include "tavrin/compression/Zlib.h"
#include "tavrin/compression/Zstd.h"

namespace tavrin::compression {
namespace {

using zlib::ZlibOptions;
using Format = ZlibOptions::Format;

// Gives "no exception" when the action returns normally, so that one comparison checks both
// whether something was thrown and what it said. Anything not derived from std::exception passes
// through.
std::string messageOf(const std::function<void()>& action) {
  try {
    action();
  } catch (const std::exception& e) {
    return e.what();
  }
  return "no exception";
}

std::string someText(size_t length) {
  // The fixed seed makes a shorter text a prefix of a longer one.
  std::mt19937 random(7);
  std::string text;
  while (text.size() < length) text += "frame " + std::to_string(random() % 1000) + ", ";
  text.resize(length);
  return text;
}

// Cuts the text into a chain at random, with empty elements between.
std::unique_ptr<IOBuf> randomChain(std::string_view text, std::mt19937& random) {
  // The empty head gives even an empty text a chain to return.
  auto chain = IOBuf::create(0);
  while (!text.empty()) {
    // A third of the elements are empty on average. The others take up to a quarter of the rest
    // plus 9 bytes: with 23 bytes left, random() % 15 gives 0 to 14. The added 10 keeps the
    // divisor above zero, and std::min keeps short rests in range.
    size_t length = random() % 3 == 0 ? 0 : std::min<size_t>(random() % (text.size() / 4 + 10), text.size());
    chain->appendChainAtTail(IOBuf::copyBuffer(text.substr(0, length)));
    text.remove_prefix(length);
  }
  return chain;
}

// Holds factories and not codecs, because a codec keeps its stream state and output limit from one
// use to the next. The name only labels failures.
std::vector<std::pair<const char*, std::function<std::unique_ptr<StreamCodec>()>>> allCodecs() {
  return {{"zlib", [] { return makeStreamCodec(CompressionType::ZLIB); }},
          {"gzip", [] { return makeStreamCodec(CompressionType::GZIP, kFastestLevel); }},
          {"zstd", [] { return makeStreamCodec(CompressionType::ZSTD); }},
          {"fast zstd", [] { return makeStreamCodec(CompressionType::ZSTD_NEGATIVE, kFastestLevel); }},
          {"raw", [] { return zlib::makeZlibStreamCodec({.format = Format::RAW, .windowSize = 9}); }},
          {"automatic header", [] { return zlib::makeZlibStreamCodec({.format = Format::AUTO}, kFastestLevel); }}};
}

TEST(CompressionTest, GivesBackWhatItTook) {
  std::mt19937 random(1);
  for (auto& [name, make] : allCodecs()) {
    auto codec = make();
    // The largest length is above the 4,194,304 bytes that StreamCodec asks for at a time when it
    // doesn't know the length, so more than one output buffer comes into play.
    for (size_t length : {0, 1, 23, 5000, 4'300'000}) {
      std::string text = someText(length);
      auto compressed = codec->compress(randomChain(text, random).get());
      EXPECT_LE(compressed->totalChainLength(), codec->maxCompressedLength(length));
      // The compressed bytes are cut anew, so headers and trailers may lie across elements.
      auto split = randomChain(compressed->toString(), random);
      // Compares inside EXPECT_TRUE, so a failure prints the name and length instead of megabytes
      // of text.
      EXPECT_TRUE(codec->uncompress(split.get())->toString() == text) << name << ", " << length;
      EXPECT_TRUE(codec->uncompress(codec->compress(text), length) == text) << name << ", " << length;
      // A declared length that is one too high must fail even though the data itself is intact.
      EXPECT_THAT(messageOf([&] { codec->uncompress(split.get(), length + 1); }),
                  testing::HasSubstr("invalid uncompressed length"));
    }
  }
}

TEST(CompressionTest, ReadsWhatOtherToolsWrite) {
  const std::string hello = "hello hello hello hello";
  // gzip with the file's name in the header, zstd without the length in the frame
  const std::string gzipped(
      "\037\213\010\010\310\266\055\153\000\003\150\056\164\170\164\000\313\110\315\311\311\127\310\100\047\001\343\121"
      "\075\215\027\000\000\000",
      34);
  // The sizes are passed because the data contains zero bytes, where a string built from the bare
  // pointer would end.
  const std::string zstandard(
      "\050\265\057\375\004\130\145\000\000\060\150\145\154\154\157\040\001\000\231\113\021\027\136\256\015", 25);
  const std::string zlibbed("\170\332\313\110\315\311\311\127\310\100\047\001\150\003\010\261", 16);
  EXPECT_EQ(makeCodec(CompressionType::GZIP)->uncompress(gzipped), hello);
  EXPECT_EQ(makeCodec(CompressionType::ZSTD)->uncompress(zstandard), hello);
  EXPECT_EQ(makeCodec(CompressionType::ZLIB)->uncompress(zlibbed), hello);
  // One automatic codec takes all three formats in turn, so it must choose anew for each call.
  auto automatic = makeAutomaticCodec();
  for (const std::string& data : {gzipped, zstandard, zlibbed}) EXPECT_EQ(automatic->uncompress(data), hello);
}

TEST(CompressionTest, DamagedDataThrows) {
  for (auto& [name, make] : allCodecs()) {
    auto codec = make();
    std::string compressed = codec->compress(someText(300));
    // Begins at 1 because empty data isn't a cut stream: with no declared length it counts as a
    // complete, empty one. Every longer piece lacks its end. If the format finds no error itself,
    // the second call in a row that moves nothing throws.
    for (size_t length = 1; length < compressed.size(); ++length) {
      EXPECT_THROW(codec->uncompress(compressed.substr(0, length)), std::runtime_error) << name << ", " << length;
    }
    auto followed = IOBuf::copyBuffer(compressed);
    // An empty element after the end isn't junk, since ChainInput::isUsedUp() steps over it. The
    // single byte added next is.
    followed->appendChainAtTail(IOBuf::create(0));
    EXPECT_EQ(codec->uncompress(followed.get())->totalChainLength(), 300u);
    followed->appendChainAtTail(IOBuf::copyBuffer("x"));
    EXPECT_EQ(messageOf([&] { codec->uncompress(followed.get()); }), "Codec: Junk after end of data") << name;
    EXPECT_EQ(messageOf([&] { codec->uncompress(compressed + "x"); }), "Codec: Junk after end of data") << name;
  }
  // -3 is zlib's Z_DATA_ERROR.
  EXPECT_EQ(messageOf([] { makeCodec(CompressionType::ZLIB)->uncompress("garbage"); }), "ZlibStreamCodec: error: -3");
  EXPECT_EQ(messageOf([] { makeCodec(CompressionType::ZSTD)->uncompress("garbage"); }),
            "ZSTD returned an error: Unknown frame descriptor");
}

// A few KB may stand for gigabytes.
TEST(CompressionTest, StopsAtTheOutputLimit) {
  constexpr uint64_t kLength = 4'300'000;
  const std::string zeros(kLength, '\0');
  for (auto& [name, make] : allCodecs()) {
    auto codec = make();
    std::string compressed = codec->compress(zeros);
    // The limit is inclusive: output of exactly that size still passes.
    codec->setOutputLimit(kLength);
    EXPECT_EQ(codec->uncompress(compressed).size(), kLength);
    // kLength - 1 is the tight case, with one byte too many. A length known beforehand is refused
    // before any output is allocated; otherwise the extra byte of room in uncompressImpl() brings
    // the excess to light.
    for (uint64_t limit : {uint64_t{0}, uint64_t{1000}, kLength - 1}) {
      codec->setOutputLimit(limit);
      EXPECT_EQ(messageOf([&] { codec->uncompress(compressed); }), "Codec: uncompressed length too large") << name;
    }
  }
  // This type has no stream codec, so its limit has to hold without StreamCodec's checks.
  auto passThrough = makeCodec(CompressionType::IDENTITY);
  passThrough->setOutputLimit(3);
  EXPECT_THROW(passThrough->uncompress("1234"), std::runtime_error);
  auto automatic = makeAutomaticCodec();
  // The limit is set on the automatic codec but must also bind the codec that it picks.
  automatic->setOutputLimit(1000);
  const std::string compressed = makeCodec(CompressionType::ZSTD)->compress(zeros);
  EXPECT_THROW(automatic->uncompress(compressed), std::runtime_error);
  automatic->setOutputLimit(kLength);
  EXPECT_EQ(automatic->uncompress(compressed).size(), kLength);
}

TEST(CompressionTest, PassThroughSharesTheBytes) {
  auto codec = makeCodec(CompressionType::IDENTITY);
  auto data = IOBuf::copyBuffer("text");
  const uint8_t* bytes = data->data();
  auto result = codec->compress(data.get());
  // Dropping the source first shows that the result keeps the bytes alive by itself. The equal
  // pointers show that nothing was copied.
  data.reset();
  EXPECT_EQ(result->data(), bytes);
  EXPECT_EQ(codec->uncompress(result.get(), 4)->data(), bytes);
}

TEST(CompressionTest, RefusesBadArguments) {
  // Takes plain numbers so that types outside the enum can be tried. The call is only wrapped here
  // and runs in the loop below the table.
  auto make = [](int type, int level) { return [=] { makeCodec(static_cast<CompressionType>(type), level); }; };
  auto zlib = [](ZlibOptions options, int level = 1) { return [=] { zlib::makeZlibCodec(options, level); }; };
  auto passThrough = makeCodec(CompressionType::IDENTITY);
  auto empty = IOBuf::create(0);
  // Types 13 and -1 lie outside the enum's range of 0 to 12 and are "invalid", while 5 falls into
  // a gap and is "not supported". The message shows -1 as an unsigned 64-bit number, 2^64 - 1. The
  // row with both strategy 5 and level 10 pins the order of the checks: the level comes first.
  struct {
    std::function<void()> action;
    const char* message;
  } cases[] = {
      {make(13, 1), "Compression type 13 invalid"},
      {make(-1, 1), "Compression type 18446744073709551615 invalid"},
      {make(5, 1), "Compression type 5 not supported"},
      {[] { makeStreamCodec(CompressionType::IDENTITY); }, "Compression type 1 not supported"},
      {[] { isCodecSupported(static_cast<CompressionType>(13)); }, "Compression type 13 invalid"},
      {make(1, 1), "NoCompressionCodec: invalid level 1"},
      {make(1, -4), "NoCompressionCodec: invalid level -4"},
      {make(4, 10), "ZlibStreamCodec: invalid level: 10"},
      {make(8, 23), "ZSTD: invalid level: 23"},
      {make(8, 0), "ZSTD: invalid level: 0"},
      {make(12, 0), "ZSTD: invalid level: 0"},
      {make(12, -4), "ZSTD: invalid level: -4"},
      {make(12, INT_MIN), "ZSTD: invalid level: -2147483648"},
      {zlib({.windowSize = 8}), "ZlibStreamCodec: invalid windowSize option: 8"},
      {zlib({.memLevel = 0}), "ZlibStreamCodec: invalid memLevel option: 0"},
      {zlib({.strategy = 5}), "ZlibStreamCodec: invalid strategy: 5"},
      {zlib({.strategy = 5}, 10), "ZlibStreamCodec: invalid level: 10"},
      {[&] { passThrough->compress(nullptr); }, "Codec: data must not be nullptr"},
      {[&] { passThrough->uncompress(nullptr); }, "Codec: data must not be nullptr"},
      {[&] { passThrough->uncompress("text", 5); }, "NoCompressionCodec: invalid uncompressed length"},
      {[&] { passThrough->uncompress(empty.get(), 5); }, "Codec: invalid uncompressed length"},
      {[&] { passThrough->uncompressedLength(empty.get(), 3); }, "Invalid uncompressed length"},
      {[] { makeAutomaticCodec()->compress("text"); }, "AutomaticCodec error: compress() not supported."},
      {[] { makeAutomaticCodec()->maxCompressedLength(1); },
       "AutomaticCodec error: maxCompressedLength() not supported."},
      {[] { makeAutomaticCodec()->uncompress("text"); }, "AutomaticCodec error: Unknown compressed data"},
  };
  for (auto& [action, message] : cases) EXPECT_EQ(messageOf(action), message);

  // Empty data is valid as long as no length other than 0 is declared, and its length is known to
  // be 0 without being given.
  EXPECT_TRUE(passThrough->uncompress(empty.get(), 0)->isChainEmpty());
  EXPECT_EQ(passThrough->uncompressedLength(empty.get()), 0u);
  EXPECT_TRUE(isCodecSupported(CompressionType::IDENTITY));
  EXPECT_FALSE(isStreamCodecSupported(CompressionType::IDENTITY));
  // The type stays as requested and doesn't become ZSTD, although the level is given as a positive
  // number.
  EXPECT_EQ(makeCodec(CompressionType::ZSTD_NEGATIVE, 7)->type(), CompressionType::ZSTD_NEGATIVE);
}

TEST(CompressionTest, RecognizesItsOwnHeader) {
  auto zlib = makeCodec(CompressionType::ZLIB);
  auto gzip = makeCodec(CompressionType::GZIP);
  auto zstd = makeCodec(CompressionType::ZSTD);
  // A zlib header read as a big-endian 16-bit number is a multiple of 31, and its first byte has 8
  // as the low hex digit. 0x789C is 31 * 996; 0x789D leaves a remainder of 1, and 0x79 has the
  // wrong low digit.
  EXPECT_TRUE(zlib->recognizes("\x78\x9C"));
  EXPECT_FALSE(zlib->recognizes("\x78\x9D"));
  EXPECT_FALSE(zlib->recognizes("\x79\x9C"));
  EXPECT_FALSE(zlib->recognizes("\x78"));
  // The two header bytes lie in different elements, so recognizing them means reading across the
  // boundary.
  auto split = IOBuf::copyBuffer("\x1F");
  split->appendChainAtTail(IOBuf::copyBuffer("\x8B"));
  EXPECT_TRUE(gzip->recognizes(split.get(), {}));
  EXPECT_TRUE(zstd->recognizes("\x28\xB5\x2F\xFD"));
  EXPECT_FALSE(zstd->recognizes("\x28\xB5\x2F"));

  auto prefixes = zlib->headerPrefixes();
  // There are 16 first bytes with the low digit 8. Each has 8 second bytes that make a multiple of
  // 31, and four of them have a ninth: 16 * 8 + 4 = 132. The lowest is 0x081D, 31 * 67.
  EXPECT_EQ(prefixes.size(), 132u);
  EXPECT_EQ(prefixes.front(), "\x08\x1D");
  for (const std::string& prefix : prefixes) EXPECT_TRUE(zlib->recognizes(prefix));
  // The 132 of zlib and two more.
  EXPECT_EQ(makeAutomaticCodec()->headerPrefixes().size(), 134u);
  EXPECT_TRUE(zlib::makeZlibCodec({.windowSize = 14})->headerPrefixes().empty());
}

TEST(CompressionTest, AutomaticCodecFallsBackToTheTerminalCodec) {
  auto automatic = makeAutomaticCodec({}, makeCodec(CompressionType::IDENTITY));
  EXPECT_EQ(automatic->uncompress("plain"), "plain");
  // The header is zlib's but what follows is not, so the terminal codec must also get data that a
  // recognizing codec failed on. The space ends the hex escape; without it the "da" would be read
  // as further digits.
  EXPECT_EQ(automatic->uncompress("\x78\x9C damaged"), "\x78\x9C damaged");
}

TEST(StreamCodecTest, FlushedDataCanBeReadBeforeTheEnd) {
  for (auto& [name, make] : allCodecs()) {
    // Two codecs are needed because a stream goes one way only until its next reset.
    auto writer = make();
    auto reader = make();
    writer->streamReset();
    reader->streamReset();
    std::string received;
    uint8_t packed[100];
    // So small that the reader has to be called repeatedly for one piece of input.
    uint8_t plain[7];
    for (auto [text, op] : {std::pair("first ", FlushOp::FLUSH), {"second ", FlushOp::FLUSH}, {"end", FlushOp::END}}) {
      ByteRange input = TextRange(text).bytes();
      for (bool done = false; !done;) {
        StreamCodec::Output output(packed);
        done = writer->streamCompress(input, output, op);
        // The output range has moved past what was written, so the array's size less the remaining
        // room is the packed length.
        ByteRange toRead(packed, sizeof packed - output.size());
        bool ended = false;
        // Reads until a call gives nothing. Such an idle call is allowed once in a row, and the
        // next round brings new input before a second one could throw.
        for (size_t produced = 1; produced > 0 && !ended;) {
          StreamCodec::Output unpacked(plain);
          ended = reader->streamUncompress(toRead, unpacked);
          produced = sizeof plain - unpacked.size();
          received.append(plain, plain + produced);
        }
        EXPECT_EQ(ended, op == FlushOp::END && done) << name;
      }
      // Once a flush is complete, everything written up to it must be readable, although the
      // stream is still open.
      EXPECT_TRUE(received.ends_with(text)) << name << ": " << received;
    }
    EXPECT_EQ(received, "first second end") << name;
  }
}

TEST(StreamCodecTest, RefusesCallsOutOfOrder) {
  for (auto& [name, make] : allCodecs()) {
    auto codec = make();
    uint8_t space[1000];
    auto compress = [&](const char* text, FlushOp op, size_t room = 1000) {
      return messageOf([&] {
        ByteRange input = TextRange(text).bytes();
        StreamCodec::Output output(space, room);
        codec->streamCompress(input, output, op);
      });
    };
    // Lets exceptions through, unlike the lambda above, so that callers can check the returned
    // value.
    auto uncompress = [&](const char* text) {
      ByteRange input = TextRange(text).bytes();
      StreamCodec::Output output(space);
      return codec->streamUncompress(input, output);
    };
    const std::string fine = "no exception";
    EXPECT_EQ(compress("text", FlushOp::CONTINUE), fine);
    // The numbers are StreamState values: COMPRESSING is 1, FLUSHING 2, UNCOMPRESSING 4 and DONE
    // 5.
    EXPECT_EQ(messageOf([&] { uncompress("text"); }), "Codec: state is 1; expected state 4");
    EXPECT_EQ(compress("", FlushOp::END), fine);
    EXPECT_EQ(compress("text", FlushOp::FLUSH), "Codec: state is 5; expected state 2");

    // A declared length of 0 contradicts any input, and below a length of 10 contradicts an end
    // without input.
    codec->streamReset(0);
    EXPECT_EQ(compress("text", FlushOp::CONTINUE), "Codec: invalid uncompressed length");
    codec->streamReset(10);
    EXPECT_EQ(compress("", FlushOp::END), "Codec: invalid uncompressed length");
    codec->streamReset(5);
    EXPECT_FALSE(uncompress(""));
    codec->streamReset();
    // Empty input leaves the stream idle, so compressing can start next without another reset.
    EXPECT_TRUE(uncompress(""));

    EXPECT_EQ(compress("text", FlushOp::FLUSH, 0), fine);
    std::string message;
    // With no room and no input these calls move nothing. If the call before took the text, the
    // first one here is forgiven and the second throws; otherwise the first throws already.
    for (int i = 0; i < 3 && message != "Codec: No forward progress made"; ++i)
      message = compress("", FlushOp::FLUSH, 0);
    EXPECT_EQ(message, "Codec: No forward progress made") << name;

    // Without the reset the unfinished flush would still be pending. The value 3 matches no case
    // in streamCompress(), so the codec's own implementation has to refuse it.
    codec->streamReset();
    EXPECT_THAT(compress("text", static_cast<FlushOp>(3)), testing::EndsWith("StreamCodec: Invalid flush"));
  }
}

}  // namespace
}  // namespace tavrin::compression
