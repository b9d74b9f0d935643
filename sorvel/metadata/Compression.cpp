/*
 * Converts between a codec configuration, the algorithm that metadata names, the transform number
 * and the arguments for making a codec. CompressionAlgorithm stands in the middle: configurations
 * and transforms are turned into one and back, and a codec type with its level is looked up from
 * one. The functions share no state and can be called in any order. A value that no case or name
 * covers ends in raiseUnknownEnumValue(), but a configuration without a member is simply NONE.
 */
#include "sorvel/metadata/Compression.h"

#include <fmt/format.h>

#include "sorvel/Exceptions.h"
#include "tavrin/Exceptions.h"

namespace sorvel::detail {
namespace {

using enum CompressionAlgorithm;
using tavrin::compression::CompressionType;

// All three LZ4 algorithms answer this type, so looking them up doesn't throw; the refusal comes
// when a codec is made from it.
constexpr auto kLz4 = static_cast<CompressionType>(5);  // no codec has this type

// Shared by the three codecs with presets. An absent preset counts as DEFAULT, so an empty zlib
// configuration gives ZLIB, the same as one that says DEFAULT.
template <typename Preset>
CompressionAlgorithm byPreset(const Field<Preset>& preset, std::string_view enumeration, CompressionAlgorithm standard,
                              CompressionAlgorithm less, CompressionAlgorithm more) {
  switch (preset.valueOr(Preset::DEFAULT)) {
    case Preset::DEFAULT:
      return standard;
    case Preset::LESS:
      return less;
    case Preset::MORE:
      return more;
  }
  // Reached only with a preset that is present, since an absent one was taken as DEFAULT above;
  // that is why it can be dereferenced here.
  raiseUnknownEnumValue(enumeration, static_cast<int32_t>(*preset));
}

}  // namespace

// Takes 64 bits so that the signed 32-bit and the unsigned 16-bit values of the callers both
// arrive unchanged.
void raiseUnknownEnumValue(std::string_view enumeration, int64_t value) {
  tavrin::throwException<TApplicationException>(TApplicationException::PROTOCOL_ERROR,
                                                fmt::format("Unknown {} enum value: {}", enumeration, value));
}

CompressionAlgorithm compressionAlgorithmFromCodecConfig(const ZlibCompressionCodecConfig& config) {
  return byPreset(config.levelPreset, "ZlibCompressionLevelPreset", ZLIB, ZLIB_LESS, ZLIB_MORE);
}
CompressionAlgorithm compressionAlgorithmFromCodecConfig(const ZstdCompressionCodecConfig& config) {
  return byPreset(config.levelPreset, "ZstdCompressionLevelPreset", ZSTD, ZSTD_LESS, ZSTD_MORE);
}
CompressionAlgorithm compressionAlgorithmFromCodecConfig(const Lz4CompressionCodecConfig& config) {
  return byPreset(config.levelPreset, "Lz4CompressionLevelPreset", LZ4, LZ4_LESS, LZ4_MORE);
}

CompressionAlgorithm compressionAlgorithmFromCodecConfig(const CodecConfig& config) {
  using Type = CodecConfig::Type;
  switch (config.getType()) {
    case Type::zlibConfig:
      return compressionAlgorithmFromCodecConfig(config.get<Type::zlibConfig>());
    case Type::zstdConfig:
      return compressionAlgorithmFromCodecConfig(config.get<Type::zstdConfig>());
    case Type::lz4Config:
      return compressionAlgorithmFromCodecConfig(config.get<Type::lz4Config>());
    case Type::customConfig:
      return CUSTOM;
  }
  // No member is set, as in a default CodecConfig.
  return NONE;
}

// The way back from compressionAlgorithmFromCodecConfig(), except for NONE: it shares the custom
// configuration, which reads back as CUSTOM.
CodecConfig codecConfigFromCompressionAlgorithm(CompressionAlgorithm algorithm) {
  using Type = CodecConfig::Type;
  CodecConfig config;
  switch (algorithm) {
    case NONE:
    case CUSTOM:
      config.emplace<Type::customConfig>();
      return config;
    case ZLIB:
      // The preset stays absent for the standard level, and byPreset() turns that into ZLIB again.
      config.emplace<Type::zlibConfig>();
      return config;
    case ZLIB_LESS:
      config.emplace<Type::zlibConfig>().levelPreset.set(ZlibCompressionLevelPreset::LESS);
      return config;
    case ZLIB_MORE:
      config.emplace<Type::zlibConfig>().levelPreset.set(ZlibCompressionLevelPreset::MORE);
      return config;
    case ZSTD:
      config.emplace<Type::zstdConfig>();
      return config;
    case ZSTD_LESS:
      config.emplace<Type::zstdConfig>().levelPreset.set(ZstdCompressionLevelPreset::LESS);
      return config;
    case ZSTD_MORE:
      config.emplace<Type::zstdConfig>().levelPreset.set(ZstdCompressionLevelPreset::MORE);
      return config;
    case LZ4:
      config.emplace<Type::lz4Config>();
      return config;
    case LZ4_LESS:
      config.emplace<Type::lz4Config>().levelPreset.set(Lz4CompressionLevelPreset::LESS);
      return config;
    case LZ4_MORE:
      config.emplace<Type::lz4Config>().levelPreset.set(Lz4CompressionLevelPreset::MORE);
      return config;
  }
  raiseUnknownEnumValue("CompressionAlgorithm", static_cast<int32_t>(algorithm));
}

std::pair<CompressionType, int> codecForCompressionAlgorithm(CompressionAlgorithm algorithm) {
  using namespace tavrin::compression;
  switch (algorithm) {
    case NONE:
    case CUSTOM:
      // Neither has a codec of its own here, so data passes through IDENTITY unchanged.
      return {CompressionType::IDENTITY, kDefaultLevel};
    case ZLIB:
      return {CompressionType::ZLIB, kDefaultLevel};
    case ZLIB_LESS:
      return {CompressionType::ZLIB, kFastestLevel};
    case ZLIB_MORE:
      return {CompressionType::ZLIB, kBestLevel};
    case ZSTD:
      return {CompressionType::ZSTD, kDefaultLevel};
    case ZSTD_LESS:
      // The one faster variant that changes the codec type and brings its own level, where the
      // others keep their type and use kFastestLevel.
      return {CompressionType::ZSTD_NEGATIVE, 7};
    case ZSTD_MORE:
      return {CompressionType::ZSTD, kBestLevel};
    case LZ4:
      return {kLz4, kDefaultLevel};
    case LZ4_LESS:
      return {kLz4, kFastestLevel};
    case LZ4_MORE:
      return {kLz4, kBestLevel};
  }
  raiseUnknownEnumValue("CompressionAlgorithm", static_cast<int32_t>(algorithm));
}

// Both enumerations have the same names.
CompressionAlgorithm compressionAlgorithmFromTransform(TTransform transform) {
  std::string_view name;
  CompressionAlgorithm algorithm;
  // Goes by name because the numbers differ. The second lookup runs only when the first has filled
  // the name, and a transform whose name no algorithm shares fails like one without a name.
  if (!findName(transform, name) || !findValue(name, algorithm)) {
    // Unsigned, so a transform of -1 is reported as 65535.
    raiseUnknownEnumValue("TTransform", static_cast<uint16_t>(transform));
  }
  return algorithm;
}

TTransform transformFromCompressionAlgorithm(CompressionAlgorithm algorithm) {
  std::string_view name;
  TTransform transform;
  if (!findName(algorithm, name) || !findValue(name, transform)) {
    raiseUnknownEnumValue("CompressionAlgorithm", static_cast<int32_t>(algorithm));
  }
  return transform;
}

}  // namespace sorvel::detail
