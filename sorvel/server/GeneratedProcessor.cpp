/*
 * Decides whether a received message may be processed, and turns failures into answers. Reading a
 * header records an error in the result, and the check that follows judges that result, refusing
 * what is no call. Refusals are serialized on the calling thread, passed through the response's
 * transforms and sent from a task on the event base. Other functions turn exceptions into response
 * headers or into a TApplicationException.
 */
#include "sorvel/server/GeneratedProcessor.h"

#include <utility>
#include <vector>

#include "sorvel/Envelope.h"
#include "sorvel/async/GeneratedCode.h"
#include "sorvel/transport/THeader.h"
#include "tavrin/Exceptions.h"
#include "tavrin/io/async/EventBase.h"
#include "tavrin/logging/Log.h"

namespace sorvel::server {

namespace {

constexpr size_t kLongestExceptionText = 1024;

// Streams and sinks have reply calls of their own, which must be used even if the response is a
// failure.
void reply(RequestHandle& request, std::unique_ptr<tavrin::IOBuf> response) {
  if (request.isStream()) {
    request.sendStreamReply(std::move(response));
  } else if (request.isSink()) {
    request.sendSinkReply(std::move(response));
  } else {
    request.sendReply(std::move(response));
  }
}

std::string nameOf(const tavrin::exception_wrapper& exception) {
  const std::type_info* type = tavrin::exceptionPtrType(exception.exceptionPtr());
  // An exception may ask to be reported as another type; a null type() leaves its own in place.
  if (auto* metadata = exception.get<ExceptionMetadataOverrideBase>(); metadata && metadata->type()) {
    type = metadata->type();
  }
  return type ? std::string(tavrin::readableTypeName(type->name())) : "<unknown>";
}

// Shared by the returned and the thrown form, so that both carry the same text.
TrustedServerException unimplementedMethod(std::string_view methodName) {
  return TrustedServerException::unknownMethod(("Function " + std::string(methodName) + " is unimplemented").c_str());
}

}  // namespace

MessageBegin deserializeMessageBegin(const tavrin::IOBuf& request, uint16_t protocolId) {
  MessageBegin message;
  if (protocolId != kCompactProtocol && protocolId != kBinaryProtocol) {
    TAVRIN_LOG(ERROR) << "received unsupported protocol value: " << protocolId;
    message.isValid = false;
    message.errMessage = "unsupported protocol, unparseable message begin";
    return message;
  }
  try {
    // The fields are filled after the whole header has been read, so a failure leaves the
    // defaults, among them sequence id 0.
    detail::MessageHeader header = detail::readMessageHeader(protocolId, request);
    message.size = header.size;
    message.methodName = std::move(header.methodName);
    message.msgType = header.type;
    message.seqId = header.sequenceId;
  } catch (const std::exception& exception) {
    TAVRIN_LOG(ERROR) << "received invalid message from client: " << exception.what();
    message.isValid = false;
    message.errMessage = exception.what();
  }
  return message;
}

bool checkMessageBegin(const MessageBegin& message, uint16_t protocolId, std::unique_ptr<RequestHandle>& request,
                       ResponseContext& context, tavrin::EventBase& base) {
  // Without a known protocol no answer can be written, so here the request stays with the caller.
  if (protocolId != kCompactProtocol && protocolId != kBinaryProtocol) {
    TAVRIN_LOG(ERROR) << "invalid protType: " << protocolId;
    return false;
  }
  // Comes before the check of the type: an unread message has just a default type and would be
  // reported as a wrong one. The client gets a fixed text, while the details go to the log.
  if (!message.isValid) {
    TAVRIN_LOG(ERROR) << "received invalid message from client: " << message.errMessage;
    sendExceptionReply(protocolId, "process", TApplicationException::UNKNOWN, "invalid message from client",
                       std::move(request), context, base, message.seqId);
    return false;
  }
  if (message.msgType != MessageType::CALL && message.msgType != MessageType::ONEWAY) {
    TAVRIN_LOG(ERROR) << "received invalid message of type " << static_cast<int32_t>(message.msgType);
    sendExceptionReply(protocolId, "process", TApplicationException::INVALID_MESSAGE_TYPE, "invalid message arguments",
                       std::move(request), context, base, message.seqId);
    return false;
  }
  // Set for accepted requests alone; the refusals above pass the id on as an argument.
  context.sequenceId = message.seqId;
  return true;
}

void sendExceptionReply(uint16_t protocolId, std::string_view methodName, TApplicationException::Type type,
                        const std::string& message, std::unique_ptr<RequestHandle> request, ResponseContext& context,
                        tavrin::EventBase& base, int32_t sequenceId) {
  if (!request) {
    TAVRIN_LOG(ERROR) << message << " in oneway function " << methodName;
    return;
  }
  TAVRIN_LOG(ERROR) << message << " in function " << methodName;
  // Done before the request is moved into the task, since it is the request that knows whether a
  // message header is expected.
  std::unique_ptr<tavrin::IOBuf> response = serializeExceptionReply(
      protocolId, request->includeEnvelope(), methodName, sequenceId, nullptr, TApplicationException(type, message));
  // Failures take the same transforms as other responses, as the client undoes these on what it
  // receives.
  if (context.header) {
    std::vector<uint16_t> transforms = context.header->getWriteTransforms();
    transformPayload(response, transforms, 0);
  }
  // The task owns the request and the finished bytes and doesn't refer to the context, which may
  // be gone by the time it runs.
  base.runInLoopThread([request = std::move(request), response = std::move(response)]() mutable {
    reply(*request, std::move(response));
  });
}

void setExceptionHeaders(const tavrin::exception_wrapper& exception, ResponseContext& context) {
  if (!context.header) return;
  if (const auto* error = exception.get<AppBaseError>()) {
    return setUserExceptionHeaders(*context.header, error->name(), error->what(), error->isClientError());
  }
  std::string name = nameOf(exception);
  std::string text(exception.describe());
  // The description may begin with the type's name, which has a header of its own:
  // "std::runtime_error: no" becomes "no". If the exception is reported under another name, the
  // prefix doesn't match and the text stays whole. This must come before the name is moved away.
  if (text.starts_with(name + ": ")) text.erase(0, name.size() + 2);
  setUserExceptionHeaders(*context.header, std::move(name), std::move(text), false);
}

void setUserExceptionHeaders(transport::THeader& header, std::string name, std::string text, bool isClientError) {
  // Cuts the text but not the name: 1500 bytes become 1024.
  if (text.size() > kLongestExceptionText) text.resize(kLongestExceptionText);
  header.putHeader("uex", std::move(name));
  header.putHeader("uexw", std::move(text));
  if (isClientError) header.putHeader("ex", "23");
}

// The order matters: an AppBaseError gives its bare what(), a TApplicationException is copied and
// so keeps its type, and anything else falls back to the wrapper's description.
TApplicationException toApplicationException(const tavrin::exception_wrapper& exception) {
  if (const auto* error = exception.get<AppBaseError>()) return TApplicationException(error->what());
  if (const auto* error = exception.get<TApplicationException>()) return *error;
  return TApplicationException(std::string(exception.describe()));
}

tavrin::exception_wrapper makeUnimplementedMethodError(std::string_view methodName) {
  return tavrin::exception_wrapper(unimplementedMethod(methodName));
}

void throwUnimplementedMethodError(std::string_view methodName) {
  tavrin::throwException<TrustedServerException>(unimplementedMethod(methodName));
}

}  // namespace sorvel::server
