/*
 * Builds a record and makes its text fit to show. The constructors fill in time, thread and
 * context, then escapeText() measures the text with a width table and writes an escaped copy only
 * if one is needed. Without that copy text() falls back to the raw text, so an empty escapedText_
 * has a meaning of its own.
 */
#include "tavrin/logging/LogRecord.h"

#include <array>
#include <chrono>
#include <ratio>
#include <string_view>
#include <utility>

#include "tavrin/logging/LogCategory.h"
#include "tavrin/logging/LoggerDB.h"
#include "tavrin/portability/ThreadId.h"

namespace tavrin {
namespace {

int64_t ticksNow() {
  using Ticks = std::chrono::duration<int64_t, std::ratio<1, 10'000'000>>;
  return std::chrono::duration_cast<Ticks>(std::chrono::system_clock::now().time_since_epoch()).count();
}

// How many characters each byte becomes.
constexpr auto kEscapedWidth = [] {
  std::array<uint8_t, 256> widths{};
  for (size_t byte = 0; byte < widths.size(); ++byte) {
    // Bytes from 0x80 on keep width 1, so UTF-8 text passes through unchanged.
    bool control = (byte < 0x20 && byte != '\t' && byte != '\n') || byte == 0x7f;
    widths[byte] = control ? 4 : byte == '\\' ? 2 : 1;
  }
  return widths;
}();

}  // namespace

LogRecord::LogRecord(const LogCategory* category, LogLevel level, TextRange fileName, uint32_t line,
                     TextRange functionName, std::string&& text)
    : LogRecord(category, level, ticksNow(), fileName, line, functionName, std::move(text)) {}

// `category` is dereferenced for the context, so it must not be null. The thread is the one that
// constructs the record.
LogRecord::LogRecord(const LogCategory* category, LogLevel level, int64_t timestamp, TextRange fileName, uint32_t line,
                     TextRange functionName, std::string&& text)
    : category_(category),
      level_(level),
      line_(line),
      threadId_(currentOsThreadId()),
      timestamp_(timestamp),
      fileName_(fileName),
      functionName_(functionName),
      contextText_(category->db()->contextText()),
      rawText_(std::move(text)) {
  escapeText();
}

TextRange LogRecord::fileBaseName() const {
  size_t separator = fileName_.view().find_last_of("/\\");
  return separator == std::string_view::npos ? fileName_ : fileName_.subpiece(separator + 1);
}

void LogRecord::escapeText() {
  size_t length = 0;
  // Unsigned, as a negative char would index outside the table.
  for (unsigned char byte : rawText_) {
    length += kEscapedWidth[byte];
    newlineCount_ += byte == '\n';
  }
  // No width is below 1, so an equal length means that nothing is escaped; "a\b" grows from 3 to
  // 4.
  if (length == rawText_.size()) return;

  constexpr char kHexDigits[] = "0123456789abcdef";
  escapedText_.reserve(length);
  for (unsigned char byte : rawText_) {
    switch (kEscapedWidth[byte]) {
      case 1:
        escapedText_ += static_cast<char>(byte);
        break;
      case 2:
        escapedText_ += "\\\\";
        break;
      default:
        escapedText_ += {'\\', 'x', kHexDigits[byte >> 4], kHexDigits[byte & 15]};
    }
  }
}

}  // namespace tavrin
