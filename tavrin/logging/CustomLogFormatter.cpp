/*
 * Compiles a format string with named keys into numbered format strings once, in the constructor,
 * so that format() only has to fill in arguments. A record on one line goes through lineFormat_ in
 * a single pass. One with newlines gets its header formatted alone, and appendLines() joins that
 * with the text. Both ways pass the same arguments, so the numbers in the compiled strings must
 * agree with their order.
 */
#include "tavrin/logging/CustomLogFormatter.h"

#include <algorithm>
#include <iterator>
#include <stdexcept>
#include <string_view>

#include <fmt/format.h>

#include "tavrin/Format.h"
#include "tavrin/logging/LogRecord.h"
#include "tavrin/logging/LogTime.h"
#include "tavrin/logging/TextLines.h"

namespace tavrin {
namespace {

// In the order of the arguments in format(). Behind them come the text, the colour and its end.
constexpr std::string_view kCustomFormatKeys[] = {"L",      "m",    "D",   "H",    "M",   "S",  "USECS",
                                                  "THREAD", "FILE", "FUN", "LINE", "CTX", "FIL"};

// From INFO up to just below WARN the result is empty, which format() also takes to mean that no
// end code is needed.
std::string_view colorOf(LogLevel level) {
  if (level < LogLevel::INFO) return "\033[1;30m";
  if (level < LogLevel::WARN) return "";
  if (level < LogLevel::ERR) return "\033[33m";
  return level < LogLevel::CRITICAL ? "\033[31m" : "\033[1;41m";
}

}  // namespace

CustomLogFormatter::CustomLogFormatter(TextRange format, bool colored) : colored_(colored) {
  compileFormat(format);
  // The 13 keys take arguments 0 to 12, so the text is 13, the colour 14 and its end 15. Another
  // key would move all three.
  lineFormat_ = (colored ? "{14}" : "") + headerFormat_ + (colored ? "{13}{15}\n" : "{13}\n");
}

void CustomLogFormatter::compileFormat(TextRange format) {
  constexpr auto kNone = std::string_view::npos;
  std::string_view rest = format;
  while (!rest.empty()) {
    // A brace that is meant as one stands twice.
    size_t literal = rest.starts_with("{{") || rest.starts_with("}}") ? 2 : rest.front() != '{';
    if (literal) {
      headerFormat_ += rest.substr(0, literal);
      rest.remove_prefix(literal);
      continue;
    }
    size_t keyEnd = rest.find_first_of(":}");
    size_t fieldEnd = rest.find('}');
    if (keyEnd == kNone) throw std::runtime_error("unterminated format string");
    std::string_view key = rest.substr(1, keyEnd - 1);
    auto known = std::find(std::begin(kCustomFormatKeys), std::end(kCustomFormatKeys), key);
    if (known == std::end(kCustomFormatKeys)) {
      throw std::runtime_error(fmt::format("unknown format argument \"{}\"", key));
    }
    if (fieldEnd == kNone) throw std::runtime_error("unterminated format string");
    // The key becomes its place in the table and the rest of the field stays: "{D:02d}" turns into
    // "{2:02d}", and "{L}" into "{0}".
    headerFormat_ += fmt::format("{{{}{}", known - kCustomFormatKeys, rest.substr(keyEnd, fieldEnd + 1 - keyEnd));
    rest.remove_prefix(fieldEnd + 1);
  }
  if (!headerFormat_.empty()) headerFormat_ += ' ';
}

std::string CustomLogFormatter::format(const LogRecord& record, const LogCategory*) const {
  const detail::LogTime time = detail::localLogTime(record.timestamp());
  const TextRange file = record.fileBaseName();
  // Only the last dot counts: "a.b.cpp" gives "a.b".
  const TextRange stem = file.subpiece(0, file.view().rfind('.'));
  const std::string_view color = colorOf(record.level());
  const std::string_view colorEnd = color.empty() ? "" : "\033[0m";
  auto formatted = [&](const std::string& format, TextRange text) {
    return formatToString(format, glogLevelName(record.level())[0], time.month, time.day, time.hour, time.minute,
                          time.second, time.microsecond, record.threadId(), file, record.functionName(), record.line(),
                          record.contextText(), stem, text, color, colorEnd);
  };
  if (!record.containsNewlines()) return formatted(lineFormat_, record.text());

  // The header format holds no colour, so the colour is put once around all the lines together.
  std::string lines(colored_ ? color : "");
  detail::appendLines(lines, formatted(headerFormat_, ""), record);
  if (colored_) lines += colorEnd;
  return lines;
}

}  // namespace tavrin
