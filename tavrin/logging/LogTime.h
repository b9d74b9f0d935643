#pragma once

#include <cstdint>

namespace tavrin::detail {

// A record's timestamp in local time. What the calendar can't tell is 0.
struct LogTime {
  int month = 0;  // 1 to 12
  int day = 0;
  int hour = 0;
  int minute = 0;
  int second = 0;
  int microsecond = 0;
};
LogTime localLogTime(int64_t timestamp);

}  // namespace tavrin::detail
