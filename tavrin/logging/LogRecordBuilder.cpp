/*
 * Carries a log statement from its level check to its category. statementLevel() gives the level
 * to compare with; a builder then collects the prefix and the streamed text, and submit(), which
 * the destructor calls, makes the record. errno is saved and restored around the work, so the code
 * around a statement finds it unchanged.
 */
#include "tavrin/logging/LogRecordBuilder.h"

#include <cerrno>
#include <cstdlib>
#include <new>
#include <utility>

#include "tavrin/ScopeGuard.h"
#include "tavrin/logging/Log.h"
#include "tavrin/logging/LogCategory.h"
#include "tavrin/logging/LogRecord.h"
#include "tavrin/logging/LoggerDB.h"

namespace tavrin {
namespace {

// Statements stand where errno may still be needed, by their own text too.
auto keepErrno() {
  return makeGuard([saved = errno] { errno = saved; });
}

LogCategory* categoryOf(FileCategory& file, TextRange categoryName) {
  // The acquire load pairs with `category` being set before `ready`: who sees true may read the
  // pointer.
  if (file.ready.load(std::memory_order_acquire)) return file.category;
  auto restore = keepErrno();
  return LoggerDB::categoryForFile(file, categoryName);
}

}  // namespace

LogLevel detail::statementLevel(std::atomic<LogLevel>& cache, const char* file) {
  auto restore = keepErrno();
  try {
    return LoggerDB::cachedLevelForFile(cache, file);
  } catch (const std::bad_alloc&) {
    // Without memory the threshold is the highest one, which only FATAL reaches.
    return LogLevel::FATAL;
  }
}

LogRecordBuilder::LogRecordBuilder(LogCategory* category, LogLevel level, TextRange fileName, uint32_t line,
                                   TextRange functionName, std::string prefix) noexcept
    : category_(category),
      level_(level),
      line_(line),
      fileName_(fileName),
      functionName_(functionName),
      prefix_(std::move(prefix)),
      stream_(this) {}

// categoryOf() runs inside this noexcept constructor, so an exception from it ends the process.
LogRecordBuilder::LogRecordBuilder(FileCategory& file, TextRange categoryName, LogLevel level, TextRange fileName,
                                   uint32_t line, TextRange functionName, std::string prefix) noexcept
    : LogRecordBuilder(categoryOf(file, categoryName), level, fileName, line, functionName, std::move(prefix)) {}

LogRecordBuilder::LogRecordBuilder(const FileLevelAndCategory& file, LogLevel level, TextRange fileName, uint32_t line,
                                   TextRange functionName, std::string prefix) noexcept
    : LogRecordBuilder(file.category, level, fileName, line, functionName, std::move(prefix)) {}

void LogRecordBuilder::submit() noexcept {
  auto restore = keepErrno();
  std::string text = takeMessageText();
  // While the thread is busy the category is left alone: the message is dropped, except that FATAL
  // still writes its last words and aborts.
  if (!LoggerDB::busyOnThisThread()) {
    category_->submit(LogRecord(category_, level_, fileName_, line_, functionName_, std::move(text)), false);
  } else if (level_ == LogLevel::FATAL) {
    LoggerDB::writeLastWords(fileName_, line_, text);
    std::abort();
  }
}

void LogRecordBuilder::submitAndAbort(LogRecordBuilder& builder) noexcept {
  builder.submit();
  // abort() runs no destructors, so the builder does not submit twice.
  std::abort();
}

std::string LogRecordBuilder::takeMessageText() {
  if (stream_.buffer().empty()) return std::move(prefix_);
  if (prefix_.empty()) return stream_.buffer().takeText();
  return std::move(prefix_) + stream_.buffer().takeText();
}

}  // namespace tavrin
