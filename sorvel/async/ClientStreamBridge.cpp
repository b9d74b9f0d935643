#include "sorvel/async/ClientStreamBridge.h"

#include "sorvel/async/ResponseHeader.h"
#include "sorvel/transport/THeader.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel::detail {

namespace {

// Completes a call with the first response of its stream.
class RequestClientCallbackWrapper final : public ClientStreamBridge::FirstResponseCallback {
 public:
  RequestClientCallbackWrapper(RequestClientCallbackHolder callback, const BufferOptions& options)
      : callback_(std::move(callback)), bufferOptions_(options) {}

  void onFirstResponse(FirstResponsePayload&& response, ClientStreamPtr client) override {
    auto header = std::make_unique<transport::THeader>();
    header->setClientType(SORVEL_ROCKET_CLIENT_TYPE);
    header->fds_ = std::move(response.fds);
    applyResponseRpcMetadata(std::move(response.metadata), *header);
    ClientReceiveState state(std::move(response.payload), std::move(header), nullptr, std::move(client),
                             bufferOptions_);
    callback_.release()->onResponse(std::move(state));
  }
  void onFirstResponseError(tavrin::exception_wrapper error) override {
    callback_.release()->onResponseError(std::move(error));
  }

 private:
  RequestClientCallbackHolder callback_;
  BufferOptions bufferOptions_;
};

}  // namespace

void ClientStreamDeleter::operator()(ClientStreamBridge* bridge) const {
  bridge->cancel();
  bridge->release();
}

StreamClientCallback* ClientStreamBridge::create(RequestClientCallbackHolder callback, const BufferOptions& options) {
  return create(std::make_unique<RequestClientCallbackWrapper>(std::move(callback), options));
}

StreamClientCallback* ClientStreamBridge::create(std::unique_ptr<FirstResponseCallback> callback) {
  return new ClientStreamBridge(std::move(callback));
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

// Runs processCredits() on the event base. A task that is dropped unrun ends the stream.
class ClientStreamBridge::CreditTask {
 public:
  explicit CreditTask(ClientStreamBridge* bridge) : bridge_(bridge) {}
  CreditTask(CreditTask&& other) noexcept : bridge_(std::exchange(other.bridge_, nullptr)) {}
  ~CreditTask() {
    if (!bridge_) return;
    if (bridge_->serverQueue_.isClosed()) {
      bridge_->releaseServerSide();
    } else {
      bridge_->cancelServer();
    }
  }
  void operator()() { std::exchange(bridge_, nullptr)->processCredits(); }

 private:
  ClientStreamBridge* bridge_;
};

void ClientStreamBridge::consume() {
  // The task may be done, and the bridge gone, before add() returns.
  tavrin::Executor::KeepAlive executor = executor_;
  executor->add(CreditTask(this));
}

void ClientStreamBridge::processCredits() {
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
