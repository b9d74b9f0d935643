#pragma once

#include "sorvel/metadata/RpcMetadata.h"

namespace sorvel {

namespace transport {
class THeader;
}

namespace detail {

// Puts what a response's metadata tells into the header that the caller gets.
void applyResponseRpcMetadata(ResponseRpcMetadata&& metadata, transport::THeader& header);

}  // namespace detail
}  // namespace sorvel
