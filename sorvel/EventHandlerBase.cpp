/*
 * Gives each new client or processor its starting list of event handlers and lets more be added to
 * it later. Two process-wide registries, one per kind, are filled by the static functions and
 * copied from by the constructors. A handler registered or removed afterwards therefore changes
 * only objects made later.
 */
#include "sorvel/EventHandlerBase.h"

#include <utility>

#include "sorvel/RuntimeInit.h"
#include "tavrin/synchronization/ReadWriteMutex.h"

namespace sorvel {

namespace {

// The handlers of all clients, or all processors. Never destroyed: clients may still be made while the process ends.
class HandlerRegistry {
 public:
  using Handler = EventHandlerBase::Handler;

  void add(Handler handler) {
    if (!handler) return;
    tavrin::ExclusiveGuard guard(mutex_);
    handlers_.push_back(std::move(handler));
  }
  void remove(const Handler& handler) {
    tavrin::ExclusiveGuard guard(mutex_);
    // Compares pointers, so only the very same handler object matches; one that isn't registered
    // changes nothing.
    std::erase(handlers_, handler);
  }
  // Hands out a copy, so the lock is already released while a constructor goes through the
  // handlers.
  std::vector<Handler> get() {
    tavrin::SharedHolder hold(mutex_);
    return handlers_;
  }

 private:
  tavrin::ReadWriteMutex mutex_;
  std::vector<Handler> handlers_;
};

HandlerRegistry& processorRegistry() {
  static auto* registry = new HandlerRegistry();
  return *registry;
}
HandlerRegistry& clientRegistry() {
  static auto* registry = new HandlerRegistry();
  return *registry;
}

}  // namespace

void EventHandlerBase::addEventHandler(const Handler& handler) {
  // A new list: calls under way read the old one, maybe on other threads.
  auto handlers = std::make_shared<std::vector<Handler>>(getEventHandlers());
  handlers->push_back(handler);
  // Whoever still shares the old list keeps it alive; a plain reference from getEventHandlers()
  // doesn't.
  handlers_ = std::move(handlers);
}

const std::vector<EventHandlerBase::Handler>& EventHandlerBase::getEventHandlers() const {
  // Shared by all objects without handlers and never destroyed, so the reference stays valid even
  // while the process ends.
  static const auto* none = new std::vector<Handler>();
  return handlers_ ? *handlers_ : *none;
}

TProcessorBase::TProcessorBase() {
  // The qualified name calls the base's version directly, without virtual dispatch.
  for (const Handler& handler : processorRegistry().get()) EventHandlerBase::addEventHandler(handler);
}
void TProcessorBase::addProcessorEventHandler(Handler handler) { processorRegistry().add(std::move(handler)); }
void TProcessorBase::removeProcessorEventHandler(Handler handler) { processorRegistry().remove(handler); }

TClientBase::TClientBase(bool shouldAddGlobalHandlers) {
  if (!shouldAddGlobalHandlers) return;
  for (const Handler& handler : runtime::getClientEventHandlers()) EventHandlerBase::addEventHandler(handler);
  for (const Handler& handler : clientRegistry().get()) EventHandlerBase::addEventHandler(handler);
}
void TClientBase::addClientEventHandler(Handler handler) { clientRegistry().add(std::move(handler)); }
void TClientBase::removeClientEventHandler(Handler handler) { clientRegistry().remove(handler); }

}  // namespace sorvel
