#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "sorvel/async/RequestCallback.h"
#include "sorvel/async/StreamCallbacks.h"
#include "sorvel/async/TwoWayBridge.h"
#include "tavrin/Try.h"

namespace sorvel::detail {

// Waits for the elements of a stream. See BridgeQueue for the two calls.
class ClientStreamConsumer {
 public:
  virtual ~ClientStreamConsumer() = default;
  virtual void consume() = 0;
  virtual void canceled() = 0;
};

// Joins the transport, which delivers a stream, and the stream's consumer. Elements travel one way as
// Try<StreamPayload>, where an empty one ends the stream; credits travel the other way. The stream ends with an error
// when elements that grew large in uncompressing wait together for the consumer: a few bytes could fill all memory.
class ClientStreamBridge final : public TwoWayBridge<ClientStreamPtr, StreamClientCallback, StreamServerCallback,
                                                     ClientStreamConsumer, tavrin::Try<StreamPayload>, int64_t> {
 public:
  // The bridge goes to the channel as the stream's callback. The first response, or the failure to get one, completes
  // the request callback.
  static StreamClientCallbackHolder create(RequestClientCallbackHolder callback, const BufferOptions& options);
  static StreamClientCallbackHolder create(std::unique_ptr<FirstResponseCallback> callback);

  // The client's side. requestN() and cancel() on any thread; the others are the consumer's.
  bool wait(ClientStreamConsumer* consumer) { return clientQueue_.wait(consumer); }
  ClientMessages getMessages() { return clientQueue_.getMessages(); }
  // An element from these messages waits no more.
  void taken(const StreamPayload& element) { waitingUncompressed_ -= sizeUncompressed(element); }
  void requestN(int64_t credits) { serverQueue_.push(credits); }
  // A waiting consumer is told on the calling thread. Harmless after the stream's end. Needs memory for the message to
  // the server: a destructor that gives a stream up ends the process when there is none.
  void cancel();
  bool isCanceled() const { return clientQueue_.isClosed(); }

 private:
  static constexpr int64_t kCancel = -1;

  using TwoWayBridge::TwoWayBridge;

  bool onStreamNext(StreamPayload&& payload) override;
  void onStreamError(tavrin::exception_wrapper error) override;
  void onStreamComplete() override;
  bool onStreamHeaders(HeadersPayload&& headers) override;

  void processServerMessages() override;

  // 0 for an element that travelled as it is.
  static uint64_t sizeUncompressed(const StreamPayload& element);

  std::atomic<uint64_t> waitingUncompressed_{0};  // bytes
};

}  // namespace sorvel::detail
