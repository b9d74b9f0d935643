#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "tavrin/io/async/AsyncSocket.h"
#include "tavrin/io/async/fdsock/SocketFds.h"

namespace tavrin {

// A socket for messages with files. It passes none here: the data goes out alone, nothing is received and nothing gets
// a sequence number.
class AsyncFdSocket : public AsyncSocket {
 public:
  using UniquePtr = std::unique_ptr<AsyncFdSocket, Destructor>;

  // As those of AsyncSocket.
  explicit AsyncFdSocket(EventBase* base) : AsyncSocket(base) {}
  AsyncFdSocket(EventBase* base, const SocketAddress& address, uint32_t connectTimeout = 0)
      : AsyncSocket(base, address, connectTimeout) {}
  AsyncFdSocket(EventBase* base, NetworkSocket socket, const SocketAddress* peer = nullptr)
      : AsyncSocket(base, socket, 0, peer) {}
  explicit AsyncFdSocket(AsyncSocket* old) : AsyncSocket(old) {}
  explicit AsyncFdSocket(AsyncSocket::UniquePtr old) : AsyncSocket(std::move(old)) {}

  template <typename... Args>
  static UniquePtr newSocket(Args&&... args) {
    return UniquePtr(new AsyncFdSocket(std::forward<Args>(args)...));
  }

  // The socket's own: both calls are refused with a line in the log.
  void setReadAncillaryDataCB(ReadAncillaryDataCallback* callback) override;
  void setSendMsgParamCB(SendMsgParamsCallback* callback) override;

  virtual void writeChainAndFds(WriteCallback* callback, std::unique_ptr<IOBuf> chain, SocketFds fds,
                                uint32_t flags = WriteFlags::NONE);
  virtual SocketFds takeNextReceivedFds() { return {}; }
  // The number under which the files will go out.
  virtual int64_t injectSeqNumIntoFdsToSend(SocketFds*) { return SocketFds::kNoSeqNum; }

 protected:
  ~AsyncFdSocket() override = default;
};

}  // namespace tavrin
