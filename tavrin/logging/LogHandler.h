#pragma once

#include <memory>

#include "tavrin/TextRange.h"
#include "tavrin/logging/LoggingConfig.h"

namespace tavrin {

class LogCategory;
class LogRecord;

// Receives the records of the categories it is attached to, on the threads that log: several at once.
class LogHandler {
 public:
  virtual ~LogHandler() = default;
  // `category` is the one whose handler this is; the record may come from below it. What it throws becomes a warning.
  virtual void handle(const LogRecord& record, const LogCategory* category) = 0;
  // Returns when everything handled before is out.
  virtual void flush() = 0;
  virtual HandlerConfig config() const = 0;
};

// Builds the handlers of one type for configurations. Used by one thread at a time.
class LogHandlerFactory {
 public:
  virtual ~LogHandlerFactory() = default;
  // The text stays.
  virtual TextRange typeName() const = 0;
  // Throws what keeps it from building one.
  virtual std::shared_ptr<LogHandler> newHandler(const HandlerConfig::Options& options) = 0;
  // The handler that takes the existing one's place, or that one itself.
  virtual std::shared_ptr<LogHandler> reconfigureHandler(const std::shared_ptr<LogHandler>& existing,
                                                         const HandlerConfig::Options& options) {
    static_cast<void>(existing);
    return newHandler(options);
  }
};

}  // namespace tavrin
