#include "sorvel/transport/rocket/FdSocket.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "tavrin/logging/Log.h"

namespace sorvel::rocket {

FdMetadata makeFdMetadata(const tavrin::SocketFds& fds, const tavrin::AsyncTransport* transport) {
  constexpr size_t kMost = std::numeric_limits<int32_t>::max();
  if (fds.size() > kMost) {
    TAVRIN_LOG(ERROR) << fds.size() << " would overflow FdMetadata::numFds";
  } else {
    TAVRIN_LOG(ERROR) << "`injectFdSocketSeqNumIntoFdsToSend` called when the socket is not an `AsyncFdSocket`: "
                      << transport;
  }
  FdMetadata metadata;
  metadata.fdSeqNum.set(-1);
  metadata.numFds.set(static_cast<int32_t>(std::min(fds.size(), kMost)));
  return metadata;
}

void writeChainWithFds(tavrin::AsyncTransport& transport, tavrin::AsyncWriter::WriteCallback* callback,
                       std::unique_ptr<tavrin::IOBuf> chain, tavrin::SocketFds) {
  TAVRIN_LOG(ERROR) << "`writeChainWithFds` called when the underlying socket was not a `AsyncFdSocket`: "
                    << &transport;
  transport.writeChain(callback, std::move(chain));
}

tavrin::Try<tavrin::SocketFds> populatePayloadReceivedFds(const tavrin::AsyncTransport*, int32_t numFds, int64_t) {
  if (numFds == 0) return tavrin::Try<tavrin::SocketFds>(tavrin::SocketFds());
  constexpr std::string_view kProblem =
      "`populatePayloadReceivedFds` called when the underlying socket was not a `AsyncFdSocket`";
  TAVRIN_LOG(ERROR) << kProblem;
  return tavrin::Try<tavrin::SocketFds>(makeRocketExceptionWrapper(ErrorCode::INVALID, kProblem));
}

tavrin::exception_wrapper makeRocketExceptionWrapper(ErrorCode code, std::string_view message) {
  return tavrin::exception_wrapper(RocketException(code, message));
}

}  // namespace sorvel::rocket
