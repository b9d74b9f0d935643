/*
 * Waits on a futex in two stages, so that a thread which sleeps past its idle time first hands its
 * jemalloc caches back. It sleeps for a randomly stretched idle time, flushes when that runs out,
 * and sleeps on until the real deadline. The flush goes through jemalloc's control functions, set
 * up once for the process, and also purges the thread's arena when the flag asks for it. Purge
 * errors are logged at a limited rate and don't reach the waiter.
 */
#include "tavrin/detail/MemoryIdler.h"

#include <cstddef>
#include <stdexcept>

#include "tavrin/Exceptions.h"
#include "tavrin/Flags.h"
#include "tavrin/String.h"
#include "tavrin/concurrency/CacheLocality.h"
#include "tavrin/detail/RateLimit.h"
#include "tavrin/hash/Mix.h"
#include "tavrin/logging/Log.h"
#include "tavrin/memory/AllocatorCall.h"
#include "tavrin/memory/Malloc.h"
#include "tavrin/portability/ThreadId.h"

TAVRIN_DEFINE_bool(tavrin_memory_idler_purge_arenas, false,
                   "if enabled, tavrin memory-idler purges jemalloc arenas on thread idle");
// The kernel takes back stack pages by itself when memory is short; nothing reads this one.
TAVRIN_DEFINE_bool(tavrin_memory_idler_madvise_stacks, true,
                   "if enabled, tavrin memory-idler madvises dontneed stacks on thread idle");

namespace tavrin::detail {
namespace {

// jemalloc's controls.
struct Controls {
  AllocatorCall<int(const char*, void*, size_t*, void*, size_t)> byName{"mallctl"};
  AllocatorCall<int(const char*, size_t*, size_t*)> toPath{"mallctlnametomib"};
  AllocatorCall<int(const size_t*, size_t, void*, size_t*, void*, size_t)> byPath{"mallctlbymib"};
};

// The control must be an unsigned, since jemalloc refuses a read of the wrong size. An error is
// thrown, and flushThreadCaches() turns it into a log line.
unsigned readControl(const Controls& controls, const char* name) {
  unsigned value = 0;
  size_t size = sizeof value;
  if (int error = controls.byName(name, &value, &size, nullptr, 0)) throwMallctlError("mallctl", name, error);
  return value;
}

void purgeArena(const Controls& controls) {
  unsigned arenas = readControl(controls, "opt.narenas");
  unsigned own = readControl(controls, "thread.arena");
  // With few arenas, others use this one right now.
  if (arenas <= 2 * CacheLocality::forThisMachine().cpuCount) return;
  // The name has three parts, so its path has three numbers. It is translated for arena 0, and the
  // middle number is then replaced by the thread's own arena.
  size_t path[3];
  size_t length = 3;
  if (controls.toPath("arena.0.purge", path, &length) != 0) return;
  path[1] = own;
  controls.byPath(path, length, nullptr, nullptr, nullptr, 0);
}

}  // namespace

FutexResult MemoryIdler::idleAwareWaitUntil(const std::atomic<uint32_t>& word, uint32_t expected,
                                            Clock::time_point deadline, uint32_t waitMask, Timeout idleTimeout,
                                            float variation) {
  // A negative idle time, or another allocator, leads straight to the single wait at the end.
  if (idleTimeout >= Timeout::zero() && usingJeMalloc()) {
    idleTimeout = varyTimeout(idleTimeout, variation);
    // With a deadline 3 s away and an idle time of 5 s neither branch is taken: the wait would be
    // over before the thread counts as idle.
    if (idleTimeout == Timeout::zero()) {
      flushThreadCaches();
    } else if (Clock::time_point idle = Clock::now() + idleTimeout; idle < deadline) {
      FutexResult result = emulatedFutexWaitUntil(&word, expected, nullptr, &idle, waitMask);
      // A wake-up or a changed word ends the wait here, so only a thread that slept through the
      // whole idle time pays for the flush.
      if (result != FutexResult::TimedOut) return result;
      flushThreadCaches();
    }
  }
  return emulatedFutexWaitUntil(&word, expected, nullptr, &deadline, waitMask);
}

MemoryIdler::Timeout MemoryIdler::varyTimeout(Timeout idleTimeout, float variation) {
  if (variation <= 0 || idleTimeout <= Timeout::zero()) return idleTimeout;
  // The thread id sets apart threads that begin to wait at the same moment.
  uint64_t random = hash::mix64(hash::mix128to64(currentOsThreadId(), Clock::now().time_since_epoch().count()));
  // The top 53 bits, as many as a double holds exactly, make a share from 0 to just under 1. For 5
  // s, a variation of 0.5 and a share of 0.5, the result is 5 s * 1.25 = 6.25 s.
  double share = static_cast<double>(random >> 11) * 0x1p-53;
  return Timeout(static_cast<int64_t>((1 + variation * share) * static_cast<double>(idleTimeout.count())));
}

void MemoryIdler::flushThreadCaches() {
  if (!usingJeMalloc()) return;
  static const Controls controls;
  if (!controls.byName || !controls.toPath || !controls.byPath) {
    static OncePer warning(std::chrono::seconds(10));
    if (warning.open()) TAVRIN_LOG(ERROR) << "mallctl* weak link failed";
    return;
  }
  controls.byName("thread.tcache.flush", nullptr, nullptr, nullptr, 0);
  if (!FLAGS_tavrin_memory_idler_purge_arenas) return;
  try {
    purgeArena(controls);
  } catch (const std::runtime_error& error) {
    static OncePer warning(std::chrono::seconds(10));
    if (warning.open()) TAVRIN_LOG(WARNING) << error.what();
  }
}

void throwMallctlError(const char* function, const char* command, int error) {
  throwException<std::runtime_error>("mallctl[" + std::string(function) + "] " + (command ? command : "<none>") + ": " +
                                     errnoDescription(error) + " (" + std::to_string(error) + ")");
}

}  // namespace tavrin::detail
