#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <variant>

#include "sorvel/async/RpcOptions.h"
#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/transport/THeader.h"
#include "tavrin/io/IOBuf.h"

namespace sorvel::rocket {

// The interaction that a request belongs to: none, one that the server knows, or one that the request creates.
using RequestInteraction = std::variant<std::monostate, int64_t, InteractionCreate>;

// What tells the server about a request. Takes the headers to send out of the header. A timeout of 0: none. Throws
// TApplicationException for a compression without a name.
RequestRpcMetadata makeRequestRpcMetadata(const RpcOptions& options, RequestKind kind, ViewOrOwnedString methodName,
                                          std::chrono::milliseconds timeout, RequestInteraction interaction,
                                          bool serverSupportsZstd, size_t payloadSize, transport::THeader& header,
                                          std::unique_ptr<tavrin::IOBuf> frameworkMetadata, bool hasCustomCompressor);

}  // namespace sorvel::rocket
