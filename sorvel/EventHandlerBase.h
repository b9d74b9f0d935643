#pragma once

#include <memory>
#include <vector>

#include "sorvel/EventHandler.h"

namespace sorvel {

// Keeps the event handlers of one client or processor.
class EventHandlerBase {
 public:
  using Handler = std::shared_ptr<TProcessorEventHandler>;
  using Handlers = std::shared_ptr<std::vector<Handler>>;

  // Later calls have it; those under way keep the handlers they began with.
  virtual void addEventHandler(const Handler& handler);
  virtual ~EventHandlerBase() = default;

  // Null until there is a handler.
  const Handlers& getEventHandlersSharedPtr() const { return handlers_; }
  // Empty then.
  const std::vector<Handler>& getEventHandlers() const;

 protected:
  Handlers handlers_;
};

// A processor starts with the handlers registered for all processors.
class TProcessorBase : public EventHandlerBase {
 public:
  TProcessorBase();

  // Any thread. Null is ignored. Removing takes out every entry of the handler.
  static void addProcessorEventHandler(Handler handler);
  static void removeProcessorEventHandler(Handler handler);
};

// A client starts with the handlers given to runtime::init(), then those registered for all clients, if asked for.
class TClientBase : public EventHandlerBase {
 public:
  explicit TClientBase(bool shouldAddGlobalHandlers);

  static void addClientEventHandler(Handler handler);
  static void removeClientEventHandler(Handler handler);
};

}  // namespace sorvel
