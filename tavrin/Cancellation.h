#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <thread>
#include <utility>

#include "tavrin/Function.h"

namespace tavrin {

class CancelCallback;

namespace detail {

// What sources, tokens and callbacks share. One word holds everything but the list: flags, and how many of whom there
// are. Callbacks run without the lock.
class CancellationState {
 public:
  // For a first source.
  CancellationState() noexcept : word_(kSource) {}
  CancellationState(const CancellationState&) = delete;
  CancellationState& operator=(const CancellationState&) = delete;

  void addToken() noexcept { word_.fetch_add(kToken, std::memory_order_relaxed); }
  void addSource() noexcept { word_.fetch_add(kSource, std::memory_order_relaxed); }
  void dropToken() noexcept { drop(kToken); }
  void dropSource() noexcept { drop(kSource); }

  bool isRequested() const noexcept { return word_.load(std::memory_order_acquire) & kRequested; }
  // False once nobody is left who could ask.
  bool canBeCancelled() const noexcept { return canBeCancelled(word_.load(std::memory_order_acquire)); }

  // True when it had been requested before.
  bool requestCancellation() noexcept;
  // False when the callback wasn't registered: it ran at once, or never will. A registered one holds a token
  // reference: a new one, or the caller's.
  bool tryAddCallback(CancelCallback& callback, bool addReference) noexcept;
  void removeCallback(CancelCallback& callback) noexcept;

 protected:
  // For a first token, of a state that is cancelled by others.
  struct Merging {};
  explicit CancellationState(Merging) noexcept : word_(kToken | kMerging) {}
  virtual ~CancellationState() = default;

 private:
  static constexpr uint64_t kRequested = 1, kLocked = 2, kMerging = 4, kToken = 8, kSource = uint64_t(1) << 34;

  static bool canBeCancelled(uint64_t word) noexcept { return word >= kSource || word & (kRequested | kMerging); }
  void drop(uint64_t reference) noexcept {
    if (word_.fetch_sub(reference, std::memory_order_acq_rel) < reference + kToken) delete this;
  }
  void lock() noexcept;
  void unlock() noexcept { word_.fetch_sub(kLocked, std::memory_order_release); }
  void unlockAndDropToken() noexcept;
  bool tryLockAndRequest() noexcept;

  std::atomic<uint64_t> word_;
  CancelCallback* head_ = nullptr;  // guarded by kLocked
  std::thread::id requester_;       // written before the first callback is taken off the list
};

}  // namespace detail

// Asks whether work is still wanted. Copies ask about the same thing; an empty token can never be cancelled.
class CancelToken {
 public:
  CancelToken() noexcept = default;
  CancelToken(const CancelToken& other) noexcept : state_(other.state_) {
    if (state_) state_->addToken();
  }
  CancelToken(CancelToken&& other) noexcept : state_(std::exchange(other.state_, nullptr)) {}
  CancelToken& operator=(CancelToken other) noexcept {
    std::swap(state_, other.state_);
    return *this;
  }
  ~CancelToken() {
    if (state_) state_->dropToken();
  }

  bool isCancellationRequested() const noexcept { return state_ && state_->isRequested(); }
  bool canBeCancelled() const noexcept { return state_ && state_->canBeCancelled(); }

  // Cancelled as soon as one of the given tokens is.
  template <typename... Tokens>
  static CancelToken merge(Tokens&&... tokens);

  friend bool operator==(const CancelToken& a, const CancelToken& b) noexcept { return a.state_ == b.state_; }

 private:
  friend class CancelSource;
  friend class CancelCallback;
  // Takes over a token reference.
  explicit CancelToken(detail::CancellationState* state) noexcept : state_(state) {}
  static CancelToken mergeImpl(CancelToken* tokens, size_t count);

  detail::CancellationState* state_ = nullptr;
};

// Cancels the work that holds its tokens.
class CancelSource {
 public:
  CancelSource() : state_(new detail::CancellationState()) {}
  CancelSource(const CancelSource& other) noexcept : state_(other.state_) {
    if (state_) state_->addSource();
  }
  CancelSource(CancelSource&& other) noexcept : state_(std::exchange(other.state_, nullptr)) {}
  CancelSource& operator=(CancelSource other) noexcept {
    std::swap(state_, other.state_);
    return *this;
  }
  ~CancelSource() {
    if (state_) state_->dropSource();
  }

  // True when it had been requested before. The callbacks run on this thread, the newest first, before the call
  // returns; they may destroy the source.
  bool requestCancellation() const noexcept { return state_ && state_->requestCancellation(); }
  bool isCancellationRequested() const noexcept { return state_ && state_->isRequested(); }
  CancelToken token() const noexcept {
    if (state_) state_->addToken();
    return CancelToken(state_);
  }

 private:
  detail::CancellationState* state_;
};

// Runs a function when the token is cancelled; at once when it is already. The destructor takes it back, and waits
// for it when it runs on another thread. It may be destroyed inside its own function.
class CancelCallback {
 public:
  CancelCallback(const CancelToken& token, Function<void()> function) : function_(std::move(function)) {
    if (token.state_ && token.state_->tryAddCallback(*this, true)) state_ = token.state_;
  }
  // Takes over what the token holds.
  CancelCallback(CancelToken&& token, Function<void()> function) : function_(std::move(function)) {
    if (token.state_ && token.state_->tryAddCallback(*this, false)) state_ = std::exchange(token.state_, nullptr);
  }
  CancelCallback(const CancelCallback&) = delete;
  CancelCallback& operator=(const CancelCallback&) = delete;
  ~CancelCallback() {
    if (state_) state_->removeCallback(*this);
  }

 private:
  friend class detail::CancellationState;
  CancelCallback* next_ = nullptr;
  CancelCallback** backLink_ = nullptr;  // what points to this one; null while it is in no list
  detail::CancellationState* state_ = nullptr;
  Function<void()> function_;
  bool* destroyedWhileRunning_ = nullptr;  // on the stack of the thread that runs the function
  std::atomic<bool> completed_{false};
};

template <typename... Tokens>
CancelToken CancelToken::merge(Tokens&&... tokens) {
  CancelToken list[] = {CancelToken(std::forward<Tokens>(tokens))...};
  return mergeImpl(list, sizeof...(Tokens));
}

}  // namespace tavrin
