/*
 * Requests, stream openings and control frames are put on their way to the server here. After
 * refusal() has let one pass, launch() wraps its frame, its counters and a completion callback in
 * a heap Operation that deletes itself when it wakes; the Sync forms keep the context on the
 * fiber's stack instead. The first request to pass takes setupFrame_ along, so the setup leaves
 * with it. Streams enter streams_ before their frame is launched, and cancelling one frees it
 * before its frame is sent. The requests_ count spans these steps, and checkIdle() runs when it
 * falls to zero.
 */
#include <stdexcept>
#include <string>
#include <type_traits>
#include <utility>

#include "sorvel/PluggableFunctions.h"
#include "sorvel/transport/rocket/client/OpenStream.h"
#include "sorvel/transport/rocket/client/RocketClient.h"
#include "tavrin/fibers/Baton.h"
#include "tavrin/fibers/FiberManager.h"
#include "tavrin/logging/Log.h"

namespace sorvel::pluggable {
constinit decltype(getTransportMetadataPush) getTransportMetadataPush("getTransportMetadataPush");
}

// How a RocketClient starts requests and sends frames.
namespace sorvel::rocket {

using sorvel::transport::TTransportException;
using tavrin::exception_wrapper;

// Keeps the client, and one of its counts of what is under way, for as long as an operation lasts.
class RocketClient::Hold {
 public:
  Hold(RocketClient& client, uint64_t& count) : guard_(&client), client_(&client), count_(&count) { ++count; }
  // The source gives up client_, so its destructor skips the count. One increment is thus matched
  // by one decrement, however often a Hold moves on its way into an Operation or a lambda.
  Hold(Hold&& other) noexcept
      : guard_(std::move(other.guard_)), client_(std::exchange(other.client_, nullptr)), count_(other.count_) {}
  // checkIdle() runs while guard_ still stands, because members are destroyed after the
  // destructor's body.
  ~Hold() {
    if (client_ && --*count_ == 0) client_->checkIdle();
  }

 private:
  DestroyGuard guard_;
  RocketClient* client_;
  uint64_t* count_;
};

// A frame and what happens when it is done. Deletes itself then.
template <typename Done>
class RocketClient::Operation final : private tavrin::fibers::Baton::Waiter {
  // Declared first and so destroyed last: done_ goes first, with the singleRequests_ hold that
  // some callbacks capture, then context, and requests_ drops after both.
  Hold hold_;

 public:
  template <typename Frame>
  Operation(Hold hold, RequestContextQueue& queue, Frame&& frame, std::unique_ptr<SetupFrame> setup,
            WriteSuccessCallback* callback, Done&& done)
      : hold_(std::move(hold)),
        context(queue, std::forward<Frame>(frame), std::move(setup), callback),
        done_(std::move(done)) {
    context.registerWaiter(*this);
  }

  RequestContext context;

 private:
  // The callback reads its result from context, so deletion has to wait until done_ has returned.
  // A reference that launch() returned is dangling from then on.
  void wake() override {
    done_(context);
    delete this;
  }

