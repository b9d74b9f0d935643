#pragma once

#include <coroutine>
#include <optional>
#include <utility>

#include "tavrin/ExceptionWrapper.h"
#include "tavrin/coro/Activation.h"
#include "tavrin/logging/Log.h"

namespace tavrin::coro {

// A coroutine that gives items one by one, each when it is asked for:
//
//   AsyncGenerator<int> count(int end) { for (int i = 0; i < end; ++i) co_yield i; }
//   while (auto item = co_await generator.next()) use(*item);
//
// It runs on the executor of the coroutine that asks. Destroying it ends it where it last yielded; not while next() is
// awaited.
template <typename T>
class [[nodiscard]] AsyncGenerator {
  enum class State { INIT, VALUE, EXCEPTION_WRAPPER, DONE };

  // Suspends the generator and goes on with the one who asked.
  struct HandOver {
    bool await_ready() const noexcept { return false; }
    template <HasActivation Promise>
    void await_suspend(std::coroutine_handle<Promise> generator) const noexcept {
      generator.promise().returnToCaller();
    }
    void await_resume() const noexcept {}
  };

 public:
  class promise_type final : public Activation {
   public:
    AsyncGenerator get_return_object() noexcept {
      return AsyncGenerator(std::coroutine_handle<promise_type>::from_promise(*this));
    }
    std::suspend_always initial_suspend() const noexcept { return {}; }
    HandOver final_suspend() const noexcept { return {}; }
    template <typename U = T>
    HandOver yield_value(U&& value) {
      value_.emplace(std::forward<U>(value));
      state_ = State::VALUE;
      return {};
    }
    void return_void() noexcept { state_ = State::DONE; }
    void unhandled_exception() noexcept {
      exception_ = exception_wrapper::current();
      state_ = State::EXCEPTION_WRAPPER;
    }

   private:
    friend class AsyncGenerator;
    State state_ = State::INIT;
    std::optional<T> value_;
    exception_wrapper exception_;
  };

  AsyncGenerator(AsyncGenerator&& other) noexcept : coroutine_(std::exchange(other.coroutine_, nullptr)) {}
  AsyncGenerator& operator=(AsyncGenerator other) noexcept {
    std::swap(coroutine_, other.coroutine_);
    return *this;
  }
  ~AsyncGenerator() {
    if (coroutine_) coroutine_.destroy();
  }

  // To be awaited at once: the next item, nothing at the end, or the exception that ended the generator. Asking again
  // after those two ends the process. The generator sees the caller's cancel token, or the given one.
  auto next() { return Next(requireMore(), std::nullopt); }
  auto next(CancelToken cancelToken) { return Next(requireMore(), std::move(cancelToken)); }

 private:
  using Coroutine = std::coroutine_handle<promise_type>;

  class Next {
   public:
    Next(Coroutine generator, std::optional<CancelToken> cancelToken) noexcept
        : generator_(generator), cancelToken_(std::move(cancelToken)) {}

    bool await_ready() const noexcept { return false; }
    template <HasActivation Promise>
    void await_suspend(std::coroutine_handle<Promise> caller) {
      Activation& callerActivation = caller.promise();
      const Environment* environment = &callerActivation.environment();
      if (cancelToken_) environment = &own_.emplace(Environment{environment->executor, std::move(*cancelToken_)});
      generator_.promise().enterFrom(callerActivation, caller, generator_, *environment);
    }
    std::optional<T> await_resume() {
      auto& promise = generator_.promise();
      if (promise.state_ == State::EXCEPTION_WRAPPER) promise.exception_.throw_exception();
      return std::exchange(promise.value_, std::nullopt);
    }

   private:
    Coroutine generator_;
    std::optional<CancelToken> cancelToken_;
    std::optional<Environment> own_;
  };

  explicit AsyncGenerator(Coroutine coroutine) noexcept : coroutine_(coroutine) {}

  Coroutine requireMore() const {
    const State state_ = coroutine_.promise().state_;
    TAVRIN_CHECK(state_ != State::EXCEPTION_WRAPPER) << "Using generator after receiving exception.";
    TAVRIN_CHECK(state_ != State::DONE) << "Using generator after receiving completion.";
    return coroutine_;
  }

  Coroutine coroutine_;
};

}  // namespace tavrin::coro
