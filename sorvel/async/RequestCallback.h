#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "sorvel/async/ContextStack.h"
#include "sorvel/async/RpcOptions.h"
#include "sorvel/async/StreamCallbacks.h"
#include "sorvel/protocol/Protocol.h"
#include "sorvel/transport/THeader.h"
#include "tavrin/ExceptionWrapper.h"
#include "tavrin/Executor.h"
#include "tavrin/io/async/Request.h"

namespace sorvel {

namespace detail {
class ClientStreamBridge;
class ClientSinkBridge;

// Cancel the stream, or sink, that nobody took, and give up the caller's reference.
struct ClientStreamDeleter {
  void operator()(ClientStreamBridge* bridge) const;
};
struct ClientSinkDeleter {
  void operator()(ClientSinkBridge* bridge) const;
};
}  // namespace detail

using ClientStreamPtr = std::unique_ptr<detail::ClientStreamBridge, detail::ClientStreamDeleter>;
using ClientSinkPtr = std::unique_ptr<detail::ClientSinkBridge, detail::ClientSinkDeleter>;

// Sizes and durations of one call, as the channel measured them.
struct TransportStats {
  uint32_t requestSerializedSizeBytes = 0;
  uint32_t requestWireSizeBytes = 0;
  uint32_t requestMetadataAndPayloadSizeBytes = 0;
  uint32_t responseSerializedSizeBytes = 0;
  uint32_t responseWireSizeBytes = 0;
  uint32_t responseMetadataAndPayloadSizeBytes = 0;
  std::chrono::nanoseconds requestWriteLatency{0};
  std::chrono::nanoseconds responseRoundTripLatency{0};
};

// What a completed call delivers.
class ClientReceiveState {
 public:
  static constexpr uint16_t kNoProtocol = 0xFFFF;

  // Nothing: a request without answer was written.
  ClientReceiveState() = default;
  // A failure.
  ClientReceiveState(tavrin::exception_wrapper exception, std::unique_ptr<ContextStack> context);
  // An answer.
  ClientReceiveState(uint16_t protocolId, MessageType messageType, std::unique_ptr<tavrin::IOBuf> response,
                     std::unique_ptr<transport::THeader> header, std::unique_ptr<ContextStack> context,
                     const TransportStats& stats = {});
  // The first response of a stream or sink. A message header in front of it is taken off and read.
  ClientReceiveState(std::unique_ptr<tavrin::IOBuf> response, std::unique_ptr<transport::THeader> header,
                     std::unique_ptr<ContextStack> context, ClientStreamPtr stream, const BufferOptions& options);
  ClientReceiveState(std::unique_ptr<tavrin::IOBuf> response, std::unique_ptr<transport::THeader> header,
                     std::unique_ptr<ContextStack> context, ClientSinkPtr sink, const BufferOptions& options);
  ClientReceiveState(ClientReceiveState&&) noexcept = default;
  ClientReceiveState& operator=(ClientReceiveState&&) noexcept = default;

  bool isException() const { return static_cast<bool>(exception_); }
  const tavrin::exception_wrapper& exception() const { return exception_; }
  tavrin::exception_wrapper& exception() { return exception_; }
  uint16_t protocolId() const { return protocolId_; }
  void setProtocolId(uint16_t protocolId) { protocolId_ = protocolId; }
  MessageType messageType() const { return messageType_; }

  // May be null, whatever the peer sent.
  bool hasResponseBuffer() const { return response_ != nullptr; }
  const std::unique_ptr<tavrin::IOBuf>& responseBuffer() const { return response_; }
  std::unique_ptr<tavrin::IOBuf> extractResponseBuffer() { return std::move(response_); }
  transport::THeader* header() const { return header_.get(); }
  std::unique_ptr<transport::THeader> extractHeader() { return std::move(header_); }
  ContextStack* context() const { return context_.get(); }
  void resetContext(std::unique_ptr<ContextStack> context) { context_ = std::move(context); }
  ClientStreamPtr extractStreamBridge() { return std::move(stream_); }
  ClientSinkPtr extractSinkBridge() { return std::move(sink_); }
  const BufferOptions& bufferOptions() const { return bufferOptions_; }
  const TransportStats& transportStats() const { return stats_; }

 private:
  void initFromLegacyFormat(std::unique_ptr<tavrin::IOBuf> response);

  uint16_t protocolId_ = kNoProtocol;
  MessageType messageType_ = MessageType::CALL;
  std::unique_ptr<ContextStack> context_;
  std::unique_ptr<tavrin::IOBuf> response_;
  std::unique_ptr<transport::THeader> header_;
  tavrin::exception_wrapper exception_;
  ClientStreamPtr stream_;
  ClientSinkPtr sink_;
  BufferOptions bufferOptions_;
  TransportStats stats_;
};

// Completed by exactly one call of onResponse() or onResponseError(), in which it releases itself.
class RequestClientCallback {
 public:
  // Completes a callback that nobody consumed, with std::logic_error "Request callback detached".
  struct Detacher {
    void operator()(RequestClientCallback* callback) const { failDetached(callback); }
  };
  static void failDetached(RequestClientCallback* callback) noexcept;

  virtual ~RequestClientCallback() = default;
  virtual void onResponse(ClientReceiveState&& state) noexcept = 0;
  virtual void onResponseError(tavrin::exception_wrapper error) noexcept = 0;
  // The caller waits: on a fiber, the request may be sent through the blocking road.
  virtual bool isSync() const { return false; }
  virtual bool isInlineSafe() const { return false; }
  virtual tavrin::Executor::KeepAlive getExecutor() const { return {}; }
};

// Carries the obligation to complete a callback.
using RequestClientCallbackHolder = std::unique_ptr<RequestClientCallback, RequestClientCallback::Detacher>;

// The callbacks that callers write: what they see is a ClientReceiveState either way.
class RequestCallback : public RequestClientCallback {
 public:
  struct Context {
    bool oneWay = false;
    uint16_t protocolId = ClientReceiveState::kNoProtocol;
    std::unique_ptr<ContextStack> ctx;
  };

  virtual void requestSent() = 0;
  virtual void replyReceived(ClientReceiveState&& state) = 0;
  virtual void requestError(ClientReceiveState&& state) = 0;

  void onResponse(ClientReceiveState&& state) noexcept override;
  void onResponseError(tavrin::exception_wrapper error) noexcept override;

  // Gives the callback the call's context; it deletes itself once it completed. Called as the request is sent.
  static RequestClientCallbackHolder toHolder(std::unique_ptr<RequestCallback> callback, Context&& context);

 private:
  // Both from toHolder() on.
  std::shared_ptr<tavrin::RequestContext> requestContext_;
  std::optional<Context> sorvelContext_;
};

}  // namespace sorvel
