#pragma once

#include <ctime>

// Clocks and calendar times, as POSIX has them. portability/Clock.h has the clock that timers go by.
// Code for Linux alone may also call the system directly.
namespace tavrin::portability {

using ::clock_getres;
using ::clock_gettime;
using ::nanosleep;

using ::asctime_r;
using ::ctime_r;
using ::gmtime_r;
using ::localtime_r;
using ::strptime;
using ::timegm;
using ::timelocal;

}  // namespace tavrin::portability
