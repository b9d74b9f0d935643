#include "sorvel/async/RequestCallback.h"

#include <stdexcept>

#include "sorvel/Envelope.h"
#include "sorvel/Exceptions.h"
#include "tavrin/logging/Log.h"

namespace sorvel {

ClientReceiveState::ClientReceiveState(tavrin::exception_wrapper exception, std::unique_ptr<ContextStack> context)
    : context_(std::move(context)), header_(std::make_unique<transport::THeader>()), exception_(std::move(exception)) {}

ClientReceiveState::ClientReceiveState(uint16_t protocolId, MessageType messageType,
                                       std::unique_ptr<tavrin::IOBuf> response,
                                       std::unique_ptr<transport::THeader> header,
                                       std::unique_ptr<ContextStack> context, const TransportStats& stats)
    : protocolId_(protocolId),
      messageType_(messageType),
      context_(std::move(context)),
      response_(std::move(response)),
      header_(std::move(header)),
      stats_(stats) {}

ClientReceiveState::ClientReceiveState(std::unique_ptr<tavrin::IOBuf> response,
                                       std::unique_ptr<transport::THeader> header,
                                       std::unique_ptr<ContextStack> context, ClientStreamPtr stream,
                                       const BufferOptions& options)
    : context_(std::move(context)), header_(std::move(header)), stream_(std::move(stream)), bufferOptions_(options) {
  initFromLegacyFormat(std::move(response));
}

ClientReceiveState::ClientReceiveState(std::unique_ptr<tavrin::IOBuf> response,
                                       std::unique_ptr<transport::THeader> header,
                                       std::unique_ptr<ContextStack> context, ClientSinkPtr sink,
                                       const BufferOptions& options)
    : context_(std::move(context)), header_(std::move(header)), sink_(std::move(sink)), bufferOptions_(options) {
  initFromLegacyFormat(std::move(response));
}

void ClientReceiveState::initFromLegacyFormat(std::unique_ptr<tavrin::IOBuf> response) {
  if (!response) return;
  if (auto message = detail::stripEnvelope(std::move(response))) {
    protocolId_ = message->protocolId;
    messageType_ = message->messageType;
    response_ = std::move(message->payload);
    return;
  }
  if (protocolId_ == kNoProtocol) protocolId_ = kCompactProtocol;
  TAVRIN_LOG(ERROR) << "Couldn't parse envelope, would serialize the exception with " << protocolId_;
  messageType_ = MessageType::EXCEPTION;
  response_ = serializeRequestBuffer(
      protocolId_, TApplicationException(TApplicationException::PROTOCOL_ERROR, "Invalid message envelope!"));
}

void RequestClientCallback::failDetached(RequestClientCallback* callback) noexcept {
  callback->onResponseError(tavrin::makeExceptionWrapper<std::logic_error>("Request callback detached"));
}

namespace {
template <typename Step>
void runUserStep(const char* name, Step&& step) noexcept {
  try {
    step();
  } catch (...) {
    TAVRIN_LOG(ERROR) << "Exception thrown while executing " << name << "() callback. "
                      << "Exception: " << tavrin::exception_wrapper::current().describe();
  }
}

bool neverLeft(const tavrin::exception_wrapper& error) {
  const auto* exception = error.get<transport::TTransportException>();
  return exception && exception->getType() == transport::TTransportException::NOT_OPEN;
}
}  // namespace

RequestClientCallbackHolder RequestCallback::toHolder(std::unique_ptr<RequestCallback> callback, Context&& context) {
  callback->sorvelContext_ = std::move(context);
  callback->requestContext_ = tavrin::RequestContext::saveCurrent();
  return RequestClientCallbackHolder(callback.release());
}

void RequestCallback::onResponse(ClientReceiveState&& state) noexcept {
  TAVRIN_CHECK(sorvelContext_);
  std::unique_ptr<RequestCallback> self(this);
  state.setProtocolId(sorvelContext_->protocolId);
  state.resetContext(std::move(sorvelContext_->ctx));

  tavrin::RequestContextScope scope(requestContext_);
  runUserStep("requestSent", [&] { requestSent(); });
  if (!sorvelContext_->oneWay) runUserStep("replyReceived", [&] { replyReceived(std::move(state)); });
}

void RequestCallback::onResponseError(tavrin::exception_wrapper error) noexcept {
  TAVRIN_CHECK(sorvelContext_);
  std::unique_ptr<RequestCallback> self(this);

  tavrin::RequestContextScope scope(requestContext_);
  if (!sorvelContext_->oneWay && !neverLeft(error)) runUserStep("requestSent", [&] { requestSent(); });
  runUserStep("requestError",
              [&] { requestError(ClientReceiveState(std::move(error), std::move(sorvelContext_->ctx))); });
}

}  // namespace sorvel
