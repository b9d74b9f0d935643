#pragma once

#include <memory>
#include <string>
#include <utility>

#include "tavrin/SocketAddress.h"
#include "tavrin/io/async/AsyncTransport.h"
#include "tavrin/io/async/SocketOptionMap.h"

namespace tavrin {

// A transport that is a socket of the system.
class AsyncSocketTransport : public AsyncTransport {
 public:
  using UniquePtr = std::unique_ptr<AsyncSocketTransport, Destructor>;

  // connectSuccess() or connectErr() is called once for a connect. Either may close or destroy the socket.
  class ConnectCallback {
   public:
    virtual ~ConnectCallback() = default;
    virtual void connectSuccess() noexcept = 0;
    virtual void connectErr(const AsyncSocketException& exception) noexcept = 0;
    // The descriptor is there and bound, the connect comes next.
    virtual void preConnect(NetworkSocket) {}
  };

  // Starts connecting; every failure goes to the callback, which may be null. Once per socket.
  // Timeout in milliseconds; 0 or less: as long as the system takes. The interface name has no effect here.
  virtual void connect(ConnectCallback* callback, const SocketAddress& address, int timeout = 0,
                       const SocketOptionMap& options = emptySocketOptionMap(),
                       const SocketAddress& bindAddress = anyAddress(), const std::string& interfaceName = {}) = 0;

  virtual NetworkSocket getNetworkSocket() const = 0;
  // 0 or an errno value.
  virtual int setNoDelay(bool noDelay) = 0;
  // 0, or -1 with errno.
  virtual int setSockOpt(int level, int option, const void* value, socklen_t length) = 0;
  // Bytes that the reader gets before any from the socket; behind those given before.
  virtual void setPreReceivedData(std::unique_ptr<IOBuf> data) = 0;
  // Asks for both addresses now, so that they can be told after the socket is closed.
  virtual void cacheAddresses() = 0;

  virtual bool getTfoSucceeded() const { return false; }
  virtual bool isFastOpenConfirmed() const { return false; }
  virtual void prepareTransport() {}
  virtual void setOptOutFlag(bool) {}

  const TransportIdentity* getPeerIdentity() const override { return peerIdentity_.get(); }
  const TransportIdentity* getSelfIdentity() const override { return selfIdentity_.get(); }
  void dropPeerIdentity() override { peerIdentity_.reset(); }
  void dropSelfIdentity() override { selfIdentity_.reset(); }

 protected:
  std::unique_ptr<TransportIdentity> peerIdentity_;
  std::unique_ptr<TransportIdentity> selfIdentity_;
};

}  // namespace tavrin
