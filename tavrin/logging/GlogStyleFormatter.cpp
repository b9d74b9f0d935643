/*
 * Formats records in the style of glog: the header is made once for each record, and appendLines()
 * joins it with the text.
 */
#include "tavrin/logging/GlogStyleFormatter.h"

#include "tavrin/Format.h"
#include "tavrin/logging/LogRecord.h"
#include "tavrin/logging/LogTime.h"
#include "tavrin/logging/TextLines.h"
#include "tavrin/system/ThreadName.h"

namespace tavrin {

TextRange glogLevelName(LogLevel level) {
  // Levels between two names take the lower one: everything from WARN to just below ERR is
  // "WARNING".
  if (level < LogLevel::INFO) return "VERBOSE";
  if (level < LogLevel::WARN) return "INFO";
  if (level < LogLevel::ERR) return "WARNING";
  if (level < LogLevel::CRITICAL) return "ERROR";
  return level < LogLevel::DFATAL ? "CRITICAL" : "FATAL";
}

std::string GlogStyleFormatter::format(const LogRecord& record, const LogCategory*) const {
  const detail::LogTime time = detail::localLogTime(record.timestamp());
  // This asks for the name of the calling thread, so format() has to run on the thread that
  // logged.
  const std::string thread = logThreadName_ ? "[" + getCurrentThreadName().value_or("Unknown") + "] " : std::string();
  const std::string header =
      formatToString("{}{:02d}{:02d} {:02d}:{:02d}:{:02d}.{:06d} {:5d} {}{}:{}{}] ", glogLevelName(record.level())[0],
                     time.month, time.day, time.hour, time.minute, time.second, time.microsecond, record.threadId(),
                     thread, record.fileBaseName(), record.line(), record.contextText());
  std::string lines;
  detail::appendLines(lines, header, record);
  return lines;
}

}  // namespace tavrin
