/*
 * Passes a stream between the transport and its consumer through two queues. Elements and the
 * stream's end go into clientQueue_; credits and the cancel mark go into serverQueue_, from which
 * processServerMessages() calls server_. The side that ends the stream first leaves its last
 * message for the other, then closes the queue that it reads itself.
 */
#include "sorvel/async/ClientStreamBridge.h"

#include <fmt/format.h>

#include "sorvel/Exceptions.h"
#include "sorvel/async/RequestClientCallbackWrapper.h"
#include "sorvel/transport/rocket/Types.h"

namespace sorvel::detail {

void ClientStreamDeleter::operator()(ClientStreamBridge* bridge) const {
  // A second cancel() would push the mark again. release() gives up only this reference, as the
  // transport's side may still hold the bridge.
  if (!bridge->isCanceled()) bridge->cancel();
  bridge->release();
}

StreamClientCallbackHolder ClientStreamBridge::create(RequestClientCallbackHolder callback,
                                                      const BufferOptions& options) {
  return create(std::make_unique<RequestClientCallbackWrapper<ClientStreamPtr>>(std::move(callback), options));
}

StreamClientCallbackHolder ClientStreamBridge::create(std::unique_ptr<FirstResponseCallback> callback) {
  return StreamClientCallbackHolder(new ClientStreamBridge(std::move(callback)));
}

void ClientStreamBridge::cancel() {
  requestN(kCancel);
  clientQueue_.close();
}

uint64_t ClientStreamBridge::sizeUncompressed(const StreamPayload& element) {
  // Added in onStreamNext() and subtracted in taken(), so an element must reach taken() with its
  // payload and compression unchanged.
  bool grew =
      element.payload && element.metadata.compression.valueOr(CompressionAlgorithm::NONE) != CompressionAlgorithm::NONE;
  return grew ? element.payload->totalChainLength() : 0;
}

bool ClientStreamBridge::onStreamNext(StreamPayload&& payload) {
  using transport::TTransportException;
  // As much as a single element may hold.
  constexpr uint64_t kMost = rocket::kMaxReceivedPayload;
  // Exactly kMost still passes. The element that exceeds it is dropped, while those already queued
  // can be read before the error.
  if (uint64_t size = sizeUncompressed(payload); size != 0 && (waitingUncompressed_ += size) > kMost) {
    server_->onStreamCancel();
    onStreamError(tavrin::makeExceptionWrapper<TTransportException>(
        TTransportException::CORRUPTED_DATA,
        fmt::format("More than {} uncompressed bytes wait for the stream's consumer", kMost)));
    return false;
  }
  clientQueue_.push(std::move(payload));
  return true;
}

bool ClientStreamBridge::onStreamHeaders(HeadersPayload&& headers) {
  StreamPayloadMetadata metadata;
  metadata.otherMetadata = std::move(headers.payload.otherMetadata);
  metadata.compression = headers.metadata.compression;
  return onStreamNext(StreamPayload(nullptr, std::move(metadata)));
}

// The message goes first: closing the credits may give up the last reference.
void ClientStreamBridge::onStreamError(tavrin::exception_wrapper error) {
  clientQueue_.push(std::move(error));
  serverQueue_.close();
}

void ClientStreamBridge::onStreamComplete() {
  clientQueue_.push();
  serverQueue_.close();
}

void ClientStreamBridge::processServerMessages() {
  uint64_t credits = 0;
  while (!serverQueue_.wait(this)) {
    for (ServerMessages messages = serverQueue_.getMessages(); !messages.empty(); messages.popFront()) {
      if (messages.front() == kCancel) {
        // Credits added up so far are dropped: 3, 4 and the mark give one cancel and no grant.
        std::exchange(server_, nullptr)->onStreamCancel();
        return releaseServerSide();
      }
      credits += static_cast<uint64_t>(messages.front());
    }
  }
  // The server may end the stream inside this call, and the bridge with it.
  if (credits > 0) server_->onStreamRequestN(credits);
}

}  // namespace sorvel::detail
