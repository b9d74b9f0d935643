/*
 * Turns printf-style calls, error numbers and failed comparisons into text for people. printf()
 * and perror() both end in one call of the function the object was built with, which for shared()
 * is writeTimestampedLine() and so standard error. describeComparisonFailure() stands apart and
 * only builds a string.
 */
#include "sorvel/ErrorOutput.h"

#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <new>

#include <fmt/format.h>

#include "tavrin/String.h"

namespace sorvel {

ErrorOutput& ErrorOutput::shared() {
  // Initialized at compile time, so constructors of other globals may already write through it.
  static constinit ErrorOutput output;
  return output;
}

void ErrorOutput::printf(const char* format, ...) const {
  char text[256];
  text[0] = '\0';  // all there is when formatting fails
  va_list arguments, again;
  va_start(arguments, format);
  // The first vsnprintf() uses up its list; a long text needs another for the second pass.
  va_copy(again, arguments);
  const int length = std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);

  std::unique_ptr<char[]> whole;
  // The length leaves out the terminator: 255 fits the 256 bytes, 256 is cut and needs a second
  // pass into 257.
  if (length >= static_cast<int>(sizeof text)) {
    const size_t size = static_cast<size_t>(length) + 1;
    whole.reset(new (std::nothrow) char[size]);
    if (whole && std::vsnprintf(whole.get(), size, format, again) < 0) whole.reset();
  }
  va_end(again);
  function_(whole ? whole.get() : text);
}

void ErrorOutput::perror(const char* message, int errorNumber) const {
  // The joined string dies when the call ends, so a function that keeps the text must copy it.
  function_((message + errnoText(errorNumber)).c_str());
}

std::string ErrorOutput::errnoText(int errorNumber) { return tavrin::errnoDescription(errorNumber); }

void ErrorOutput::writeTimestampedLine(const char* message) {
  char now[26] = "";
  const time_t seconds = std::time(nullptr);
  ctime_r(&seconds, now);
  now[24] = '\0';  // a newline
  std::fprintf(stderr, "Sorvel: %s %s\n", now, message);
}

namespace detail {

std::unique_ptr<std::string> describeComparisonFailure(int64_t left, int64_t right, const char* leftText,
                                                       const char* rightText, const char* expression) {
  auto side = [](int64_t number, const char* text) { return text ? std::string(text) : std::to_string(number); };
  return std::make_unique<std::string>(
      fmt::format("{} ({} vs. {})", expression, side(left, leftText), side(right, rightText)));
}

}  // namespace detail
}  // namespace sorvel
