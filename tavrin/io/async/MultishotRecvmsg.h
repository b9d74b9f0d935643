#pragma once

#include <cstdint>
#include <optional>

#include <sys/socket.h>

#include "tavrin/TextRange.h"

namespace tavrin {

struct ParsedMultishotRecvmsg {
  ByteRange payload;
  ByteRange name;
  ByteRange control;
  uint32_t flags;
  uint64_t fullPayloadLength;
  uint64_t fullNameLength;
};

// Splits a buffer that io_uring filled for a multishot recvmsg; `message` tells the room for name and control data.
// Nothing when the buffer is too short or its lengths disagree.
std::optional<ParsedMultishotRecvmsg> parseMultishotRecvmsg(ByteRange received, const msghdr& message);

}  // namespace tavrin
