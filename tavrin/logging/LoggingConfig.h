#pragma once

#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "tavrin/logging/LogLevel.h"

namespace tavrin {

// How a handler is built: the type names the factory. Without a type it only changes options of the handler there is.
struct HandlerConfig {
  using Options = std::unordered_map<std::string, std::string>;

  HandlerConfig() = default;
  explicit HandlerConfig(std::optional<std::string> type, Options options = {})
      : type(std::move(type)), options(std::move(options)) {}

  // Takes over the other's options; the type stays.
  void merge(const HandlerConfig& other);
  bool operator==(const HandlerConfig&) const = default;

  std::optional<std::string> type;
  Options options;
};

struct CategoryConfig {
  CategoryConfig(LogLevel level, bool inherit) : level(level), inherit(inherit) {}
  CategoryConfig(LogLevel level, bool inherit, std::vector<std::string> handlers)
      : level(level), inherit(inherit), handlers(std::move(handlers)) {}
  bool operator==(const CategoryConfig&) const = default;

  LogLevel level;
  bool inherit;  // also follows its parent where that one is more talkative
  // Records at or above it go on to the parent's handlers.
  LogLevel propagationThreshold = LogLevel::NONE;
  // Names. Without a list an update leaves the handlers alone and a reset removes them.
  std::optional<std::vector<std::string>> handlers;
};

// What LoggerDB applies, and how it describes itself: both by name.
struct LoggingConfig {
  std::unordered_map<std::string, HandlerConfig> handlers;
  std::unordered_map<std::string, CategoryConfig> categories;
};

}  // namespace tavrin
