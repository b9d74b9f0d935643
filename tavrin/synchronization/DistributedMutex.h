#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <type_traits>
#include <utility>

namespace tavrin {

namespace detail {
struct MutexWaiter;
}

// A lock for short critical sections that many threads want at once. The thread that has the lock runs the sections of
// those that wait, too: so the data stays in one processor's cache, and the lock changes hands once for many sections.
class DistributedMutex {
 public:
  constexpr DistributedMutex() = default;
  DistributedMutex(const DistributedMutex&) = delete;
  DistributedMutex& operator=(const DistributedMutex&) = delete;

  // Runs the section under the lock; its result or exception is the caller's. The section must not use this lock, nor
  // rely on the thread that it runs on.
  template <typename Section>
  auto lockCombining(Section&& section) {
    using Result = std::invoke_result_t<Section&>;
    static_assert(!std::is_reference_v<Result>);
    uintptr_t free = 0;
    if (state_.compare_exchange_strong(free, kLocked, std::memory_order_acquire, std::memory_order_relaxed)) {
      Release release{*this};
      return section();
    }
    if constexpr (std::is_void_v<Result>) {
      run(section);
    } else {
      std::optional<Result> result;
      auto storeResult = [&] { result.emplace(section()); };
      run(storeResult);
      return Result(std::move(*result));
    }
  }

 private:
  using Request = void (*)(void* section);
  struct Handoff;
  struct Release {
    DistributedMutex& mutex;
    ~Release() {
      uintptr_t alone = kLocked;
      if (!mutex.state_.compare_exchange_strong(alone, 0, std::memory_order_release, std::memory_order_relaxed)) {
        mutex.serveWaiters();
      }
    }
  };
  static constexpr uintptr_t kLocked = 1;

  template <typename Section>
  void run(Section& section) {
    lockAndRun([](void* section) { (*static_cast<Section*>(section))(); },
               const_cast<void*>(static_cast<const void*>(&section)));
  }
  void lockAndRun(Request request, void* section);
  void serveWaiters() noexcept;
  void unlock(Handoff handoff) noexcept;

  // 0: free. 1: taken, nobody came since the owner looked. Else who came last; each waiter knows the one before it.
  std::atomic<uintptr_t> state_{0};
};

}  // namespace tavrin
