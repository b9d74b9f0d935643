#pragma once

#include <chrono>
#include <type_traits>
#include <utility>

#include "tavrin/Executor.h"
#include "tavrin/Try.h"
#include "tavrin/futures/FutureExceptions.h"
#include "tavrin/futures/Promise.h"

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

// What a chained function gets: the outcome, the same behind the executor it runs on, or the value alone.
enum class Gets { Outcome, ExecutorAndOutcome, Value };
template <typename T, typename F>
inline constexpr Gets kOutcomeForm =
    std::is_invocable_v<F, Executor::KeepAlive&&, Try<T>&&> ? Gets::ExecutorAndOutcome : Gets::Outcome;

template <Gets gets, typename T, typename F>
struct Returned : std::invoke_result<F, Try<T>&&> {};
template <typename T, typename F>
struct Returned<Gets::ExecutorAndOutcome, T, F> : std::invoke_result<F, Executor::KeepAlive&&, Try<T>&&> {};
template <typename T, typename F>
struct Returned<Gets::Value, T, F> : std::invoke_result<F, T&&> {};

// What a chained function's future holds: futures are unwrapped, void becomes Unit.
template <Gets gets, typename T, typename F>
using ResultOf = typename Unwrapped<typename Returned<gets, T, std::decay_t<F>>::type>::type;

template <typename T>
inline constexpr bool kIsFuture = false;
template <typename T>
inline constexpr bool kIsFuture<SemiFuture<T>> = true;
template <typename T>
inline constexpr bool kIsFuture<Future<T>> = true;
}  // namespace futures::detail

// The consumer's end of one result that has no executor yet. Functions deferred on it run on the executor given to
// via(), or on the thread or fiber that waits in get().
//
// A chain whose functions run one inside another takes up to 1.5 KB of stack for each, more with large results: keep it
// below 5,000 on a thread, and below 40 on a fiber. Inline functions do so, and deferred ones except where a fiber
// waits for them in get(). An endless loop whose functions return their next turn is no such chain. But something must
// be chained behind it from the start: otherwise each turn stays in memory, and the end of a million of them overflows
// the stack.
template <typename T>
class SemiFuture {
 public:
  using value_type = T;

  // Complete at birth.
  template <typename U = T>
  requires(std::is_constructible_v<T, U&&> && !std::is_same_v<std::remove_cvref_t<U>, SemiFuture> &&
           !std::is_same_v<std::remove_cvref_t<U>, exception_wrapper>) SemiFuture(U&& value)
      : SemiFuture(Try<T>(std::forward<U>(value))) {}
  explicit SemiFuture(Try<T>&& result);
  explicit SemiFuture(exception_wrapper exception) : SemiFuture(Try<T>(std::move(exception))) {}
  SemiFuture(SemiFuture&& other) noexcept : core_(std::exchange(other.core_, nullptr)) {}
  // Forgets the executor.
  SemiFuture(Future<T>&& other) noexcept;
  SemiFuture& operator=(SemiFuture&& other) noexcept;
  ~SemiFuture();

  static SemiFuture makeEmpty() { return SemiFuture(static_cast<futures::detail::Core<T>*>(nullptr)); }
  bool valid() const noexcept { return core_ != nullptr; }
  // Stays false while the last function deferred has no executor.
  bool isReady() const;

  // What follows consumes the future; FutureInvalid when it is empty, FutureAlreadyContinued the second time.

  // FutureNoExecutor for an empty keep-alive.
  Future<T> via(Executor::KeepAlive executor) &&;
  Future<T> via(Executor* executor) && { return std::move(*this).via(Executor::KeepAlive(executor)); }
  Future<T> viaInlineExecutor() &&;

  // The function gets the Try<T>, behind the executor's keep-alive where it takes two arguments; or the value (an
  // exception skips it then). What it holds is destroyed where it ran, before its result is passed on.
  template <typename F>
  auto defer(F&& function) &&;
  template <typename F>
  auto deferValue(F&& function) &&;

  // Wait on the calling thread or fiber, and run what was deferred there. On a fiber, not inside a catch block.
  T get() &&;
  // Throws FutureTimeout when it takes longer.
  T get(std::chrono::milliseconds timeout) &&;
  Try<T> getTry() &&;

  // Asks the producer to give up, with this as the reason; and the producers of futures that functions on the way
  // return, now or later.
  void raise(exception_wrapper reason);

 private:
  friend struct futures::detail::Access;
  explicit SemiFuture(futures::detail::Core<T>* core) noexcept : core_(core) {}
  template <futures::detail::Gets gets, typename F>
  auto chainDeferred(F&& function);
  Try<T> waitUntil(std::chrono::steady_clock::time_point deadline);

  futures::detail::Core<T>* core_;
};

// The same bound to an executor, which runs the functions chained on it. It holds the executor until it is destroyed.
template <typename T>
class Future {
 public:
  using value_type = T;

  Future(Future&& other) noexcept : core_(std::exchange(other.core_, nullptr)) {}
  Future& operator=(Future&& other) noexcept;
  ~Future();

  bool valid() const noexcept { return core_ != nullptr; }
  bool isReady() const;

  // The functions get what those of a SemiFuture get.
  template <typename F>
  auto thenTry(F&& function) &&;
  template <typename F>
  auto thenValue(F&& function) &&;
  // The inline forms run on the thread that completes the future when that is the executor's.
  template <typename F>
  auto thenTryInline(F&& function) &&;

  Future<T> via(Executor::KeepAlive executor) && { return std::move(*this).semi().via(std::move(executor)); }
  SemiFuture<T> semi() && { return SemiFuture<T>(std::move(*this)); }
  // As SemiFuture's: the executor plays no part.
  T get() && { return std::move(*this).semi().get(); }
  void raise(exception_wrapper reason);

 private:
  friend struct futures::detail::Access;
  explicit Future(futures::detail::Core<T>* core) noexcept : core_(core) {}

  futures::detail::Core<T>* core_;
};

template <typename T>
SemiFuture<std::decay_t<T>> makeSemiFuture(T&& value) {
  return SemiFuture<std::decay_t<T>>(std::forward<T>(value));
}
template <typename T>
SemiFuture<T> makeSemiFuture(Try<T>&& result) {
  return SemiFuture<T>(std::move(result));
}

}  // namespace tavrin

#include "tavrin/futures/Future-inl.h"
