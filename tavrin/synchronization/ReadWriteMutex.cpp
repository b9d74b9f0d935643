#include "tavrin/synchronization/ReadWriteMutex.h"

#include <climits>
#include <thread>

#include "tavrin/concurrency/CacheLocality.h"
#include "tavrin/portability/Processor.h"
#include "tavrin/synchronization/Futex.h"

namespace tavrin::detail {
namespace {

// Spinning ends after so many processor ticks, whatever the loop costs.
class SpinBudget {
 public:
  bool spin() {
    if (processorTicks() - start_ >= 4000) return false;
    processorPause();
    return true;
  }

 private:
  const uint64_t start_ = processorTicks();
};

// Where this thread last left a mark.
constinit thread_local uint16_t lastSlot = 0;

}  // namespace

template <ReadWritePriority P>
constinit std::array<typename BasicReadWriteMutex<P>::Slot, BasicReadWriteMutex<P>::kSlots>
    BasicReadWriteMutex<P>::slots_;

template <ReadWritePriority P>
bool BasicReadWriteMutex<P>::lockSlow(bool mayBlock) {
  uint32_t state;
  uint32_t taken;
  bool slept = false;
  do {
    if (!waitUntilClear(kTaken, kWaitingExclusive, mayBlock, &slept)) return false;
    state = state_.load(std::memory_order_relaxed);
    bool readers = state & (kMayDefer | kShared);
    taken = P == ReadWritePriority::Reader && readers ? kBegunExclusive : kExclusive;
    // A writer that slept was woken alone, and speaks for those that sleep on.
  } while ((state & kTaken) ||
           !state_.compare_exchange_weak(state, (state & ~kMayDefer) | taken | (slept ? +kWaitingExclusive : 0)));

  if (state & kMayDefer) collectDeferredReaders();
  while (true) {
    if (!waitUntilClear(kShared, kWaitingForReaders, mayBlock)) {
      unlock();
      return false;
    }
    if (taken == kExclusive) return true;
    // Readers may still come in until the lock is closed.
    state = state_.load(std::memory_order_relaxed);
    if (!(state & kShared) && state_.compare_exchange_strong(state, state ^ kTaken, std::memory_order_acquire)) {
      return true;
    }
  }
}

// For the writer that has just closed the way to the table. Most readers are gone in a moment; the others are counted.
template <ReadWritePriority P>
void BasicReadWriteMutex<P>::collectDeferredReaders() {
  const uintptr_t mark = reinterpret_cast<uintptr_t>(this);
  SpinBudget budget;
  size_t slot = 0;
  while (slot < kSlots) {
    if (slots_[slot].mark.load() != mark) {
      ++slot;
    } else if (!budget.spin()) {
      break;
    }
  }
  if (slot == kSlots) return;
  std::this_thread::yield();
  uint32_t moved = 0;
  for (; slot < kSlots; ++slot) {
    uintptr_t expected = mark;
    if (slots_[slot].mark.compare_exchange_strong(expected, 0)) moved += kOneShared;
  }
  // A reader that leaves before this add makes the count wrap for a moment; only this thread looks at it.
  state_.fetch_add(moved, std::memory_order_acq_rel);
}

template <ReadWritePriority P>
bool BasicReadWriteMutex<P>::lockSharedSlow(Token* token, bool mayBlock) {
  const uintptr_t mark = reinterpret_cast<uintptr_t>(this);
  while (true) {
    if (!waitUntilClear(kExclusive, kWaitingShared, mayBlock)) return false;
    uint32_t state = state_.load(std::memory_order_relaxed);
    if (state & kExclusive) continue;

    uint16_t slot = kSlots;
    if (token && ((state & kMayDefer) || ((state & kShared) && !(state & kBegunExclusive)))) {
      auto free = [](uint16_t slot) { return slots_[slot].mark.load(std::memory_order_relaxed) == 0; };
      if (free(lastSlot)) {
        slot = lastSlot;
      } else {
        uint16_t near = static_cast<uint16_t>(CpuStripeTable::currentStripe(kSlots));
        if (free(near)) {
          slot = lastSlot = near;
        } else if (free(near ^ 1)) {
          slot = lastSlot = near ^ 1;
        }
      }
    }
    if (slot == kSlots) {
      if (!state_.compare_exchange_weak(state, state + kOneShared, std::memory_order_acquire)) continue;
      if (token) token->state_ = Token::InlineShared;
      return true;
    }

    if (!(state & kMayDefer) && !state_.compare_exchange_strong(state, state | kMayDefer)) continue;
    uintptr_t none = 0;
    if (!slots_[slot].mark.compare_exchange_strong(none, mark)) continue;
    if (state_.load() & kMayDefer) {
      token->state_ = Token::DeferredShared;
      token->slot_ = slot;
      return true;
    }
    // A writer has closed the table meanwhile. It either missed the mark or has counted it.
    uintptr_t expected = mark;
    if (!slots_[slot].mark.compare_exchange_strong(expected, 0)) unlock_shared();
  }
}

// Spins, then sleeps if it may. False when it gave up.
template <ReadWritePriority P>
bool BasicReadWriteMutex<P>::waitUntilClear(uint32_t bits, uint32_t waitBit, bool mayBlock, bool* slept) {
  auto clear = [&] { return !(state_.load(std::memory_order_acquire) & bits); };
  if (clear()) return true;
  for (SpinBudget budget; budget.spin();) {
    if (clear()) return true;
  }
  if (!mayBlock) return false;
  for (int yields = 0; yields < 2; ++yields) {
    std::this_thread::yield();
    if (clear()) return true;
  }
  uint32_t state = state_.load(std::memory_order_acquire);
  while (state & bits) {
    uint32_t announced = state | waitBit;
    if (announced == state || state_.compare_exchange_strong(state, announced)) {
      emulatedFutexWaitUntil(&state_, announced, nullptr, nullptr, waitBit);
      if (slept) *slept = true;
      state = state_.load(std::memory_order_acquire);
    }
  }
  return true;
}

// For the thread that let the lock go, with the state it saw then. The lock may be gone: only its address is used.
template <ReadWritePriority P>
void BasicReadWriteMutex<P>::wakeWaiters(uint32_t state) {
  const bool onlyWriters = !(state & kWaitingShared);
  emulatedFutexWake(&state_, onlyWriters ? 1 : INT_MAX, onlyWriters ? kWaitingExclusive : kWaitingForLock);
}

// For the last reader, likewise. The writer takes its bit back when it goes.
template <ReadWritePriority P>
void BasicReadWriteMutex<P>::wakeWriterInside() {
  emulatedFutexWake(&state_, 1, kWaitingForReaders);
}

template <ReadWritePriority P>
void BasicReadWriteMutex<P>::unlockAndLockShared(Token& token) {
  token.state_ = Token::InlineShared;
  uint32_t state = state_.load(std::memory_order_relaxed);
  uint32_t next;
  do {
    next = (state & ~(kExclusive | kWaitingForReaders | kWaitingForLock)) + kOneShared;
  } while (!state_.compare_exchange_weak(state, next, std::memory_order_acq_rel));
  if (state & kWaitingForLock) emulatedFutexWake(&state_, INT_MAX, kWaitingForLock);
}

template class BasicReadWriteMutex<ReadWritePriority::Writer>;
template class BasicReadWriteMutex<ReadWritePriority::Reader>;
template class BasicReadWriteMutex<ReadWritePriority::Vault>;

}  // namespace tavrin::detail
