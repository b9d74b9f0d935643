#pragma once

#include <memory>
#include <utility>

#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/transport/rocket/payload/PayloadSerializer.h"
#include "tavrin/io/IOBuf.h"

namespace sorvel {

// A request's payload that is kept as it came, until somebody needs to read it.
class CompressedRequest {
 public:
  using Strategy = rocket::PayloadSerializer::Strategy;

  // The strategy is that of the connection, where it agreed on a compressor of its own.
  CompressedRequest(std::unique_ptr<tavrin::IOBuf> payload, CompressionAlgorithm algorithm,
                    std::shared_ptr<const Strategy> strategy = nullptr)
      : payload_(std::move(payload)), algorithm_(algorithm), strategy_(std::move(strategy)) {}

  std::unique_ptr<tavrin::IOBuf> uncompress() &&;
  // Shares the payload's bytes. The clone knows no strategy.
  CompressedRequest clone() const { return {payload_->clone(), algorithm_}; }

 private:
  std::unique_ptr<tavrin::IOBuf> payload_;
  CompressionAlgorithm algorithm_;
  std::shared_ptr<const Strategy> strategy_;
};

}  // namespace sorvel
