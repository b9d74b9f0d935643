#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <optional>
#include <type_traits>
#include <utility>

namespace tavrin {

// A lock for short critical sections that many threads want at once. The thread that has the lock also runs what others
// wait to do, so the data stays in its cache. Threads wait each on a cache line of their own.
class DistributedMutex {
 public:
  constexpr DistributedMutex() = default;
  DistributedMutex(const DistributedMutex&) = delete;
  DistributedMutex& operator=(const DistributedMutex&) = delete;

  // Runs the section under the lock and gives back its result, or throws its exception. It may run on another thread:
  // it must not use thread-locals, nor this lock.
  template <typename Section>
  auto lockCombining(Section&& section) -> std::invoke_result_t<Section&> {
    using Result = std::invoke_result_t<Section&>;
    if constexpr (std::is_void_v<Result>) {
      submit([](void* call) { (*static_cast<std::remove_reference_t<Section>*>(call))(); }, &section);
    } else {
      struct Call {
        std::remove_reference_t<Section>& section;
        std::optional<Result> result;
      } call{section, {}};
      submit([](void* call) { static_cast<Call*>(call)->result.emplace(static_cast<Call*>(call)->section()); }, &call);
      return std::move(*call.result);
    }
  }

 private:
  using Run = void (*)(void* section);
  struct Waiter;

  static constexpr uintptr_t kUnlocked = 0;
  static constexpr uintptr_t kLocked = 1;

  void submit(Run run, void* section) {
    uintptr_t word = kUnlocked;
    if (!word_.compare_exchange_strong(word, kLocked, std::memory_order_acquire, std::memory_order_relaxed)) {
      return submitSlow(run, section);
    }
    Owner owner{*this};
    run(section);
  }
  void submitSlow(Run run, void* section);
  // Runs the sections of the waiters given and of those that came since, then lets the lock go.
  void serveAndUnlock(Waiter* waiters) noexcept;

  struct Owner {
    ~Owner() { mutex.serveAndUnlock(waiters); }
    DistributedMutex& mutex;
    Waiter* waiters = nullptr;
  };

  // Or the address of the thread that came last to wait.
  std::atomic<uintptr_t> word_{kUnlocked};
};

}  // namespace tavrin
