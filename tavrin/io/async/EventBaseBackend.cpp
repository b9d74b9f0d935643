#include "tavrin/io/async/EventBaseBackend.h"

#include <event2/event_struct.h>
#include <sys/eventfd.h>

#include <array>
#include <cerrno>
#include <stdexcept>
#include <system_error>

#include "tavrin/File.h"

namespace tavrin {

namespace {

// Where libevent finds no descriptor left, it ends the process.
void requireDescriptors() {
  std::array<File, 4> probes;  // for epoll, its timer, and two for signals
  for (File& probe : probes) {
    probe = File(::eventfd(0, EFD_CLOEXEC));
    if (!probe) throw std::system_error(errno, std::generic_category(), "EventBase: opening its descriptors");
  }
}

event_base* makeLibeventBase() {
  requireDescriptors();
  std::unique_ptr<event_config, decltype(&event_config_free)> config(event_config_new(), &event_config_free);
  // One thread uses the base. Without the two clock flags a timer may run several milliseconds early or late.
  if (config) {
    event_config_set_flag(config.get(), EVENT_BASE_FLAG_NOLOCK | EVENT_BASE_FLAG_IGNORE_ENV |
                                            EVENT_BASE_FLAG_PRECISE_TIMER | EVENT_BASE_FLAG_NO_CACHE_TIME);
  }
  // Reads the variable EVENT_SHOW_METHOD all the same: no other thread may change the environment meanwhile.
  event_base* base = config ? event_base_new_with_config(config.get()) : nullptr;
  if (!base) throw std::runtime_error("EventBase: libevent could not make an event base");
  return base;
}

// An internal event whose callback waits for the next pass of the loop.
event* findDueInternalEvent(event_base* base) {
  event* found = nullptr;
  event_base_foreach_event(
      base,
      [](const event_base*, const event* event, void* found) {
        constexpr int kDueInternal = EVLIST_ACTIVE | EVLIST_INTERNAL;
        if ((event->ev_evcallback.evcb_flags & kDueInternal) != kDueInternal) return 0;
        *static_cast<const struct event**>(found) = event;
        return 1;
      },
      &found);
  return found;
}

}  // namespace

EventBaseBackend::EventBaseBackend() : base_(makeLibeventBase()) {}

void EventBaseBackend::Free::operator()(event_base* base) const {
  // libevent takes out all others itself, and ends the process when it finds one of these.
  while (event* due = findDueInternalEvent(base)) event_del(due);
  event_base_free(base);
}

}  // namespace tavrin
