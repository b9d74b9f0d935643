#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>

#include "sorvel/async/HeaderChannel.h"
#include "sorvel/async/ResponseHeader.h"
#include "sorvel/transport/THeader.h"

namespace sorvel {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using CodecType = CodecConfig::Type;
using transport::THeader;

TEST(ResponseHeaderTest, TakesOverWhatTheMetadataTells) {
  ResponseRpcMetadata metadata;
  metadata.otherMetadata = StringMap{{"load", "x"}, {"a", "b"}};
  metadata.load = 7;
  metadata.secondaryLoad = -8;
  metadata.crc32c = 9;
  metadata.compression = CompressionAlgorithm::ZSTD;
  metadata.queueMetadata.ensure().queueingTimeMs = 3;
  THeader header;
  detail::applyResponseRpcMetadata(std::move(metadata), header);
  EXPECT_EQ(header.getHeadersOrEmpty(), (StringMap{{"load", "7"}, {"secondary_load", "-8"}, {"a", "b"}}));
  EXPECT_EQ(header.getServerLoad(), 7);
  EXPECT_EQ(header.getSecondaryServerLoad(), -8);
  EXPECT_EQ(header.getCrc32c(), 9);
  EXPECT_THAT(header.getReadTransforms(), ElementsAre(5));
  EXPECT_EQ(header.serverQueueingTime(), std::chrono::milliseconds(3));
  EXPECT_FALSE(header.serverQueueTimeout());
}

template <CodecType Type>
CompressionConfig makeConfig() {
  CompressionConfig config;
  config.codecConfig.ensure().emplace<Type>();
  return config;
}

TEST(HeaderChannelTest, ChoosesACompression) {
  struct Case {
    std::vector<uint16_t> transforms;
    bool ofHeader, ofChannel;
    CodecType expected;  // 0: none
  };
  for (const Case& c : std::vector<Case>{{{}, false, false, {}},
                                         {{1, 5}, false, false, CodecType::zstdConfig},
                                         {{5, 1}, false, false, CodecType::zlibConfig},
                                         {{7}, false, false, {}},
                                         {{5}, false, true, CodecType::customConfig},
                                         {{5}, true, true, CodecType::lz4Config}}) {
    HeaderChannel channel;
    THeader header;
    if (c.ofHeader) header.compressionConfigRef() = makeConfig<CodecType::lz4Config>();
    if (c.ofChannel) channel.setDesiredCompressionConfig(makeConfig<CodecType::customConfig>());
    for (uint16_t transform : c.transforms) header.addWriteTransform(transform);

    channel.prepareHeader(header);
    EXPECT_THAT(header.getWriteTransforms(), IsEmpty());
    const auto& chosen = header.compressionConfigRef();
    EXPECT_EQ(chosen && chosen->codecConfig ? chosen->codecConfig->getType() : CodecType{}, c.expected);
  }
}

TEST(HeaderChannelTest, TheCallsOwnHeadersWin) {
  HeaderChannel channel;
  channel.setPersistentHeader("a", "channel");
  channel.setPersistentHeader("b", "channel");
  channel.setLoggingContext({});
  THeader header;
  header.putHeader("a", "call");
  channel.prepareHeader(header);
  EXPECT_EQ(header.getWriteHeadersOrEmpty(), (StringMap{{"a", "call"}, {"b", "channel"}}));
  EXPECT_TRUE(header.loggingContextRef());
}

}  // namespace
}  // namespace sorvel
