#include "sorvel/async/LoggingEvents.h"

#include "sorvel/PluggableFunctions.h"

namespace sorvel {

namespace pluggable {
constinit decltype(makeLoggingEventRegistry) makeLoggingEventRegistry(
    "makeLoggingEventRegistry",
    []() -> std::unique_ptr<LoggingEventRegistry> { return std::make_unique<DefaultLoggingEventRegistry>(); });
}  // namespace pluggable

namespace {
// Never destroyed: threads may report events while the process ends.
template <typename Handler>
Handler& sharedHandler() {
  static Handler* handler = new Handler();
  return *handler;
}
}  // namespace

ServerEventHandler& DefaultLoggingEventRegistry::getServerEventHandler(std::string_view) const {
  return sharedHandler<ServerEventHandler>();
}
ConnectionEventHandler& DefaultLoggingEventRegistry::getConnectionEventHandler(std::string_view) const {
  return sharedHandler<ConnectionEventHandler>();
}
ApplicationEventHandler& DefaultLoggingEventRegistry::getApplicationEventHandler(std::string_view) const {
  return sharedHandler<ApplicationEventHandler>();
}
ServerTrackerHandler& DefaultLoggingEventRegistry::getServerTrackerHandler(std::string_view) const {
  return sharedHandler<ServerTrackerHandler>();
}
RequestEventHandler& DefaultLoggingEventRegistry::getRequestEventHandler(std::string_view) const {
  return sharedHandler<RequestEventHandler>();
}

LoggingEventRegistry& getLoggingEventRegistry() {
  static LoggingEventRegistry* registry = pluggable::makeLoggingEventRegistry().release();
  return *registry;
}

}  // namespace sorvel
