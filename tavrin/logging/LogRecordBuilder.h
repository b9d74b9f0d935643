#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "tavrin/TextRange.h"
#include "tavrin/logging/LogLevel.h"
#include "tavrin/logging/LogStream.h"

namespace tavrin {

class LogCategory;

// A category found once for all statements that share this, which is static storage.
struct FileCategory {
  std::atomic<bool> ready{false};
  LogCategory* category = nullptr;  // set before `ready`
};

// The same, with the category's level beside it.
struct FileLevelAndCategory {
  std::atomic<LogLevel> level{LogLevel::UNINITIALIZED};
  LogCategory* category = nullptr;
};

// A log statement at work: it collects the text and hands the record to its category when it ends. Lives on the stack.
// Nothing here throws; the process ends where memory does. File and function names are literals.
class LogRecordBuilder {
 public:
  // `prefix` stands before what is streamed.
  LogRecordBuilder(LogCategory* category, LogLevel level, TextRange fileName, uint32_t line, TextRange functionName,
                   std::string prefix = {}) noexcept;
  // Finds the category of that name when it is needed for the first time.
  LogRecordBuilder(FileCategory& file, TextRange categoryName, LogLevel level, TextRange fileName, uint32_t line,
                   TextRange functionName, std::string prefix = {}) noexcept;
  // The category must have been found already.
  LogRecordBuilder(const FileLevelAndCategory& file, LogLevel level, TextRange fileName, uint32_t line,
                   TextRange functionName, std::string prefix = {}) noexcept;
  LogRecordBuilder(const LogRecordBuilder&) = delete;
  LogRecordBuilder& operator=(const LogRecordBuilder&) = delete;
  ~LogRecordBuilder() { submit(); }

  LogStream& stream() { return stream_; }
  void submit() noexcept;
  // For statements that nothing comes after.
  [[noreturn]] static void submitAndAbort(LogRecordBuilder& builder) noexcept;
  std::string takeMessageText();

 private:
  LogCategory* category_;
  LogLevel level_;
  uint32_t line_;
  TextRange fileName_;
  TextRange functionName_;
  std::string prefix_;
  LogStream stream_;
};

}  // namespace tavrin
