#pragma once

#include <chrono>
#include <cstdint>
#include <string_view>
#include <utility>

#include "sorvel/async/RequestCallback.h"
#include "sorvel/async/RocketClientChannel.h"
#include "sorvel/async/StreamCallbacks.h"
#include "sorvel/metadata/Record.h"
#include "sorvel/transport/rocket/client/RocketClient.h"

// What a RocketClientChannel gives its connection with each request: it turns what comes back into what the caller's
// callback expects. Each keeps the connection alive.
namespace sorvel {

class RocketClientChannel::SingleRequestSingleResponseCallback final : public RequestResponseCallback {
 public:
  // The callback is failed as detached if the answer never comes.
  SingleRequestSingleResponseCallback(RocketClientChannel& channel, RequestClientCallbackHolder callback,
                                      uint16_t protocolId, size_t serializedSize, const rocket::Payload& request);

  void onWriteSuccess() noexcept override { writeTime_ = Clock::now(); }
  void onResponsePayload(tavrin::AsyncTransport* transport, tavrin::Try<rocket::Payload>&& response) noexcept override;

 private:
  using Clock = std::chrono::steady_clock;
  using Response = rocket::UnpackedResponse;

  // Throws what the caller gets for an error.
  ClientReceiveState receive(tavrin::AsyncTransport* transport, tavrin::Try<rocket::Payload>&& payload);

  DestroyGuard guard_;
  RocketClientChannel& channel_;
  RequestClientCallbackHolder callback_;
  const uint16_t protocolId_;
  TransportStats stats_;
  const Clock::time_point sendTime_ = Clock::now();
  Clock::time_point writeTime_;
};

class RocketClientChannel::SingleRequestNoResponseCallback final : public RequestFnfCallback {
 public:
  explicit SingleRequestNoResponseCallback(RequestClientCallbackHolder callback) : callback_(std::move(callback)) {}

  void onWrite(WriteResult result) noexcept override {
    auto* callback = callback_.release();
    if (result.hasError()) return callback->onResponseError(std::move(result.error()));
    callback->onResponse(ClientReceiveState());
  }

 private:
  RequestClientCallbackHolder callback_;
};

// Stands between the connection and a stream's, or sink's, consumer until the first response, which it translates; then
// it deletes itself. For a server's refusal, which becomes a first response too, it also plays the server.
template <typename ClientCallback, typename ServerCallback>
class FirstRequestProcessor : public ClientCallback, public ServerCallback {
 public:
  FirstRequestProcessor(rocket::RocketClient& client, tavrin::EventBase* base, ClientCallback* callback,
                        uint16_t protocolId, ViewOrOwnedString methodName)
      : guard_(&client),
        base_(base),
        callback_(callback),
        protocolId_(protocolId),
        methodName_(std::move(methodName)) {}

  bool onFirstResponse(FirstResponsePayload&& response, tavrin::EventBase* base, ServerCallback* server) final;
  void onFirstResponseError(tavrin::exception_wrapper error) final;
  void resetServerCallback(ServerCallback&) final { unexpected(); }
  void resetClientCallback(ClientCallback& callback) final { callback_ = &callback; }

 protected:
  [[noreturn]] static void unexpected();
  void forgetCallback() { callback_ = nullptr; }

 private:
  // Ends a stream at the server whose first response makes no sense.
  virtual void abort(ServerCallback& server) = 0;
  // Ends a stream whose first response was a refusal.
  virtual void endRefused(ClientCallback& callback) = 0;

  tavrin::DelayedDestruction::DestroyGuard guard_;
  tavrin::EventBase* const base_;
  ClientCallback* callback_;  // null once it cancelled
  const uint16_t protocolId_;
  const ViewOrOwnedString methodName_;
};

class FirstRequestProcessorStream final : public FirstRequestProcessor<StreamClientCallback, StreamServerCallback> {
 public:
  using FirstRequestProcessor::FirstRequestProcessor;

  bool onStreamNext(StreamPayload&&) override { unexpected(); }
  void onStreamError(tavrin::exception_wrapper) override { unexpected(); }
  void onStreamComplete() override { unexpected(); }
  bool onStreamHeaders(HeadersPayload&&) override { return true; }

  bool onStreamRequestN(uint64_t) override { return true; }
  void onStreamCancel() override { forgetCallback(); }
  bool sendHeaders(HeadersPayload&&) override { return true; }

 private:
  void abort(StreamServerCallback& server) override { server.onStreamCancel(); }
  void endRefused(StreamClientCallback& callback) override { callback.onStreamComplete(); }
};

class FirstRequestProcessorSink final : public FirstRequestProcessor<SinkClientCallback, SinkServerCallback> {
 public:
  using FirstRequestProcessor::FirstRequestProcessor;

  void onFinalResponse(StreamPayload&&) override { unexpected(); }
  void onFinalResponseError(tavrin::exception_wrapper) override { unexpected(); }
  bool onSinkRequestN(uint64_t) override { unexpected(); }

  bool onSinkNext(StreamPayload&&) override { return true; }
  void onSinkError(tavrin::exception_wrapper) override { forgetCallback(); }
  bool onSinkComplete() override { return true; }

 private:
  void abort(SinkServerCallback& server) override;
  void endRefused(SinkClientCallback& callback) override;
};

}  // namespace sorvel
