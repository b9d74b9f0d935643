#pragma once

#include <cstdint>

#include <unistd.h>

namespace tavrin {

namespace detail {
// 0 until asked for. The child of AtFork::runFork() resets it; only the forking thread lives on there.
inline constinit thread_local uint64_t cachedThreadId = 0;
}  // namespace detail

// The operating system's number for the calling thread.
inline uint64_t osThreadId() noexcept { return static_cast<uint64_t>(::gettid()); }

// The same, without a system call after a thread's first.
inline uint64_t currentOsThreadId() noexcept {
  uint64_t& id = detail::cachedThreadId;
  if (id == 0) [[unlikely]]
    id = osThreadId();
  return id;
}

}  // namespace tavrin
