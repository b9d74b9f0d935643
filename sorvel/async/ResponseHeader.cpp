/*
 * Copies the metadata of a response into the header that callers read. Optional fields that are
 * absent leave the header as it was.
 */
#include "sorvel/async/ResponseHeader.h"

#include <chrono>
#include <optional>
#include <string>

#include "sorvel/transport/THeader.h"

namespace sorvel::detail {

void applyResponseRpcMetadata(ResponseRpcMetadata&& metadata, transport::THeader& header) {
  // Done before the load entries are put, so that assigning the peer's headers can't wipe them
  // out.
  if (metadata.otherMetadata) header.assignReadHeaders(std::move(*metadata.otherMetadata));
  if (metadata.load) {
    header.setServerLoad(*metadata.load);
    // The load is kept twice: 12 is stored as a number and as the text "12" among the read
    // headers.
    header.putReadHeader("load", std::to_string(*metadata.load));
  }
  if (metadata.secondaryLoad) {
    header.setSecondaryServerLoad(*metadata.secondaryLoad);
    header.putReadHeader("secondary_load", std::to_string(*metadata.secondaryLoad));
  }
  if (metadata.crc32c) header.setCrc32c(*metadata.crc32c);
  if (metadata.checksum) header.checksumRef() = *metadata.checksum;
  // Any other compression value adds no transform.
  if (metadata.compression == CompressionAlgorithm::ZSTD) {
    header.addReadTransform(static_cast<uint16_t>(TTransform::ZSTD));
  } else if (metadata.compression == CompressionAlgorithm::ZLIB) {
    header.addReadTransform(static_cast<uint16_t>(TTransform::ZLIB));
  }
  if (metadata.queueMetadata) {
    header.setServerQueueingTime(std::chrono::milliseconds(metadata.queueMetadata->queueingTimeMs));
    // The timeout is optional even when queue metadata is present, unlike the queueing time.
    if (const int32_t* timeout = metadata.queueMetadata->queueTimeoutMs.get()) {
      header.setServerQueueTimeout(std::chrono::milliseconds(*timeout));
    }
  }
}

}  // namespace sorvel::detail
