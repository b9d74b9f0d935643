#include "sorvel/async/RequestChannel.h"

#include <atomic>
#include <stdexcept>
#include <utility>

#include "sorvel/RuntimeFlags.h"
#include "tavrin/Exceptions.h"
#include "tavrin/io/async/EventBase.h"
#include "tavrin/logging/Log.h"

namespace sorvel {

namespace {

// Says that a send by rvalue is being passed on by reference. When that comes back to the adapter here, the channel
// implements neither.
class PassedOn {
 public:
  PassedOn(const RequestChannel* channel, RequestKind kind) : channel_(channel), kind_(kind), outer_(innermost_) {
    innermost_ = this;
  }
  PassedOn(const PassedOn&) = delete;
  PassedOn& operator=(const PassedOn&) = delete;
  ~PassedOn() { innermost_ = outer_; }

  static bool isUnderWay(const RequestChannel* channel, RequestKind kind) {
    return innermost_ && innermost_->channel_ == channel && innermost_->kind_ == kind;
  }

 private:
  static thread_local PassedOn* innermost_;
  const RequestChannel* channel_;
  RequestKind kind_;
  PassedOn* outer_;
};
thread_local PassedOn* PassedOn::innermost_ = nullptr;

void fail(RequestClientCallbackHolder callback, tavrin::exception_wrapper error) {
  if (callback) callback.release()->onResponseError(std::move(error));
}
template <typename StreamOrSinkCallback>
void fail(StreamOrSinkCallback* callback, tavrin::exception_wrapper error) {
  callback->onFirstResponseError(std::move(error));
}

// For a callback that goes to the loop inside a task, which may never run.
template <typename Callback>
struct DetachOnLoss {
  void operator()(Callback* callback) const {
    fail(callback, tavrin::makeExceptionWrapper<std::logic_error>("Request callback detached"));
  }
};
RequestClientCallbackHolder own(RequestClientCallbackHolder callback) { return callback; }
template <typename Callback>
std::unique_ptr<Callback, DetachOnLoss<Callback>> own(Callback* callback) {
  return std::unique_ptr<Callback, DetachOnLoss<Callback>>(callback);
}
RequestClientCallbackHolder disown(RequestClientCallbackHolder& callback) { return std::move(callback); }
template <typename Callback>
Callback* disown(std::unique_ptr<Callback, DetachOnLoss<Callback>>& callback) {
  return callback.release();
}

template <RequestKind Kind, typename Options, typename... Args>
void send(RequestChannel& channel, Options&& options, Args&&... args) {
  if constexpr (Kind == RequestKind::SINGLE_REQUEST_SINGLE_RESPONSE) {
    channel.sendRequestResponse(std::forward<Options>(options), std::forward<Args>(args)...);
  } else if constexpr (Kind == RequestKind::SINGLE_REQUEST_NO_RESPONSE) {
    channel.sendRequestNoResponse(std::forward<Options>(options), std::forward<Args>(args)...);
  } else if constexpr (Kind == RequestKind::SINGLE_REQUEST_STREAMING_RESPONSE) {
    channel.sendRequestStream(std::forward<Options>(options), std::forward<Args>(args)...);
  } else {
    channel.sendRequestSink(std::forward<Options>(options), std::forward<Args>(args)...);
  }
}

template <RequestKind Kind, typename Callback>
void passOn(RequestChannel& channel, const RpcOptions& options, MethodMetadata&& method, SerializedRequest&& request,
            std::shared_ptr<transport::THeader> header, Callback&& callback,
            RequestChannel::FrameworkMetadata metadata) {
  PassedOn mark(&channel, Kind);
  send<Kind>(channel, options, std::move(method), std::move(request), std::move(header),
             std::forward<Callback>(callback), std::move(metadata));
}

template <RequestKind Kind, typename Callback>
void copyOptionsAndPassOn(RequestChannel& channel, const RpcOptions& options, MethodMetadata&& method,
                          SerializedRequest&& request, std::shared_ptr<transport::THeader> header, Callback&& callback,
                          RequestChannel::FrameworkMetadata metadata) {
  if (PassedOn::isUnderWay(&channel, Kind)) {
    return fail(std::forward<Callback>(callback),
                tavrin::makeExceptionWrapper<std::logic_error>("This channel doesn't support this kind of request"));
  }
  send<Kind>(channel, RpcOptions(options), std::move(method), std::move(request), std::move(header),
             std::forward<Callback>(callback), std::move(metadata));
}

}  // namespace

RequestChannel::RequestChannel() : checksumSamplingRate_(flags::sorvel_client_checksum_sampling_rate()) {}

#define SORVEL_SEND_ADAPTERS(name, kind, Callback)                                                              \
  void RequestChannel::name(RpcOptions&& options, MethodMetadata&& method, SerializedRequest&& request,         \
                            std::shared_ptr<transport::THeader> header, Callback callback,                      \
                            FrameworkMetadata metadata) {                                                       \
    passOn<kind>(*this, options, std::move(method), std::move(request), std::move(header), std::move(callback), \
                 std::move(metadata));                                                                          \
  }                                                                                                             \
  void RequestChannel::name(const RpcOptions& options, MethodMetadata&& method, SerializedRequest&& request,    \
                            std::shared_ptr<transport::THeader> header, Callback callback,                      \
                            FrameworkMetadata metadata) {                                                       \
    copyOptionsAndPassOn<kind>(*this, options, std::move(method), std::move(request), std::move(header),        \
                               std::move(callback), std::move(metadata));                                       \
  }

SORVEL_SEND_ADAPTERS(sendRequestResponse, RequestKind::SINGLE_REQUEST_SINGLE_RESPONSE, RequestClientCallbackHolder)
SORVEL_SEND_ADAPTERS(sendRequestNoResponse, RequestKind::SINGLE_REQUEST_NO_RESPONSE, RequestClientCallbackHolder)
SORVEL_SEND_ADAPTERS(sendRequestStream, RequestKind::SINGLE_REQUEST_STREAMING_RESPONSE, StreamClientCallback*)
SORVEL_SEND_ADAPTERS(sendRequestSink, RequestKind::SINK, SinkClientCallback*)

#undef SORVEL_SEND_ADAPTERS

template <RequestKind Kind>
void RequestChannel::sendRequestOnLoop(const std::shared_ptr<RequestChannel>& channel, const RpcOptions& options,
                                       MethodMetadata&& method, SerializedRequest&& request,
                                       std::shared_ptr<transport::THeader> header, CallbackOf<Kind> callback,
                                       FrameworkMetadata metadata) {
  tavrin::EventBase* base = channel->getEventBase();
  if (!base || base->isInLoopThread()) {
    return send<Kind>(*channel, options, std::move(method), std::move(request), std::move(header), std::move(callback),
                      std::move(metadata));
  }
  base->runInLoopThread([channel, options, method = std::move(method), request = std::move(request),
                         header = std::move(header), callback = own(std::move(callback)),
                         metadata = std::move(metadata)]() mutable {
    try {
      send<Kind>(*channel, std::move(options), std::move(method), std::move(request), std::move(header),
                 disown(callback), std::move(metadata));
    } catch (...) {
      // The caller is gone; its callback has been completed on the way here.
      TAVRIN_LOG(ERROR) << "Sending a request failed: " << tavrin::exception_wrapper::current().describe();
    }
  });
}

template void RequestChannel::sendRequestOnLoop<RequestKind::SINGLE_REQUEST_SINGLE_RESPONSE>(
    const std::shared_ptr<RequestChannel>&, const RpcOptions&, MethodMetadata&&, SerializedRequest&&,
    std::shared_ptr<transport::THeader>, RequestClientCallbackHolder, FrameworkMetadata);
template void RequestChannel::sendRequestOnLoop<RequestKind::SINGLE_REQUEST_NO_RESPONSE>(
    const std::shared_ptr<RequestChannel>&, const RpcOptions&, MethodMetadata&&, SerializedRequest&&,
    std::shared_ptr<transport::THeader>, RequestClientCallbackHolder, FrameworkMetadata);
template void RequestChannel::sendRequestOnLoop<RequestKind::SINGLE_REQUEST_STREAMING_RESPONSE>(
    const std::shared_ptr<RequestChannel>&, const RpcOptions&, MethodMetadata&&, SerializedRequest&&,
    std::shared_ptr<transport::THeader>, StreamClientCallback*, FrameworkMetadata);
template void RequestChannel::sendRequestOnLoop<RequestKind::SINK>(const std::shared_ptr<RequestChannel>&,
                                                                   const RpcOptions&, MethodMetadata&&,
                                                                   SerializedRequest&&,
                                                                   std::shared_ptr<transport::THeader>,
                                                                   SinkClientCallback*, FrameworkMetadata);

void RequestChannel::terminateInteraction(InteractionId) {
  tavrin::throwFromNoexcept<std::runtime_error>("This channel doesn't support interactions");
}

InteractionId RequestChannel::createInteraction(ViewOrOwnedString name) {
  static std::atomic<int64_t> lastId{0};
  return registerInteraction(std::move(name), ++lastId);
}

InteractionId RequestChannel::registerInteraction(ViewOrOwnedString, int64_t) {
  tavrin::throwFromNoexcept<std::runtime_error>("This channel doesn't support interactions");
}

}  // namespace sorvel
