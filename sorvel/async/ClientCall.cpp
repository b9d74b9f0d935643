#include "sorvel/async/ClientCall.h"

#include <random>

#include "tavrin/io/Checksum.h"

namespace sorvel::detail {

namespace {
// One time in `rate`; never for 0.
bool isSampled(int64_t rate) {
  if (rate <= 0) return false;
  thread_local std::minstd_rand generator{std::random_device{}()};
  return std::uniform_int_distribution<int64_t>(0, rate - 1)(generator) == 0;
}
}  // namespace

void addChecksum(const RpcOptions& options, const RequestChannel& channel, const tavrin::IOBuf& request,
                 transport::THeader& header) {
  if (options.getChecksumEnabled() || isSampled(channel.getChecksumSamplingRate())) {
    header.setCrc32c(static_cast<int32_t>(tavrin::crc32cOfChainFrom(request, 0)));
  }
}

}  // namespace sorvel::detail
