/*
 * Runs the client's end of one stream or sink: frames from the server become calls on the consumer
 * or producer, and their calls become frames sent through the client. handleFrame() sorts the
 * frames, handlePayload() joins fragments, and the result goes to handleFirstResponse() until a
 * first response has been taken, then to handleElement(). Errors found on the way meet in fail(),
 * which frees the stream and tells the local side. Callbacks may end the stream while a method
 * still runs, so methods hold a DestroyGuard and look at ended_ again after calling out.
 */
#include "sorvel/transport/rocket/client/OpenStream.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include <fmt/format.h>

#include "sorvel/Exceptions.h"
#include "sorvel/async/StreamErrors.h"
#include "sorvel/metadata/Compression.h"
#include "sorvel/transport/rocket/FdSocket.h"
#include "sorvel/transport/rocket/client/RocketClient.h"

namespace sorvel::rocket {

using sorvel::detail::EncodedError;
using sorvel::detail::EncodedStreamError;
using sorvel::detail::EncodedStreamRpcError;
using sorvel::transport::TTransportException;
using tavrin::exception_wrapper;

namespace {

// An exception can arrive as a normal element; its metadata type alone marks it.
bool isException(const StreamPayload& element) {
  const PayloadMetadata* metadata = element.metadata.payloadMetadata.get();
  return metadata && metadata->getType() == PayloadMetadata::Type::exceptionMetadata;
}

}  // namespace

// Wraps the server's error data in the type that fits its version: 7 gives EncodedError, 8 gives
// EncodedStreamRpcError. Errors of other types, or without data, pass through unchanged.
exception_wrapper toConsumerError(const exception_wrapper& error, int16_t serverVersion) {
  constexpr int16_t kFirstWithStreamRpcErrors = 8;
  auto* exception = error.get<RocketException>();
  const tavrin::IOBuf* data = exception ? exception->getErrorData() : nullptr;
  if (!data || data->isChainEmpty()) return error;
  // Several consumers may share the exception.
  return serverVersion < kFirstWithStreamRpcErrors ? exception_wrapper(EncodedError(data->clone()))
                                                   : exception_wrapper(EncodedStreamRpcError(data->clone()));
}

// ---- OpenStream

void OpenStream::destroy() {
  // While a guard is held the object outlives this call. The flag makes later calls return early,
  // and the cancelled timer can't fire in between.
  ended_ = true;
  cancelTimeout();
  DelayedDestruction::destroy();
}

void OpenStream::scheduleTimeout(std::chrono::milliseconds timeout) {
  // A time-out of zero or less means none.
  if (timeout.count() > 0 && client_.evb_) client_.evb_->timer().scheduleTimeout(this, timeout);
}

void OpenStream::timeoutExpired() noexcept {
  // One timer serves two purposes: the wait for the first response, and after it the wait for the
  // next element.
  if (awaitsFirstResponse_) {
    fail(exception_wrapper(TTransportException(TTransportException::TIMED_OUT, "")));
  } else {
    onChunkTimeout();
  }
}

// Safe to reach twice, since an ended stream returns at once; violation() relies on this.
// `endedByServer` says that the server has finished the stream already and, once the first
// response is in, needs no abort.
void OpenStream::fail(const exception_wrapper& error, bool endedByServer) {
  if (ended_) return;
  DestroyGuard clientGuard(&client_);
  DestroyGuard guard(this);
  // The stream is freed before the callbacks run. The guards keep the client and this object alive
  // for the lines below, which still use both.
  client_.freeStream(streamId_);
  if (awaitsFirstResponse_) {
    tellFirstResponseError(error);
    abortAtServer();
  } else {
    tellError(toConsumerError(error, client_.serverVersion_));
    if (!endedByServer) abortAtServer();
  }
}

// Unlike fail(), sends the server nothing, for a request that it never got.
void OpenStream::failUnsent(const exception_wrapper& error) {
  DestroyGuard clientGuard(&client_);
  DestroyGuard guard(this);
  client_.freeStream(streamId_);
  tellFirstResponseError(error);
}

void OpenStream::violation(std::string_view problem) {
  constexpr auto kType = TTransportException::STREAMING_CONTRACT_VIOLATION;
  // Closing the connection may already end this stream, in which case fail() does nothing. The
  // guard in handleFrame() keeps the object alive between the two calls.
  client_.close(kType, fmt::format("Streaming contract violation: {}. Closing the connection.", problem));
  fail(exception_wrapper(TTransportException(kType, std::string(problem))));
}

// Returns true when nothing was announced or the descriptors were taken. After false the stream
// has already failed through violation(), and the caller must just return.
template <typename Received>
bool OpenStream::takeFds(Received& received) {
  const FdMetadata* announced = received.metadata.fdMetadata.get();
  if (!announced) return true;
  auto fds =
      populatePayloadReceivedFds(client_.transport(), announced->numFds.valueOr(0), announced->fdSeqNum.valueOr(-1));
  if (fds.hasException()) {
    // As text: consumers take a RocketException for the server's, whose data is a record.
    const auto* refusal = fds.exception().get<RocketException>();
    violation(refusal ? refusal->getErrorData()->toString() : std::string(fds.exception().describe()));
    return false;
  }
  received.fds = std::move(*fds);
  return true;
}

tavrin::Try<StreamPayload> OpenStream::unpack(Payload&& payload) const {
  return client_.payloadSerializer()->unpackStreamPayload(std::move(payload), client_.encodeMetadataUsingBinary_);
}

void OpenStream::handleFrame(FrameType type, std::unique_ptr<tavrin::IOBuf> frame) {
  DestroyGuard guard(this);
  // Before the first response a CANCEL gives "Received Cancel frame but missing initial response";
  // later the message stops after "frame".
  auto unexpected = [this](std::string_view name) {
    violation(fmt::format("Received {} frame{}", name, awaitsFirstResponse_ ? " but missing initial response" : ""));
  };
  switch (type) {
    case FrameType::PAYLOAD:
      return handlePayload(PayloadFrame(std::move(frame)));
    case FrameType::ERROR: {
      ErrorFrame error(std::move(frame));
      // An ERROR frame ends the stream from the server's side, hence the `true`.
      return fail(exception_wrapper(RocketException(error.errorCode, std::move(error.payload).takeBuffer())), true);
    }
    case FrameType::REQUEST_N:
      return awaitsFirstResponse_ ? unexpected("RequestN") : handleRequestN(RequestNFrame(std::move(frame)).requestN);
    case FrameType::CANCEL:
      return unexpected("Cancel");
    case FrameType::EXT: {
      if (awaitsFirstResponse_) return unexpected("Ext");
      ExtFrame ext(std::move(frame));
      // The ignore flag lets a server send extensions that this client doesn't know; without it
      // the connection is closed.
      if (ext.flags.ignore()) return;
      return client_.close(
          TTransportException::NOT_SUPPORTED,
          fmt::format("Received unhandleable ext frame type ({}) without ignore flag", ext.extFrameType));
    }
    default:
      client_.closeForFrameType(type);
  }
}

void OpenStream::handlePayload(PayloadFrame&& frame) {
  Payload payload = std::move(frame.payload);
  if (partialPayload_) {
    partialPayload_->append(std::move(payload));
    // exchange() empties partialPayload_, so the next payload starts afresh instead of being
    // appended to this one.
    payload = *std::exchange(partialPayload_, std::nullopt);
  }
  // Flags other than "follows" count on the last fragment alone: of three frames, the first two
  // are stored and the third's flags go to the handler.
  if (frame.flags.follows()) {
    // The size includes the fragments joined before, which bounds what is kept while more are
    // awaited.
    if (payload.metadataAndDataSize() > kMaxReceivedPayload) {
      return violation(fmt::format("Received a payload of more than {} bytes", kMaxReceivedPayload));
    }
    partialPayload_ = std::move(payload);
  } else if (awaitsFirstResponse_) {
    handleFirstResponse(std::move(payload), frame.flags);
  } else {
    handleElement(std::move(payload), frame.flags);
  }
}

void OpenStream::handleFirstResponse(Payload&& payload, Flags flags) {
  if (!flags.next()) return violation("Received payload frame but missing initial response");
  auto response = client_.payloadSerializer()->unpackResponse(std::move(payload), client_.encodeMetadataUsingBinary_);
  if (response.hasException()) return fail(response.exception());
  // Must come before awaitsFirstResponse_ is cleared, so that a failure is still told as a first
  // response error.
  if (!takeFds(*response)) return;
  awaitsFirstResponse_ = false;
  // The order matters: tellFirstResponse() may arm the same timer for the first chunk, and
  // cancelling afterwards would stop that one.
  cancelTimeout();
  bool accepted = tellFirstResponse(std::move(*response), client_.evb_);
  // The callback may have ended the stream itself; then it must not be freed a second time.
  if (!flags.complete() || ended_) return;
  client_.freeStream(streamId_);
  if (accepted) tellNothingFollows();
}

// ---- Streams

bool RocketStreamServerCallback::onStreamRequestN(uint64_t n) {
  // The frame carries a signed 32-bit count, so a request for 2^40 elements is sent as 2147483647.
  return !hasEnded() && client_.sendRequestN(streamId_, static_cast<int32_t>(std::min<uint64_t>(n, INT32_MAX)));
}

void RocketStreamServerCallback::onStreamCancel() {
  if (!hasEnded()) client_.cancelStream(streamId_);
}

bool RocketStreamServerCallback::sendHeaders(HeadersPayload&& headers) {
  return !hasEnded() && client_.sendHeadersPush(streamId_, std::move(headers));
}

void RocketStreamServerCallback::abortAtServer() { client_.cancelStream(streamId_); }

// A stream's elements flow from server to client, so the server has nothing to request.
void RocketStreamServerCallback::handleRequestN(int32_t) { violation("Received RequestN frame for stream"); }

void RocketStreamServerCallback::handleElement(Payload&& payload, Flags flags) {
  if (flags.next()) {
    auto element = unpack(std::move(payload));
    // If the frame also completes the stream, the server is done and fail() sends no cancel.
    if (element.hasException()) return fail(element.exception(), flags.complete());
    if (!takeFds(*element)) return;
    if (isException(*element))
      return fail(exception_wrapper(EncodedStreamError(std::move(*element))), flags.complete());
    tellElement(std::move(*element));
  } else if (!flags.complete()) {
    return violation("Received stream payload frame with both next and complete flags not set");
  }
  // With both flags set, the element is told first and completion second, unless the consumer
  // ended the stream on receiving the element.
  if (!flags.complete() || hasEnded()) return;
  client_.freeStream(streamId_);
  consumer_->onStreamComplete();
}

// ---- Streams with a chunk timeout. It runs exactly while the server owes elements.

bool RocketStreamServerCallbackWithChunkTimeout::onStreamRequestN(uint64_t n) {
  if (hasEnded()) return false;
  // The timer starts when credits rise from zero. Further requests don't restart it, or a consumer
  // that keeps asking could put off the time-out without end.
  if (credits_ == 0 && n != 0) scheduleTimeout(chunkTimeout_);
  // Clamped like the number that is sent, so the count matches what the server was granted.
  credits_ += std::min<uint64_t>(n, INT32_MAX);
  return RocketStreamServerCallback::onStreamRequestN(n);
}

bool RocketStreamServerCallbackWithChunkTimeout::tellFirstResponse(FirstResponsePayload&& response,
                                                                   tavrin::EventBase* base) {
  // Credits may be there before the first response, which cancelled the timer; the wait for
  // elements starts here.
  if (credits_ != 0) scheduleTimeout(chunkTimeout_);
  return RocketStreamServerCallback::tellFirstResponse(std::move(response), base);
}

void RocketStreamServerCallbackWithChunkTimeout::tellElement(StreamPayload&& element) {
  // A server may send more than it was allowed to.
  if (credits_ > 0) --credits_;
  // With two credits, the first element restarts the timer and the second stops it. This happens
  // before the consumer is told, since it may request more from within the call and so arm the
  // timer again.
  if (credits_ == 0) {
    cancelTimeout();
  } else {
    scheduleTimeout(chunkTimeout_);
  }
  RocketStreamServerCallback::tellElement(std::move(element));
}

void RocketStreamServerCallbackWithChunkTimeout::onChunkTimeout() {
  fail(exception_wrapper(TTransportException(TTransportException::TIMED_OUT,
                                             fmt::format("stream chunk timeout after {} ms.", chunkTimeout_.count()))));
}

// ---- Sinks

bool RocketSinkServerCallback::onSinkNext(StreamPayload&& payload) {
  if (hasEnded()) return false;
  // Sending may end the stream, and the return value still reads this object. False tells the
  // producer to stop.
  DestroyGuard guard(this);
  applyCompression(payload);
  client_.sendPayload(streamId_, std::move(payload), Flags(Flags::kNext));
  return !hasEnded();
}

// Three forms reach the server: a RocketException as its own ERROR frame, an encoded stream error
// as a final payload, and others as an APPLICATION_ERROR with their description as text.
void RocketSinkServerCallback::onSinkError(exception_wrapper error) {
  if (hasEnded()) return;
  if (auto* exception = error.get<RocketException>()) {
    client_.sendError(streamId_, RocketException(*exception));
  } else if (auto* element = error.get<EncodedStreamError>()) {
    // Others may hold the exception too.
    StreamPayload payload = element->encoded->clone();
    applyCompression(payload);
    client_.sendFinalPayload(streamId_, std::move(payload));
  } else {
    client_.sendError(streamId_, RocketException(ErrorCode::APPLICATION_ERROR, std::string_view(error.describe())));
  }
}

bool RocketSinkServerCallback::onSinkComplete() {
  if (hasEnded()) return false;
  DestroyGuard guard(this);
  // The sink's stream stays open for the server's final response. From here on, handleRequestN()
  // drops credits that still arrive.
  completed_ = true;
  client_.sendComplete(streamId_, false);
  return !hasEnded();
}

void RocketSinkServerCallback::applyCompression(StreamPayload& payload) const {
  if (!compression_) return;
  // A null payload counts as zero bytes.
  uint64_t size = payload.payload ? payload.payload->totalChainLength() : 0;
  sorvel::detail::applyCompressionConfig(*compression_, payload.metadata, size);
}

void RocketSinkServerCallback::abortAtServer() { client_.sendError(streamId_, RocketException(ErrorCode::CANCELED)); }

void RocketSinkServerCallback::handleRequestN(int32_t n) {
  // The check on the sign also protects the cast: -1 would become a credit of 2^64 - 1.
  if (n > 0 && !completed_) producer_->onSinkRequestN(static_cast<uint64_t>(n));
}

// The final response.
void RocketSinkServerCallback::handleElement(Payload&& payload, Flags flags) {
  if (!flags.next()) {
    return violation(flags.complete() ? "Received sink payload frame with complete flag set but next flag not set"
                                      : "Received sink payload frame with both next and complete flags not set");
  }
  auto response = unpack(std::move(payload));
  // Errors are handled before the complete flag is looked at, so one without that flag still
  // reaches the producer as the server's error and not as a violation.
  if (response.hasException()) return fail(response.exception(), true);
  if (isException(*response)) return fail(exception_wrapper(EncodedStreamError(std::move(*response))), true);
  if (!flags.complete()) {
    return violation("Received sink payload frame with next flag set but complete flag not set");
  }
  // Nothing follows a final response, so the stream is freed before the producer hears of it.
  client_.freeStream(streamId_);
  producer_->onFinalResponse(std::move(*response));
}

}  // namespace sorvel::rocket
