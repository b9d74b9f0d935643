#pragma once

#include <array>
#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <utility>

#include "tavrin/Exceptions.h"

namespace tavrin {

namespace detail {
enum class ReadWritePriority { Writer, Reader, Vault };

// A reader-writer lock of four bytes. A shared hold may be released on another thread than the one that took it.
//
// The first reader counts itself in the lock's word. Readers that come while others are there leave a mark in a table
// that all locks of the kind share, each in a place near its processor: so readers don't fight over one cache line. A
// writer stops new readers, waits for the marks of this lock to go, and moves those that stay into the count.
template <ReadWritePriority Priority>
class BasicReadWriteMutex {
 public:
  // What a shared acquisition remembers, so that its release finds the hold again.
  class Token {
   public:
    bool holds() const noexcept { return state_ != None; }

   private:
    friend class BasicReadWriteMutex;
    enum : uint16_t { None, InlineShared, DeferredShared };
    uint16_t state_ = None;
    uint16_t slot_ = 0;
  };

  // Nobody may hold the lock when it is destroyed. Whoever released it doesn't touch it any more: the next holder may
  // destroy it.
  constexpr BasicReadWriteMutex() = default;
  BasicReadWriteMutex(const BasicReadWriteMutex&) = delete;
  BasicReadWriteMutex& operator=(const BasicReadWriteMutex&) = delete;

  void lock() {
    if (!tryLockIdle()) lockSlow(true);
  }
  // Spins for a moment before it gives up.
  bool try_lock() { return tryLockIdle() || lockSlow(false); }
  void unlock() {
    uint32_t state = state_.fetch_and(~kWriterBits, std::memory_order_release);
    if (state & kWaitingForLock) wakeWaiters(state);
  }

  void lockShared(Token& token) {
    if (!tryLockSharedIdle(token)) lockSharedSlow(&token, true);
  }
  bool tryLockShared(Token& token) { return tryLockSharedIdle(token) || lockSharedSlow(&token, false); }
  void unlockShared(Token& token) {
    Token held = std::exchange(token, {});
    if (held.state_ == Token::DeferredShared) {
      uintptr_t mark = reinterpret_cast<uintptr_t>(this);
      // Otherwise a writer has moved the hold into the count.
      if (slots_[held.slot_].mark.compare_exchange_strong(mark, 0, std::memory_order_release)) return;
    }
    if (held.holds()) unlock_shared();
  }
  // Without a token, as the standard's shared locks ask for. Such a hold is always counted in the lock itself.
  void lock_shared() { lockSharedSlow(nullptr, true); }
  bool try_lock_shared() { return lockSharedSlow(nullptr, false); }
  void unlock_shared() {
    uint32_t state = state_.fetch_sub(kOneShared, std::memory_order_release);
    if ((state & (kShared | kWaitingForReaders)) == (kOneShared | kWaitingForReaders)) wakeWriterInside();
  }

  // Turns the exclusive hold into a shared one; no writer gets in between.
  void unlockAndLockShared(Token& token);

 private:
  // The state word. Bits from kOneShared on count the shared holds.
  enum : uint32_t {
    kWaitingShared = 0x1,
    kWaitingExclusive = 0x4,
    kWaitingForReaders = 0x10,  // the exclusive holder waits for the last reader
    kBegunExclusive = 0x40,     // readers first: a writer waits, readers may still enter, but only into the count
    kExclusive = 0x80,
    kMayDefer = 0x200,  // there may be marks of this lock in the table
    kOneShared = 0x800,
    kShared = 0xfffff800,

    kWaitingForLock = kWaitingShared | kWaitingExclusive,
    kTaken = kBegunExclusive | kExclusive,
    kWriterBits = kTaken | kWaitingForReaders | kWaitingForLock,  // what a writer takes along when it goes
  };

  // Two to a cache line: a processor's own place and the one it takes when that is in use.
  struct alignas(32) Slot {
    std::atomic<uintptr_t> mark{0};  // the lock's address
  };
  static constexpr size_t kSlots = 16;
  static std::array<Slot, kSlots> slots_;

  bool tryLockIdle() {
    uint32_t idle = 0;
    return state_.compare_exchange_strong(idle, kExclusive, std::memory_order_acquire, std::memory_order_relaxed);
  }
  bool tryLockSharedIdle(Token& token) {
    uint32_t state = state_.load(std::memory_order_relaxed);
    if ((state & (kExclusive | kMayDefer | kShared)) ||
        !state_.compare_exchange_strong(state, state + kOneShared, std::memory_order_acquire,
                                        std::memory_order_relaxed)) {
      return false;
    }
    token.state_ = Token::InlineShared;
    return true;
  }

  bool lockSlow(bool mayBlock);
  bool lockSharedSlow(Token* token, bool mayBlock);
  bool waitUntilClear(uint32_t bits, uint32_t waitBit, bool mayBlock, bool* slept = nullptr);
  void collectDeferredReaders();
  void wakeWaiters(uint32_t state);
  void wakeWriterInside();

  std::atomic<uint32_t> state_{0};
};
}  // namespace detail

// Writers go first: once one waits, new readers wait behind it.
using ReadWriteMutex = detail::BasicReadWriteMutex<detail::ReadWritePriority::Writer>;
// Readers get in while a writer still waits. For locks that may be taken shared again by a thread that holds them so.
using ReadWriteMutexReadPriority = detail::BasicReadWriteMutex<detail::ReadWritePriority::Reader>;
// Writers first, for the singletons alone: it shares no slots with the locks that their constructors take.
using ReadWriteMutexVault = detail::BasicReadWriteMutex<detail::ReadWritePriority::Vault>;

// A shared hold that moves with its owner, to another thread if need be.
template <typename Mutex = ReadWriteMutex>
class [[nodiscard]] SharedHolder {
 public:
  SharedHolder() = default;
  explicit SharedHolder(Mutex& mutex) : mutex_(&mutex) { mutex.lockShared(token_); }
  SharedHolder(SharedHolder&& other) noexcept
      : mutex_(std::exchange(other.mutex_, nullptr)), token_(std::exchange(other.token_, {})) {}
  SharedHolder& operator=(SharedHolder other) noexcept {
    std::swap(mutex_, other.mutex_);
    std::swap(token_, other.token_);
    return *this;
  }
  ~SharedHolder() { release(); }

  // Releases before the holder ends. Throws std::system_error when there is nothing to release.
  void unlock() {
    if (!mutex_) throwSystemErrorWithCode(EPERM, "releasing a lock that is not held");
    release();
  }
  // The same, or nothing.
  void release() {
    if (Mutex* mutex = std::exchange(mutex_, nullptr)) mutex->unlockShared(token_);
  }
  bool owns() const { return mutex_ != nullptr; }

 private:
  Mutex* mutex_ = nullptr;
  typename Mutex::Token token_;
};

// The exclusive hold for a scope.
template <typename Mutex = ReadWriteMutex>
using ExclusiveGuard = std::lock_guard<Mutex>;

// The exclusive hold, movable and to be given back early.
template <typename Mutex = ReadWriteMutex>
using ExclusiveHolder = std::unique_lock<Mutex>;

}  // namespace tavrin
