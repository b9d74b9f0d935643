#pragma once

#include <atomic>
#include <cstddef>
#include <utility>

#include "tavrin/Function.h"

namespace tavrin {

namespace detail {
class CancellationState;
}

// Asks whether work is still wanted. Copies ask about the same thing; an empty token can never be cancelled.
class CancelToken {
 public:
  CancelToken() noexcept = default;
  CancelToken(const CancelToken& other) noexcept;
  CancelToken(CancelToken&& other) noexcept : state_(std::exchange(other.state_, nullptr)) {}
  CancelToken& operator=(CancelToken other) noexcept {
    std::swap(state_, other.state_);
    return *this;
  }
  ~CancelToken();

  bool isCancellationRequested() const noexcept;
  bool canBeCancelled() const noexcept;

  // Cancelled as soon as one of the given tokens is.
  template <typename... Tokens>
  static CancelToken merge(Tokens&&... tokens);

  friend bool operator==(const CancelToken& a, const CancelToken& b) noexcept { return a.state_ == b.state_; }

 private:
  friend class CancelSource;
  friend class CancelCallback;
  friend class detail::CancellationState;
  // Takes over a token reference.
  explicit CancelToken(detail::CancellationState* state) noexcept : state_(state) {}
  static CancelToken mergeImpl(CancelToken* tokens, size_t count);

  detail::CancellationState* state_ = nullptr;
};

// Cancels the work that holds its tokens.
class CancelSource {
 public:
  CancelSource();
  CancelSource(const CancelSource& other) noexcept;
  CancelSource(CancelSource&& other) noexcept : state_(std::exchange(other.state_, nullptr)) {}
  CancelSource& operator=(CancelSource other) noexcept {
    std::swap(state_, other.state_);
    return *this;
  }
  ~CancelSource();

  // True when it had been requested before. The callbacks run on this thread, before the call returns.
  bool requestCancellation() const noexcept;
  bool isCancellationRequested() const noexcept;
  CancelToken token() const noexcept;

 private:
  detail::CancellationState* state_;
};

// Runs a function when the token is cancelled; at once when it is already. The destructor takes it back, and waits
// for it when it runs on another thread. It may be destroyed inside its own function.
class CancelCallback {
 public:
  CancelCallback(const CancelToken& token, Function<void()> function);
  CancelCallback(CancelToken&& token, Function<void()> function);
  CancelCallback(const CancelCallback&) = delete;
  CancelCallback& operator=(const CancelCallback&) = delete;
  ~CancelCallback();

 private:
  friend class detail::CancellationState;
  CancelCallback* next_ = nullptr;
  CancelCallback** backLink_ = nullptr;
  detail::CancellationState* state_ = nullptr;
  Function<void()> function_;
  bool* destroyedWhileRunning_ = nullptr;
  std::atomic<bool> completed_{false};
};

template <typename... Tokens>
CancelToken CancelToken::merge(Tokens&&... tokens) {
  CancelToken list[] = {CancelToken(std::forward<Tokens>(tokens))...};
  return mergeImpl(list, sizeof...(Tokens));
}

}  // namespace tavrin
