#pragma once

#include <functional>
#include <string_view>

namespace tavrin {
class dynamic;
}

// Where the library reports events that a process may want to log. The default handlers log nothing.
namespace sorvel {

class LoggingEventHandler {
 public:
  virtual ~LoggingEventHandler() = default;
};

class ServerEventHandler : public LoggingEventHandler {
 public:
  virtual void onStart() {}
};

class ConnectionEventHandler : public LoggingEventHandler {
 public:
  virtual void onAccept() {}
  virtual void onSetup() {}
  virtual void onClose() {}
};

class ApplicationEventHandler : public LoggingEventHandler {
 public:
  // The function makes the event's content, an object; it is called only where that is wanted.
  virtual void log(const std::function<tavrin::dynamic()>& /*makeContent*/) {}
};

class ServerTrackerHandler {
 public:
  virtual void onTrack() {}
  virtual ~ServerTrackerHandler() = default;
};

class RequestEventHandler : public LoggingEventHandler {
 public:
  virtual void onRequest() {}
  virtual void onResponse() {}
  virtual bool isSampled() { return false; }
};

class LoggingEventRegistry {
 public:
  virtual ServerEventHandler& getServerEventHandler(std::string_view key) const = 0;
  virtual ConnectionEventHandler& getConnectionEventHandler(std::string_view key) const = 0;
  virtual ApplicationEventHandler& getApplicationEventHandler(std::string_view key) const = 0;
  virtual ServerTrackerHandler& getServerTrackerHandler(std::string_view key) const = 0;
  virtual RequestEventHandler& getRequestEventHandler(std::string_view key) const = 0;
  virtual ~LoggingEventRegistry() = default;
};

// One handler of each kind, whatever the key.
class DefaultLoggingEventRegistry : public LoggingEventRegistry {
 public:
  ServerEventHandler& getServerEventHandler(std::string_view key) const override;
  ConnectionEventHandler& getConnectionEventHandler(std::string_view key) const override;
  ApplicationEventHandler& getApplicationEventHandler(std::string_view key) const override;
  ServerTrackerHandler& getServerTrackerHandler(std::string_view key) const override;
  RequestEventHandler& getRequestEventHandler(std::string_view key) const override;
};

// The process's registry: what the pluggable function makeLoggingEventRegistry gives.
LoggingEventRegistry& getLoggingEventRegistry();

}  // namespace sorvel
