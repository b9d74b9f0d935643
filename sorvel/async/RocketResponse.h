#pragma once

#include <cstdint>
#include <string_view>

#include "sorvel/async/StreamCallbacks.h"
#include "sorvel/protocol/Protocol.h"

// A rocket server tells in a response's metadata whether its data is a reply, or belongs to an exception. Generated
// clients expect the data itself to tell, and what describes an exception among the headers:
//   "uex", "uexw"      name and message
//   "exm"              a declared exception's classification, as text
//   "ex"               "23" when the server blames the client
//   "anyext", "anyex"  type and value of an exception that came as a typed value; the latter in Base64
// All but "exm" begin with a "p" when the response was passed on from another server.
namespace sorvel::detail {

// Turn a response into that form. Throw TApplicationException for metadata that says nothing sensible.

// The answer to a call: a record alone, whose type is told.
MessageType translateResponse(FirstResponsePayload& response, uint16_t protocolId);
// The first response of a stream or sink: a whole message. Without such metadata it is one already.
void translateFirstResponse(FirstResponsePayload& response, uint16_t protocolId, std::string_view methodName);

}  // namespace sorvel::detail
