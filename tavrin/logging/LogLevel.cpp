/*
 * Translates between levels and their text. parseLogLevel() lowercases its input, takes off a
 * LogLevel:: or LogLevel(...) wrapping and then tries the names, the numbered ranges and a plain
 * number, in that order. logLevelName() also tries names before ranges and falls back to
 * LogLevel(n), which the parser reads again.
 */
#include "tavrin/logging/LogLevel.h"

#include <algorithm>
#include <cctype>
#include <stdexcept>
#include <string_view>
#include <utility>

#include <fmt/format.h>

#include "tavrin/Conv.h"
#include "tavrin/String.h"

namespace tavrin {
namespace {

// The first name of a level is the one that is printed, in upper case.
constexpr std::pair<std::string_view, LogLevel> kNames[] = {
    {"uninitialized", LogLevel::UNINITIALIZED},
    {"none", LogLevel::NONE},
    {"debug", LogLevel::DEBUG},
    {"dbg", LogLevel::DEBUG},
    {"info", LogLevel::INFO},
    {"warn", LogLevel::WARN},
    {"warning", LogLevel::WARN},
    {"err", LogLevel::ERR},
    {"error", LogLevel::ERR},
    {"critical", LogLevel::CRITICAL},
    {"dfatal", LogLevel::DFATAL},
    {"fatal", LogLevel::FATAL},
    {"max", LogLevel::MAX_LEVEL},
    {"max_level", LogLevel::MAX_LEVEL},
};

std::string_view unwrapped(std::string_view text) {
  // Expects lowered text. "loglevel(2000)" has 14 characters: 9 go in front and 1 behind, which
  // leaves 4.
  if (text.starts_with("loglevel::")) return text.substr(10);
  if (text.starts_with("loglevel(") && text.ends_with(')')) return text.substr(9, text.size() - 10);
  return text;
}

}  // namespace

LogLevel parseLogLevel(TextRange text) {
  std::string lowered = text.str();
  lowercaseAsciiInPlace(lowered.data(), lowered.size());
  std::string_view name = unwrapped(lowered);

  // Exact names go first: "info" and "dbg" would otherwise match a prefix below and fail for want
  // of digits.
  for (auto& [known, level] : kNames) {
    if (name == known) return level;
  }
  for (const NumberedLevelRange& range : kNumberedLevelRanges) {
    std::string_view prefix = range.lowerPrefix;
    if (!name.starts_with(prefix)) continue;
    TextRange digits = name.substr(prefix.size());
    auto number = detail::consumeInteger<int32_t>(&digits);
    // A matching prefix settles it: "information" fails here and is not tried as a plain number.
    // The limit of 999 keeps the result within the range: 1999 - 999 is 1000.
    if (!number || !detail::skipSpace(digits).empty() || *number < 0 || *number > 999) {
      throw std::range_error(fmt::format("invalid {} logger level: {}", prefix, text));
    }
    return LogLevel{static_cast<uint32_t>(range.max) - *number};
  }
  try {
    return LogLevel{parseNumber<uint32_t>(name)};
  } catch (const ConversionError&) {
    throw std::range_error(fmt::format("invalid logger level: {}", text));
  }
}

std::string logLevelName(LogLevel level) {
  for (auto& [name, known] : kNames) {
    if (level != known) continue;
    std::string upper(name);
    std::transform(upper.begin(), upper.end(), upper.begin(), [](unsigned char c) { return std::toupper(c); });
    return upper;
  }
  for (const NumberedLevelRange& range : kNumberedLevelRanges) {
    // The lower end is excluded because its name was found above. 2500 gives 2999 - 2500, so
    // INFO499.
    if (level > range.min && level <= range.max) {
      return fmt::format("{}{}", range.upperPrefix, static_cast<uint32_t>(range.max) - static_cast<uint32_t>(level));
    }
  }
  return fmt::format("LogLevel({})", static_cast<uint32_t>(level));
}

std::ostream& operator<<(std::ostream& out, LogLevel level) { return out << logLevelName(level); }

}  // namespace tavrin
