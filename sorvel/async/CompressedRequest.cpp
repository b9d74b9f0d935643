/*
 * Hands an uncompressed payload on untouched; otherwise the connection's strategy decompresses it
 * or, without one, the general payload decompressor.
 */
#include "sorvel/async/CompressedRequest.h"

#include "sorvel/transport/rocket/payload/PayloadCompression.h"

namespace sorvel {

std::unique_ptr<tavrin::IOBuf> CompressedRequest::uncompress() && {
  if (algorithm_ == CompressionAlgorithm::NONE) return std::move(payload_);
  if (strategy_) return strategy_->uncompress(std::move(payload_), algorithm_);
  return rocket::uncompressPayloadBuffer(*payload_, algorithm_);
}

}  // namespace sorvel
