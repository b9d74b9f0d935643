#include "tavrin/logging/LogTime.h"

#include <ctime>

namespace tavrin::detail {

LogTime localLogTime(int64_t timestamp) {
  // The C library takes a lock for every conversion; most records come within the second of the last one.
  static constinit thread_local std::time_t lastSecond = -1;
  static constinit thread_local LogTime last;

  std::time_t seconds = timestamp / 10'000'000;
  if (seconds != lastSecond) {
    std::tm calendar{};
    if (!::localtime_r(&seconds, &calendar)) calendar = {};
    last = {calendar.tm_mon + 1, calendar.tm_mday, calendar.tm_hour, calendar.tm_min, calendar.tm_sec, 0};
    lastSecond = seconds;
  }
  LogTime time = last;
  time.microsecond = static_cast<int>(timestamp / 10 - seconds * 1'000'000);
  return time;
}

}  // namespace tavrin::detail
