#pragma once

#include <cstddef>

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#include <sanitizer/common_interface_defs.h>
#elif defined(__SANITIZE_THREAD__)
#include <sanitizer/tsan_interface.h>
#endif

namespace tavrin::fibers {

// What the sanitizers must know of a stack that the program switches to and from. Without them this does nothing.
//
// All of it is inlined: ThreadSanitizer counts calls and returns, and a switch lies between those of a function here.
class SanitizedStack {
#if defined(__SANITIZE_ADDRESS__)
 public:
  void init(const void* limit, size_t size) noexcept {
    // Earlier users of this memory left their marks.
    __asan_unpoison_memory_region(limit, size);
    limit_ = limit;
    size_ = size;
  }
  void release() noexcept { __asan_unpoison_memory_region(limit_, size_); }
  [[gnu::always_inline]] void leaveFor(SanitizedStack& next) noexcept {
    __sanitizer_start_switch_fiber(&fakeStack_, next.limit_, next.size_);
  }
  [[gnu::always_inline]] void arriveFrom(SanitizedStack& previous) noexcept {
    __sanitizer_finish_switch_fiber(fakeStack_, &previous.limit_, &previous.size_);
  }
  void adoptThread() noexcept {}

 private:
  void* fakeStack_ = nullptr;
  const void* limit_ = nullptr;
  size_t size_ = 0;
#elif defined(__SANITIZE_THREAD__)
 public:
  void init(const void*, size_t) noexcept { fiber_ = __tsan_create_fiber(0); }
  void release() noexcept { __tsan_destroy_fiber(fiber_); }
  [[gnu::always_inline]] void leaveFor(SanitizedStack& next) noexcept { __tsan_switch_to_fiber(next.fiber_, 0); }
  [[gnu::always_inline]] void arriveFrom(SanitizedStack&) noexcept {}
  void adoptThread() noexcept { fiber_ = __tsan_get_current_fiber(); }

 private:
  void* fiber_ = nullptr;
#else
 public:
  void init(const void*, size_t) noexcept {}
  void release() noexcept {}
  void leaveFor(SanitizedStack&) noexcept {}
  void arriveFrom(SanitizedStack&) noexcept {}
  // For the stack that the calling thread runs on.
  void adoptThread() noexcept {}
#endif
};

}  // namespace tavrin::fibers
