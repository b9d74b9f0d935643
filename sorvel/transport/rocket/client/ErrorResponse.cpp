/*
 * Turns the server's refusal of a request into a response that carries an encoded exception, so
 * that callers read it like an ordinary answer. Both overloads run through convert(), which checks
 * the frame's code, unpacks the reason record, looks it up in a table and hands the resulting
 * exception to the overload's serializer. Problems come back as a failed Try holding a
 * TApplicationException. The two functions at the end turn an error classification into base64
 * text and back.
 */
#include "sorvel/transport/rocket/client/ErrorResponse.h"

#include <utility>

#include <fmt/format.h>

#include "sorvel/Envelope.h"
#include "sorvel/Exceptions.h"
#include "sorvel/util/Base64.h"

namespace sorvel::rocket {

using tavrin::exception_wrapper;

namespace {

using Exception = TApplicationException;

struct Meaning {
  ResponseErrorCode code;
  const char* header;  // null: none
  Exception::Type type;
};

// Used both when the record names no code and when its code isn't in the table.
constexpr Meaning kUnknown = {ResponseErrorCode::UNKNOWN, "0", Exception::UNKNOWN};
// The header numbers aren't unique: QUEUE_OVERLOADED and SHUTDOWN share "5", and CHECKSUM_MISMATCH
// has the "0" of kUnknown, so there the exception type alone tells them apart.
constexpr Meaning kMeanings[] = {
    {ResponseErrorCode::OVERLOAD, "1", Exception::LOADSHEDDING},
    {ResponseErrorCode::TASK_EXPIRED, "2", Exception::TIMEOUT},
    {ResponseErrorCode::QUEUE_OVERLOADED, "5", Exception::LOADSHEDDING},
    {ResponseErrorCode::SHUTDOWN, "5", Exception::LOADSHEDDING},
    {ResponseErrorCode::INJECTED_FAILURE, "14", Exception::INJECTED_FAILURE},
    {ResponseErrorCode::REQUEST_PARSING_FAILURE, "28", Exception::UNSUPPORTED_CLIENT_TYPE},
    {ResponseErrorCode::QUEUE_TIMEOUT, "15", Exception::TIMEOUT},
    {ResponseErrorCode::RESPONSE_TOO_BIG, "17", Exception::INTERNAL_ERROR},
    {ResponseErrorCode::WRONG_RPC_KIND, "21", Exception::UNKNOWN_METHOD},
    {ResponseErrorCode::UNKNOWN_METHOD, "25", Exception::UNKNOWN_METHOD},
    {ResponseErrorCode::CHECKSUM_MISMATCH, "0", Exception::CHECKSUM_MISMATCH},
    {ResponseErrorCode::INTERRUPTION, nullptr, Exception::INTERRUPTION},
    {ResponseErrorCode::APP_OVERLOAD, "22", Exception::LOADSHEDDING},
    {ResponseErrorCode::UNKNOWN_INTERACTION_ID, "26", Exception::UNKNOWN},
    {ResponseErrorCode::INTERACTION_CONSTRUCTOR_ERROR, "27", Exception::UNKNOWN},
    {ResponseErrorCode::UNIMPLEMENTED_METHOD, "31", Exception::UNKNOWN_METHOD},
    {ResponseErrorCode::TENANT_QUOTA_EXCEEDED, "32", Exception::LOADSHEDDING},
    {ResponseErrorCode::INTERACTION_LOADSHEDDED, "34", Exception::LOADSHEDDING},
    {ResponseErrorCode::INTERACTION_LOADSHEDDED_OVERLOAD, "36", Exception::LOADSHEDDING},
    {ResponseErrorCode::INTERACTION_LOADSHEDDED_APP_OVERLOAD, "37", Exception::LOADSHEDDING},
    {ResponseErrorCode::INTERACTION_LOADSHEDDED_QUEUE_TIMEOUT, "35", Exception::LOADSHEDDING},
};

// The reference stays valid, as both the table and kUnknown have static storage.
const Meaning& meaningOf(ResponseErrorCode code) {
  for (const Meaning& meaning : kMeanings) {
    if (meaning.code == code) return meaning;
  }
  return kUnknown;
}

// Reads `error` without taking its data, so the same exception can be converted again. `serialize`
// gets the finished exception and returns the payload's bytes.
template <typename Serialize>
tavrin::Try<UnpackedResponse> convert(const RocketException& error, Serialize&& serialize) {
  auto failure = [](std::string message) {
    return tavrin::Try<UnpackedResponse>(exception_wrapper(Exception(std::move(message))));
  };
  ErrorCode code = error.getErrorCode();
  // These three codes come with a reason record. Others end here with their decimal number:
  // APPLICATION_ERROR, 0x201, is reported as 513.
  if (code != ErrorCode::REJECTED && code != ErrorCode::CANCELED && code != ErrorCode::INVALID) {
    return failure(fmt::format("Unexpected error frame type: {}", static_cast<uint32_t>(code)));
  }
  ResponseRpcError reason;
  try {
    // A frame without data is parsed as an empty buffer, which ends in the parse failure below
    // instead of a null dereference.
    static const tavrin::IOBuf empty;
    PayloadSerializer::unpackRecord(reason, error.getErrorData() ? *error.getErrorData() : empty);
  } catch (...) {
    return failure(
        fmt::format("Error parsing error frame: {}", std::string_view(exception_wrapper::current().describe())));
  }

  const Meaning& meaning = meaningOf(reason.code.valueOr(ResponseErrorCode::UNKNOWN));
  UnpackedResponse response;
  // ensure() creates the map, so a null header, as for INTERRUPTION, leaves otherMetadata unset.
  if (meaning.header) response.metadata.otherMetadata.ensure()["ex"] = meaning.header;
  if (reason.load) response.metadata.load = *reason.load;
  response.payload = serialize(Exception(meaning.type, reason.what_utf8.valueOr("")));
  return tavrin::Try<UnpackedResponse>(std::move(response));
}

}  // namespace

// The payload holds the exception alone, without the method's name.
tavrin::Try<UnpackedResponse> responseFromErrorFrame(const RocketException& error, uint16_t protocolId) {
  return convert(error, [&](const Exception& exception) { return serializeRequestBuffer(protocolId, exception); });
}

tavrin::Try<UnpackedResponse> responseFromErrorFrame(const RocketException& error, uint16_t protocolId,
                                                     std::string_view methodName) {
  return convert(error, [&](const Exception& exception) {
    return serializeApplicationException(protocolId, methodName, exception);
  });
}

std::string errorClassificationToHeader(const ErrorClassification& classification) {
  // A packed record may be a chain of buffers; the encoder needs it as one contiguous range.
  return util::base64Encode(PayloadSerializer::packRecord(classification)->coalesceChain());
}

ErrorClassification errorClassificationFromHeader(std::string_view header) {
  ErrorClassification classification;
  PayloadSerializer::unpackRecord(classification, *util::base64Decode(header));
  return classification;
}

}  // namespace sorvel::rocket
