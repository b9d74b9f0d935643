/*
 * Sends and receives files beside payloads by finding the AsyncFdSocket inside a transport and
 * handing the work to it. A sender calls makeFdMetadata first, which gets the number for the
 * files, and then writeChainWithFds, which gives the files away. A receiver passes the announced
 * count and number to populatePayloadReceivedFds, which compares them with what the socket brings.
 * Problems are logged, and on the receiving side they come back inside the Try instead of being
 * thrown.
 */
#include "sorvel/transport/rocket/FdSocket.h"

#include <limits>
#include <string>
#include <utility>

#include <fmt/format.h>

#include "tavrin/io/async/fdsock/AsyncFdSocket.h"
#include "tavrin/logging/Log.h"

namespace sorvel::rocket {

using tavrin::AsyncFdSocket;
using tavrin::AsyncTransport;
using tavrin::SocketFds;

namespace {

// Null when there is none.
AsyncFdSocket* findFdSocket(AsyncTransport* transport) {
  // Goes from the outermost transport inwards and stops at the first match. A null transport ends
  // the loop at once.
  for (; transport; transport = transport->getWrappedTransport()) {
    if (auto* socket = dynamic_cast<AsyncFdSocket*>(transport)) return socket;
  }
  return nullptr;
}

// The socket assigns the number and gets the files by pointer, so that it can note the number in
// them.
int64_t injectFdSocketSeqNumIntoFdsToSend(SocketFds& fds, AsyncTransport* transport) {
  if (AsyncFdSocket* socket = findFdSocket(transport)) return socket->injectSeqNumIntoFdsToSend(&fds);
  TAVRIN_LOG(ERROR) << "`injectFdSocketSeqNumIntoFdsToSend` called when the socket is not an `AsyncFdSocket`: "
                    << transport;
  return SocketFds::kNoSeqNum;
}

tavrin::Try<SocketFds> refuse(std::string_view problem) {
  TAVRIN_LOG(ERROR) << problem;
  return tavrin::Try<SocketFds>(makeRocketExceptionWrapper(ErrorCode::INVALID, problem));
}

}  // namespace

FdMetadata makeFdMetadata(SocketFds& fds, AsyncTransport* transport) {
  constexpr int32_t kMost = std::numeric_limits<int32_t>::max();
  FdMetadata metadata;
  // The count field has 32 bits. Beyond that no number is asked for, and the count is capped at
  // 2147483647.
  if (fds.size() > kMost) {
    TAVRIN_LOG(ERROR) << fds.size() << " would overflow FdMetadata::numFds";
    metadata.fdSeqNum.set(SocketFds::kNoSeqNum);
    metadata.numFds.set(kMost);
  } else {
    metadata.fdSeqNum.set(injectFdSocketSeqNumIntoFdsToSend(fds, transport));
    metadata.numFds.set(static_cast<int32_t>(fds.size()));
  }
  return metadata;
}

void writeChainWithFds(AsyncTransport& transport, tavrin::AsyncWriter::WriteCallback* callback,
                       std::unique_ptr<tavrin::IOBuf> chain, SocketFds fds) {
  if (AsyncFdSocket* socket = findFdSocket(&transport)) {
    return socket->writeChainAndFds(callback, std::move(chain), std::move(fds));
  }
  TAVRIN_LOG(ERROR) << "`writeChainWithFds` called when the underlying socket was not a `AsyncFdSocket`: "
                    << &transport;
  // The bytes and the callback still go out here, while the files are dropped with the parameter.
  transport.writeChain(callback, std::move(chain));
}

tavrin::Try<SocketFds> populatePayloadReceivedFds(AsyncTransport* transport, int32_t numFds, int64_t fdSeqNum) {
  // Comes before the search for a socket, so a payload without files works over any transport,
  // even null, and its fdSeqNum is ignored.
  if (numFds == 0) return tavrin::Try<SocketFds>(SocketFds());
  AsyncFdSocket* socket = findFdSocket(transport);
  if (!socket) {
    return refuse("`populatePayloadReceivedFds` called when the underlying socket was not a `AsyncFdSocket`");
  }
  // Taken before the comparison, so on a mismatch these files are dropped along with `received`.
  SocketFds received = socket->takeNextReceivedFds();
  const size_t count = received.size();
  const int64_t number = received.empty() ? SocketFds::kNoSeqNum : received.sequenceNumber();
  // cmp_equal compares by value across signedness: a negative numFds matches no count, where ==
  // would first turn it into a huge unsigned number.
  if (std::cmp_equal(count, numFds) && number == fdSeqNum) return tavrin::Try<SocketFds>(std::move(received));
  return refuse(fmt::format("`popReceivedFdsFromSocket` got {} FDs with seq num {}, but expected {} / {}", count,
                            number, numFds, fdSeqNum));
}

tavrin::exception_wrapper makeRocketExceptionWrapper(ErrorCode code, std::string_view message) {
  return tavrin::exception_wrapper(RocketException(code, message));
}

}  // namespace sorvel::rocket
