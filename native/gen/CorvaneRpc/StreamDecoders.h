#pragma once

#include <string>

#include "CorvaneRpc/Records.h"
#include "sorvel/async/StreamElement.h"

namespace sorvel {

// The streams of the device service, by their protocol.
template <typename Reader>
inline constexpr auto* decodeTraceChunkStreamElement = &decodeStreamElement<std::string, Reader>;
template <typename Reader>
inline constexpr auto* decodeVideoPacketStreamElement = &decodeStreamElement<CorvaneRpc::VideoPacket, Reader>;

}  // namespace sorvel
