#include "tavrin/system/ThreadName.h"

#include <fstream>

#include <pthread.h>

#include "tavrin/portability/ThreadId.h"

namespace tavrin {

namespace {

constexpr size_t kLongestName = 15;

std::string nameFile(uint64_t osThreadId) { return "/proc/self/task/" + std::to_string(osThreadId) + "/comm"; }

}  // namespace

bool setCurrentThreadName(std::string_view name) {
  return pthread_setname_np(pthread_self(), std::string(name.substr(0, kLongestName)).c_str()) == 0;
}

bool setThreadName(uint64_t osThreadId, std::string_view name) {
  if (osThreadId == currentOsThreadId()) return setCurrentThreadName(name);
  std::ofstream file(nameFile(osThreadId));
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
