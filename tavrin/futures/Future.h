#pragma once

#include <chrono>
#include <type_traits>
#include <utility>

#include "tavrin/Executor.h"
#include "tavrin/futures/FutureExceptions.h"
#include "tavrin/futures/Promise.h"
#include "tavrin/Try.h"

namespace tavrin {

template <typename T>
class Future;

namespace futures::detail {
template <typename T>
struct Unwrapped {
  using type = T;
};
template <typename T>
struct Unwrapped<SemiFuture<T>> {
  using type = T;
};
template <typename T>
struct Unwrapped<Future<T>> {
  using type = T;
};
template <>
struct Unwrapped<void> {
  using type = Unit;
};
// What a chained function's future holds: futures are unwrapped, void becomes Unit.
template <typename F, typename... Args>
using ResultOf = typename Unwrapped<std::invoke_result_t<F, Args...>>::type;
}  // namespace futures::detail

// The consumer's end of one result that has no executor yet. Functions deferred on it run on the executor given to
// via(), or on the thread that waits in get().
template <typename T>
class SemiFuture {
 public:
  using value_type = T;

  // Complete at birth.
  template <typename U = T>
    requires(std::is_constructible_v<T, U &&> && !std::is_same_v<std::remove_cvref_t<U>, SemiFuture> &&
             !std::is_same_v<std::remove_cvref_t<U>, exception_wrapper>)
  SemiFuture(U&& value) : SemiFuture(Try<T>(std::forward<U>(value))) {}
  explicit SemiFuture(Try<T>&& result);
  explicit SemiFuture(exception_wrapper exception) : SemiFuture(Try<T>(std::move(exception))) {}
  SemiFuture(SemiFuture&& other) noexcept : core_(std::exchange(other.core_, nullptr)) {}
  // Forgets the executor.
  SemiFuture(Future<T>&& other) noexcept;
  SemiFuture& operator=(SemiFuture&& other) noexcept;
  ~SemiFuture();

  static SemiFuture makeEmpty() { return SemiFuture(static_cast<futures::detail::Core<T>*>(nullptr)); }
  bool valid() const noexcept { return core_ != nullptr; }
  bool isReady() const;

  // What follows consumes the future; FutureInvalid when it is empty, FutureAlreadyContinued the second time.

  // FutureNoExecutor for an empty keep-alive.
  Future<T> via(Executor::KeepAlive executor) &&;
  Future<T> via(Executor* executor) && { return std::move(*this).via(Executor::KeepAlive(executor)); }
  Future<T> viaInlineExecutor() &&;

  // The function gets the Try<T>, or the value (an exception skips it then).
  template <typename F>
  SemiFuture<futures::detail::ResultOf<F, Try<T>&&>> defer(F&& function) &&;
  template <typename F>
  SemiFuture<futures::detail::ResultOf<F, T&&>> deferValue(F&& function) &&;

  // Wait on the calling thread, and run what was deferred there.
  T get() &&;
  // Throws FutureTimeout when it takes longer.
  T get(std::chrono::milliseconds timeout) &&;
  Try<T> getTry() &&;

  // Asks the producer to give up, with this as the reason.
  void raise(exception_wrapper reason);

 private:
  template <typename>
  friend class Promise;
  template <typename>
  friend class SemiFuture;
  template <typename>
  friend class Future;
  explicit SemiFuture(futures::detail::Core<T>* core) noexcept : core_(core) {}

  futures::detail::Core<T>* core_;
};

// The same bound to an executor, which runs the functions chained on it.
template <typename T>
class Future {
 public:
  using value_type = T;

  Future(Future&& other) noexcept : core_(std::exchange(other.core_, nullptr)) {}
  Future& operator=(Future&& other) noexcept;
  ~Future();

  bool valid() const noexcept { return core_ != nullptr; }
  bool isReady() const;

  // The function gets the Try<T>, with the executor it runs on where it takes two arguments; or the value.
  template <typename F>
  auto thenTry(F&& function) &&;
  template <typename F>
  auto thenValue(F&& function) &&;
  // The inline forms run on the thread that completes the future when that is the executor's.
  template <typename F>
  auto thenTryInline(F&& function) &&;

  Future<T> via(Executor::KeepAlive executor) &&;
  SemiFuture<T> semi() && { return SemiFuture<T>(std::move(*this)); }
  T get() &&;
  void raise(exception_wrapper reason);

 private:
  template <typename>
  friend class SemiFuture;
  template <typename>
  friend class Future;
  explicit Future(futures::detail::Core<T>* core) noexcept : core_(core) {}

  futures::detail::Core<T>* core_;
};

template <typename T>
SemiFuture<std::decay_t<T>> makeSemiFuture(T&& value) {
  return SemiFuture<std::decay_t<T>>(std::forward<T>(value));
}

}  // namespace tavrin

#include "tavrin/futures/Future-inl.h"
