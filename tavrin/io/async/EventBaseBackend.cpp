#include "tavrin/io/async/EventBaseBackend.h"

#include <stdexcept>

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

}  // namespace tavrin
