/*
 * Turns a Rocket response into the older form that callers read: a reply or a serialized
 * TApplicationException, with string headers that describe the exception. Both translate functions
 * ask readException, which looks at the payload metadata and leaves exceptions to ExceptionReader;
 * that adds headers to the response while it builds the result. Only then is the payload replaced,
 * since it may hold the exception's data. Metadata that makes no sense is thrown as a
 * TApplicationException. A response without payload metadata stays as it is.
 */
#include "sorvel/async/RocketResponse.h"

#include <optional>
#include <string>
#include <utility>

#include <fmt/format.h>

#include "sorvel/Envelope.h"
#include "sorvel/Exceptions.h"
#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/transport/rocket/client/ErrorResponse.h"
#include "sorvel/type/AnyRecords.h"
#include "sorvel/util/Base64.h"
#include "tavrin/Exceptions.h"

namespace sorvel::detail {

namespace {

// A missing buffer gives an empty string.
std::string toBase64(tavrin::IOBuf* data) { return data ? util::base64Encode(data->coalesceChain()) : std::string(); }

type::SemiAnyStruct readTypedValue(const tavrin::IOBuf& data, uint16_t protocolId) {
  type::SemiAnyStruct value;
  try {
    // Anything but compact is read as binary.
    if (protocolId == kCompactProtocol) {
      CompactProtocolReader reader(&data);
      value.read(reader);
    } else {
      BinaryProtocolReader reader(&data);
      value.read(reader);
    }
  } catch (...) {
    // Whatever reading throws, such as an underflow on cut data, leaves here as a
    // TApplicationException, the type callers of this code have to expect.
    std::string problem(std::string_view(tavrin::exception_wrapper::current().describe()));
    throw TApplicationException("anyException deserialization failure: " + problem);
  }
  return value;
}

// Used for one response, which must outlive it: it writes headers straight into that response's
// metadata and reads, but doesn't replace, its payload.
class ExceptionReader {
 public:
  explicit ExceptionReader(FirstResponsePayload& response)
      : response_(response),
        headers_(response.metadata.otherMetadata.ensure()),
        prefix_(response.metadata.proxiedPayloadMetadata ? "p" : "") {}

  // Nothing for a declared exception, which is part of the reply.
  std::optional<TApplicationException> read(const PayloadExceptionMetadataBase& exception, uint16_t protocolId) {
    using Type = PayloadExceptionMetadata::Type;
    if (!exception.metadata) throw TApplicationException("Missing payload exception metadata");
    switch (exception.metadata->getType()) {
      case Type::declaredException: {
        putNameAndMessage(exception);
        const auto& declared = exception.metadata->get<Type::declaredException>();
        if (declared.errorClassification) {
          // Written without the prefix: a proxied declared exception has "exm" beside "puex" and
          // "puexw".
          headers_["exm"] = rocket::errorClassificationToHeader(*declared.errorClassification);
        }
        return {};
      }
      case Type::DEPRECATED_proxyException:
        // The payload is passed on undecoded, and no name or message headers are added.
        put("anyex", toBase64(response_.payload.get()));
        break;
      case Type::anyException:
        putTypedValue(readTypedValue(*response_.payload, protocolId), protocolId);
        break;
      case Type::appUnknownException: {
        const auto& classification = exception.metadata->get<Type::appUnknownException>().errorClassification;
        if (classification && classification->blame == ErrorClassBlame::CLIENT) put("ex", "23");
        putNameAndMessage(exception);
        break;
      }
      default:
        putNameAndMessage(exception);
    }
    // A missing message becomes an empty one.
    return TApplicationException(exception.what_utf8.valueOr(""));
  }

 private:
  // Replaces a header of the same name that the server sent. For a proxied response "uex" is
  // stored as "puex".
  void put(const char* key, std::string value) { headers_[prefix_ + key] = std::move(value); }
  void putNameAndMessage(const PayloadExceptionMetadataBase& exception) {
    if (exception.name_utf8) put("uex", *exception.name_utf8);
    if (exception.what_utf8) put("uexw", *exception.what_utf8);
  }
  // Readers of these headers know the compact protocol only.
  void putTypedValue(type::SemiAnyStruct value, uint16_t protocolId) {
    using type::StandardProtocol, type::TypeName, type::TypeUri, type::getStandardProtocol;
    const type::ProtocolUnion& compact = getStandardProtocol(StandardProtocol::Compact);
    // A value that names no protocol is in that of the response around it.
    if (value.protocol == type::kNoProtocol && protocolId == kCompactProtocol) value.protocol = compact;
    const auto* type = value.type.name.getIf<TypeName::Type::exceptionType>();
    const std::string* uri = type ? type->getIf<TypeUri::Type::uri>() : nullptr;
    // Without a URI or in another protocol the value is dropped quietly; the caller still gets the
    // exception, just without these two headers.
    if (!uri || !(value.protocol == compact)) return;
    put("anyext", *uri);
    put("anyex", toBase64(&value.data));
  }

  FirstResponsePayload& response_;
  StringMap& headers_;
  const std::string prefix_;
};

// The exception that the response stands for, if any.
std::optional<TApplicationException> readException(FirstResponsePayload& response, uint16_t protocolId) {
  using Type = PayloadMetadata::Type;
  const PayloadMetadata& metadata = *response.metadata.payloadMetadata;
  if (metadata.getIf<Type::responseMetadata>()) return {};
  if (const auto* exception = metadata.getIf<Type::exceptionMetadata>()) {
    return ExceptionReader(response).read(*exception, protocolId);
  }
  throw TApplicationException("Invalid payload metadata type");
}

}  // namespace

// For single responses: an exception is serialized without an envelope, and the returned type
// tells the caller how to read it. Declared exceptions count as replies and keep their payload.
MessageType translateResponse(FirstResponsePayload& response, uint16_t protocolId) {
  if (!response.metadata.payloadMetadata) return MessageType::REPLY;
  auto exception = readException(response, protocolId);
  if (!exception) return MessageType::REPLY;
  response.payload = serializeRequestBuffer(protocolId, *exception);
  return MessageType::EXCEPTION;
}

// For the first response of streams and sinks, which has no separate message type: replies and
// exceptions are both wrapped in an envelope that carries the method name and type.
void translateFirstResponse(FirstResponsePayload& response, uint16_t protocolId, std::string_view methodName) {
  if (!response.metadata.payloadMetadata) return;
  auto exception = readException(response, protocolId);
  response.payload = exception ? serializeApplicationException(protocolId, methodName, *exception)
                               : makeLegacyResponse(protocolId, methodName, std::move(response.payload));
}

}  // namespace sorvel::detail