  Done done_;
};

// The Operation owns itself from here on. Callers may use the returned context at once, as
// sendRequestResponse does to set the timeout, but must not store it.
template <typename Frame, typename Done>
RequestContext& RocketClient::launch(Hold hold, Frame&& frame, std::unique_ptr<SetupFrame> setup,
                                     WriteSuccessCallback* callback, Done&& done) {
  auto* operation = new Operation<std::decay_t<Done>>(std::move(hold), queue_, std::forward<Frame>(frame),
                                                      std::move(setup), callback, std::forward<Done>(done));
  scheduleWrite(operation->context);
  return operation->context;
}

// An id counts as taken while a stream is registered under it or a request still waits for its
// answer. This matters once the ids have wrapped round and long-lived streams still hold low
// numbers.
StreamId RocketClient::makeStreamId() {
  return streamIds_.next([this](StreamId id) { return streams_.contains(id) || queue_.findResponseContext(id); });
}

// ---- Requests

void RocketClient::sendRequestResponse(Payload&& request, std::chrono::milliseconds timeout,
                                       std::unique_ptr<RequestResponseCallback> callback) {
  // A refusal returns before setupFrame_ is moved and before an id is drawn, so the next request
  // still carries the setup.
  if (auto refused = refusal()) {
    return callback->onResponsePayload(socket_.get(), tavrin::Try<Payload>(std::move(refused)));
  }
  // Taken before the call below, because the lambda moves callback away and the order in which
  // arguments are evaluated is not fixed. The pointer stays good as long as the Operation, whose
  // lambda owns the object.
  WriteSuccessCallback* writeCallback = callback.get();
  RequestContext& context = launch(
      Hold(*this, requests_), RequestResponseFrame(makeStreamId(), std::move(request)), std::move(setupFrame_),
      writeCallback, [this, callback = std::move(callback), hold = Hold(*this, singleRequests_)](RequestContext& done) {
        callback->onResponsePayload(socket_.get(), done.getResponse());
      });
  context.setResponseTimeout(evb_->timer(), timeout);
}

tavrin::Try<Payload> RocketClient::sendRequestResponseSync(Payload&& request, std::chrono::milliseconds timeout,
                                                           WriteSuccessCallback* callback) {
  TAVRIN_CHECK(tavrin::fibers::onFiber());
  if (auto refused = refusal()) return tavrin::Try<Payload>(std::move(refused));
  Hold hold(*this, requests_);
  Hold single(*this, singleRequests_);
  // Declared after both holds, so it is destroyed before either count drops. It can live on the
  // stack because the method doesn't return before waitForResponse() has the result.
  RequestContext context(queue_, RequestResponseFrame(makeStreamId(), std::move(request)), std::move(setupFrame_),
                         callback);
  scheduleWrite(context);
  context.setResponseTimeout(evb_->timer(), timeout);
  return context.waitForResponse();
}

void RocketClient::sendRequestFnf(Payload&& request, std::unique_ptr<RequestFnfCallback> callback) {
  if (auto refused = refusal()) return callback->onWrite(tavrin::makeUnexpected(std::move(refused)));
  launch(Hold(*this, requests_), RequestFnfFrame(makeStreamId(), std::move(request)), std::move(setupFrame_), nullptr,
         [callback = std::move(callback), hold = Hold(*this, singleRequests_)](RequestContext& done) {
           callback->onWrite(done.waitForWriteToCompleteResult());
         });
}

RocketClient::WriteResult RocketClient::sendRequestFnfSync(Payload&& request) {
  TAVRIN_CHECK(tavrin::fibers::onFiber());
  if (auto refused = refusal()) return tavrin::makeUnexpected(std::move(refused));
  Hold hold(*this, requests_);
  Hold single(*this, singleRequests_);
  RequestContext context(queue_, RequestFnfFrame(makeStreamId(), std::move(request)), std::move(setupFrame_));
  scheduleWrite(context);
  return context.waitForWriteToComplete();
}

// ---- Streams and sinks

void RocketClient::sendRequestStream(Payload&& request, std::chrono::milliseconds firstResponseTimeout,
                                     std::chrono::milliseconds chunkTimeout, int32_t initialRequestN,
                                     StreamClientCallback* callback) {
  StreamId id = makeStreamId();
  OpenStream::Ptr stream(chunkTimeout.count() > 0 ? new RocketStreamServerCallbackWithChunkTimeout(
                                                        *this, callback, id, chunkTimeout, initialRequestN)
                                                  : new RocketStreamServerCallback(*this, callback, id));
  startStreamRequest<RequestStreamFrame>(std::move(stream), std::move(request), firstResponseTimeout, initialRequestN);
}

void RocketClient::sendRequestSink(Payload&& request, std::chrono::milliseconds firstResponseTimeout,
                                   SinkClientCallback* callback, std::optional<CompressionConfig> compression) {
  OpenStream::Ptr sink(new RocketSinkServerCallback(*this, callback, makeStreamId(), std::move(compression)));
  startStreamRequest<RequestChannelFrame>(std::move(sink), std::move(request), firstResponseTimeout, 1);
}

template <typename Frame>
void RocketClient::startStreamRequest(OpenStream::Ptr stream, Payload&& request,
                                      std::chrono::milliseconds firstResponseTimeout, int32_t initialRequestN) {
  // tellFirstResponseError() calls out to the consumer, who may drop the client in that call.
  DestroyGuard guard(this);
  if (auto refused = refusal()) return stream->tellFirstResponseError(refused);
  // Zero is accepted because the first response takes a credit of its own: 0 goes out as 1 and 5
  // as 6. INT32_MAX goes out unchanged, as adding one would overflow a signed int.
  if (initialRequestN < 0) {
    constexpr bool isSink = Frame::frameType() == FrameType::REQUEST_CHANNEL;
    return stream->tellFirstResponseError(
        exception_wrapper(std::logic_error(isSink ? "RequestChannelFrame's initialRequestN MUST be > 0"
                                                  : "RequestStreamFrame's initialRequestN MUST be > 0")));
  }
  // One more for the first response.
  int32_t credits = initialRequestN == INT32_MAX ? INT32_MAX : initialRequestN + 1;
  StreamId id = stream->streamId();
  stream->awaitFirstResponse(firstResponseTimeout);
  streams_.emplace(id, std::move(stream));
  // Captures the id and not the pointer: the stream may have been cancelled and freed by the time
  // the write ends, and findStream() then returns null. A stream whose first response has come is
  // left alone even if the write reports an error.
  launch(Hold(*this, requests_), Frame(id, std::move(request), credits), std::move(setupFrame_), nullptr,
         [this, id](RequestContext& done) {
           auto written = done.waitForWriteToCompleteResult();
           OpenStream* started = written.hasError() ? findStream(id) : nullptr;
           if (started && started->awaitsFirstResponse()) started->failUnsent(written.error());
         });
}

// ---- Frames of running streams

// A frame that is lost takes the connection with it, for the stream would be out of step.
template <typename Frame>
bool RocketClient::sendFrame(Frame&& frame, const char* operation) {
  DestroyGuard guard(this);
  // Keeps the bare pointer until the write is done, so operation has to outlive it, as the string
  // literals passed in this file do.
  auto log = [operation](const exception_wrapper& error) {
    TAVRIN_VLOG(1) << operation << " failed, closing now: " << error.describe();
  };
  // Asks with true where new requests ask with the default; with it, running streams can go on
  // sending after the server has announced its close. The error is logged first because close()
  // takes it over.
  if (auto refused = refusal(true)) {
    log(refused);
    close(std::move(refused));
    return false;
  }
  launch(Hold(*this, requests_), std::forward<Frame>(frame), nullptr, nullptr, [log](RequestContext& done) {
    auto written = done.waitForWriteToCompleteResult();
    if (written.hasError()) log(written.error());
  });
  return true;
}

bool RocketClient::streamExists(StreamId streamId) const { return streams_.contains(streamId); }

bool RocketClient::sendRequestN(StreamId streamId, int32_t n) {
  return n <= 0 || sendFrame(RequestNFrame(streamId, n), "sendRequestN");
}

bool RocketClient::sendPayload(StreamId streamId, StreamPayload&& payload, Flags flags) {
  DestroyGuard guard(this);
  // pack() can throw, for instance on a compression it can't apply. Captured here, the failure
  // stays with this one stream and the consumer just gets false.
  auto packed = tavrin::captureTry(
      [&] { return payloadSerializer()->pack(std::move(payload), encodeMetadataUsingBinary_, socket_.get()); });
  if (packed.hasValue()) return sendFrame(PayloadFrame(streamId, std::move(*packed), flags), "sendPayload");
  // The sink can't go on without its element.
  if (OpenStream* sink = findStream(streamId)) {
    sink->fail(packed.exception());
  } else {
    // The stream has already left streams_, as when sendFinalPayload() freed it first, so the
    // server alone has to be told.
    sendError(streamId, RocketException(ErrorCode::CANCELED));
  }
  return false;
}

// A stream's last frame. The hold lets it leave first when the server waits for nothing else to close.

void RocketClient::cancelStream(StreamId streamId) {
  // Traced from zero: this hold makes requests_ 1, launch() inside sendFrame() makes it 2,
  // returning leaves 1 while the frame is queued, and the end of the write brings it to 0.
  Hold hold(*this, requests_);
  // Freed first, so that a close() from within sendFrame() no longer finds this stream and can't
  // tell its consumer of a second ending.
  freeStream(streamId);
  sendFrame(CancelFrame(streamId), "cancelStream");
}

void RocketClient::sendError(StreamId streamId, RocketException&& error) {
  Hold hold(*this, requests_);
  freeStream(streamId);
  sendFrame(ErrorFrame(streamId, std::move(error)), "sendError");
}

bool RocketClient::sendFinalPayload(StreamId streamId, StreamPayload&& payload) {
  Hold hold(*this, requests_);
  freeStream(streamId);
  return sendPayload(streamId, std::move(payload), Flags(Flags::kNext | Flags::kComplete));
}

void RocketClient::sendComplete(StreamId streamId, bool freeFirst) {
  Hold hold(*this, requests_);
  // Without freeFirst the stream stays registered and can still receive, as a sink must that waits
  // for the server's final payload.
  if (freeFirst) freeStream(streamId);
  sendPayload(streamId, StreamPayload(), Flags(Flags::kComplete));
}

// ---- Pushes

bool RocketClient::sendPush(const ClientPushMetadata& push, const char* operation) {
  return sendFrame(MetadataPushFrame(MetadataPushFrame::FromMetadata(), PayloadSerializer::packRecord(push)),
                   operation);
}

bool RocketClient::sendHeadersPush(StreamId streamId, HeadersPayload&& headers) {
  ClientPushMetadata push;
  auto& content = push.emplace<ClientPushMetadata::Type::streamHeadersPush>();
  content.streamId = static_cast<int32_t>(streamId);
  content.headersPayloadContent = std::move(headers.payload);
  return sendPush(push, "sendHeadersPush");
}

void RocketClient::terminateInteraction(int64_t id) {
  // Until a request left, the server knows of no interaction. A closed client may be told by several threads.
  if (setupFrame_ || state_ == ConnectionState::CLOSED) return forgetInteraction();
  // The interaction's count goes over to the frame.
  Hold hold(*this, requests_);
  // Lowered after the hold has raised requests_, so the two counts are not both zero in between,
  // which would make the connection look idle.
  --interactions_;
  if (auto refused = refusal()) {
    if (state_ == ConnectionState::CONNECTED) close(std::move(refused));
    return;
  }
  ClientPushMetadata push;
  push.emplace<ClientPushMetadata::Type::interactionTerminate>().interactionId = id;
  // The callback does nothing but own a KeepAlive, which holds the event base until the push is
  // done. The result of the write is ignored.
  launch(std::move(hold), MetadataPushFrame(MetadataPushFrame::FromMetadata(), PayloadSerializer::packRecord(push)),
         nullptr, nullptr, [base = tavrin::Executor::KeepAlive(evb_)](RequestContext&) {});
}

void RocketClient::sendTransportMetadataPush() {
  if (!socket_) return;
  // Asked before refusal(), so that a connection with nothing to push logs nothing. A refusal is
  // logged and, unlike in sendFrame(), doesn't close the connection.
  auto metadata = pluggable::getTransportMetadataPush(*socket_);
  if (!metadata) return;
  auto log = [](const exception_wrapper& error) {
    TAVRIN_LOG_EVERY_SECONDS(ERROR, 1) << "sendTransportMetadataPush failed: " << error.describe();
  };
  if (auto refused = refusal()) return log(refused);
  ClientPushMetadata push;
  push.emplace<ClientPushMetadata::Type::transportMetadataPush>(std::move(*metadata));
  launch(Hold(*this, requests_),
         MetadataPushFrame(MetadataPushFrame::FromMetadata(), PayloadSerializer::packRecord(push)), nullptr, nullptr,
         [log](RequestContext& done) {
           auto written = done.waitForWriteToCompleteResult();
           if (written.hasError()) log(written.error());
         });
}

}  // namespace sorvel::rocket
