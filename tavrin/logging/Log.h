#pragma once

#include <glog/logging.h>

// The statements that the libraries log with. They write to standard error, behind severity, time, thread and place:
// "I1225 12:00:00.000000 1234 File.cpp:5] ".
//   TAVRIN_LOG(ERROR) << "text";              severities INFO, WARNING, ERROR, FATAL (ends the process)
//   TAVRIN_VLOG(5) << "text";                 written only at that verbosity or above
//   TAVRIN_LOG_EVERY_SECONDS(WARNING, 10) << "text";   at most once in that time from this place
//   TAVRIN_CHECK(size > 0) << "text";         ends the process with "Check failed: size > 0 text" when it doesn't hold
#define TAVRIN_LOG(severity) LOG(severity)
#define TAVRIN_VLOG(level) VLOG(level)
#define TAVRIN_LOG_EVERY_SECONDS(severity, seconds) LOG_EVERY_T(severity, seconds)
#define TAVRIN_CHECK(condition) CHECK(condition)
