/*
 * Holds the fallbacks of a channel and the static send that works from any thread. That send asks
 * isOnLoop(), then either calls the virtual method for its kind directly or packs all arguments
 * into a task for addToLoop(). The callback travels in a holder that completes it when destroyed,
 * so a dropped task or a throwing send still ends the call. Sends that a subclass leaves out fail
 * through the callback, while interactions that it leaves out end the process.
 */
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

tavrin::exception_wrapper unsupportedKind() {
  return tavrin::makeExceptionWrapper<std::logic_error>("This channel doesn't support this kind of request");
}

// Chooses the virtual method at compile time. The branches must be discarded and not just skipped,
// since the callback's type depends on the kind and would not fit the other methods. Every kind
// not named before the last branch goes to the sink method.
template <RequestKind Kind, typename... Args>
void send(RequestChannel& channel, Args&&... args) {
  if constexpr (Kind == RequestKind::SINGLE_REQUEST_SINGLE_RESPONSE) {
    channel.sendRequestResponse(std::forward<Args>(args)...);
  } else if constexpr (Kind == RequestKind::SINGLE_REQUEST_NO_RESPONSE) {
    channel.sendRequestNoResponse(std::forward<Args>(args)...);
  } else if constexpr (Kind == RequestKind::SINGLE_REQUEST_STREAMING_RESPONSE) {
    channel.sendRequestStream(std::forward<Args>(args)...);
  } else {
    channel.sendRequestSink(std::forward<Args>(args)...);
  }
}

}  // namespace

// The flag is read once per channel; a later change of it reaches existing channels only through
// setChecksumSamplingRate().
RequestChannel::RequestChannel() : checksumSamplingRate_(flags::sorvel_client_checksum_sampling_rate()) {}

void RequestChannel::sendRequestResponse(const RpcOptions&, MethodMetadata&&, SerializedRequest&&,
                                         std::shared_ptr<transport::THeader>, RequestClientCallbackHolder callback,
                                         FrameworkMetadata) {
  // The holder gives up the callback before the call, because the callback releases itself while
  // it completes. A holder that still owned it would complete it a second time.
  callback.release()->onResponseError(unsupportedKind());
}
void RequestChannel::sendRequestNoResponse(const RpcOptions&, MethodMetadata&&, SerializedRequest&&,
                                           std::shared_ptr<transport::THeader>, RequestClientCallbackHolder callback,
                                           FrameworkMetadata) {
  callback.release()->onResponseError(unsupportedKind());
}
void RequestChannel::sendRequestStream(const RpcOptions&, MethodMetadata&&, SerializedRequest&&,
                                       std::shared_ptr<transport::THeader>, StreamClientCallbackHolder callback,
                                       FrameworkMetadata) {
  callback.release()->onFirstResponseError(unsupportedKind());
}
void RequestChannel::sendRequestSink(const RpcOptions&, MethodMetadata&&, SerializedRequest&&,
                                     std::shared_ptr<transport::THeader>, SinkClientCallbackHolder callback,
                                     FrameworkMetadata) {
  callback.release()->onFirstResponseError(unsupportedKind());
}

// An exception from the send reaches the caller only if this runs on the loop; from a queued task
// it is logged instead.
template <RequestKind Kind>
void RequestChannel::sendRequestOnLoop(const std::shared_ptr<RequestChannel>& channel, const RpcOptions& options,
                                       MethodMetadata&& method, SerializedRequest&& request,
                                       std::shared_ptr<transport::THeader> header, CallbackOf<Kind> callback,
                                       FrameworkMetadata metadata) {
  // On the loop the send happens before this returns, so the caller's options can be passed by
  // reference without a copy.
  if (channel->isOnLoop()) {
    return send<Kind>(*channel, options, std::move(method), std::move(request), std::move(header), std::move(callback),
                      std::move(metadata));
  }
  // The task owns what it needs: the shared pointer keeps the channel alive, and the options are
  // copied because the caller's may be gone by then. It is mutable so that the captures can be
  // moved on into the send. If the task is destroyed without having run, the captured holder
  // completes the callback.
  channel->addToLoop([channel, options, method = std::move(method), request = std::move(request),
                      header = std::move(header), callback = std::move(callback),
                      metadata = std::move(metadata)]() mutable {
    try {
      // The send takes the holder by value, so when it throws before releasing it, unwinding
      // destroys the holder and the callback gets "Request callback detached", not the exception
      // that was thrown.
      send<Kind>(*channel, options, std::move(method), std::move(request), std::move(header), std::move(callback),
                 std::move(metadata));
    } catch (...) {
      // The caller is gone; its callback has been completed on the way here.
      TAVRIN_LOG(ERROR) << "Sending a request failed: " << tavrin::exception_wrapper::current().describe();
    }
  });
}

// The template's body is visible in this file alone, so other files link against these four
// instantiations. A new kind of request needs one here as well as a branch in send().
template void RequestChannel::sendRequestOnLoop<RequestKind::SINGLE_REQUEST_SINGLE_RESPONSE>(
    const std::shared_ptr<RequestChannel>&, const RpcOptions&, MethodMetadata&&, SerializedRequest&&,
    std::shared_ptr<transport::THeader>, RequestClientCallbackHolder, FrameworkMetadata);
template void RequestChannel::sendRequestOnLoop<RequestKind::SINGLE_REQUEST_NO_RESPONSE>(
    const std::shared_ptr<RequestChannel>&, const RpcOptions&, MethodMetadata&&, SerializedRequest&&,
    std::shared_ptr<transport::THeader>, RequestClientCallbackHolder, FrameworkMetadata);
template void RequestChannel::sendRequestOnLoop<RequestKind::SINGLE_REQUEST_STREAMING_RESPONSE>(
    const std::shared_ptr<RequestChannel>&, const RpcOptions&, MethodMetadata&&, SerializedRequest&&,
    std::shared_ptr<transport::THeader>, StreamClientCallbackHolder, FrameworkMetadata);
template void RequestChannel::sendRequestOnLoop<RequestKind::SINK>(const std::shared_ptr<RequestChannel>&,
                                                                   const RpcOptions&, MethodMetadata&&,
                                                                   SerializedRequest&&,
                                                                   std::shared_ptr<transport::THeader>,
                                                                   SinkClientCallbackHolder, FrameworkMetadata);

bool RequestChannel::isOnLoop() const {
  tavrin::EventBase* base = getEventBase();
  // Without a base there is no thread to move to, so sendRequestOnLoop() sends at once on the
  // calling thread.
  return !base || base->isInLoopThread();
}

void RequestChannel::addToLoop(tavrin::Function<void()> function) {
  // Read once, so that the null test and the call use the same pointer.
  tavrin::EventBase* base = getEventBase();
  if (!base) return function();
  base->runInLoopThread(std::move(function));
}

void RequestChannel::terminateInteraction(InteractionId) {
  tavrin::throwFromNoexcept<std::runtime_error>("This channel doesn't support interactions");
}

InteractionId RequestChannel::createInteraction(ViewOrOwnedString name) {
  // Shared by all channels and atomic, since any thread may create interactions. The first one
  // gets 1 and the next 2, even on another channel.
  static std::atomic<int64_t> lastId{0};  // of the process
  return registerInteraction(std::move(name), ++lastId);
}

// A channel that supports interactions overrides this together with terminateInteraction(), and
// makes the id with createInteractionId().
InteractionId RequestChannel::registerInteraction(ViewOrOwnedString, int64_t) {
  tavrin::throwFromNoexcept<std::runtime_error>("This channel doesn't support interactions");
}

}  // namespace sorvel
