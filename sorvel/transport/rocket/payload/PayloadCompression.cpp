/*
 * Compresses and uncompresses payload data by the algorithm that its metadata names. Two free
 * functions look up a codec and run it; the strategies decide which algorithms reach them. The
 * default strategy passes NONE and CUSTOM through untouched, the basic one sends everything to the
 * codecs, and the custom one gives CUSTOM to the application's compressor and the rest to the
 * default.
 */
#include "sorvel/transport/rocket/payload/PayloadCompression.h"

#include <exception>
#include <stdexcept>

#include <fmt/format.h>

#include "sorvel/Exceptions.h"
#include "sorvel/metadata/Compression.h"
#include "sorvel/transport/rocket/Types.h"
#include "tavrin/Exceptions.h"
#include "tavrin/compression/Compression.h"

namespace sorvel::rocket {

using tavrin::IOBuf;

std::unique_ptr<IOBuf> compressPayloadBuffer(const IOBuf& data, CompressionAlgorithm algorithm) {
  auto [type, level] = detail::codecForCompressionAlgorithm(algorithm);
  return tavrin::compression::makeCodec(type, level)->compress(&data);
}

std::unique_ptr<IOBuf> uncompressPayloadBuffer(const IOBuf& data, CompressionAlgorithm algorithm) {
  // Outside the try, so that an algorithm without a name keeps its own exception and isn't
  // reported as a decompression failure.
  auto [type, level] = detail::codecForCompressionAlgorithm(algorithm);
  try {
    // Making the codec can fail too, for a type that isn't supported. The algorithm came with the
    // payload, so this counts as a decompression failure.
    auto codec = tavrin::compression::makeCodec(type, level);
    // Set before the codec runs: a few received bytes may expand to far more than a payload may
    // hold.
    codec->setOutputLimit(kMaxReceivedPayload);
    return codec->uncompress(&data);
  } catch (const std::exception& exception) {
    tavrin::throwException<TApplicationException>(TApplicationException::INVALID_TRANSFORM,
                                                  fmt::format("decompression failure: {}", exception.what()));
  }
}

namespace {

// Values without a name pass as well, so that the codec lookup throws for them instead of their
// data being taken for uncompressed.
bool hasCodec(CompressionAlgorithm algorithm) {
  return algorithm != CompressionAlgorithm::NONE && algorithm != CompressionAlgorithm::CUSTOM;
}

}  // namespace

std::unique_ptr<IOBuf> DefaultPayloadSerializerStrategy::compress(std::unique_ptr<IOBuf> data,
                                                                  CompressionAlgorithm algorithm) const {
  return hasCodec(algorithm) ? compressPayloadBuffer(*data, algorithm) : std::move(data);
}

std::unique_ptr<IOBuf> DefaultPayloadSerializerStrategy::uncompress(std::unique_ptr<IOBuf> data,
                                                                    CompressionAlgorithm algorithm) const {
  return hasCodec(algorithm) ? uncompressPayloadBuffer(*data, algorithm) : std::move(data);
}

std::unique_ptr<IOBuf> BasicPayloadSerializerStrategy::compress(std::unique_ptr<IOBuf> data,
                                                                CompressionAlgorithm algorithm) const {
  return compressPayloadBuffer(*data, algorithm);
}

std::unique_ptr<IOBuf> BasicPayloadSerializerStrategy::uncompress(std::unique_ptr<IOBuf> data,
                                                                  CompressionAlgorithm algorithm) const {
  return uncompressPayloadBuffer(*data, algorithm);
}

CustomCompressionPayloadSerializerStrategy::CustomCompressionPayloadSerializerStrategy(
    std::shared_ptr<const CustomCompressor> compressor)
    : compressor_(std::move(compressor)) {
  // Checked once here, so that the calls below can use the compressor without a test.
  if (!compressor_) {
    tavrin::throwException<std::invalid_argument>(
        "compressor cannot be null for CustomCompressionPayloadSerializerStrategy");
  }
}

std::unique_ptr<IOBuf> CustomCompressionPayloadSerializerStrategy::compress(std::unique_ptr<IOBuf> data,
                                                                            CompressionAlgorithm algorithm) const {
  // Exceptions of the compressor leave as they are; only the reverse direction wraps them.
  if (algorithm == CompressionAlgorithm::CUSTOM) return compressor_->compressBuffer(std::move(data));
  return DefaultPayloadSerializerStrategy::compress(std::move(data), algorithm);
}

std::unique_ptr<IOBuf> CustomCompressionPayloadSerializerStrategy::uncompress(std::unique_ptr<IOBuf> data,
                                                                              CompressionAlgorithm algorithm) const {
  // Kept out of the try below, so that codec failures stay TApplicationException while those of
  // the application's compressor become TTransportException.
  if (algorithm != CompressionAlgorithm::CUSTOM) {
    return DefaultPayloadSerializerStrategy::uncompress(std::move(data), algorithm);
  }
  try {
    return compressor_->uncompressBuffer(std::move(data));
  } catch (const std::exception& exception) {
    tavrin::throwException<transport::TTransportException>(
        fmt::format("Failed to unpack payload with custom compression: {}", exception.what()));
  }
}

}  // namespace sorvel::rocket
