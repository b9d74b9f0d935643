#include "tavrin/synchronization/DistributedMutex.h"

#include "tavrin/portability/Processor.h"
#include "tavrin/synchronization/Futex.h"

namespace tavrin {

// Lives on the waiting thread's stack. Whoever stores a final state no longer touches it.
struct alignas(64) DistributedMutex::Waiter {
  enum State : uint32_t { Waiting, Asleep, Done, Failed, HasLock };

  State wait() noexcept {
    const uint64_t start = processorTicks();
    uint32_t now;
    while ((now = state.load(std::memory_order_acquire)) == Waiting) {
      if (processorTicks() - start < kSpinTicks) {
        processorPause();
      } else {
        state.compare_exchange_strong(now, Asleep, std::memory_order_acquire);
        break;
      }
    }
    while ((now = state.load(std::memory_order_acquire)) == Asleep) {
      detail::emulatedFutexWaitUntil(&state, Asleep, nullptr, nullptr);
    }
    return static_cast<State>(now);
  }

  void finish(State final) noexcept {
    if (state.exchange(final, std::memory_order_acq_rel) == Asleep) detail::emulatedFutexWake(&state, 1);
  }

  static constexpr uint64_t kSpinTicks = 40000;

  const Run run;
  void* const section;
  Waiter* next = nullptr;  // the one that came before
  std::exception_ptr error{};
  std::atomic<uint32_t> state{Waiting};
};

void DistributedMutex::submitSlow(Run run, void* section) {
  Waiter self{run, section};
  uintptr_t word = word_.load(std::memory_order_relaxed);
  while (true) {
    if (word == kUnlocked) {
      if (!word_.compare_exchange_weak(word, kLocked, std::memory_order_acquire, std::memory_order_relaxed)) continue;
      Owner owner{*this};
      return run(section);
    }
    self.next = word == kLocked ? nullptr : reinterpret_cast<Waiter*>(word);
    if (word_.compare_exchange_weak(word, reinterpret_cast<uintptr_t>(&self), std::memory_order_release,
                                    std::memory_order_relaxed)) {
      break;
    }
  }
  switch (self.wait()) {
    case Waiter::Failed:
      std::rethrow_exception(std::move(self.error));
    case Waiter::HasLock: {
      Owner owner{*this, self.next};
      return run(section);
    }
    default:
      return;
  }
}

void DistributedMutex::serveAndUnlock(Waiter* waiters) noexcept {
  // Enough to keep the data here for a while; then another thread takes over, so that this one gets on with its work.
  constexpr int kMostServed = 64;
  for (int served = 0;; ++served) {
    if (!waiters) {
      uintptr_t word = kLocked;
      if (word_.compare_exchange_strong(word, kUnlocked, std::memory_order_release, std::memory_order_relaxed)) return;
      waiters = reinterpret_cast<Waiter*>(word_.exchange(kLocked, std::memory_order_acquire));
    }
    if (served == kMostServed) return waiters->finish(Waiter::HasLock);
    Waiter* waiter = std::exchange(waiters, waiters->next);
    auto result = Waiter::Done;
    try {
      waiter->run(waiter->section);
    } catch (...) {
      waiter->error = std::current_exception();
      result = Waiter::Failed;
    }
    waiter->finish(result);
  }
}

}  // namespace tavrin
