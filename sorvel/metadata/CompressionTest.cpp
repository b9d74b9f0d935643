/*
 * Checks the conversions between configurations, algorithms, transforms and codec arguments, and
 * the size limit above which an algorithm is put into metadata. One table drives the conversions
 * in both directions, the errors are compared by their full text, and the limit is tried on both
 * sides of its edge.
 */
#include "sorvel/metadata/Compression.h"

#include <gtest/gtest.h>

namespace sorvel::detail {
namespace {

using tavrin::compression::CompressionType;

// Answers the message of the TApplicationException that the function throws, or "no error".
// Exceptions of other types pass through and fail the test.
template <typename Function>
std::string errorOf(Function&& function) {
  try {
    function();
  } catch (const TApplicationException& exception) {
    EXPECT_EQ(exception.getType(), TApplicationException::PROTOCOL_ERROR);
    return exception.what();
  }
  return "no error";
}

TEST(Compression, AlgorithmsThereAndBack) {
  // Each row holds the algorithm, then the codec type, level and transform expected for it. NONE
  // is missing because its configuration reads back as CUSTOM; its two directions are checked
  // after the loop.
  const std::tuple<CompressionAlgorithm, int, int, int> rows[] = {
      {CompressionAlgorithm::ZLIB, 4, -2, 1},       {CompressionAlgorithm::ZSTD, 8, -2, 5},
      {CompressionAlgorithm::LZ4, 5, -2, 6},        {CompressionAlgorithm::CUSTOM, 1, -2, 7},
      {CompressionAlgorithm::ZLIB_LESS, 4, -1, 8},  {CompressionAlgorithm::ZSTD_LESS, 12, 7, 9},
      {CompressionAlgorithm::LZ4_LESS, 5, -1, 10},  {CompressionAlgorithm::ZLIB_MORE, 4, -3, 11},
      {CompressionAlgorithm::ZSTD_MORE, 8, -3, 12}, {CompressionAlgorithm::LZ4_MORE, 5, -3, 13},
  };
  for (auto [algorithm, type, level, transform] : rows) {
    SCOPED_TRACE(static_cast<int>(algorithm));
    EXPECT_EQ(compressionAlgorithmFromCodecConfig(codecConfigFromCompressionAlgorithm(algorithm)), algorithm);
    EXPECT_EQ(codecForCompressionAlgorithm(algorithm), std::pair(static_cast<CompressionType>(type), level));
    EXPECT_EQ(transformFromCompressionAlgorithm(algorithm), static_cast<TTransform>(transform));
    EXPECT_EQ(compressionAlgorithmFromTransform(static_cast<TTransform>(transform)), algorithm);
  }
  EXPECT_EQ(compressionAlgorithmFromCodecConfig(CodecConfig()), CompressionAlgorithm::NONE);
  EXPECT_EQ(codecConfigFromCompressionAlgorithm(CompressionAlgorithm::NONE).getType(), CodecConfig::Type::customConfig);
}

TEST(Compression, UnknownValues) {
  CodecConfig config;
  auto& lz4 = config.emplace<CodecConfig::Type::lz4Config>();
  // Set on the union's own member, so the error has to come through the overload for CodecConfig.
  lz4.levelPreset.set(static_cast<Lz4CompressionLevelPreset>(-1));
  EXPECT_EQ(errorOf([&] { compressionAlgorithmFromCodecConfig(config); }),
            "Unknown Lz4CompressionLevelPreset enum value: -1");
  EXPECT_EQ(errorOf([] { codecForCompressionAlgorithm(static_cast<CompressionAlgorithm>(4)); }),
            "Unknown CompressionAlgorithm enum value: 4");
  EXPECT_EQ(errorOf([] { compressionAlgorithmFromTransform(static_cast<TTransform>(2)); }),
            "Unknown TTransform enum value: 2");
  EXPECT_EQ(errorOf([] { compressionAlgorithmFromTransform(static_cast<TTransform>(-1)); }),
            "Unknown TTransform enum value: 65535");
}

TEST(Compression, AppliedAboveTheLimit) {
  CompressionConfig config;
  // Starts with new metadata in each call, so an earlier result can't show through, while the
  // configuration is shared and changes between the calls.
  auto applied = [&](uint64_t size) {
    StreamPayloadMetadata metadata;
    applyCompressionConfig(config, metadata, size);
    return metadata.compression.has_value();
  };
  // Without a codec configuration the size doesn't matter.
  EXPECT_FALSE(applied(1000));
  config.codecConfig.ensure().emplace<CodecConfig::Type::zlibConfig>();
  // An absent limit counts as 0, and 0 bytes are not larger than that.
  EXPECT_FALSE(applied(0));
  EXPECT_TRUE(applied(1));
  config.compressionSizeLimit.set(100);
  EXPECT_FALSE(applied(100));
  EXPECT_TRUE(applied(101));
  // Converted to unsigned, -1 is UINT64_MAX, which no size exceeds.
  config.compressionSizeLimit.set(-1);
  EXPECT_FALSE(applied(UINT64_MAX));
}

}  // namespace
}  // namespace sorvel::detail
