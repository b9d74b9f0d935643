#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/transport/rocket/Types.h"
#include "sorvel/transport/rocket/payload/PayloadSerializer.h"
#include "tavrin/Try.h"

namespace sorvel::rocket {

// A server may refuse a request with an ERROR frame. This makes it an answer like any other: an encoded
// TApplicationException, and metadata with the reason's number under the header "ex". Fails for frames that refuse no
// request, or can't be read.
tavrin::Try<UnpackedResponse> responseFromErrorFrame(const RocketException& error, uint16_t protocolId);
// The same as a whole message, in the envelope of the method's answer.
tavrin::Try<UnpackedResponse> responseFromErrorFrame(const RocketException& error, uint16_t protocolId,
                                                     std::string_view methodName);

// A record as text, for headers. Reading throws for what is no such text.
std::string errorClassificationToHeader(const ErrorClassification& classification);
ErrorClassification errorClassificationFromHeader(std::string_view header);

}  // namespace sorvel::rocket
