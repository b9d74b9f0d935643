/*
 * Checks THeader through its public calls: plain headers in both directions, values parsed out of
 * read headers, client metadata as JSON, and write transforms. What a test puts with putReadHeader
 * stands for what a peer sent, while putHeader and the setters prepare what goes out, and the two
 * sides are kept apart. Each test builds its own header and runs as a sequence, because the take
 * and extract calls empty what they return and later lines rely on that.
 */
#include "sorvel/transport/THeader.h"

#include <gtest/gtest.h>

#include "sorvel/metadata/Compression.h"
#include "tavrin/compression/Compression.h"

namespace sorvel::transport {
namespace {

using namespace std::chrono_literals;

TEST(THeader, Headers) {
  THeader header;
  EXPECT_TRUE(header.getHeadersOrEmpty().empty());
  header.putReadHeader("k", "1");
  // A second value for the same key replaces the first, and extracting removes the entry, so the
  // next extraction finds nothing.
  header.putReadHeader("k", "2");
  EXPECT_EQ(header.extractReadHeader("k"), "2");
  EXPECT_EQ(header.extractReadHeader("k"), std::nullopt);
  header.putReadHeader("k", "3");
  EXPECT_EQ(header.takeHeaders(), (StringMap{{"k", "3"}}));
  EXPECT_TRUE(header.takeHeaders().empty());

  const StringMap extra{{"a", "extra"}, {"b", "extra"}};
  EXPECT_EQ(header.maxWriteHeadersSize(), 0u);
  header.putHeader("a", "1");
  header.addHeaderIfAbsent("a", "2");
  // The bound is 10, plus key length, value length and 10 for each header. The absent-only add
  // left "a" as it was, so this is 10 + 1 + 1 + 10 = 22.
  EXPECT_EQ(header.maxWriteHeadersSize(), 10u + 1 + 1 + 10);
  header.setExtraWriteHeaders(&extra);
  // The extra map brings its own 10 and two entries of 1 + 5 + 10, which makes 22 + 10 + 32 = 64.
  // Its "a" is counted although the header's own "a" displaces it when the two are merged below,
  // so the size is an upper bound.
  EXPECT_EQ(header.maxWriteHeadersSize(), 22u + 10 + 2 * (1 + 5 + 10));
  EXPECT_EQ(header.takeWriteHeadersWithExtra(), (StringMap{{"a", "1"}, {"b", "extra"}}));
  EXPECT_TRUE(header.writeHeadersEmpty());
}

TEST(THeader, ValuesFromHeaders) {
  THeader header;
  EXPECT_EQ(header.parsePriorityHeader(), RequestPriority::N_PRIORITIES);
  EXPECT_EQ(header.clientTimeout(), 0ms);
  // Spaces around the number are accepted. A number outside the known priorities and a text that
  // is no number both give N_PRIORITIES, the same answer as for a missing header.
  const std::pair<const char*, RequestPriority> priorities[] = {{" 3 ", RequestPriority::NORMAL},
                                                                {"0", RequestPriority::HIGH_IMPORTANT},
                                                                {"7", RequestPriority::N_PRIORITIES},
                                                                {"-1", RequestPriority::N_PRIORITIES},
                                                                {"high", RequestPriority::N_PRIORITIES}};
  for (auto [text, priority] : priorities) {
    header.putReadHeader("sorvel_priority", text);
    EXPECT_EQ(header.parsePriorityHeader(), priority) << text;
  }
  header.putReadHeader("client_timeout", " 250");
  header.putReadHeader("queue_timeout", "soon");
  EXPECT_EQ(header.clientTimeout(), 250ms);
  EXPECT_EQ(header.queueTimeout(), 0ms);
  // A timeout set on the header itself wins over the 250 that was read.
  header.setClientTimeout(1s);
  EXPECT_EQ(header.clientTimeout(), 1s);

  header.putReadHeader("identity", "someone");
  EXPECT_EQ(header.getPeerIdentity(), "");
  // The identity counts only beside an id_version of "1"; with no version or with another one it
  // reads as empty.
  header.putReadHeader("id_version", "2");
  EXPECT_EQ(header.getPeerIdentity(), "");
  header.putReadHeader("id_version", "1");
  EXPECT_EQ(header.getPeerIdentity(), "someone");
}

TEST(THeader, ClientMetadata) {
  ClientMetadata metadata;
  metadata.agent.set("a\"\\\x01/\n");
  metadata.otherMetadata.ensure()["k"] = "v";
  THeader header;
  header.setClientMetadata(metadata);
  auto text = header.takeWriteHeaders().at("client_metadata");
  EXPECT_EQ(text, R"({"agent":"a\"\\\u0001/\n","otherMetadata":{"k":"v"}})");

