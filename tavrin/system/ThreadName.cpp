/*
 * Names are set by the pthread call for the calling thread or a given handle, and through the
 * thread's comm file in /proc for another thread's id. Reading goes through that file in either
 * case.
 */
#include "tavrin/system/ThreadName.h"

#include <fstream>

#include "tavrin/portability/Threads.h"

namespace tavrin {

namespace {

// Linux keeps 16 bytes with the terminating zero, and pthread_setname_np refuses a longer name
// instead of cutting it.
constexpr size_t kLongestName = 15;

std::string nameFile(uint64_t osThreadId) { return "/proc/self/task/" + std::to_string(osThreadId) + "/comm"; }

}  // namespace

bool setPthreadName(pthread_t thread, std::string_view name) {
  return portability::pthread_setname_np(thread, std::string(name.substr(0, kLongestName)).c_str()) == 0;
}

bool setCurrentThreadName(std::string_view name) { return setPthreadName(portability::pthread_self(), name); }

bool setThreadName(uint64_t osThreadId, std::string_view name) {
  if (osThreadId == currentOsThreadId()) return setCurrentThreadName(name);
  std::ofstream file(nameFile(osThreadId));
  // Flushed so that good() reports a failed write too, not just a failed open.
  file << name.substr(0, kLongestName) << std::flush;
  return file.good();
}

std::optional<std::string> getThreadName(uint64_t osThreadId) {
  std::ifstream file(nameFile(osThreadId));
  std::string name;
  if (!std::getline(file, name)) return std::nullopt;
  return name;
}

std::optional<std::string> getCurrentThreadName() { return getThreadName(currentOsThreadId()); }

}  // namespace tavrin
