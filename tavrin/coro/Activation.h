#pragma once

#include <coroutine>
#include <memory>
#include <type_traits>
#include <utility>

#include "tavrin/Cancellation.h"
#include "tavrin/Executor.h"
#include "tavrin/coro/AsyncCallStack.h"
#include "tavrin/coro/SignalBaton.h"
#include "tavrin/io/async/Request.h"

namespace tavrin::coro {

// Where a coroutine runs, and who may stop it. Those that it awaits share it.
struct Environment {
  Executor::KeepAlive executor;
  CancelToken cancelToken;
};

// The part that the promises of all our coroutines have in common.
class Activation {
 public:
  const Environment& environment() const noexcept { return *environment_; }

  // Both are called when one coroutine has suspended itself for the other, which this thread then goes on with. It does
  // so from its resuming loop and not by a tail call, which only some builds make.
  void enterFrom(Activation& caller, std::coroutine_handle<> callerCoroutine, std::coroutine_handle<> coroutine,
                 const Environment& environment) noexcept;
  void returnToCaller() noexcept;

  // Suspends the coroutine until the baton's signal; false when that came already.
  bool suspendUntil(SignalBaton& baton, SignalBaton::Waiter& waiter) noexcept;
  // Goes on with the coroutine, on its executor and under the given request context.
  void scheduleResume(std::coroutine_handle<> coroutine, std::shared_ptr<RequestContext> context);

 protected:
  // Makes it run on behalf of nobody.
  void start(std::coroutine_handle<> coroutine, const Environment& environment);

 private:
  const Environment* environment_ = nullptr;
  Activation* caller_ = nullptr;
  std::coroutine_handle<> callerCoroutine_;
  AsyncCallFrame frame_;
};

template <typename Promise>
concept HasActivation = std::is_base_of_v<Activation, Promise>;

namespace detail {

class BatonAwaiter final : SignalBaton::Waiter {
 public:
  explicit BatonAwaiter(SignalBaton& baton) noexcept : baton_(baton) {}

  bool await_ready() const noexcept { return baton_.isSignalled(); }
  template <HasActivation Promise>
  bool await_suspend(std::coroutine_handle<Promise> coroutine) noexcept {
    coroutine_ = coroutine;
    activation_ = &coroutine.promise();
    context_ = RequestContext::saveCurrent();
    return activation_->suspendUntil(baton_, *this);
  }
  void await_resume() const noexcept {}

 private:
  void onSignal() noexcept override { activation_->scheduleResume(coroutine_, std::move(context_)); }

  SignalBaton& baton_;
  std::coroutine_handle<> coroutine_;
  Activation* activation_ = nullptr;
  std::shared_ptr<RequestContext> context_;
};

struct EnvironmentAwaiter {
  bool await_ready() const noexcept { return false; }
  template <HasActivation Promise>
  bool await_suspend(std::coroutine_handle<Promise> coroutine) noexcept {
    environment = &coroutine.promise().environment();
    return false;
  }
  const Environment& await_resume() const noexcept { return *environment; }

  const Environment* environment = nullptr;
};

}  // namespace detail

// Suspends the awaiting coroutine until the baton is signalled. It goes on on its executor, under the request context
// that it left.
inline detail::BatonAwaiter operator co_await(SignalBaton& baton) noexcept { return detail::BatonAwaiter(baton); }

// The environment of the coroutine that asks: (co_await currentEnvironment()).cancelToken
inline detail::EnvironmentAwaiter currentEnvironment() noexcept { return {}; }

}  // namespace tavrin::coro
