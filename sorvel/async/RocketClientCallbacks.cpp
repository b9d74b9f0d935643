/*
 * Turns what a rocket connection hands back into what the caller's callbacks expect. A plain
 * call's answer goes through receive(), which unpacks the payload or translates a server's
 * refusal, fills in timings and sizes, and builds the state and header for the caller. For a
 * stream or sink, a FirstRequestProcessor sits before the consumer: it translates the first
 * response, links server and consumer directly, and deletes itself.
 */
#include "sorvel/async/RocketClientCallbacks.h"

#include <memory>

#include "sorvel/Exceptions.h"
#include "sorvel/PluggableFunctions.h"
#include "sorvel/RuntimeFlags.h"
#include "sorvel/async/ResponseHeader.h"
#include "sorvel/async/RocketResponse.h"
#include "sorvel/transport/rocket/FdSocket.h"
#include "sorvel/transport/rocket/client/ErrorResponse.h"
#include "tavrin/fibers/FiberManager.h"
#include "tavrin/logging/Log.h"

namespace sorvel {

namespace pluggable {
constinit decltype(ingestFrameworkMetadataOnResponseHeader) ingestFrameworkMetadataOnResponseHeader(
    "ingestFrameworkMetadataOnResponseHeader");
constinit decltype(ingestFrameworkMetadataOnResponse) ingestFrameworkMetadataOnResponse(
    "ingestFrameworkMetadataOnResponse");
}  // namespace pluggable

using rocket::RocketException;
using tavrin::exception_wrapper;

RocketClientChannel::SingleRequestSingleResponseCallback::SingleRequestSingleResponseCallback(
    RocketClientChannel& channel, RequestClientCallbackHolder callback, uint16_t protocolId, size_t serializedSize,
    const rocket::Payload& request)
    : guard_(&channel), channel_(channel), callback_(std::move(callback)), protocolId_(protocolId) {
  // Measured now because the sender moves the request into the connection afterwards. The
  // serialized size is passed in, since packing has already taken the original buffer.
  stats_.requestSerializedSizeBytes = static_cast<uint32_t>(serializedSize);
  stats_.requestWireSizeBytes = static_cast<uint32_t>(request.dataSize());
  stats_.requestMetadataAndPayloadSizeBytes = static_cast<uint32_t>(request.metadataAndDataSize());
}

void RocketClientChannel::SingleRequestSingleResponseCallback::onResponsePayload(
    tavrin::AsyncTransport* transport, tavrin::Try<rocket::Payload>&& response) noexcept {
  // The server decides how deeply its records are nested: too deeply for a fiber's stack.
  auto state = tavrin::captureTry(
      [&] { return tavrin::fibers::runInMainContext([&] { return receive(transport, std::move(response)); }); });
  // Released first, because a holder that still owns its callback fails it as detached. The
  // callback then gets one call: with the error that receive() threw, or with its result.
  auto* callback = callback_.release();
  if (state.hasException()) return callback->onResponseError(std::move(state.exception()));
  callback->onResponse(std::move(*state));
}

ClientReceiveState RocketClientChannel::SingleRequestSingleResponseCallback::receive(
    tavrin::AsyncTransport* transport, tavrin::Try<rocket::Payload>&& payload) {
  const auto now = Clock::now();
  // An answer may come before the socket has told that the request left.
  if (writeTime_ == Clock::time_point()) writeTime_ = now;
  // With the send at 0 ms, the write notice at 2 ms and the answer at 10 ms, the latencies are 2
  // and 8 ms. Without the notice they are 10 and 0 ms.
  stats_.requestWriteLatency = writeTime_ - sendTime_;
  stats_.responseRoundTripLatency = now - writeTime_;

  const auto* refusal = payload.hasException() ? payload.exception().get<RocketException>() : nullptr;
  Response response;
  if (refusal) {
    response = rocket::responseFromErrorFrame(*refusal, protocolId_).value();
  } else {
    // A failure that is no RocketException gets here too: value() rethrows it, and
    // onResponsePayload() passes it to the caller.
    stats_.responseWireSizeBytes = static_cast<uint32_t>(payload.value().dataSize());
    stats_.responseMetadataAndPayloadSizeBytes = static_cast<uint32_t>(payload.value().metadataAndDataSize());
    response = channel_.payloadSerializer()
                   ->unpackResponse(std::move(payload).value(), channel_.encodesMetadataUsingBinary())
                   .value();
  }

  ResponseRpcMetadata& metadata = response.metadata;
  // Taken first, so that the next response gets its own; what the metadata says about the response counts more.
  tavrin::Try<tavrin::SocketFds> received{tavrin::SocketFds()};
  if (const auto* fds = metadata.fdMetadata.get()) {
    received = rocket::populatePayloadReceivedFds(transport, fds->numFds.valueOr(0), fds->fdSeqNum.valueOr(-1));
  }
  MessageType type = refusal ? MessageType::EXCEPTION : detail::translateResponse(response, protocolId_);
  // A failure to take the descriptors has waited in the Try and is thrown only here, after
  // translateResponse() had its chance to throw.
  response.fds = std::move(received).value();
  // Null for an exception that the call's protocol can't express.
  if (response.payload) {
    stats_.responseSerializedSizeBytes = static_cast<uint32_t>(response.payload->totalChainLength());
  }

  if (flags::rocket_client_enable_bidirectional_propagation()) {
    // The chain in frameworkMetadata is the fallback, used only when otherMetadata is absent or
    // its hook answers false.
    bool ingested =
        metadata.otherMetadata && pluggable::ingestFrameworkMetadataOnResponseHeader(*metadata.otherMetadata);
    if (!ingested && metadata.frameworkMetadata && metadata.frameworkMetadata->chain) {
      pluggable::ingestFrameworkMetadataOnResponse(*metadata.frameworkMetadata->chain);
    }
  }

  auto header = std::make_unique<transport::THeader>();
  header->setClientType(SORVEL_ROCKET_CLIENT_TYPE);
  header->fds_ = std::move(response.fds);
  detail::applyResponseRpcMetadata(std::move(metadata), *header);
  return ClientReceiveState(protocolId_, type, std::move(response.payload), std::move(header), nullptr, stats_);
}

template <typename ClientCallback, typename ServerCallback>
void FirstRequestProcessor<ClientCallback, ServerCallback>::unexpected() {
  TAVRIN_LOG(FATAL) << "A stream went on before its first response";
  __builtin_unreachable();
}

template <typename ClientCallback, typename ServerCallback>
bool FirstRequestProcessor<ClientCallback, ServerCallback>::onFirstResponse(FirstResponsePayload&& response,
                                                                            tavrin::EventBase* base,
                                                                            ServerCallback* server) {
  // Deletes this object on each way out, but only after the callbacks have returned.
  std::unique_ptr<FirstRequestProcessor> self(this);
  try {
    detail::translateFirstResponse(response, protocolId_, methodName_.view());
  } catch (...) {
    auto error = exception_wrapper::current();
    // The server's side is ended before the consumer hears of the error. The error was captured
    // first, while the exception was still being handled.
    abort(*server);
    callback_->onFirstResponseError(std::move(error));
    return false;
  }
  // The server must point at the consumer before the consumer is called, because this object is
  // gone once the method returns.
  server->resetClientCallback(*callback_);
  return callback_->onFirstResponse(std::move(response), base, server);
}

template <typename ClientCallback, typename ServerCallback>
void FirstRequestProcessor<ClientCallback, ServerCallback>::onFirstResponseError(exception_wrapper error) {
  std::unique_ptr<FirstRequestProcessor> self(this);
  const auto* refusal = error.get<RocketException>();
  if (!refusal) return callback_->onFirstResponseError(std::move(error));
  auto response = rocket::responseFromErrorFrame(*refusal, protocolId_, methodName_.view());
  if (response.hasException()) return callback_->onFirstResponseError(std::move(response.exception()));
  // The consumer gets this object as its server. During the call it may cancel, which nulls
  // callback_, or put another callback in its place, so callback_ is read again afterwards. If the
  // consumer answers false, nothing more is sent to it.
  if (callback_->onFirstResponse(std::move(*response), base_, this) && callback_) endRefused(*callback_);
}

void FirstRequestProcessorSink::abort(SinkServerCallback& server) {
  server.onSinkError(
      exception_wrapper(TApplicationException(TApplicationException::INTERRUPTION, "process first response error")));
}

void FirstRequestProcessorSink::endRefused(SinkClientCallback& callback) {
  callback.onFinalResponseError(
      exception_wrapper(TApplicationException(TApplicationException::INTERRUPTION, "Initial response error")));
}

// The member templates are defined in this file, so both variants must be instantiated here for
// the derived classes to link.
template class FirstRequestProcessor<StreamClientCallback, StreamServerCallback>;
template class FirstRequestProcessor<SinkClientCallback, SinkServerCallback>;

}  // namespace sorvel
