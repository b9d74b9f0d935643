/*
 * Out-of-line helpers for calls: they throw or serialize a TApplicationException, fill a method's
 * descriptor and look for an exception in a reply's headers. An error reply is first reported to
 * the event handlers, if there is a context, and then turned into bytes.
 */
#include "sorvel/GeneratedCode.h"

#include "sorvel/Envelope.h"
#include "tavrin/Exceptions.h"

namespace sorvel {

// With only a message, the exception's type is UNKNOWN.
void throwApplicationException(const char* message) { tavrin::throwException<TApplicationException>(message); }

namespace detail {

namespace {
// No exception type is registered by a URI, so there is nothing to decode the value as.
tavrin::exception_wrapper decodeRegisteredException(const std::string& /*typeUri*/, const std::string& /*base64*/) {
  return {};
}
}  // namespace

MethodMetadata::Data makeMethodDescriptor(const char* methodName, uint8_t functionQualifier, const char* serviceName,
                                          uint8_t interactionPosition, const char* interactionName) {
  return {methodName, functionQualifier, serviceName, interactionPosition, interactionName};
}

// Needs both headers, "anyext" for the type and "anyex" for the value. The result is empty if one
// is absent, and also if the type can't be decoded, so callers must expect an empty wrapper.
tavrin::exception_wrapper extractAnyExceptionHeader(const StringMap& headers) {
  auto type = headers.find("anyext");
  if (type == headers.end()) return {};
  auto value = headers.find("anyex");
  if (value == headers.end()) return {};
  return decodeRegisteredException(type->second, value->second);
}

}  // namespace detail

std::unique_ptr<tavrin::IOBuf> serializeExceptionReply(uint16_t protocolId, bool includeEnvelope,
                                                       std::string_view methodName, int32_t sequenceId,
                                                       ContextStack* context, const TApplicationException& exception) {
  // The context may be null; then no handler hears of the error, but the reply is made all the
  // same.
  if (context) context->notifyHandlerError(tavrin::exception_wrapper(exception));
  // Sequence number and method name travel only in the envelope; without it the reply is the bare
  // exception record.
  return includeEnvelope ? serializeApplicationExceptionMessage(protocolId, sequenceId, methodName, exception)
                         : serializeRequestBuffer(protocolId, exception);
}

}  // namespace sorvel
