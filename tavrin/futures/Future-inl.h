/*
 * Implements both ends of a shared core: a promise stores a result in it, and a future hangs a
 * function on it. Chaining wraps the function in a Step with a fresh promise and sets it as the
 * core's callback. The step then calls the function through callStep() and passes the outcome to
 * that promise through fulfil(), which completes or links the next core. Handles own attachments
 * to cores, so a pointer taken out of one is exchanged for null. A SemiFuture keeps its functions
 * in a deferred executor until via() or a wait supplies a real one.
 */
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "tavrin/Exceptions.h"
#include "tavrin/detail/Deadline.h"
#include "tavrin/futures/BlockingWaitQueue.h"

namespace tavrin {

namespace futures::detail {

struct Access {
  template <typename Handle>
  static auto& core(Handle& handle) {
    return handle.core_;
  }
  // Takes over one attachment.
  template <typename Handle>
  static Handle make(Core<typename Handle::value_type>* core) {
    return Handle(core);
  }
};

struct DropReference {
  void operator()(CoreBase* core) const noexcept { core->dropReference(); }
};

// The handle's core, not continued yet.
template <typename Handle>
auto& requireCore(const Handle& handle) {
  auto* core = Access::core(handle);
  // Chaining takes the core out of its handle, so a second use of the same handle ends in
  // FutureInvalid.
  if (!core) throwException<FutureInvalid>();
  if (core->hasCallback()) throwException<FutureAlreadyContinued>();
  return *core;
}

// captureTry() with Unit in place of void.
template <typename F>
auto captureOutcome(F&& function) {
  if constexpr (std::is_void_v<std::invoke_result_t<F>>) {
    // The comma runs the function for its effect and yields a Unit, so a function that returns
    // void gives a Try<Unit>.
    return captureTry([&] { return std::forward<F>(function)(), Unit(); });
  } else {
    return captureTry(std::forward<F>(function));
  }
}

// Calls the function and destroys it. An exception passes a value function by.
template <Gets gets, typename T, typename F>
auto callStep(F&& given, const Executor::KeepAlive& executor, Try<T>&& input) {
  // It may throw when it is moved, too.
  auto call = [&]() -> typename Returned<gets, T, F>::type {
    // As a local, the function dies when this lambda returns, before the outcome goes to anyone.
    // The move happens inside captureOutcome(), so an exception from it becomes the outcome.
    F function = std::move(given);
    if constexpr (gets == Gets::Value) {
      return std::invoke(std::move(function), std::move(input).value());
    } else if constexpr (gets == Gets::Outcome) {
      return std::invoke(std::move(function), std::move(input));
    } else {
      return std::invoke(std::move(function), Executor::KeepAlive(executor), std::move(input));
    }
  };
  if constexpr (gets == Gets::Value) {
    if (input.hasException()) {
      // The function is not called but still has to be destroyed here. If moving it throws, that
      // exception is discarded and the input's own one is passed on.
      captureTry([&] { [[maybe_unused]] F unused = std::move(given); });
      // Takes the type from the call that did not happen: for a function returning void, the
      // exception of a Try<int> moves on in a Try<Unit>.
      return decltype(captureOutcome(call))(std::move(input).exception());
    }
  }
  return captureOutcome(call);
}

template <typename R>
void fulfil(Promise<R>& promise, Executor::KeepAlive&& executor, Try<R>&& outcome) {
  promise.setTry(std::move(executor), std::move(outcome));
}

// The promise's result is the inner future's.
template <typename R>
void fulfil(Promise<R>& promise, Executor::KeepAlive&&, Try<Future<R>>&& outcome) {
  if (outcome.hasException()) return promise.setFailure(std::move(outcome).exception());
  Core<R>* inner = std::exchange(Access::core(outcome.value()), nullptr);
  if (!inner) return promise.setFailure(exception_wrapper(FutureInvalid()));
  // Both handles lose their cores here, so the inner future's destructor leaves its attachment to
  // the link, and the promise's destructor reports no broken promise.
  std::exchange(Access::core(promise), nullptr)->linkProxy(*inner);
}

// What was deferred on the inner future runs where its maker ran.
template <typename R>
void fulfil(Promise<R>& promise, Executor::KeepAlive&& executor, Try<SemiFuture<R>>&& outcome) {
  if (outcome.hasException()) return promise.setFailure(std::move(outcome).exception());
  // via() throws when the returned future is empty. captureTry() turns that into a failed
  // Try<Future<R>>, which the overload above passes to the promise.
  fulfil(promise, {}, captureTry([&] {
           return executor ? std::move(outcome).value().via(std::move(executor))
                           : std::move(outcome).value().viaInlineExecutor();
         }));
}

// A chained function with the promise of its result.
template <Gets gets, typename T, typename F>
struct Step {
  using Result = ResultOf<gets, T, F>;

