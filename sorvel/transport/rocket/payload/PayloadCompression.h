#pragma once

#include <memory>
#include <utility>

#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/transport/rocket/payload/PayloadSerializer.h"
#include "tavrin/io/IOBuf.h"

namespace sorvel::rocket {

// TApplicationException PROTOCOL_ERROR for an algorithm without a name. Compressing lets the codec's exceptions out;
// uncompressing turns them into TApplicationException INVALID_TRANSFORM and stops at kMaxReceivedPayload.
std::unique_ptr<tavrin::IOBuf> compressPayloadBuffer(const tavrin::IOBuf& data, CompressionAlgorithm algorithm);
std::unique_ptr<tavrin::IOBuf> uncompressPayloadBuffer(const tavrin::IOBuf& data, CompressionAlgorithm algorithm);

// Runs the codecs, and leaves alone what travels uncompressed or needs a compressor of the application's.
class DefaultPayloadSerializerStrategy : public PayloadSerializer::Strategy {
 public:
  std::unique_ptr<tavrin::IOBuf> compress(std::unique_ptr<tavrin::IOBuf> data,
                                          CompressionAlgorithm algorithm) const override;
  std::unique_ptr<tavrin::IOBuf> uncompress(std::unique_ptr<tavrin::IOBuf> data,
                                            CompressionAlgorithm algorithm) const override;
};

// Runs a codec for every algorithm.
class BasicPayloadSerializerStrategy : public PayloadSerializer::Strategy {
 public:
  std::unique_ptr<tavrin::IOBuf> compress(std::unique_ptr<tavrin::IOBuf> data,
                                          CompressionAlgorithm algorithm) const override;
  std::unique_ptr<tavrin::IOBuf> uncompress(std::unique_ptr<tavrin::IOBuf> data,
                                            CompressionAlgorithm algorithm) const override;
};

// A compression of the application's, which client and server agree on by name. Used by any thread at once.
class CustomCompressor {
 public:
  virtual ~CustomCompressor() = default;
  virtual std::unique_ptr<tavrin::IOBuf> compressBuffer(std::unique_ptr<tavrin::IOBuf> data) const = 0;
  virtual std::unique_ptr<tavrin::IOBuf> uncompressBuffer(std::unique_ptr<tavrin::IOBuf> data) const = 0;
};

// The default, with a compressor for CUSTOM.
class CustomCompressionPayloadSerializerStrategy : public DefaultPayloadSerializerStrategy {
 public:
  // std::invalid_argument for null.
  explicit CustomCompressionPayloadSerializerStrategy(std::shared_ptr<const CustomCompressor> compressor);
  std::unique_ptr<tavrin::IOBuf> compress(std::unique_ptr<tavrin::IOBuf> data,
                                          CompressionAlgorithm algorithm) const override;
  std::unique_ptr<tavrin::IOBuf> uncompress(std::unique_ptr<tavrin::IOBuf> data,
                                            CompressionAlgorithm algorithm) const override;

 private:
  std::shared_ptr<const CustomCompressor> compressor_;
};

}  // namespace sorvel::rocket
