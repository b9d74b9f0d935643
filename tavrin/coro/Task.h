#pragma once

#include <coroutine>
#include <exception>
#include <memory>
#include <utility>

#include "tavrin/Try.h"
#include "tavrin/coro/Activation.h"

namespace tavrin {

class OperationCancelled : public std::exception {
 public:
  const char* what() const noexcept override { return "coroutine operation cancelled"; }
};

namespace coro {

template <typename T>
class Task;

namespace detail {

template <typename T>
class TaskPromiseBase : public Activation {
 public:
  std::suspend_always initial_suspend() const noexcept { return {}; }
  auto final_suspend() const noexcept {
    struct Awaiter {
      bool await_ready() const noexcept { return false; }
      void await_suspend(std::coroutine_handle<typename Task<T>::promise_type> task) const noexcept {
        auto& promise = task.promise();
        if (!promise.detached_) return promise.returnToCaller();
        // Nobody else owns it.
        auto detached = std::move(promise.detached_);
        Try<T> result = std::move(promise.result_);
        task.destroy();
        detached->done(std::move(result));
      }
      void await_resume() const noexcept {}
    };
    return Awaiter();
  }
  void unhandled_exception() noexcept { result_ = Try<T>(exception_wrapper::current()); }

 protected:
  friend class Task<T>;
  // What a task has that no coroutine awaits.
  struct Detached {
    Environment environment;
    Function<void(Try<T>&&)> done;
  };

  Try<T> result_;
  std::unique_ptr<Detached> detached_;
};

template <typename T>
class TaskPromise final : public TaskPromiseBase<T> {
 public:
  Task<T> get_return_object() noexcept;
  template <typename U = T>
  void return_value(U&& value) {
    this->result_.emplace(std::forward<U>(value));
  }
};

template <>
class TaskPromise<void> final : public TaskPromiseBase<void> {
 public:
  Task<void> get_return_object() noexcept;
  void return_void() noexcept {}
};

}  // namespace detail

// A coroutine that runs once somebody awaits or starts it, and gives one result.
//
//   Task<int> twice(Task<int> task) { co_return 2 * co_await std::move(task); }
//
// It stays on the executor that it was started on: after every wait it goes on there. The tasks that it awaits run
// there too, with the same cancel token. Nothing stops a task that doesn't look at its token.
template <typename T>
class [[nodiscard]] Task {
 public:
  using promise_type = detail::TaskPromise<T>;

  Task(Task&& other) noexcept : coroutine_(std::exchange(other.coroutine_, nullptr)) {}
  Task& operator=(Task other) noexcept {
    std::swap(coroutine_, other.coroutine_);
    return *this;
  }
  ~Task() {
    if (coroutine_) coroutine_.destroy();
  }

  // Gives the result, or throws what the task threw.
  auto operator co_await() && noexcept { return Awaiter{std::move(*this)}; }

  // Runs it on the executor, under the caller's request context. `done` gets the outcome there; it must not throw. The
  // executor must run what it takes.
  void start(Executor::KeepAlive executor, CancelToken cancelToken, Function<void(Try<T>&&)> done) && {
    using Detached = typename promise_type::Detached;
    auto& promise = coroutine_.promise();
    promise.detached_.reset(new Detached{{std::move(executor), std::move(cancelToken)}, std::move(done)});
    // The task owns itself from here on, and may be gone before start() returns.
    auto coroutine = std::exchange(coroutine_, nullptr);
    promise.start(coroutine, promise.detached_->environment);
  }

 private:
  struct Awaiter {
    bool await_ready() const noexcept { return false; }
    template <HasActivation Promise>
    void await_suspend(std::coroutine_handle<Promise> caller) noexcept {
      Activation& callerActivation = caller.promise();
      task.coroutine_.promise().enterFrom(callerActivation, caller, task.coroutine_, callerActivation.environment());
    }
    T await_resume() { return std::move(task.coroutine_.promise().result_).value(); }

    Task task;
  };

  friend promise_type;
  explicit Task(std::coroutine_handle<promise_type> coroutine) noexcept : coroutine_(coroutine) {}

  std::coroutine_handle<promise_type> coroutine_;
};

namespace detail {
template <typename T>
Task<T> TaskPromise<T>::get_return_object() noexcept {
  return Task<T>(std::coroutine_handle<TaskPromise>::from_promise(*this));
}
inline Task<void> TaskPromise<void>::get_return_object() noexcept {
  return Task<void>(std::coroutine_handle<TaskPromise>::from_promise(*this));
}
}  // namespace detail

// Waits for the baton's signal, and gives that signal itself when the task is cancelled: ask the token which it was.
inline Task<void> waitOrCancel(SignalBaton& baton) {
  CancelCallback cancel((co_await currentEnvironment()).cancelToken, [&baton] { baton.signal(); });
  co_await baton;
}

}  // namespace coro
}  // namespace tavrin
