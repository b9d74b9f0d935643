#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

namespace tavrin {

namespace detail {
enum class ReadWritePriority { Writer, Reader, Vault };

// A reader-writer lock of four bytes. A shared hold may be released on another thread than the one that took it.
template <ReadWritePriority Priority>
class BasicReadWriteMutex {
 public:
  // What a shared acquisition remembers, so that its release finds the hold again.
  class Token {
   public:
    bool holds() const noexcept { return state_ != None; }

   private:
    friend class BasicReadWriteMutex;
    enum : uint16_t { None, Shared, InlineShared, DeferredShared };
    uint16_t state_ = None;
    uint16_t slot_ = 0;
  };

  BasicReadWriteMutex() = default;
  BasicReadWriteMutex(const BasicReadWriteMutex&) = delete;
  BasicReadWriteMutex& operator=(const BasicReadWriteMutex&) = delete;
  // Nobody holds the lock any more.
  ~BasicReadWriteMutex();

  void lock();
  // Spins for a moment before it gives up.
  bool try_lock();
  void unlock();

  void lockShared(Token& token);
  bool tryLockShared(Token& token);
  void unlockShared(Token& token);
  // Without a token, as the standard's shared locks ask for.
  void lock_shared();
  bool try_lock_shared();
  void unlock_shared();

  // Turns the exclusive hold into a shared one; no writer gets in between.
  void unlockAndLockShared(Token& token);

 private:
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
class [[nodiscard]] ExclusiveGuard {
 public:
  explicit ExclusiveGuard(Mutex& mutex) : mutex_(mutex) { mutex.lock(); }
  ExclusiveGuard(const ExclusiveGuard&) = delete;
  ExclusiveGuard& operator=(const ExclusiveGuard&) = delete;
  ~ExclusiveGuard() { mutex_.unlock(); }

 private:
  Mutex& mutex_;
};

}  // namespace tavrin
