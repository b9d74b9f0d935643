#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <memory_resource>
#include <optional>

#include "sorvel/async/StreamCallbacks.h"
#include "sorvel/Exceptions.h"
#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/transport/rocket/framing/Frames.h"
#include "sorvel/transport/rocket/payload/PayloadSerializer.h"
#include "sorvel/transport/rocket/Types.h"
#include "tavrin/Expected.h"
#include "tavrin/Function.h"
#include "tavrin/io/async/AsyncTransport.h"
#include "tavrin/io/async/DelayedDestruction.h"
#include "tavrin/Try.h"

namespace tavrin {
class EventBase;
}

namespace sorvel::rocket {

// Told when its request's frame has been written.
class WriteSuccessCallback {
 public:
  virtual ~WriteSuccessCallback() = default;
  virtual void onWriteSuccess() noexcept = 0;
};

// One connection as a client: requests, streams and sinks over frames. Loop thread only; destroyed through destroy().
// Each request and stream gets exactly one ending, also when the connection goes.
class RocketClient : public virtual tavrin::DelayedDestruction, private tavrin::AsyncWriter::WriteCallback {
 public:
  using WriteResult = tavrin::Expected<tavrin::Unit, tavrin::exception_wrapper>;

  enum class ConnectionState : uint8_t { CONNECTED, CLOSING, CLOSED, ERROR };

  class RequestResponseCallback : public WriteSuccessCallback {
   public:
    // Once, with the answer or the failure.
    virtual void onResponsePayload(tavrin::AsyncTransport* transport, tavrin::Try<Payload>&& response) noexcept = 0;
  };
  class RequestFnfCallback {
   public:
    virtual ~RequestFnfCallback() = default;
    virtual void onWrite(WriteResult result) noexcept = 0;
  };

  RocketClient(tavrin::EventBase& base, tavrin::AsyncTransport::UniquePtr transport, RequestSetupMetadata setup,
               int32_t keepAliveTimeoutMs, std::shared_ptr<std::pmr::memory_resource> parserAllocator);

  // Starting. A timeout of 0: none.
  void sendRequestResponse(Payload&& request, std::chrono::milliseconds timeout,
                           std::unique_ptr<RequestResponseCallback> callback);
  void sendRequestFnf(Payload&& request, std::unique_ptr<RequestFnfCallback> callback);
  void sendRequestStream(Payload&& request, std::chrono::milliseconds firstResponseTimeout,
                         std::chrono::milliseconds chunkTimeout, int32_t initialRequestN,
                         StreamClientCallback* callback);
  void sendRequestSink(Payload&& request, std::chrono::milliseconds firstResponseTimeout, SinkClientCallback* callback,
                       std::optional<CompressionConfig> compression);
  // On a fiber only: they suspend it.
  tavrin::Try<Payload> sendRequestResponseSync(Payload&& request, std::chrono::milliseconds timeout,
                                               WriteSuccessCallback* callback);
  WriteResult sendRequestFnfSync(Payload&& request);

  // On running streams. False: the frame could not be sent, and that has been dealt with.
  bool sendRequestN(StreamId streamId, int32_t n);
  void cancelStream(StreamId streamId);
  bool sendPayload(StreamId streamId, StreamPayload&& payload, Flags flags);
  bool sendFinalPayload(StreamId streamId, StreamPayload&& payload);
  void sendError(StreamId streamId, RocketException&& error);
  void sendComplete(StreamId streamId, bool freeFirst);
  bool sendHeadersPush(StreamId streamId, HeadersPayload&& headers);
  void sendTransportMetadataPush();
  void terminateInteraction(int64_t id);
  bool streamExists(StreamId streamId) const;

  // Fails everything under way with the reason; the teardown follows in the loop.
  void close(tavrin::exception_wrapper reason);
  void closeNow(transport::TTransportException reason);

  void attachEventBase(tavrin::EventBase& base);
  void detachEventBase();

  // The parser's: one whole frame, without its length.
  void handleFrame(std::unique_ptr<tavrin::IOBuf> frame);

  ConnectionState connectionState() const;
  tavrin::AsyncTransport* transport() const;
  PayloadSerializer::Handle payloadSerializer();

 protected:
  ~RocketClient() override;

 private:
  void writeSuccess() noexcept override;
  void writeErr(size_t bytesWritten, const tavrin::AsyncSocketException& exception) noexcept override;

  struct Impl;
  std::unique_ptr<Impl> impl_;
};

}  // namespace sorvel::rocket
