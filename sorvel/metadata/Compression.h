#pragma once

#include <cstdint>
#include <string_view>
#include <utility>

#include "sorvel/metadata/RpcMetadata.h"
#include "tavrin/compression/Compression.h"

// From the configuration of a call to the algorithm that its metadata names, and from there to a codec.
namespace sorvel::detail {

// TApplicationException PROTOCOL_ERROR "Unknown {} enum value: {}". All functions below throw it for values without a
// name.
[[noreturn]] void raiseUnknownEnumValue(std::string_view enumeration, int64_t value);

CompressionAlgorithm compressionAlgorithmFromCodecConfig(const ZlibCompressionCodecConfig& config);
CompressionAlgorithm compressionAlgorithmFromCodecConfig(const ZstdCompressionCodecConfig& config);
CompressionAlgorithm compressionAlgorithmFromCodecConfig(const Lz4CompressionCodecConfig& config);
CompressionAlgorithm compressionAlgorithmFromCodecConfig(const CodecConfig& config);
CodecConfig codecConfigFromCompressionAlgorithm(CompressionAlgorithm algorithm);

// The arguments of tavrin::compression::makeCodec(), which refuses LZ4.
std::pair<tavrin::compression::CompressionType, int> codecForCompressionAlgorithm(CompressionAlgorithm algorithm);

CompressionAlgorithm compressionAlgorithmFromTransform(TTransform transform);
TTransform transformFromCompressionAlgorithm(CompressionAlgorithm algorithm);

// Names the algorithm in the metadata of a request, response or stream element when the data is larger than the
// configured limit. A negative limit is larger than any data.
template <typename Metadata>
void applyCompressionConfig(const CompressionConfig& config, Metadata& metadata, uint64_t dataSize) {
  auto limit = static_cast<uint64_t>(config.compressionSizeLimit.valueOr(0));
  if (config.codecConfig && dataSize > limit) {
    metadata.compression.set(compressionAlgorithmFromCodecConfig(*config.codecConfig));
  }
}

}  // namespace sorvel::detail
