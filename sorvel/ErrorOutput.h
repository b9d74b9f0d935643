#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "tavrin/Random.h"

// Small things around errors and diagnostics.
namespace sorvel {

// Takes lines for people. Any thread may write.
class ErrorOutput {
 public:
  using Function = void (*)(const char* message);

  constexpr explicit ErrorOutput(Function function = &writeTimestampedLine) : function_(function) {}

  // Never fails. Without memory for a long text it is cut.
  [[gnu::format(printf, 2, 3)]] void printf(const char* format, ...) const;
  // The message, and behind it what the error number means.
  void perror(const char* message, int errorNumber) const;

  static std::string errnoText(int errorNumber);
  // "Sorvel: TIME MESSAGE" to standard error.
  static void writeTimestampedLine(const char* message);

  // The process's.
  static ErrorOutput& shared();

 private:
  Function function_;
};

// True one time in `rate`, at random; never for 0 or less.
inline bool sampleOneIn(int64_t rate) {
  return rate > 0 && tavrin::Random::uniformBelow(tavrin::ThreadLocalPRNG(), static_cast<uint64_t>(rate)) == 0;
}

namespace detail {
// "EXPRESSION (LEFT vs. RIGHT)", each side by its text, or as a number where that is null.
std::unique_ptr<std::string> describeComparisonFailure(int64_t left, int64_t right, const char* leftText,
                                                       const char* rightText, const char* expression);
}  // namespace detail

}  // namespace sorvel
