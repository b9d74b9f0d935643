/*
 * Reads a header of four 32-bit numbers and cuts the rest of the buffer into the room for the
 * name, the room for control data, and the payload. The parts are views into the received bytes,
 * so these must outlive the result.
 */
#include "tavrin/io/async/MultishotRecvmsg.h"

#include <algorithm>
#include <cstring>

#include "tavrin/logging/Log.h"

namespace tavrin {

std::optional<ParsedMultishotRecvmsg> parseMultishotRecvmsg(ByteRange received, const msghdr& message) {
  struct Header {
    uint32_t nameLength;
    uint32_t controlLength;
    uint32_t payloadLength;
    uint32_t flags;
  } header;
  const size_t nameRoom = message.msg_namelen;
  const size_t controlRoom = message.msg_controllen;
  // Subtracting step by step avoids a sum of lengths that could overflow.
  if (received.size() < sizeof(header) || received.size() - sizeof(header) < nameRoom ||
      received.size() - sizeof(header) - nameRoom < controlRoom) {
    return std::nullopt;
  }
  std::memcpy(&header, received.data(), sizeof(header));
  ByteRange name = received.subspan(sizeof(header), nameRoom);
  ByteRange control = received.subspan(sizeof(header) + nameRoom, controlRoom);
  ByteRange payload = received.subspan(sizeof(header) + nameRoom + controlRoom);
  if (payload.size() != header.payloadLength) {
    TAVRIN_LOG(ERROR) << "odd size " << payload.size() << " vs " << header.payloadLength;
    return std::nullopt;
  }
  // The header may report more than the room could hold. Then the view is cut to the room, while
  // fullNameLength keeps the reported length.
  return ParsedMultishotRecvmsg{
      .payload = payload,
      .name = name.first(std::min<size_t>(header.nameLength, name.size())),
      .control = control.first(std::min<size_t>(header.controlLength, control.size())),
      .flags = header.flags,
      .fullPayloadLength = header.payloadLength,
      .fullNameLength = header.nameLength,
  };
}

}  // namespace tavrin
