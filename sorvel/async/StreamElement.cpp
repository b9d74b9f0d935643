/*
 * Turns the transport's still encoded errors into exceptions that a stream's consumer can
 * understand. decodeStreamError() picks the decoding by the wrapped type: a call's result record,
 * an element with exception metadata, or a stream error record. Reading may throw, which
 * decodeStreamElement() catches and turns into the element's error.
 */
#include "sorvel/async/StreamElement.h"

#include <utility>

#include "sorvel/Exceptions.h"
#include "sorvel/async/StreamErrors.h"

namespace sorvel::detail {

namespace {

template <typename Reader, typename Record>
Record readAs(const tavrin::IOBuf* encoded) {
  Reader reader(encoded);
  Record record;
  record.read(reader);
  return record;
}

// Works from the metadata alone; the element's payload isn't read. Without a text the message is
// empty.
TApplicationException describe(const EncodedStreamError& error) {
  using Type = PayloadExceptionMetadata::Type;
  const auto& payloadMetadata = error.encoded->metadata.payloadMetadata;
  const auto* about = payloadMetadata ? payloadMetadata->getIf<PayloadMetadata::Type::exceptionMetadata>() : nullptr;
  if (!about || !about->metadata) return TApplicationException("Missing payload exception metadata");
  // Streams here declare no exceptions.
  if (about->metadata->getType() == Type::declaredException) {
    return TApplicationException("Failed to parse declared exception");
  }
  return TApplicationException(about->what_utf8.valueOr(""));
}

TApplicationException::Type typeOf(StreamErrorCode code) {
  switch (code) {
    case StreamErrorCode::CREDIT_TIMEOUT:
    case StreamErrorCode::CHUNK_TIMEOUT:
      return TApplicationException::TIMEOUT;
    case StreamErrorCode::SERVER_CLOSING_CONNECTION:
      return TApplicationException::INTERRUPTION;
    // Also covers a record without a code, for which the caller fills in UNKNOWN.
    default:
      return TApplicationException::UNKNOWN;
  }
}

}  // namespace

template <typename Reader>
tavrin::exception_wrapper decodeStreamError(const tavrin::exception_wrapper& error) {
  // Only this record depends on the method's protocol, hence Reader. The stream error further down
  // is in the compact protocol whatever Reader is.
  if (const auto* call = error.get<EncodedError>()) {
    return tavrin::exception_wrapper(readAs<Reader, TApplicationException>(call->encoded.get()));
  }
  if (const auto* element = error.get<EncodedStreamError>()) return tavrin::exception_wrapper(describe(*element));
  if (const auto* stream = error.get<EncodedStreamRpcError>()) {
    auto told = readAs<CompactProtocolReader, StreamRpcError>(stream->encoded.get());
    return tavrin::exception_wrapper(
        TApplicationException(typeOf(told.code.valueOr(StreamErrorCode::UNKNOWN)), told.what_utf8.valueOr("")));
  }
  // Anything else, such as a transport error, is passed on as it came.
  return error;
}

// The template's body is visible only here, so each reader in use needs its line, or linking
// fails.
template tavrin::exception_wrapper decodeStreamError<CompactProtocolReader>(const tavrin::exception_wrapper&);
template tavrin::exception_wrapper decodeStreamError<BinaryProtocolReader>(const tavrin::exception_wrapper&);

}  // namespace sorvel::detail
