#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <memory_resource>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>

#include "sorvel/Exceptions.h"
#include "sorvel/async/StreamCallbacks.h"
#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/transport/rocket/Types.h"
#include "sorvel/transport/rocket/client/RequestContextQueue.h"
#include "sorvel/transport/rocket/client/StreamIdSource.h"
#include "sorvel/transport/rocket/framing/Frames.h"
#include "sorvel/transport/rocket/framing/Parser.h"
#include "sorvel/transport/rocket/payload/PayloadSerializer.h"
#include "tavrin/Function.h"
#include "tavrin/Try.h"
#include "tavrin/io/async/AsyncTransport.h"
#include "tavrin/io/async/DelayedDestruction.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel::rocket {

class CustomCompressor;
class KeepAliveWatcher;
class OpenStream;

// One connection as a client: requests, streams and sinks over frames. Loop thread only; destroyed through destroy().
// Each request and stream gets exactly one ending, also when the connection goes. A destroyed client lives on until its
// requests and writes are done: closeNow() ends them at once.
class RocketClient : public virtual tavrin::DelayedDestruction, private tavrin::AsyncWriter::WriteCallback {
 public:
  using WriteResult = RequestContext::WriteResult;

  enum class ConnectionState : uint8_t {
    CONNECTED,
    CLOSING,  // the server ends the connection once its answers and streams are through; nothing new is sent
    CLOSED,
    ERROR,  // closed, and torn down soon
  };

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
  // On a fiber of the client's loop only: they suspend it. It must end before its manager does.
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

  ConnectionState connectionState() const { return state_; }
  // Null once the connection is torn down.
  tavrin::AsyncTransport* transport() const { return socket_.get(); }
  PayloadSerializer::Handle payloadSerializer();

 protected:
  ~RocketClient() override;

  // For the channel on top.
  tavrin::EventBase* eventBase() const { return evb_; }  // null while detached, and once the base is gone
  const tavrin::exception_wrapper& closeReason() const { return error_; }
  size_t operationsInFlight() const { return singleRequests_ + streams_.size(); }
  bool encodesMetadataUsingBinary() const { return encodeMetadataUsingBinary_; }
  bool serverSupportsZstd() const { return serverZstdSupported_; }
  bool hasCustomCompressor() const { return customCompressor_ != nullptr; }
  // Nothing is under way, or the connection is torn down: it may change its event base.
  bool isConnectionDetachable() const;
  // Called from the loop when the connection has become detachable.
  void setDetachableNotice(tavrin::Function<void()> notice) {
    onDetachable_ = notice ? std::make_shared<tavrin::Function<void()>>(std::move(notice)) : nullptr;
  }
  // What is to follow when nothing is under way: that notice, or the end that the server asked for.
  void checkIdle();
  // Called once, when the connection is torn down.
  void setTeardownNotice(tavrin::Function<void()> notice) { closeCallback_ = std::move(notice); }
  // Any thread. Each interaction ends with terminateInteraction(), or forgetInteraction() if no request ever named it.
  void addInteraction() { ++interactions_; }
  void forgetInteraction();

 private:
  friend class OpenStream;
  friend class RocketStreamServerCallback;
  friend class RocketSinkServerCallback;

  template <void (RocketClient::*run)()>
  class LoopCallback final : public tavrin::EventBase::LoopCallback {
   public:
    explicit LoopCallback(RocketClient& client) : client_(client) {}
    void invoke() override { (client_.*run)(); }

   private:
    RocketClient& client_;
  };
  template <void (RocketClient::*run)()>
  class BaseDestructionCallback final : public tavrin::EventBase::OnDestructionCallback {
   public:
    explicit BaseDestructionCallback(RocketClient& client) : client_(client) {}
    void onBaseDestroyed() noexcept override { (client_.*run)(); }

   private:
    RocketClient& client_;
  };
  class Hold;
  template <typename Done>
  class Operation;

