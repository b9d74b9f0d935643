#include "sorvel/async/ClientCall.h"

#include "tavrin/Random.h"
#include "tavrin/io/Checksum.h"

namespace sorvel::detail {

namespace {
// One time in `rate`; never for 0.
bool isSampled(int64_t rate) { return rate > 0 && tavrin::Random::uniformBelow(tavrin::ThreadLocalPRNG(), rate) == 0; }
}  // namespace

void addChecksum(const RpcOptions& options, const RequestChannel& channel, const tavrin::IOBuf& request,
                 transport::THeader& header) {
  if (options.getChecksumEnabled() || isSampled(channel.getChecksumSamplingRate())) {
    header.setCrc32c(static_cast<int32_t>(tavrin::crc32cOfChainFrom(request, 0)));
  }
}

}  // namespace sorvel::detail
