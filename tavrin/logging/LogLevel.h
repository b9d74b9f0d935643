#pragma once

#include <cstdint>
#include <ostream>
#include <string>

#include "tavrin/TextRange.h"

namespace tavrin {

// How severe a record is; higher is more severe, and a threshold passes what is at or above it. Numbers between the
// names are levels too. The top bit is never part of one.
enum class LogLevel : uint32_t {
  UNINITIALIZED = 0,
  NONE = 1,
  DEBUG = 1000,
  INFO = 2000,
  WARN = 3000,
  WARNING = WARN,
  ERR = 4000,
  ERROR = ERR,
  CRITICAL = 5000,
  DFATAL = 0x7ffffffe,  // does not end the process
  FATAL = 0x7fffffff,
  MAX_LEVEL = FATAL,
};

// Numbered levels count down from the top of their range: DBG0 is 1999, DBG999 is 1000; INFO0 is 2999.
struct NumberedLevelRange {
  LogLevel min;
  LogLevel max;
  const char* lowerPrefix;
  const char* upperPrefix;
};
inline constexpr NumberedLevelRange kNumberedLevelRanges[] = {
    {LogLevel::DEBUG, LogLevel{1999}, "dbg", "DBG"},
    {LogLevel::INFO, LogLevel{2999}, "info", "INFO"},
};

// DBGn, for n up to 999.
constexpr LogLevel debugLevel(uint32_t n) { return LogLevel{1999 - n}; }

// Names in any case, numbered levels, plain numbers, and what logLevelName() gives. Throws std::range_error.
LogLevel parseLogLevel(TextRange text);
std::string logLevelName(LogLevel level);
std::ostream& operator<<(std::ostream& out, LogLevel level);

}  // namespace tavrin
