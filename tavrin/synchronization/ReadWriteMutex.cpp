#include "tavrin/synchronization/ReadWriteMutex.h"

#include <climits>

#include "tavrin/synchronization/Futex.h"

namespace tavrin::detail {
namespace {
constexpr uint32_t kWaiting = 0x1, kExclusive = 0x80, kOneShared = 0x800;

template <typename Step>
void change(std::atomic<uint32_t>& word, uint32_t blocking, uint32_t added, Step wait) {
  uint32_t state = word.load(std::memory_order_relaxed);
  while (true) {
    if (state & blocking) {
      if ((state & kWaiting) || word.compare_exchange_weak(state, state | kWaiting)) wait(state | kWaiting);
      state = word.load(std::memory_order_relaxed);
    } else if (word.compare_exchange_weak(state, state + added)) {
      return;
    }
  }
}
}  // namespace

template <ReadWritePriority P>
BasicReadWriteMutex<P>::~BasicReadWriteMutex() = default;

template <ReadWritePriority P>
void BasicReadWriteMutex<P>::lock() {
  change(state_, ~kWaiting, kExclusive,
         [&](uint32_t seen) { emulatedFutexWaitUntil(&state_, seen, nullptr, nullptr); });
}
template <ReadWritePriority P>
bool BasicReadWriteMutex<P>::try_lock() {
  uint32_t state = state_.load();
  return !(state & ~kWaiting) && state_.compare_exchange_strong(state, state | kExclusive);
}
template <ReadWritePriority P>
void BasicReadWriteMutex<P>::unlock() {
  if (state_.fetch_and(~(kExclusive | kWaiting)) & kWaiting) emulatedFutexWake(&state_, INT_MAX);
}
template <ReadWritePriority P>
void BasicReadWriteMutex<P>::lockShared(Token& token) {
  lock_shared();
  token.state_ = Token::InlineShared;
}
template <ReadWritePriority P>
bool BasicReadWriteMutex<P>::tryLockShared(Token& token) {
  if (!try_lock_shared()) return false;
  token.state_ = Token::InlineShared;
  return true;
}
template <ReadWritePriority P>
void BasicReadWriteMutex<P>::unlockShared(Token& token) {
  if (std::exchange(token, {}).holds()) unlock_shared();
}
template <ReadWritePriority P>
void BasicReadWriteMutex<P>::lock_shared() {
  change(state_, kExclusive, kOneShared,
         [&](uint32_t seen) { emulatedFutexWaitUntil(&state_, seen, nullptr, nullptr); });
}
template <ReadWritePriority P>
bool BasicReadWriteMutex<P>::try_lock_shared() {
  uint32_t state = state_.load();
  while (!(state & kExclusive)) {
    if (state_.compare_exchange_weak(state, state + kOneShared)) return true;
  }
  return false;
}
template <ReadWritePriority P>
void BasicReadWriteMutex<P>::unlock_shared() {
  uint32_t left = state_.fetch_sub(kOneShared) - kOneShared;
  if (left == kWaiting && (state_.fetch_and(~kWaiting) & kWaiting)) emulatedFutexWake(&state_, INT_MAX);
}
template <ReadWritePriority P>
void BasicReadWriteMutex<P>::unlockAndLockShared(Token& token) {
  token.state_ = Token::InlineShared;
  state_.fetch_add(kOneShared);
  unlock();
}

template class BasicReadWriteMutex<ReadWritePriority::Writer>;
template class BasicReadWriteMutex<ReadWritePriority::Reader>;
template class BasicReadWriteMutex<ReadWritePriority::Vault>;

}  // namespace tavrin::detail
