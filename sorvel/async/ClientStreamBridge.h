#pragma once

#include <cstdint>
#include <memory>

#include "sorvel/async/RequestCallback.h"
#include "sorvel/async/StreamCallbacks.h"
#include "sorvel/async/TwoWayBridge.h"
#include "tavrin/Executor.h"
#include "tavrin/Try.h"

namespace sorvel::detail {

// Waits for the elements of a stream. See BridgeQueue for the two calls.
class ClientStreamConsumer {
 public:
  virtual ~ClientStreamConsumer() = default;
  virtual void consume() = 0;
  virtual void canceled() = 0;
};

// Joins the transport, which delivers a stream on its connection's event base, and the stream's consumer on whatever
// thread that runs. Elements travel one way as Try<StreamPayload>, where an empty one ends the stream; credits travel
// the other way. Each side holds a reference: the server's goes with the final call, the client's with the ClientPtr.
class ClientStreamBridge final : public TwoWayBridge<ClientStreamConsumer, tavrin::Try<StreamPayload>,
                                                     ClientStreamBridge, int64_t, ClientStreamBridge>,
                                 public StreamClientCallback {
 public:
  using ClientPtr = ClientStreamPtr;
  using FirstResponseCallback = FirstResponseClientCallback<ClientPtr>;

  // The bridge goes to the channel as the stream's callback. The first response, or the failure to get one, completes
  // the request callback.
  static StreamClientCallbackHolder create(RequestClientCallbackHolder callback, const BufferOptions& options);
  static StreamClientCallbackHolder create(std::unique_ptr<FirstResponseCallback> callback);

  // The client's side. requestN() and cancel() on any thread; the others are the consumer's.
  bool wait(ClientStreamConsumer* consumer) { return clientQueue_.wait(consumer); }
  ClientMessages getMessages() { return clientQueue_.getMessages(); }
  void requestN(int64_t credits) { serverQueue_.push(credits); }
  // A waiting consumer is told on the calling thread. Harmless after the stream's end.
  void cancel();
  bool isCanceled() const { return clientQueue_.isClosed(); }

 private:
  friend class TwoWayBridge;
  friend class BridgeQueue<ClientStreamBridge, int64_t>;
  friend class ServerTask<ClientStreamBridge>;
  static constexpr int64_t kCancel = -1;

  explicit ClientStreamBridge(std::unique_ptr<FirstResponseCallback> callback) : firstResponse_(std::move(callback)) {}
  ~ClientStreamBridge() override = default;

  // The transport's side.
  bool onFirstResponse(FirstResponsePayload&& response, tavrin::EventBase* base, StreamServerCallback* server) override;
  void onFirstResponseError(tavrin::exception_wrapper error) override;
  bool onStreamNext(StreamPayload&& payload) override;
  void onStreamError(tavrin::exception_wrapper error) override;
  void onStreamComplete() override;
  bool onStreamHeaders(HeadersPayload&& headers) override;
  void resetServerCallback(StreamServerCallback& server) override { server_ = &server; }

  // As the consumer of the credits.
  void consume();
  void canceled() { releaseServerSide(); }
  void processServerMessages();
  void abandonServer();
  void cancelServer();
  void releaseServerSide();

  // The event base's, except that consume() reads the executor while the server side waits.
  std::unique_ptr<FirstResponseCallback> firstResponse_;
  StreamServerCallback* server_ = nullptr;
  tavrin::Executor::KeepAlive executor_;
};

}  // namespace sorvel::detail
