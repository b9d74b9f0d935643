#include "sorvel/async/GeneratedCode.h"

#include <utility>

#include "sorvel/Envelope.h"
#include "sorvel/type/AnyRecords.h"
#include "sorvel/type/TypeRegistry.h"
#include "sorvel/util/Base64.h"
#include "tavrin/Exceptions.h"

namespace sorvel {

void throwApplicationException(const char* message) { tavrin::throwException<TApplicationException>(message); }

namespace detail {

namespace {
// The value as an exception; empty when its type isn't registered, or is none.
tavrin::exception_wrapper decodeRegisteredException(const std::string& typeUri, const std::string& base64) {
  type::SemiAnyStruct value;
  value.type.name.emplace<type::TypeName::Type::exceptionType>().emplace<type::TypeUri::Type::uri>(typeUri);
  value.protocol = type::getStandardProtocol(type::StandardProtocol::Compact);
  value.data = std::move(*util::base64Decode(base64));
  try {
    const type::TypeRegistry& registry = type::detail::getGeneratedTypeRegistry();
    const auto decoded = registry.decodeAny(type::AnyStruct::fromSemiAny(std::move(value)));
    return tavrin::exception_wrapper(decoded.data().asException());
  } catch (...) {
    return {};
  }
}
}  // namespace

MethodMetadata::Data makeMethodDescriptor(const char* methodName, uint8_t functionQualifier, const char* serviceName,
                                          uint8_t interactionPosition, const char* interactionName) {
  return {methodName, functionQualifier, serviceName, interactionPosition, interactionName};
}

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
  if (context) context->notifyHandlerError(tavrin::exception_wrapper(exception));
  return includeEnvelope ? serializeApplicationExceptionMessage(protocolId, sequenceId, methodName, exception)
                         : serializeRequestBuffer(protocolId, exception);
}

}  // namespace sorvel
