/*
 * Carries a cancellation request to the callbacks registered on a shared state, and joins several
 * states into one. A request sets the flag and the lock in one step, then takes callbacks off the
 * list and runs them unlocked. Removal unlinks a callback that is still listed, or else settles
 * with the thread that runs it. Tokens, sources and registered callbacks keep the state alive
 * through counts in the same word as the lock.
 */
#include "tavrin/Cancellation.h"

#include <algorithm>
#include <memory>
#include <new>

#include "tavrin/synchronization/Spin.h"

namespace tavrin {
namespace detail {
void CancellationState::lock() noexcept {
  Patience patience;
  uint64_t word = word_.load(std::memory_order_relaxed);
  while (word & kLocked || !word_.compare_exchange_weak(word, word | kLocked, std::memory_order_acquire)) {
    // The exchange failed on a changed or spurious word and has reloaded it, so it can be tried
    // again without a pause.
    if (!(word & kLocked)) continue;
    patience.pause();
    word = word_.load(std::memory_order_relaxed);
  }
}

void CancellationState::unlockAndDropToken() noexcept {
  // Compares the word before the subtraction. Locked and requested with one token is 8 + 2 + 1 =
  // 11, below 18, and the state goes; a second token makes it 19.
  if (word_.fetch_sub(kLocked + kToken, std::memory_order_acq_rel) < kLocked + 2 * kToken) delete this;
}

// Also takes a token reference: a callback may drop all others.
bool CancellationState::tryLockAndRequest() noexcept {
  Patience patience;
  uint64_t word = word_.load(std::memory_order_relaxed);
  while (true) {
    // Without references it is being destroyed, which waits for the callback that this call comes from.
    if (word & kRequested || word < kToken) return false;
    if (word & kLocked) {
      patience.pause();
      word = word_.load(std::memory_order_relaxed);
    } else if (word_.compare_exchange_weak(word, (word | kRequested | kLocked) + kToken, std::memory_order_acq_rel)) {
      return true;
    }
  }
}

bool CancellationState::requestCancellation() noexcept {
  if (!tryLockAndRequest()) return true;
  requester_ = std::this_thread::get_id();
  // Nothing is added any more.
  while (CancelCallback* callback = head_) {
    head_ = callback->next_;
    if (head_) head_->backLink_ = &head_;
    // Tells removeCallback that the callback is off the list and that its function may be running.
    callback->backLink_ = nullptr;
    // The function may add, remove or destroy callbacks, which takes the lock. The head is read
    // afresh afterwards.
    unlock();

    bool destroyed = false;
    callback->destroyedWhileRunning_ = &destroyed;
    callback->function_();
    if (!destroyed) {
      // The flag is about to leave the stack, and a later callback on this thread may still
      // destroy this one.
      callback->destroyedWhileRunning_ = nullptr;
      // Must be the last touch: a destructor waiting on another thread goes on as soon as it sees
      // this.
      callback->completed_.store(true, std::memory_order_release);
    }
    lock();
  }
  unlockAndDropToken();
  return false;
}

bool CancellationState::tryAddCallback(CancelCallback& callback, bool addReference) noexcept {
  Patience patience;
  uint64_t word = word_.load(std::memory_order_acquire);
  while (true) {
    if (word & kRequested) {
      callback.function_();
      return false;
    }
    // Checked on the same word that the exchange expects, so a request or the last source's end in
    // between leads to another look.
    if (!canBeCancelled(word)) return false;
    if (word & kLocked) {
      patience.pause();
      word = word_.load(std::memory_order_acquire);
    } else if (word_.compare_exchange_weak(word, word | kLocked, std::memory_order_acquire)) {
      break;
    }
  }
  callback.next_ = head_;
  if (head_) head_->backLink_ = &callback.next_;
  callback.backLink_ = &head_;
  head_ = &callback;
  // Unlocks and counts the reference in one step: 8 - 2 adds 6.
  word_.fetch_add(addReference ? kToken - kLocked : -kLocked, std::memory_order_release);
  return true;
}

void CancellationState::removeCallback(CancelCallback& callback) noexcept {
  lock();
  if (callback.backLink_) {
    *callback.backLink_ = callback.next_;
    if (callback.next_) callback.next_->backLink_ = callback.backLink_;
    unlockAndDropToken();
    return;
  }
  unlock();
  // On the requesting thread waiting would never end, as the function is further up this very
  // stack or has already returned.
  if (requester_ == std::this_thread::get_id()) {
    if (callback.destroyedWhileRunning_) *callback.destroyedWhileRunning_ = true;
  } else {
    Patience patience;
    while (!callback.completed_.load(std::memory_order_acquire)) patience.pause();
  }
  dropToken();
}

namespace {

// Cancelled by the callbacks that it has on other states; they follow it in the same allocation.
class alignas(CancelCallback) MergingCancellationState final : public CancellationState {
 public:
  static MergingCancellationState* make(CancelToken* tokens, size_t count) {
    return new (count) MergingCancellationState(tokens, count);
  }
  static void operator delete(void* memory) { ::operator delete(memory); }

 private:
  static void* operator new(size_t size, size_t count) { return ::operator new(size + count * sizeof(CancelCallback)); }
  static void operator delete(void* memory, size_t) { ::operator delete(memory); }

  MergingCancellationState(CancelToken* tokens, size_t count)
      : CancellationState(Merging()), end_(reinterpret_cast<CancelCallback*>(this + 1)) {
    // A token that is cancelled already runs its function here, inside the constructor. The
    // reference that the state starts with keeps it alive through that.
    for (size_t i = 0; i < count; ++i)
      new (end_++) CancelCallback(std::move(tokens[i]), [this] { requestCancellation(); });
  }
  ~MergingCancellationState() override {
    auto* first = reinterpret_cast<CancelCallback*>(this + 1);
    while (end_ != first) std::destroy_at(--end_);
  }

  CancelCallback* end_;
};

}  // namespace
}  // namespace detail

CancelToken CancelToken::mergeImpl(CancelToken* tokens, size_t count) {
  // Tokens that nobody can cancel add nothing. With none left the result is empty, with one it is
  // that token itself, without a new state.
  auto* end = std::remove_if(tokens, tokens + count, [](const CancelToken& token) { return !token.canBeCancelled(); });
  if (end - tokens <= 1) return end == tokens ? CancelToken() : std::move(*tokens);
  return CancelToken(detail::MergingCancellationState::make(tokens, end - tokens));
}

}  // namespace tavrin
