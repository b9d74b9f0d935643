#pragma once

#include <sys/types.h>

namespace tavrin {

// The calling process's id without a system call; right in a fork's child too.
pid_t cachedProcessId() noexcept;

}  // namespace tavrin