  // Sending.
  std::unique_ptr<SetupFrame> makeSetupFrame(const RequestSetupMetadata& setup) const;
  // Empty when frames can be sent. While the server closes the connection, those of running streams still can.
  tavrin::exception_wrapper refusal(bool ofRunningStream = false) const;
  template <typename Frame, typename Done>
  RequestContext& launch(Hold hold, Frame&& frame, std::unique_ptr<SetupFrame> setup, WriteSuccessCallback* callback,
                         Done&& done);
  template <typename Frame>
  bool sendFrame(Frame&& frame, const char* operation);
  bool sendPush(const ClientPushMetadata& push, const char* operation);
  template <typename Frame>
  void startStreamRequest(std::unique_ptr<OpenStream, Destructor> stream, Payload&& request,
                          std::chrono::milliseconds firstResponseTimeout, int32_t initialRequestN);
  StreamId makeStreamId();
  void scheduleWrite(RequestContext& context);
  void writeScheduled();
  void writeSuccess() noexcept override;
  void writeErr(size_t bytesWritten, const tavrin::AsyncSocketException& exception) noexcept override;
  void writeDone();

  // Receiving.
  void handleConnectionError(ErrorFrame&& frame);
  void handleRequestResponseFrame(RequestContext& context, FrameType type, std::unique_ptr<tavrin::IOBuf> frame);
  void handleServerPush(std::unique_ptr<tavrin::IOBuf> frame);
  void handleSetupResponse(const SetupResponse& response);
  void handleStreamHeaders(StreamHeadersPush&& push);
  void handleDrain(const DrainCompletePush& push);
  void setUpCustomCompression(const CompressionSetupResponse& response);
  OpenStream* findStream(StreamId streamId) const;
  void freeStream(StreamId streamId);

  // Ending.
  void close(transport::TTransportException::Type type, std::string message);
  void closeForFrameType(FrameType type);
  void tearDown();
  void tellDetachable();
  void followEventBase();
  void unfollowEventBase();
  void eventBaseEnding();
  void eventBaseDestroyed();

  ConnectionState state_ = ConnectionState::CONNECTED;
  int16_t serverVersion_ = -1;  // unknown until the server answers the setup
  bool serverZstdSupported_ = false;
  bool encodeMetadataUsingBinary_;
  StreamIdSource streamIds_;

  // What is under way. requests_ counts everything that isn't an open stream, singleRequests_ the calls among it.
  uint64_t requests_ = 0;
  uint64_t singleRequests_ = 0;
  std::atomic<uint64_t> interactions_{0};
  std::unordered_map<StreamId, std::unique_ptr<OpenStream, Destructor>> streams_;
  RequestContextQueue queue_;
  uint64_t pendingWrites_ = 0;
  DestroyGuard writeGuard_;  // while writes are pending

  tavrin::EventBase* evb_;  // null while detached
  tavrin::AsyncTransport::UniquePtr socket_;
  Parser<RocketClient> parser_;
  std::unique_ptr<KeepAliveWatcher, Destructor> keepAliveWatcher_;
  std::unique_ptr<SetupFrame> setupFrame_;  // until the first request takes it along
  tavrin::exception_wrapper error_;         // why the connection closed

  LoopCallback<&RocketClient::writeScheduled> writeLoopCallback_{*this};
  LoopCallback<&RocketClient::tellDetachable> detachableLoopCallback_{*this};
  LoopCallback<&RocketClient::tearDown> closeLoopCallback_{*this};
  BaseDestructionCallback<&RocketClient::eventBaseEnding> baseEndingCallback_{*this};
  BaseDestructionCallback<&RocketClient::eventBaseDestroyed> baseDestructionCallback_{*this};
  std::shared_ptr<tavrin::Function<void()>> onDetachable_;  // it may replace itself
  tavrin::Function<void()> closeCallback_;

  // Custom compression: what was asked for, and what was agreed on.
  std::optional<CompressionSetupRequest> compressionSetupRequest_;
  std::shared_ptr<const CustomCompressor> customCompressor_;
  std::optional<PayloadSerializerHolder> payloadSerializer_;
};

}  // namespace sorvel::rocket
