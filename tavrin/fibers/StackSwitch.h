#pragma once

#include <boost/context/detail/fcontext.hpp>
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

// The switch between a thread's own stack and another one. It is inlined too: processors foresee where a function
// returns to, and after a switch they are wrong about every function around it.
class StackSwitch {
 public:
  // The first enter() calls the entry with its argument as `data`. That must call arrive() first, and never return.
  void init(std::byte* limit, size_t size, void (*entry)(boost::context::detail::transfer_t)) noexcept {
    own_.init(limit, size);
    context_ = boost::context::detail::make_fcontext(limit + size, size, entry);
  }
  void release() noexcept { own_.release(); }

  // From the thread's stack; returns after the other one has called leave().
  [[gnu::always_inline]] void enter(void* argument) noexcept {
    threads_.adoptThread();
    threads_.leaveFor(own_);
    context_ = boost::context::detail::jump_fcontext(context_, argument).fctx;
    threads_.arriveFrom(own_);
  }
  // Returns after the next enter().
  [[gnu::always_inline]] void leave() noexcept {
    own_.leaveFor(threads_);
    arrive(boost::context::detail::jump_fcontext(threadsContext_, nullptr));
  }
  [[gnu::always_inline]] void arrive(boost::context::detail::transfer_t from) noexcept {
    threadsContext_ = from.fctx;
    own_.arriveFrom(threads_);
  }

 private:
  void* context_ = nullptr;  // where each stack goes on after the next switch
  void* threadsContext_ = nullptr;
  SanitizedStack own_, threads_;
};

}  // namespace tavrin::fibers
