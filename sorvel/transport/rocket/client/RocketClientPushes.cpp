/*
 * Unpacks a metadata push from the server and hands it to the handler for its kind: the answer to
 * the setup, headers for a running stream, or a drain notice. The setup answer may also install a
 * custom compressor, which then takes over payload serialization. Failures in unpacking or in
 * compression setup go to close(), which fails everything under way with the reason.
 */
#include <algorithm>
#include <cstdint>
#include <exception>
#include <string>
#include <utility>

#include <fmt/format.h>

#include "sorvel/transport/rocket/client/OpenStream.h"
#include "sorvel/transport/rocket/client/RocketClient.h"
#include "sorvel/transport/rocket/payload/CustomCompressorFactory.h"
#include "sorvel/transport/rocket/payload/PayloadCompression.h"

// What a server tells a RocketClient apart from answers and streams.
namespace sorvel::rocket {

using sorvel::transport::TTransportException;
using tavrin::exception_wrapper;

void RocketClient::handleServerPush(std::unique_ptr<tavrin::IOBuf> frame) {
  MetadataPushFrame push(std::move(frame));
  // A push without metadata is ignored, as is a kind that matches no branch below; the connection
  // stays open in both cases.
  if (!push.metadata || push.metadata->isChainEmpty()) return;
  ServerPushMetadata metadata;
  try {
    PayloadSerializer::unpackRecord(metadata, *push.metadata);
  } catch (...) {
    return close(TTransportException::CORRUPTED_DATA, "Failed to deserialize metadata push frame");
  }
  using Type = ServerPushMetadata::Type;
  if (auto* response = metadata.getIf<Type::setupResponse>()) {
    handleSetupResponse(*response);
  } else if (auto* headers = metadata.getIf<Type::streamHeadersPush>()) {
    handleStreamHeaders(std::move(*headers));
  } else if (auto* drain = metadata.getIf<Type::drainCompletePush>()) {
    handleDrain(*drain);
  }
}

void RocketClient::handleSetupResponse(const SetupResponse& response) {
  // Goes out before compression is set up, because a failure there closes the connection and
  // nothing more could be sent.
  sendTransportMetadataPush();
  // A missing version counts as 0, which differs from the initial -1 for no answer yet. Clamping
  // keeps large values from wrapping: 40000 becomes 32767, not a negative number.
  serverVersion_ = static_cast<int16_t>(std::clamp<int32_t>(response.version.valueOr(0), INT16_MIN, INT16_MAX));
  serverZstdSupported_ = response.zstdSupported.valueOr(false);
  if (response.compressionSetupResponse) setUpCustomCompression(*response.compressionSetupResponse);
}

void RocketClient::handleStreamHeaders(StreamHeadersPush&& push) {
  // Headers can arrive after their stream has ended, so an id without a stream is no error and the
  // push is dropped.
  OpenStream* stream = findStream(static_cast<StreamId>(push.streamId.valueOr(0)));
  if (!stream) return;
  HeadersPayload headers;
  if (push.headersPayloadContent) headers.payload = std::move(*push.headersPayloadContent);
  stream->deliverHeaders(std::move(headers));
}

void RocketClient::handleDrain(const DrainCompletePush& push) {
  if (!push.drainCompleteCode || *push.drainCompleteCode != DrainCode::EXCEEDED_INGRESS_MEM_LIMIT) return;
  ResponseRpcError error;
  error.name_utf8 = std::string("OVERLOAD");
  error.what_utf8 = std::string("Exceeded ingress memory limit");
  error.category = ResponseErrorCategory::LOADSHEDDING;
  error.code = ResponseErrorCode::OVERLOAD;
  // The packed record travels inside the close reason, so requests under way fail with an overload
  // error instead of a plain transport error.
  close(exception_wrapper(RocketException(ErrorCode::REJECTED, PayloadSerializer::packRecord(error))));
}

void RocketClient::setUpCustomCompression(const CompressionSetupResponse& response) {
  auto* custom = response.getIf<CompressionSetupResponse::Type::custom>();
  if (!custom) {
    return close(TTransportException::NOT_SUPPORTED, "Only 'custom' compressor setup response is supported on client.");
  }
  auto factory = findCustomCompressorFactory(custom->compressorName);
  if (!factory) {
    return close(TTransportException::NOT_SUPPORTED,
                 fmt::format("Custom compressor {} is not supported on client.", custom->compressorName));
  }
  if (!compressionSetupRequest_) {
    return close(TTransportException::INTERNAL_ERROR,
                 "Trying to setup custom compression on client without a valid request. Maybe it has already been "
                 "moved out? Did we somehow invoke handleSetupResponseCustomCompression more than once?");
  }
  try {
    // If the factory throws, the assignment does not happen and the previous compressor stays; a
    // null result is stored and then refused below.
    customCompressor_ = factory->makeClientCompressor(*compressionSetupRequest_, response);
  } catch (const std::exception& exception) {
    return close(TTransportException::SETUP_FRAME_REJECTED,
                 fmt::format("Failed to make custom compressor on client due to: {}", exception.what()));
  }
  if (!customCompressor_) {
    return close(TTransportException::SETUP_FRAME_REJECTED, "Failed to make custom compressor on client.");
  }
  // An existing holder is kept and just its strategy replaced. The strategy shares ownership of
  // the compressor with the client.
  if (!payloadSerializer_) payloadSerializer_.emplace();
  payloadSerializer_->replace(std::make_unique<CustomCompressionPayloadSerializerStrategy>(customCompressor_));
}

}  // namespace sorvel::rocket
