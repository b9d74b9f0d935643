/*
 * Keeps one event base entry per thread, either handed in or made on demand, and lets the entry
 * own the base or merely point to it.
 */
#include "tavrin/io/async/EventBaseManager.h"

#include <stdexcept>

namespace tavrin {

EventBaseManager& EventBaseManager::instance() {
  static auto* const manager = new EventBaseManager();
  return *manager;
}

void EventBaseManager::setThreadEventBase(EventBase* base, bool owned) {
  EventBaseInfo& info = *info_;
  // Even the same base is refused until the entry is cleared. On a throw the caller still owns its
  // base.
  if (info.base) {
    throw std::runtime_error("EventBaseManager: cannot set a new EventBase for this thread when one already exists");
  }
  info.base = base;
  if (owned) info.owned.reset(base);
}

void EventBaseManager::clearThreadEventBase() {
  // The entry goes first: the base's destruction may ask for it.
  EventBaseInfo old = std::exchange(*info_, {});
}

EventBase* EventBaseManager::threadEventBase() {
  EventBaseInfo& info = *info_;
  if (!info.base) {
    info.owned = std::make_unique<EventBase>();
    info.base = info.owned.get();
    // Bases handed in through setThreadEventBase() do not get this observer.
    info.base->loopTimes().setObserver(observer_);
  }
  return info.base;
}

}  // namespace tavrin
