#pragma once

#include <atomic>
#include <memory>

#include "tavrin/logging/LogFormatter.h"
#include "tavrin/logging/LogHandler.h"
#include "tavrin/logging/LogWriter.h"

namespace tavrin {

// Formats the records at its level and above, and writes them.
class StandardLogHandler : public LogHandler {
 public:
  // Records at `syncLevel` and above are out when handle() returns.
  StandardLogHandler(HandlerConfig config, std::shared_ptr<LogFormatter> formatter, std::shared_ptr<LogWriter> writer,
                     LogLevel syncLevel = LogLevel::MAX_LEVEL);

  LogLevel level() const { return level_.load(std::memory_order_acquire); }
  void setLevel(LogLevel level) { level_.store(level, std::memory_order_release); }

  const std::shared_ptr<LogFormatter>& formatter() const { return formatter_; }
  const std::shared_ptr<LogWriter>& writer() const { return writer_; }

  void handle(const LogRecord& record, const LogCategory* category) override;
  void flush() override { writer_->flush(); }
  HandlerConfig config() const override { return config_; }

 private:
  std::atomic<LogLevel> level_{LogLevel::NONE};
  const LogLevel syncLevel_;
  const std::shared_ptr<LogFormatter> formatter_;
  const std::shared_ptr<LogWriter> writer_;
  const HandlerConfig config_;
};

}  // namespace tavrin
