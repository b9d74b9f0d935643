/*
 * Collects record texts under a mutex, so that several threads may log to one handler while a test
 * takes the texts out.
 */
#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "tavrin/logging/LogHandler.h"
#include "tavrin/logging/LogRecord.h"

namespace tavrin {

// For tests: keeps the texts of its records.
class TestLogHandler : public LogHandler {
 public:
  explicit TestLogHandler(HandlerConfig config = {}) : config_(std::move(config)) {}

  void handle(const LogRecord& record, const LogCategory*) override {
    std::lock_guard lock(mutex_);
    texts_.push_back(record.text());
  }
  void flush() override { ++flushes; }
  HandlerConfig config() const override { return config_; }

  // Empties the list as it hands it over, so a second call returns only what was logged since the
  // first.
  std::vector<std::string> takeTexts() {
    std::lock_guard lock(mutex_);
    return std::exchange(texts_, {});
  }

  int flushes = 0;

 private:
  const HandlerConfig config_;
  std::mutex mutex_;
  std::vector<std::string> texts_;
};

}  // namespace tavrin
