#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <ostream>
#include <string>

#include "tavrin/logging/IntervalLimiter.h"
#include "tavrin/logging/LogLevel.h"
#include "tavrin/logging/LogRecordBuilder.h"

// The statements that the libraries log with. Each logs to the category that its source file's path names, and costs a
// load and a comparison while that is set above its level. By default INFO and above go to standard error.
//   TAVRIN_LOG(ERROR) << "text";              severities as in LogLevel; FATAL ends the process
//   TAVRIN_VLOG(5) << "text";                 at level DBG5; TAVRIN_VLOG_IS_ON(5) tells whether it would
//   TAVRIN_LOG_EVERY_SECONDS(WARNING, 10) << "text";   at most once in that time from this place
//   TAVRIN_CHECK(size > 0) << "text";         ends the process with "Check failed: size > 0 text" when it doesn't hold
//   TAVRIN_CHECK_EQ(a, b) << "text";          "Check failed: a == b (1 vs. 2) text"; NE, LT, LE, GT and GE too
#define TAVRIN_LOG(severity) TAVRIN_LOG_STATEMENT(::tavrin::LogLevel::severity, true)
#define TAVRIN_VLOG_IS_ON(number) TAVRIN_LOGS_AT(::tavrin::debugLevel(number))
#define TAVRIN_VLOG(number) TAVRIN_LOG_STATEMENT(::tavrin::debugLevel(number), true)
#define TAVRIN_LOG_EVERY_SECONDS(severity, seconds) \
  TAVRIN_LOG_STATEMENT(                             \
      ::tavrin::LogLevel::severity,                 \
      TAVRIN_LOG_STATIC(::tavrin::IntervalLimiter, (1, ::tavrin::detail::nanosecondsOf(seconds))).check())

#define TAVRIN_CHECK(condition)                        \
  __builtin_expect(static_cast<bool>(condition), true) \
      ? (void)0                                        \
      : TAVRIN_LOG_RECORD(::tavrin::LogLevel::FATAL, "Check failed: " #condition " ")
#define TAVRIN_CHECK_EQ(a, b) TAVRIN_CHECK_COMPARISON(std::equal_to<>, a, b, #a " == " #b)
#define TAVRIN_CHECK_NE(a, b) TAVRIN_CHECK_COMPARISON(std::not_equal_to<>, a, b, #a " != " #b)
#define TAVRIN_CHECK_LT(a, b) TAVRIN_CHECK_COMPARISON(std::less<>, a, b, #a " < " #b)
#define TAVRIN_CHECK_LE(a, b) TAVRIN_CHECK_COMPARISON(std::less_equal<>, a, b, #a " <= " #b)
#define TAVRIN_CHECK_GT(a, b) TAVRIN_CHECK_COMPARISON(std::greater<>, a, b, #a " > " #b)
#define TAVRIN_CHECK_GE(a, b) TAVRIN_CHECK_COMPARISON(std::greater_equal<>, a, b, #a " >= " #b)

// What those are made of. Every statement has its own statics, in functions of its own.
#define TAVRIN_LOG_STATIC(Type, initial)  \
  ([]() -> Type& {                        \
    static constinit Type object initial; \
    return object;                        \
  }())
#define TAVRIN_LOGS_AT(level) \
  ::tavrin::detail::logsAt(level, TAVRIN_LOG_STATIC(std::atomic<::tavrin::LogLevel>, {}), __FILE__)
#define TAVRIN_LOG_STATEMENT(level, gate)                                      \
  !(((level) == ::tavrin::LogLevel::FATAL || TAVRIN_LOGS_AT(level)) && (gate)) \
      ? (void)0                                                                \
      : TAVRIN_LOG_RECORD(level, std::string())
#define TAVRIN_LOG_RECORD(level, prefix)                                                                             \
  ::tavrin::detail::LogStatementEnd<(level) == ::tavrin::LogLevel::FATAL>() &                                        \
      ::tavrin::LogRecordBuilder(TAVRIN_LOG_STATIC(::tavrin::FileCategory, {}), __FILE__, level, __FILE__, __LINE__, \
                                 __func__, prefix)                                                                   \
          .stream()
// The loop never gets around: it only gives the text a name.
#define TAVRIN_CHECK_COMPARISON(Comparison, a, b, text)                                      \
  while (std::string* failed = ::tavrin::detail::failedComparison(Comparison(), a, b, text)) \
  TAVRIN_LOG_RECORD(::tavrin::LogLevel::FATAL, std::move(*failed))

namespace tavrin::detail {

constexpr std::chrono::nanoseconds nanosecondsOf(double seconds) {
  return std::chrono::nanoseconds(static_cast<int64_t>(seconds * 1e9));
}

// Finds the category's level when the cache is still empty. Without memory for that, only FATAL statements log.
LogLevel statementLevel(std::atomic<LogLevel>& cache, const char* file);

inline bool logsAt(LogLevel level, std::atomic<LogLevel>& cache, const char* file) {
  return __builtin_expect(cache.load(std::memory_order_relaxed) <= level, false) &&
         statementLevel(cache, file) <= level;
}

template <bool fatal>
struct LogStatementEnd {
  void operator&(std::ostream&) const {}
};
template <>
struct LogStatementEnd<true> {
  [[noreturn]] void operator&(std::ostream& stream) const {
    LogRecordBuilder::submitAndAbort(*static_cast<LogStream&>(stream).builder());
  }
};

template <typename A, typename B>
[[gnu::noinline, gnu::cold]] std::string* describeFailure(const A& a, const B& b, const char* text) {
  LogStream stream(nullptr);
  stream << "Check failed: " << text << " (" << a << " vs. " << b << ") ";
  return new std::string(stream.buffer().takeText());  // the process ends with it
}
// Null when the comparison holds.
template <typename Comparison, typename A, typename B>
std::string* failedComparison(Comparison holds, const A& a, const B& b, const char* text) {
  return __builtin_expect(holds(a, b), true) ? nullptr : describeFailure(a, b, text);
}

}  // namespace tavrin::detail
