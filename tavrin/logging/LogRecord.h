#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "tavrin/TextRange.h"
#include "tavrin/logging/LogLevel.h"

namespace tavrin {

class LogCategory;

// One message on its way to the handlers: who, when, where and what. It lives while it is delivered; who needs it
// longer copies what it needs. File and function names are literals and stay.
class LogRecord {
 public:
  // Now, from this thread.
  LogRecord(const LogCategory* category, LogLevel level, TextRange fileName, uint32_t line, TextRange functionName,
            std::string&& text);
  // `timestamp` counts 100 ns since 1970, UTC.
  LogRecord(const LogCategory* category, LogLevel level, int64_t timestamp, TextRange fileName, uint32_t line,
            TextRange functionName, std::string&& text);

  const LogCategory* category() const { return category_; }
  LogLevel level() const { return level_; }
  uint64_t threadId() const { return threadId_; }
  int64_t timestamp() const { return timestamp_; }
  TextRange fileName() const { return fileName_; }
  // Without folders.
  TextRange fileBaseName() const;
  uint32_t line() const { return line_; }
  TextRange functionName() const { return functionName_; }
  // What the database's callbacks say of the circumstances; mostly nothing.
  const std::string& contextText() const { return contextText_; }

  // Safe to show: control characters except tab and newline, and backslashes, are escaped.
  const std::string& text() const { return escapedText_.empty() ? rawText_ : escapedText_; }
  const std::string& rawText() const { return rawText_; }
  uint64_t newlineCount() const { return newlineCount_; }
  bool containsNewlines() const { return newlineCount_ != 0; }

 private:
  void escapeText();

  const LogCategory* category_;
  LogLevel level_;
  uint32_t line_;
  uint64_t threadId_;
  int64_t timestamp_;
  TextRange fileName_;
  TextRange functionName_;
  uint64_t newlineCount_ = 0;
  std::string contextText_;
  std::string rawText_;
  std::string escapedText_;  // empty when nothing needs escaping
};

}  // namespace tavrin
