#pragma once

#include "tavrin/Exceptions.h"

// Checks for the lowest layers, which may run without a heap, under any lock, and during a crash.
//   TAVRIN_SAFE_CHECK(next == this, "retired twice: ", address);
// ends the process with a report on standard error when the condition fails. The pieces after it, C strings and
// unsigned numbers, form the message. The ERRNO form adds the calling thread's errno.
#define TAVRIN_SAFE_CHECK(condition, ...) TAVRIN_SAFE_CHECK_WITH(safeAssertFailed, condition, __VA_ARGS__)
#define TAVRIN_SAFE_CHECK_ERRNO(condition, ...) \
  TAVRIN_SAFE_CHECK_WITH(safeAssertFailedWithErrno, condition, __VA_ARGS__)

#define TAVRIN_SAFE_CHECK_WITH(report, condition, ...)                                     \
  do {                                                                                     \
    if (!(condition)) [[unlikely]]                                                         \
      ::tavrin::detail::report({#condition, __FILE__, __LINE__, __func__}, {__VA_ARGS__}); \
  } while (false)
