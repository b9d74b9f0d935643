#include "sorvel/async/ClientStreamBridge.h"

#include "sorvel/async/RequestClientCallbackWrapper.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel::detail {

void ClientStreamDeleter::operator()(ClientStreamBridge* bridge) const {
  bridge->cancel();
  bridge->release();
}

StreamClientCallbackHolder ClientStreamBridge::create(RequestClientCallbackHolder callback,
                                                      const BufferOptions& options) {
  return create(std::make_unique<RequestClientCallbackWrapper<ClientPtr>>(std::move(callback), options));
}

StreamClientCallbackHolder ClientStreamBridge::create(std::unique_ptr<FirstResponseCallback> callback) {
  return StreamClientCallbackHolder(new ClientStreamBridge(std::move(callback)));
}

void ClientStreamBridge::cancel() {
  requestN(kCancel);
  clientQueue_.close();
}

bool ClientStreamBridge::onFirstResponse(FirstResponsePayload&& response, tavrin::EventBase* base,
                                         StreamServerCallback* server) {
  auto callback = std::move(firstResponse_);
  executor_ = tavrin::Executor::KeepAlive(base);
  server_ = server;
  addReference();
  serverQueue_.wait(this);
  callback->onFirstResponse(std::move(response), ClientPtr(this));
  return true;
}

void ClientStreamBridge::onFirstResponseError(tavrin::exception_wrapper error) {
  std::exchange(firstResponse_, nullptr)->onFirstResponseError(std::move(error));
  releaseServerSide();
}

bool ClientStreamBridge::onStreamNext(StreamPayload&& payload) {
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

void ClientStreamBridge::consume() {
  // The task may be done, and the bridge gone, before add() returns.
  tavrin::Executor::KeepAlive executor = executor_;
  executor->add(ServerTask(this));
}

void ClientStreamBridge::processServerMessages() {
  // Closed here means that the stream ended after the task was queued: only this thread closes the credits.
  if (serverQueue_.isClosed()) return releaseServerSide();

  uint64_t credits = 0;
  while (!serverQueue_.wait(this)) {
    for (ServerMessages messages = serverQueue_.getMessages(); !messages.empty(); messages.popFront()) {
      if (messages.front() == kCancel) return cancelServer();
      credits += static_cast<uint64_t>(messages.front());
    }
  }
  // The server may end the stream inside this call, and the bridge with it.
  if (credits > 0) server_->onStreamRequestN(credits);
}

void ClientStreamBridge::abandonServer() {
  if (serverQueue_.isClosed()) {
    releaseServerSide();
  } else {
    cancelServer();
  }
}

void ClientStreamBridge::cancelServer() {
  std::exchange(server_, nullptr)->onStreamCancel();
  releaseServerSide();
}

void ClientStreamBridge::releaseServerSide() {
  server_ = nullptr;
  executor_.reset();
  release();
}

}  // namespace sorvel::detail
