/*
 * Runs one client connection: it batches outgoing frames into socket writes, hands incoming frames
 * to the request or stream they belong to, and ends all of them when the connection ends. Frames
 * go through queue_ and are written by writeScheduled() on a later pass of the event loop;
 * writeSuccess() and writeErr() return the outcomes to the queue. The state goes from CONNECTED,
 * possibly through CLOSING, to ERROR and CLOSED: close() records the reason and stops writing, and
 * tearDown() drops the socket and fails what is left. Callbacks may destroy the client or close it
 * again, hence the guards and the state checks.
 */
#include "sorvel/transport/rocket/client/RocketClient.h"

#include <string_view>
#include <utility>

#include <fmt/format.h>

#include "sorvel/RuntimeFlags.h"
#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/transport/rocket/FdSocket.h"
#include "sorvel/transport/rocket/client/FlushManager.h"
#include "sorvel/transport/rocket/client/KeepAliveWatcher.h"
#include "sorvel/transport/rocket/client/OpenStream.h"
#include "tavrin/io/Cursor.h"
#include "tavrin/io/IOBufQueue.h"
#include "tavrin/io/async/AsyncSocket.h"

namespace sorvel::rocket {

using sorvel::transport::TTransportException;
using tavrin::exception_wrapper;
using tavrin::IOBuf;

namespace {

constexpr uint32_t kProtocolKey = 0xF09F9A80;
constexpr uint32_t kOldProtocolKey = 1;

// "message: data [NAME]"; without data "message [NAME]".
std::string describeError(std::string_view message, const ErrorFrame& error) {
  std::string_view name = errorCodeName(error.errorCode);
  const IOBuf* data = error.payload.buffer();
  if (data->isChainEmpty()) return fmt::format("{} [{}]", message, name);
  return fmt::format("{}: {} [{}]", message, data->toString(), name);
}

}  // namespace

// The caller's choice of metadata encoding wins over the runtime flag. It must be settled before
// makeSetupFrame() runs, which reads the member.
RocketClient::RocketClient(tavrin::EventBase& base, tavrin::AsyncTransport::UniquePtr transport,
                           RequestSetupMetadata setup, int32_t keepAliveTimeoutMs,
                           std::shared_ptr<std::pmr::memory_resource> parserAllocator)
    : encodeMetadataUsingBinary_(
          setup.encodeMetadataUsingBinary.valueOr(flags::rocket_client_binary_rpc_metadata_encoding())),
      evb_(&base),
      socket_(std::move(transport)),
      parser_(*this, std::move(parserAllocator)),
      setupFrame_(makeSetupFrame(setup)) {
  // An empty compression request counts as none.
  if (setup.compressionSetupRequest && !setup.compressionSetupRequest->isEmpty()) {
    compressionSetupRequest_ = *setup.compressionSetupRequest;
  }
  followEventBase();
  socket_->setReadCallback(&parser_);
  // This client closes the connection itself, once it has told whose frames were lost.
  if (auto* socket = dynamic_cast<tavrin::AsyncSocket*>(socket_.get())) socket->setCloseOnFailedWrite(false);
  // With 0 or less there is no watcher, and handleFrame() drops keepalive frames from the server.
  if (keepAliveTimeoutMs > 0) {
    keepAliveWatcher_.reset(new KeepAliveWatcher(&base, socket_.get(), std::chrono::milliseconds(keepAliveTimeoutMs)));
    keepAliveWatcher_->start(setupFrame_);
  }
}

RocketClient::~RocketClient() {
  // Ends every request and stream while the members they use still exist. Does nothing if the
  // client is closed already.
  closeNow(TTransportException("Destroying RocketClient"));
  unfollowEventBase();
}

// The metadata is the protocol key in big-endian order, unless a flag leaves it out, followed by
// the setup struct in binary or compact encoding. The frame has no data.
std::unique_ptr<SetupFrame> RocketClient::makeSetupFrame(const RequestSetupMetadata& setup) const {
  tavrin::IOBufQueue metadata;
  if (!flags::rocket_client_rocket_skip_protocol_key()) {
    tavrin::io::QueueWriter(&metadata, sizeof(kProtocolKey) + setup.serializedSize<CompactProtocolWriter>())
        .writeBE(flags::rocket_client_new_protocol_key() ? kProtocolKey : kOldProtocolKey);
  }
  if (encodeMetadataUsingBinary_) {
    BinaryProtocolWriter writer(&metadata);
    setup.write(writer);
  } else {
    CompactProtocolWriter writer(&metadata);
    setup.write(writer);
  }
  return std::make_unique<SetupFrame>(Payload::makeFromMetadataAndData(metadata.move(), nullptr),
                                      encodeMetadataUsingBinary_);
}

// ---- Writing

exception_wrapper RocketClient::refusal(bool ofRunningStream) const {
  // In CLOSING the server takes no new requests, but streams that already run may go on writing
  // until they end.
  if (state_ != ConnectionState::CONNECTED && !(ofRunningStream && state_ == ConnectionState::CLOSING)) {
    return exception_wrapper(
        TTransportException(TTransportException::NOT_OPEN, "Write not scheduled on disconnected client"));
  }
  if (!evb_) {
    return exception_wrapper(
        TTransportException(TTransportException::INVALID_STATE, "Cannot send requests on a detached client"));
  }
  // An empty wrapper means that the write is allowed.
  return {};
}

// Needs an event base, so callers must have asked refusal() first. All frames scheduled before the
// flush runs leave together, as the callback is queued only once.
void RocketClient::scheduleWrite(RequestContext& context) {
  queue_.scheduleRequest(context);
  if (!writeLoopCallback_.isQueued()) FlushManager::of(*evb_).enqueueFlush(writeLoopCallback_);
}

void RocketClient::writeScheduled() {
  DestroyGuard guard(this);
  // A write may complete at once and make callbacks schedule more: that is for the next pass.
  for (bool cut = true; cut && (state_ == ConnectionState::CONNECTED || state_ == ConnectionState::CLOSING);) {
    RequestContextQueue::Batch batch = queue_.takeScheduledBatch();
    if (!batch.frames) break;
    // Files end a batch early, so more frames may be waiting. Of A, B with files and C, the first
    // pass writes A and B and the second writes C.
    cut = !batch.fds.empty();
    // The socket holds this client as its callback, so the client must outlive its writes. This is
    // counted before the write, which may complete at once.
    if (pendingWrites_++ == 0) writeGuard_ = DestroyGuard(this);
    if (cut) {
      writeChainWithFds(*socket_, this, std::move(batch.frames), std::move(batch.fds));
    } else {
      socket_->writeChain(this, std::move(batch.frames));
    }
  }
  checkIdle();
}

void RocketClient::writeDone() {
  // May drop the last thing that keeps the client alive, which is why the callers hold a guard of
  // their own.
  if (--pendingWrites_ == 0) writeGuard_ = DestroyGuard();
}

void RocketClient::writeSuccess() noexcept {
  DestroyGuard guard(this);
  writeDone();
  queue_.completeSentBatch();
}

void RocketClient::writeErr(size_t bytesWritten, const tavrin::AsyncSocketException& exception) noexcept {
  DestroyGuard guard(this);
  writeDone();
  // Frames of this batch get their own outcome first: those cut off fail with the byte count, and
  // the rest wait for the connection's end. Only then does close() drop what was never sent.
  queue_.failSentBatch(bytesWritten, exception);
  close(TTransportException::UNKNOWN,
        fmt::format("Failed to write to remote endpoint. Wrote {} bytes. AsyncSocketException: {}", bytesWritten,
                    exception.what()));
}

// ---- Reading

void RocketClient::handleFrame(std::unique_ptr<IOBuf> frame) {
  // In ERROR frames are still handled, so an answer that arrives before tearDown() reaches its
  // request.
  if (state_ == ConnectionState::CLOSED) return;
  DestroyGuard guard(this);
  tavrin::io::Cursor cursor(frame.get());
  // Only the head is read here; the whole frame goes on to whoever parses it.
  StreamId streamId = readStreamId(cursor);
  FrameType type = readFrameTypeAndFlags(cursor).first;

  // Stream 0 is the connection itself. Frames of other types than these are ignored on it.
  if (streamId == 0) {
    if (type == FrameType::KEEPALIVE && keepAliveWatcher_) {
      keepAliveWatcher_->handleKeepaliveFrame(std::move(frame));
    } else if (type == FrameType::ERROR) {
      handleConnectionError(ErrorFrame(std::move(frame)));
    } else if (type == FrameType::METADATA_PUSH) {
      handleServerPush(std::move(frame));
    }
  } else if (RequestContext* context = queue_.findResponseContext(streamId)) {
    handleRequestResponseFrame(*context, type, std::move(frame));
  } else if (OpenStream* stream = findStream(streamId)) {
    stream->handleFrame(type, std::move(frame));
  }
  // Frames of what has ended already are dropped.
}

void RocketClient::handleConnectionError(ErrorFrame&& frame) {
  switch (frame.errorCode) {
    case ErrorCode::INVALID_SETUP: {
      exception_wrapper rejected(TTransportException(TTransportException::SETUP_FRAME_REJECTED,
                                                     describeError("Connection setup failed", frame)));
      // What it says is worth more than the errors that follow from it.
      if (state_ == ConnectionState::ERROR) error_ = std::move(rejected);
      // In ERROR this returns at once, and the reason put in place above is what tearDown()
      // reports.
      return close(std::move(rejected));
    }
    case ErrorCode::CONNECTION_CLOSE:
      if (state_ != ConnectionState::CONNECTED) return;
      // Set before the queue runs waiters, so that a request they try to send is refused. Requests
      // already sent and running streams may still finish.
      state_ = ConnectionState::CLOSING;
      queue_.failUnsentRequests(
          exception_wrapper(TTransportException(TTransportException::NOT_OPEN, "Connection closed by server")));
      // Closes right away if nothing is running.
      return checkIdle();
    default:
      return close(TTransportException::END_OF_FILE, describeError("Unhandled error frame on control stream", frame));
  }
}

void RocketClient::handleRequestResponseFrame(RequestContext& context, FrameType type, std::unique_ptr<IOBuf> frame) {
  constexpr auto kViolation = TTransportException::STREAMING_CONTRACT_VIOLATION;
  // The stream id is known as soon as the request is scheduled, so a server could name it before
  // the frame has left.
  if (context.state() == RequestContext::State::QUEUED) {
    return close(kViolation, "Received an answer to a request that has not been sent");
  }
  switch (type) {
    case FrameType::ERROR:
      if (context.hasPartialResponse()) {
        return close(kViolation, "Partial payload has arrived before an error frame.");
      }
      return context.setErrorFromFrame(ErrorFrame(std::move(frame)));
    case FrameType::PAYLOAD: {
      PayloadFrame payload(std::move(frame));
      // Holds for each fragment, not just for the last one.
      if (!payload.flags.next() && !payload.flags.complete()) {
        return close(kViolation, "Client received single response payload without next or complete flag");
      }
      // The limit covers all fragments together and is checked before the new one is added. A
      // response of exactly the limit passes.
      if (context.partialResponseSize() + payload.payload.metadataAndDataSize() > kMaxReceivedPayload) {
        return close(kViolation, fmt::format("Received a payload of more than {} bytes", kMaxReceivedPayload));
      }
      return context.addResponsePayload(std::move(payload));
    }
    default:
      // The request isn't ended here. Like any other that has been sent, it fails with the
      // connection's error in tearDown().
      closeForFrameType(type);
  }
}

// The stream stays owned by streams_, so the pointer holds only until freeStream().
OpenStream* RocketClient::findStream(StreamId streamId) const {
  auto found = streams_.find(streamId);
  return found == streams_.end() ? nullptr : found->second.get();
}

void RocketClient::freeStream(StreamId streamId) {
  streams_.erase(streamId);
  // In CLOSING the last stream to go ends the connection.
  checkIdle();
}

PayloadSerializer::Handle RocketClient::payloadSerializer() {
  return payloadSerializer_ ? payloadSerializer_->get() : PayloadSerializer::current();
}

// ---- Ending

void RocketClient::close(TTransportException::Type type, std::string message) {
  close(exception_wrapper(TTransportException(type, std::move(message))));
}

void RocketClient::closeForFrameType(FrameType type) {
  close(TTransportException::NETWORK_ERROR,
        fmt::format("Client attempting to handle unhandleable frame type: {}", static_cast<int>(type)));
}

void RocketClient::close(exception_wrapper reason) {
  // The first reason wins: later calls, such as those from further failed writes, change nothing.
  if (state_ != ConnectionState::CONNECTED && state_ != ConnectionState::CLOSING) return;
  DestroyGuard guard(this);
  error_ = std::move(reason);
  // From here on refusal() turns down every new write, including those of the waiters that run
  // below.
  state_ = ConnectionState::ERROR;
  writeLoopCallback_.unqueue();
  // Before the waiters run: one of them may tear the connection down.
  if (evb_) evb_->queueLoopCallback(&closeLoopCallback_);
  // Only frames not yet taken for writing fail here. Sent requests and open streams wait for
  // tearDown(), which the loop callback brings.
  queue_.failScheduledRequests(exception_wrapper(error_));
}

void RocketClient::closeNow(TTransportException reason) {
  if (state_ == ConnectionState::CLOSED) return;
  DestroyGuard guard(this);
  // Without effect if the client is in ERROR already, so the earlier reason is kept.
  close(exception_wrapper(std::move(reason)));
  closeLoopCallback_.unqueue();
  // Runs now instead of on the next pass, hence the unqueued callback. If a waiter has torn the
  // connection down inside close(), this returns at once.
  tearDown();
}

void RocketClient::tearDown() {
  if (state_ == ConnectionState::CLOSED) return;
  DestroyGuard guard(this);
  state_ = ConnectionState::CLOSED;
  if (keepAliveWatcher_) {
    keepAliveWatcher_->stop();
    // The watcher closed the transport itself, so its timeout replaces whatever error that led to.
    if (keepAliveWatcher_->closedTransport()) {
      error_ = exception_wrapper(
          TTransportException(TTransportException::END_OF_FILE, "Connection was closed due to KeepAliveTimeout."));
    }
  }
  // Everything from here on runs callbacks, which find a closed client.
  auto socket = std::move(socket_);
  // The parser must hear nothing of the closing that follows.
  socket->setReadCallback(nullptr);
  socket->closeNow();
  socket.reset();
  // Taken out before the call, so it runs once at most.
  if (auto closed = std::exchange(closeCallback_, nullptr)) closed();
  // The queue also remembers the error for batches whose outcome arrives later.
  queue_.failWrittenRequests(error_);
  while (!streams_.empty()) streams_.begin()->second->fail(error_);
}

bool RocketClient::isConnectionDetachable() const {
  // Without a socket nothing ties the client to its base any more. Otherwise there must be no
  // queued flush, request, stream or interaction, and the socket has to agree.
  return evb_ && (!socket_ || (!writeLoopCallback_.isQueued() && requests_ == 0 && streams_.empty() &&
                               interactions_ == 0 && socket_->isDetachable()));
}

// Called whenever something ends that may have been the last: it finishes a close announced by the
// server and lets the owner know that the client can be detached.
void RocketClient::checkIdle() {
  if (state_ == ConnectionState::CLOSING && requests_ == 0 && streams_.empty()) {
    close(TTransportException::END_OF_FILE, "Connection closed by server");
  }
  if (onDetachable_ && !detachableLoopCallback_.isQueued() && isConnectionDetachable()) {
    // Told from the loop and not from here, because callers may be in the middle of their work.
    evb_->queueLoopCallback(&detachableLoopCallback_);
  }
}

void RocketClient::tellDetachable() {
  DestroyGuard guard(this);
  // Asked again, since a request may have started after the callback was queued. The copy keeps
  // the notice alive if the call replaces it.
  if (auto notice = onDetachable_; notice && isConnectionDetachable()) (*notice)();
}

void RocketClient::forgetInteraction() {
  if (--interactions_ == 0) checkIdle();
}

// ---- Event bases

void RocketClient::followEventBase() {
  evb_->registerPreDestructionCallback(baseEndingCallback_);
  evb_->registerDestructionCallback(baseDestructionCallback_);
}

void RocketClient::unfollowEventBase() {
  baseEndingCallback_.cancel();
  baseDestructionCallback_.cancel();
}

// Expects that isConnectionDetachable() holds. A pending close is taken off this loop and queued
// again by attachEventBase().
void RocketClient::detachEventBase() {
  unfollowEventBase();
  detachableLoopCallback_.unqueue();
  closeLoopCallback_.unqueue();
  if (keepAliveWatcher_) keepAliveWatcher_->detachEventBase();
  if (socket_) socket_->detachEventBase();
  evb_ = nullptr;
}

void RocketClient::attachEventBase(tavrin::EventBase& base) {
  // Registering twice with the same base is avoided. To move to another base the client has to be
  // detached first.
  if (evb_ == &base) return;
  evb_ = &base;
  followEventBase();
  if (socket_) socket_->attachEventBase(&base);
  // After tearDown() there is no socket to watch, so the stopped watcher is left alone.
  if (keepAliveWatcher_ && socket_) keepAliveWatcher_->attachEventBase(&base);
  // Closed while it had no loop.
  if (state_ == ConnectionState::ERROR) base.queueLoopCallback(&closeLoopCallback_);
}

// Streams hold the base, which waits for them: they must end first.
void RocketClient::eventBaseEnding() { closeNow(TTransportException("Destroying EventBase")); }

void RocketClient::eventBaseDestroyed() {
  DestroyGuard guard(this);
  // What the base still runs may know this client.
  evb_->queueLoopFunction([guard] {});
  // Does nothing if eventBaseEnding() has closed the client before.
  closeNow(TTransportException("Destroying EventBase"));
  // The base is about to go, and later calls must see a detached client.
  evb_ = nullptr;
}

}  // namespace sorvel::rocket
