#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include <pthread.h>

namespace tavrin {

// Threads of this process, by the operating system's number (portability/ThreadId.h). Names are cut to 15 bytes.
bool setThreadName(uint64_t osThreadId, std::string_view name);
bool setCurrentThreadName(std::string_view name);
// By the thread's handle, which is of the same type as that number.
bool setPthreadName(pthread_t thread, std::string_view name);
std::optional<std::string> getThreadName(uint64_t osThreadId);
std::optional<std::string> getCurrentThreadName();

constexpr bool canNameCurrentThread() { return true; }
constexpr bool canNameOtherThreads() { return true; }

}  // namespace tavrin
