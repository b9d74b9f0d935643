/*
 * Refuses both callback setters with an error in the log, changing nothing, and sends data through
 * the ordinary writeChain().
 */
#include "tavrin/io/async/fdsock/AsyncFdSocket.h"

#include "tavrin/logging/Log.h"

namespace tavrin {

void AsyncFdSocket::setReadAncillaryDataCB(ReadAncillaryDataCallback*) {
  TAVRIN_LOG(ERROR) << "AsyncFdSocket::setReadAncillaryDataCB is forbidden";
}

void AsyncFdSocket::setSendMsgParamCB(SendMsgParamsCallback*) {
  TAVRIN_LOG(ERROR) << "AsyncFdSocket::setSendMsgParamCB is forbidden";
}

// The callback hears about the data alone.
void AsyncFdSocket::writeChainAndFds(WriteCallback* callback, std::unique_ptr<IOBuf> chain, SocketFds, uint32_t flags) {
  writeChain(callback, std::move(chain), flags);
}

}  // namespace tavrin
