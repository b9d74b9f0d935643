/*
 * Puts a CRC-32C of the serialized request into its header.
 */
#include "sorvel/async/ClientCall.h"

#include "sorvel/ErrorOutput.h"
#include "tavrin/io/Checksum.h"

namespace sorvel::detail {

void addChecksum(const RpcOptions& options, const RequestChannel& channel, const tavrin::IOBuf& request,
                 transport::THeader& header) {
  // The sampling is consulted only when the options do not already ask for a checksum.
  if (options.getChecksumEnabled() || sampleOneIn(channel.getChecksumSamplingRate())) {
    header.setCrc32c(static_cast<int32_t>(tavrin::crc32cOfChainFrom(request, 0)));
  }
}

}  // namespace sorvel::detail