  // The metadata was only written so far, and the getter looks at read headers. Once it is read,
  // the getter takes it, so a second call gives nothing.
  EXPECT_EQ(header.getClientMetadata(), std::nullopt);
  header.putReadHeader("client_metadata", text);
  EXPECT_EQ(header.getClientMetadata(), metadata);
  EXPECT_EQ(header.getClientMetadata(), std::nullopt);

  // Unknown keys are skipped with whatever is nested in them, null leaves a field unset, and the
  // surrogate pair joins into one character. An empty otherMetadata still counts as set, hence the
  // bare ensure() below.
  header.putReadHeader("client_metadata", R"( { "new" : [1, -2.5e3, {"x": [true, null]}, "s", []] , "agent" : null,
                                              "hostname": "\u00e9\ud83d\ude00", "otherMetadata": { } } )");
  ClientMetadata expected;
  expected.hostname.set("é😀");
  expected.otherMetadata.ensure();
  EXPECT_EQ(header.getClientMetadata(), expected);

  // Malformed text throws even where the fault sits in the value of an unknown key, as with "x". A
  // lone half of a surrogate pair is malformed too.
  for (const char* bad :
       {"", "{", "[]", "{\"agent\"}", "{\"agent\":1}", "{\"agent\":\"\\u12\"}", "{\"agent\":\"\\ud800\"}",
        "{\"agent\":\"a\" \"hostname\":\"b\"}", "{\"x\":maybe}", "{\"x\":[1 2]}", "{\"x\":[1,]}"}) {
    header.putReadHeader("client_metadata", bad);
    EXPECT_ANY_THROW(header.getClientMetadata()) << bad;
  }
}

TEST(THeader, TransformsAndCopies) {
  THeader header(THeader::ALLOW_BIG_FRAMES);
  header.addWriteTransform(static_cast<uint16_t>(TTransform::ZLIB));
  // Adding the same transform twice keeps one.
  header.addWriteTransform(static_cast<uint16_t>(TTransform::ZLIB));
  header.setIdentity("me");
  header.loggingContextRef().emplace().logErrorSampleRatio = 1;
  THeader copy = header.clone();
  EXPECT_TRUE(copy.hasLoggingSampleRatio());
  // Taking the list from the clone leaves the original's list alone.
  auto transforms = copy.takeWriteTransforms();
  EXPECT_EQ(transforms.size(), 1u);
  EXPECT_EQ(header.getWriteTransforms().size(), 1u);

  const std::string text(1000, 'x');
  // The last argument is the smallest size worth transforming: 1000 bytes are compressed at a
  // limit of 1000 but pass unchanged at 1001. In that second case the list is emptied, so
  // afterwards it names just what was applied.
  auto packed = THeader::transformInPlace(tavrin::IOBuf::copyBuffer(text), transforms, 1000);
  EXPECT_LT(packed->totalChainLength(), 100u);
  auto codec = tavrin::compression::makeCodec(tavrin::compression::CompressionType::ZLIB);
  EXPECT_EQ(codec->uncompress(packed.get())->toString(), text);
  EXPECT_EQ(THeader::transformInPlace(tavrin::IOBuf::copyBuffer(text), transforms, 1001)->toString(), text);
  EXPECT_TRUE(transforms.empty());

  // The clone was made before this, so it lacks the HTTP client type and its setter dies on the
  // check.
  header.setClientType(SORVEL_HTTP_CLIENT_TYPE);
  header.setHttpClientParser(nullptr);
  EXPECT_DEATH(copy.setHttpClientParser(nullptr), "Check failed: c_.clientType_ == SORVEL_HTTP_CLIENT_TYPE ");
}

}  // namespace
}  // namespace sorvel::transport
