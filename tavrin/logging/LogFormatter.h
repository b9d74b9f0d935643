#pragma once

#include <string>

#include "tavrin/TextRange.h"
#include "tavrin/logging/LogLevel.h"

namespace tavrin {

class LogCategory;
class LogRecord;

// Turns a record into the lines that are put out, each with its end. Any thread may use it, several at once.
class LogFormatter {
 public:
  virtual ~LogFormatter() = default;
  virtual std::string format(const LogRecord& record, const LogCategory* category) const = 0;
};

// VERBOSE, INFO, WARNING, ERROR, CRITICAL or FATAL, for the range the level lies in.
TextRange glogLevelName(LogLevel level);

}  // namespace tavrin
