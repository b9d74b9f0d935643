#include "tavrin/io/async/EventBaseBackend.h"

#include <algorithm>
#include <stdexcept>

#include <sys/socket.h>

#include "tavrin/logging/Log.h"

namespace tavrin {

namespace {

event_base* makeLibeventBase() {
  std::unique_ptr<event_config, decltype(&event_config_free)> config(event_config_new(), &event_config_free);
  // One thread uses the base. Without the two clock flags a timer may run several milliseconds early or late.
  if (config) {
    event_config_set_flag(config.get(),
                          EVENT_BASE_FLAG_NOLOCK | EVENT_BASE_FLAG_PRECISE_TIMER | EVENT_BASE_FLAG_NO_CACHE_TIME);
  }
  event_base* base = config ? event_base_new_with_config(config.get()) : nullptr;
  if (!base) throw std::runtime_error("EventBase: libevent could not make an event base");
  return base;
}

}  // namespace

EventBaseBackend::EventBaseBackend() : base_(makeLibeventBase()) {}

std::optional<ParsedMultishotRecvmsg> parseMultishotRecvmsg(ByteRange received, const msghdr& message) {
  struct Header {
    uint32_t nameLength;
    uint32_t controlLength;
    uint32_t payloadLength;
    uint32_t flags;
  } header;
  const size_t nameRoom = message.msg_namelen;
  const size_t controlRoom = message.msg_controllen;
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