  void operator()(CoreBase& core, Executor::KeepAlive&& executor, exception_wrapper* failure) {
    Try<T>& input = static_cast<Core<T>&>(core).result();
    // The failure replaces whatever the core holds, so the function sees it as an ordinary
    // exception, or is skipped when it takes only the value.
    if (failure) input.emplaceException(std::move(*failure));
    Promise<Result> next = std::move(promise);
    // The function is used up and destroyed in this call, so what it captured is gone before
    // fulfil() can start the next one.
    auto outcome = callStep<gets, T, F>(std::move(function), executor, std::move(input));
    if constexpr (kIsFuture<typename Returned<gets, T, F>::type>) Access::core(next)->forgetProducer();
    fulfil(next, std::move(executor), std::move(outcome));
  }

  F function;
  Promise<Result> promise;
};

// Leaves the handle without a core. The new future has the same executor, if any, and the same interrupt handler.
template <Gets gets, typename Handle, typename F>
auto chainContinuation(Handle& handle, F&& function, InlineContinuation permission) {
  using T = typename Handle::value_type;
  // A throw from this check or from copying the function leaves the handle as it was, since its
  // core is taken out only further down.
  auto& core = requireCore(handle);
  Step<gets, T, std::decay_t<F>> step{std::forward<F>(function), {}};
  auto retrieved = step.promise.getSemiFuture();
  auto next = Access::make<Future<ResultOf<gets, T, F>>>(std::exchange(Access::core(retrieved), nullptr));
  // The next core is fitted out before the callback is set, because from then on the step may run
  // on another thread.
  Access::core(next)->copyInterruptHandler(core);
  if constexpr (kIsFuture<typename Returned<gets, T, std::decay_t<F>>::type>) Access::core(next)->relayInterrupts();
  Access::core(next)->executorSlot() = ExecutorOrDeferred(Executor::KeepAlive(core.executorSlot().executor()));

  // Holds the handle's attachment until setCallback() has returned, since the step may run inside
  // that call, and drops it when the call throws, too.
  std::unique_ptr<CoreBase, DropReference> own(std::exchange(Access::core(handle), nullptr));
  core.setCallback(std::move(step), RequestContext::saveCurrent(), permission);
  return next;
}

template <typename T>
const BrokenPromise& brokenPromise() {
  // Promises may be dropped while the process ends.
  static const auto* exception = new BrokenPromise(brokenPromiseMessage(typeid(T)));
  return *exception;
}

}  // namespace futures::detail

template <typename T>
Promise<T>::Promise() : core_(new futures::detail::Core<T>()) {}

template <typename T>
Promise<T>& Promise<T>::operator=(Promise&& other) noexcept {
  // The old core goes to a local that is destroyed last, so an open promise is broken only when
  // this one has its new core.
  Promise old(std::move(*this));
  retrieved_ = std::exchange(other.retrieved_, false);
  core_ = std::exchange(other.core_, nullptr);
  return *this;
}

template <typename T>
Promise<T>::~Promise() {
  if (!core_) return;
  // No future was handed out, so its attachment is dropped here, besides the promise's own at the
  // end.
  if (!retrieved_) core_->dropReference();
  if (!core_->resultAvailable()) {
    setFailure(exception_wrapper(futures::detail::brokenPromise<T>()));
  }
  core_->dropReference();
}

template <typename T>
SemiFuture<T> Promise<T>::getSemiFuture() {
  // A core has a single attachment for its future, and a second future would drop it twice.
  if (std::exchange(retrieved_, true)) throwException<FutureAlreadyRetrieved>();
  if (!core_) throwException<PromiseInvalid>();
  return futures::detail::Access::make<SemiFuture<T>>(core_);
}

template <typename T>
void Promise<T>::setTry(Executor::KeepAlive&& completing, Try<T>&& result) {
  if (!core_) throwException<PromiseInvalid>();
  if (core_->resultAvailable()) throwException<PromiseAlreadySatisfied>();
  core_->storeResult(std::move(result));
  core_->setResult(std::move(completing));
}

template <typename T>
template <typename F>
void Promise<T>::setInterruptHandler(F&& function) {
  if (!core_) throwException<PromiseInvalid>();
  core_->setInterruptHandler(std::forward<F>(function));
}

template <typename T>
SemiFuture<T>::SemiFuture(Try<T>&& result) : core_(new futures::detail::Core<T>(std::move(result))) {}

template <typename T>
SemiFuture<T>::SemiFuture(Future<T>&& other) noexcept
    : core_(std::exchange(futures::detail::Access::core(other), nullptr)) {
  if (core_) core_->executorSlot() = {};
}

template <typename T>
SemiFuture<T>& SemiFuture<T>::operator=(SemiFuture&& other) noexcept {
  SemiFuture old(std::move(*this));
  core_ = std::exchange(other.core_, nullptr);
  return *this;
}

template <typename T>
SemiFuture<T>::~SemiFuture() {
  if (!core_) return;
  // Nobody can name an executor any more, so a waiting deferred function is dropped unrun, and one
  // that comes later is refused.
  if (auto deferred = core_->executorSlot().stealDeferred()) deferred->detach();
  core_->dropReference();
}

template <typename T>
bool SemiFuture<T>::isReady() const {
  return futures::detail::requireCore(*this).resultAvailable();
}

template <typename T>
Future<T> SemiFuture<T>::via(Executor::KeepAlive executor) && {
  if (!core_) throwException<FutureInvalid>();
  if (!executor) throwException<FutureNoExecutor>();
  // The functions of a chain share this deferred executor, so three of them still need a single
  // setExecutor(), before the slot is overwritten.
  if (auto deferred = core_->executorSlot().stealDeferred()) deferred->setExecutor(executor);
  core_->executorSlot() = futures::detail::ExecutorOrDeferred(std::move(executor));
  return futures::detail::Access::make<Future<T>>(std::exchange(core_, nullptr));
}

template <typename T>
Future<T> SemiFuture<T>::viaInlineExecutor() && {
  return std::move(*this).via(Executor::KeepAlive(InlineExecutor::shared()));
}

// The function waits in a deferred executor, which the whole chain shares, until via() names the real one.
template <typename T>
template <futures::detail::Gets gets, typename F>
auto SemiFuture<T>::chainDeferred(F&& function) {
  using namespace futures::detail;
  auto& slot = requireCore(*this).executorSlot();
  if (!slot.deferred()) slot = ExecutorOrDeferred(DeferredExecutor::create());
  // Taken before the chaining, which empties this handle and may let go of the core that the slot
  // lies in.
  auto deferred = slot.deferred()->acquire();
  SemiFuture<ResultOf<gets, T, F>> next =
      chainContinuation<gets>(*this, std::forward<F>(function), InlineContinuation::permit);
  // The conversion to SemiFuture cleared the slot, so the shared deferred executor goes in only
  // now.
  Access::core(next)->executorSlot() = ExecutorOrDeferred(std::move(deferred));
  return next;
}

template <typename T>
template <typename F>
auto SemiFuture<T>::defer(F&& function) && {
  return chainDeferred<futures::detail::kOutcomeForm<T, std::decay_t<F>>>(std::forward<F>(function));
}

template <typename T>
template <typename F>
auto SemiFuture<T>::deferValue(F&& function) && {
  return chainDeferred<futures::detail::Gets::Value>(std::forward<F>(function));
}

template <typename T>
T SemiFuture<T>::get() && {
  return waitUntil(std::chrono::steady_clock::time_point::max()).value();
}

template <typename T>
T SemiFuture<T>::get(std::chrono::milliseconds timeout) && {
  return waitUntil(detail::deadlineAfter(timeout)).value();
}

template <typename T>
Try<T> SemiFuture<T>::getTry() && {
  return waitUntil(std::chrono::steady_clock::time_point::max());
}

template <typename T>
Try<T> SemiFuture<T>::waitUntil(std::chrono::steady_clock::time_point deadline) {
  using namespace futures::detail;
  // Empties the caller's future on every path from here, a timeout included.
  SemiFuture self = std::move(*this);
  if (self.isReady()) return std::move(self.core_->lastResult());

  std::optional<Try<T>> result;
  BlockingWaitQueue::Owner queue;
  Future<T> future = std::move(self).via(queue.keepAlive());
  Access::core(future)->setCallback(
      [&result](CoreBase& core, Executor::KeepAlive&&, exception_wrapper*) {
        result.emplace(std::move(static_cast<Core<T>&>(core).result()));
      },
      nullptr, InlineContinuation::forbid);
  // A turn of the queue has three outcomes: an exception becomes the result, false means that the
  // deadline has passed, and after true the loop looks again whether the callback has filled in
  // the result.
  while (!result) {
    Try<bool> driven = queue->driveUntil(deadline);
    if (driven.hasException()) return Try<T>(std::move(driven).exception());
    if (!*driven) return Try<T>(exception_wrapper(FutureTimeout()));
  }
  return std::move(*result);
}

template <typename T>
void SemiFuture<T>::raise(exception_wrapper reason) {
  futures::detail::requireCore(*this).raiseInterrupt(std::move(reason));
}

template <typename T>
Future<T>& Future<T>::operator=(Future&& other) noexcept {
  Future old(std::move(*this));
  core_ = std::exchange(other.core_, nullptr);
  return *this;
}

template <typename T>
Future<T>::~Future() {
  // Unlike in a SemiFuture, there is nothing to detach: via() took the deferred executor out of
  // the slot.
  if (core_) core_->dropReference();
}

template <typename T>
bool Future<T>::isReady() const {
  return futures::detail::requireCore(*this).resultAvailable();
}

template <typename T>
template <typename F>
auto Future<T>::thenTry(F&& function) && {
  using namespace futures::detail;
  return chainContinuation<kOutcomeForm<T, std::decay_t<F>>>(*this, std::forward<F>(function),
                                                             InlineContinuation::forbid);
}

template <typename T>
template <typename F>
auto Future<T>::thenValue(F&& function) && {
  using namespace futures::detail;
  return chainContinuation<Gets::Value>(*this, std::forward<F>(function), InlineContinuation::forbid);
}

template <typename T>
template <typename F>
auto Future<T>::thenTryInline(F&& function) && {
  using namespace futures::detail;
  return chainContinuation<kOutcomeForm<T, std::decay_t<F>>>(*this, std::forward<F>(function),
                                                             InlineContinuation::permit);
}

template <typename T>
void Future<T>::raise(exception_wrapper reason) {
  futures::detail::requireCore(*this).raiseInterrupt(std::move(reason));
}

}  // namespace tavrin
