#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>

#include "sorvel/async/StreamCallbacks.h"
#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/transport/rocket/Types.h"
#include "sorvel/transport/rocket/framing/Frames.h"
#include "tavrin/ExceptionWrapper.h"
#include "tavrin/Try.h"
#include "tavrin/io/async/DelayedDestruction.h"
#include "tavrin/io/async/HHWheelTimer.h"

// The streams and sinks of a RocketClient: each takes its frames, tells its consumer, and is the server as that
// consumer sees it.
namespace sorvel::rocket {

class RocketClient;

// What the consumer of a stream or sink gets for a failure. The data of a server's error is an encoded record, whose
// kind depends on the server's version; everything else stays what it is.
tavrin::exception_wrapper toConsumerError(const tavrin::exception_wrapper& error, int16_t serverVersion);

// One open stream or sink. It lives in its client until it ends, which every final call to the consumer comes after:
// whatever the consumer does in it finds no stream any more. Consumers may end any stream, and the client, in any call.
class OpenStream : public tavrin::DelayedDestruction, private tavrin::HHWheelTimer::Callback {
 public:
  using Ptr = std::unique_ptr<OpenStream, Destructor>;

  StreamId streamId() const { return streamId_; }
  bool awaitsFirstResponse() const { return awaitsFirstResponse_; }

  // Until the first response came. 0: without limit.
  void awaitFirstResponse(std::chrono::milliseconds timeout) { scheduleTimeout(timeout); }
  void handleFrame(FrameType type, std::unique_ptr<tavrin::IOBuf> frame);
  // Ends the stream with an error. Unless the server ended it, the server is told too.
  void fail(const tavrin::exception_wrapper& error, bool endedByServer = false);
  // Ends a stream that the server never heard of.
  void failUnsent(const tavrin::exception_wrapper& error);

  // Headers that the server pushes.
  virtual void deliverHeaders(HeadersPayload&&) {}
  virtual void tellFirstResponseError(const tavrin::exception_wrapper& error) = 0;

  void destroy() override;

 protected:
  OpenStream(RocketClient& client, StreamId streamId) : client_(client), streamId_(streamId) {}
  ~OpenStream() override = default;

  bool hasEnded() const { return ended_; }
  void scheduleTimeout(std::chrono::milliseconds timeout);
  using Callback::cancelTimeout;
  // Ends the stream, and the connection with it. Both are told the problem.
  void violation(std::string_view problem);
  // Fetches the files that a payload announced. False: they didn't come, and that was a violation.
  template <typename Received>
  bool takeFds(Received& received);
  tavrin::Try<StreamPayload> unpack(Payload&& payload) const;

  // A payload after the first response.
  virtual void handleElement(Payload&& payload, Flags flags) = 0;
  virtual void handleRequestN(int32_t n) = 0;
  virtual bool tellFirstResponse(FirstResponsePayload&& response, tavrin::EventBase* base) = 0;
  virtual void tellError(const tavrin::exception_wrapper& error) = 0;
  // The first response was all.
  virtual void tellNothingFollows() = 0;
  virtual void abortAtServer() = 0;
  virtual void onChunkTimeout() {}

  RocketClient& client_;
  const StreamId streamId_;

 private:
  void handlePayload(PayloadFrame&& frame);
  void handleFirstResponse(Payload&& payload, Flags flags);
  void timeoutExpired() noexcept override;

  bool awaitsFirstResponse_ = true;
  bool ended_ = false;
  std::optional<Payload> partialPayload_;
};

class RocketStreamServerCallback : public OpenStream, public StreamServerCallback {
 public:
  RocketStreamServerCallback(RocketClient& client, StreamClientCallback* consumer, StreamId streamId)
      : OpenStream(client, streamId), consumer_(consumer) {}

  bool onStreamRequestN(uint64_t n) override;
  void onStreamCancel() override;
  bool sendHeaders(HeadersPayload&& headers) override;
  void resetClientCallback(StreamClientCallback& consumer) override { consumer_ = &consumer; }

  void deliverHeaders(HeadersPayload&& headers) override { consumer_->onStreamHeaders(std::move(headers)); }
  void tellFirstResponseError(const tavrin::exception_wrapper& error) override {
    consumer_->onFirstResponseError(error);
  }

 protected:
  void handleElement(Payload&& payload, Flags flags) override;
  void handleRequestN(int32_t n) override;
  bool tellFirstResponse(FirstResponsePayload&& response, tavrin::EventBase* base) override {
    return consumer_->onFirstResponse(std::move(response), base, this);
  }
  void tellError(const tavrin::exception_wrapper& error) override { consumer_->onStreamError(error); }
  void tellNothingFollows() override { consumer_->onStreamComplete(); }
  void abortAtServer() override;
  virtual void tellElement(StreamPayload&& element) { consumer_->onStreamNext(std::move(element)); }

 private:
  StreamClientCallback* consumer_;
};

// Ends the stream when the server owes an element for too long.
class RocketStreamServerCallbackWithChunkTimeout final : public RocketStreamServerCallback {
 public:
  RocketStreamServerCallbackWithChunkTimeout(RocketClient& client, StreamClientCallback* consumer, StreamId streamId,
                                             std::chrono::milliseconds chunkTimeout, int32_t initialRequestN)
      : RocketStreamServerCallback(client, consumer, streamId),
        chunkTimeout_(chunkTimeout),
        credits_(initialRequestN) {}

  bool onStreamRequestN(uint64_t n) override;

 private:
  bool tellFirstResponse(FirstResponsePayload&& response, tavrin::EventBase* base) override;
  void tellElement(StreamPayload&& element) override;
  void onChunkTimeout() override;

  const std::chrono::milliseconds chunkTimeout_;
  uint64_t credits_;  // elements that the server may still send
};

class RocketSinkServerCallback final : public OpenStream, public SinkServerCallback {
 public:
  RocketSinkServerCallback(RocketClient& client, SinkClientCallback* producer, StreamId streamId,
                           std::optional<CompressionConfig> compression)
      : OpenStream(client, streamId), producer_(producer), compression_(std::move(compression)) {}

  bool onSinkNext(StreamPayload&& payload) override;
  void onSinkError(tavrin::exception_wrapper error) override;
  bool onSinkComplete() override;
  void resetClientCallback(SinkClientCallback& producer) override { producer_ = &producer; }

  void tellFirstResponseError(const tavrin::exception_wrapper& error) override {
    producer_->onFirstResponseError(error);
  }

 private:
  void handleElement(Payload&& payload, Flags flags) override;
  void handleRequestN(int32_t n) override;
  bool tellFirstResponse(FirstResponsePayload&& response, tavrin::EventBase* base) override {
    return producer_->onFirstResponse(std::move(response), base, this);
  }
  void tellError(const tavrin::exception_wrapper& error) override { producer_->onFinalResponseError(error); }
  void tellNothingFollows() override { producer_->onFinalResponse(StreamPayload()); }
  void abortAtServer() override;
  void applyCompression(StreamPayload& payload) const;

  SinkClientCallback* producer_;
  bool completed_ = false;
  std::optional<CompressionConfig> compression_;
};

}  // namespace sorvel::rocket
