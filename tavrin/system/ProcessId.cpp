#include "tavrin/system/ProcessId.h"

#include <atomic>

#include "tavrin/portability/Descriptors.h"
#include "tavrin/portability/Mappings.h"

namespace tavrin {

namespace {

// A page that a fork's child finds zeroed, which takes no lock in the forking process as a fork handler would.
std::atomic<pid_t>* makeCache() noexcept {
  const size_t size = static_cast<size_t>(portability::sysconf(_SC_PAGESIZE));
  void* page = portability::mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (page == MAP_FAILED) return nullptr;
  if (portability::madvise(page, size, MADV_WIPEONFORK) != 0) {
    portability::munmap(page, size);
    return nullptr;
  }
  return static_cast<std::atomic<pid_t>*>(page);
}

}  // namespace

pid_t cachedProcessId() noexcept {
  static std::atomic<pid_t>* const cache = makeCache();
  if (!cache) return portability::getpid();
  pid_t id = cache->load(std::memory_order_relaxed);
  if (id == 0) [[unlikely]] {
    id = portability::getpid();
    cache->store(id, std::memory_order_relaxed);
  }
  return id;
}

namespace {
// The cache is made at load: a fork's child would wait for ever for a thread of its parent that had just begun to.
const pid_t idAtLoad = cachedProcessId();
}  // namespace

}  // namespace tavrin
