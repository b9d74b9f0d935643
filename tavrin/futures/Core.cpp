/*
 * Brings a result and a continuation together without a lock: each side stores its part, then
 * moves the state by compare-and-exchange, and the side that finds the other already there sees to
 * the continuation. That runs directly or through the executor in the slot, while counted guards
 * keep the core and the continuation alive. A proxied core passes its continuation and executor to
 * its target instead. Interrupts travel the other way, from consumer to producer, through a tagged
 * word of their own.
 */
#include "tavrin/futures/Core.h"

#include <stdexcept>
#include <string>

#include "tavrin/Exceptions.h"
#include "tavrin/ScopeGuard.h"

namespace tavrin::futures::detail {

void unexpectedState(const char* operation, unsigned state) noexcept {
  throwFromNoexcept<std::logic_error>(std::string(operation) + " unexpected state: " + std::to_string(state));
}

// One user of the continuation, and one attachment of the core.
class CoreCallbackGuard {
 public:
  // Takes over references that were counted already.
  explicit CoreCallbackGuard(CoreBase* core) noexcept : core_(core) {}
  // The source is left empty, so moving a task about doesn't drop its references twice.
  CoreCallbackGuard(CoreCallbackGuard&& other) noexcept : core_(std::exchange(other.core_, nullptr)) {}
  CoreCallbackGuard& operator=(CoreCallbackGuard&&) = delete;
  ~CoreCallbackGuard() {
    if (!core_) return;
    core_->dropCallbackReference();
    // Last, as dropping the attachment may delete the core that the line before still uses.
    core_->dropReference();
  }

  void operator()(Executor::KeepAlive&& executor) { core_->callContinuation(std::move(executor), nullptr); }

 private:
  CoreBase* core_;
};

// The acquire makes `proxyTarget_` visible, which linkProxy() wrote before it set the state.
const CoreBase& CoreBase::last() const noexcept {
  const CoreBase* core = this;
  while (core->state_.load(std::memory_order_acquire) == Proxy) core = core->proxyTarget_;
  return *core;
}

bool CoreBase::resultAvailable() const noexcept { return last().state_.load(std::memory_order_acquire) & kResultMask; }

void CoreBase::setCallback(Continuation continuation, std::shared_ptr<RequestContext> context,
                           InlineContinuation permission) {
  // Stored before the exchange, since the completing thread may use it the moment the state
  // changes.
  continuation_ = std::move(continuation);
  requestContext_ = std::move(context);

  State state = state_.load(std::memory_order_acquire);
  State waiting = permission == InlineContinuation::permit ? OnlyCallbackAllowInline : OnlyCallback;
  // A failed exchange reloads `state`, so losing the race to setResult() leads to the OnlyResult
  // case below. It must be the strong form: a spurious failure would leave Start, which no later
  // case takes, and end the process.
  if (state == Start && state_.compare_exchange_strong(state, waiting)) return;
  if (state == OnlyResult && state_.compare_exchange_strong(state, Done)) {
    runContinuation({}, OnlyResult);
  } else if (state == Proxy && state_.compare_exchange_strong(state, Empty)) {
    forwardToProxy(InlineContinuation::forbid);
  } else {
    unexpectedState("setCallback", state);
  }
}

void CoreBase::setResult(Executor::KeepAlive&& completing) {
  State state = state_.load(std::memory_order_acquire);
  if (state == Start && state_.compare_exchange_strong(state, OnlyResult)) return;
  if ((state == OnlyCallback || state == OnlyCallbackAllowInline) && state_.compare_exchange_strong(state, Done)) {
    runContinuation(std::move(completing), state);
  } else {
    unexpectedState("setResult", state);
  }
}

void CoreBase::linkProxy(CoreBase& target) {
  handInterruptsTo(target);
  proxyTarget_ = &target;
  State state = state_.load(std::memory_order_acquire);
  if (state == Start && state_.compare_exchange_strong(state, Proxy)) {
  } else if ((state == OnlyCallback || state == OnlyCallbackAllowInline) &&
             state_.compare_exchange_strong(state, Empty)) {
    forwardToProxy(state == OnlyCallbackAllowInline ? InlineContinuation::permit : InlineContinuation::forbid);
  } else {
    unexpectedState("setCallback", state);
  }
  dropReference();
}

void CoreBase::forwardToProxy(InlineContinuation permission) {
  CoreBase& target = *proxyTarget_;
  // First, as setCallback() may run the continuation at once and looks for its executor in the
  // target's slot.
  target.executorSlot_ = std::move(executorSlot_);
  target.setCallback(std::move(continuation_), std::move(requestContext_), permission);
  target.dropReference();
}

void CoreBase::runContinuation(Executor::KeepAlive&& completing, State prior) {
  ExecutorOrDeferred executor = std::move(executorSlot_);
  if (!executor.hasExecutor()) {
    // The extra attachment keeps the core alive even if the continuation drops the others.
    attachCount_.fetch_add(1, std::memory_order_relaxed);
    callbackRefCount_.store(1, std::memory_order_relaxed);
    CoreCallbackGuard guard(this);
    callContinuation(std::move(completing), nullptr);
    return;
  }

  // Emptied, so that neither the comparison below nor a deferred executor learns that this thread
  // may be on the executor already.
  if (prior != OnlyCallbackAllowInline) completing.reset();
  attachCount_.fetch_add(2, std::memory_order_relaxed);
  callbackRefCount_.store(2, std::memory_order_relaxed);
  // Here for a failure to schedule, which destroys the task and its guard.
  CoreCallbackGuard guard(this);
  CoreCallbackGuard task(this);
  exception_wrapper failure;
  try {
    if (auto* deferred = executor.deferred()) {
      deferred->addFrom(std::move(completing), std::move(task));
    } else if (executor.executor().get() == completing.get()) {
      CoreCallbackGuard held(std::move(task));
      held(std::move(executor.executor()));
    } else {
      addToExecutor(executor.executor(), std::move(task));
    }
  } catch (...) {
    failure = exception_wrapper::current();
  }
  if (failure && isTaskGoneUnrun()) callContinuation({}, &failure);
}

// Asked by the other user of the continuation. An executor may have run the task, or kept it, though it threw.
bool CoreBase::isTaskGoneUnrun() const noexcept {
  // 1 is the asker's own reference, so the task is gone; a continuation that has run is null.
  // While the count is 2 the task may be running, and continuation_ must not be read.
  return callbackRefCount_.load(std::memory_order_acquire) == 1 && continuation_;
}

void CoreBase::callContinuation(Executor::KeepAlive&& executor, exception_wrapper* failure) {
  // Declared first, so the continuation is also destroyed under the request context it was set
  // with.
  RequestContextScope scope(std::move(requestContext_));
  continuation_(*this, std::move(executor), failure);
  // What it holds goes here, not on the thread that completed the core.
  continuation_ = nullptr;
}

void CoreBase::dropCallbackReference() noexcept {
  if (isLast(callbackRefCount_)) {
    requestContext_.reset();
    continuation_ = nullptr;
  }
}

void CoreBase::raiseInterrupt(exception_wrapper reason) {
  if (resultAvailable()) return;
  uintptr_t word = interruptWord_.load(std::memory_order_acquire);
  if (word == NoInterrupt) {
    auto box = std::make_unique<exception_wrapper>(reason);
    // If a handler gets in first, the exchange fails, `word` is reloaded and the next test finds
    // the handler; the box frees itself.
    if (interruptWord_.compare_exchange_strong(word, reinterpret_cast<uintptr_t>(box.get()) | HasException)) {
      box.release();
      return;
    }
  }
  // Marks the word before the call, so that one of several racing callers reaches the handler:
  // with a handler at 0x1000 the word goes from 0x1001 to 0x1003. A later reason that finds
  // HasException or Interrupted is ignored.
  if ((word & TagMask) == HasHandler && interruptWord_.compare_exchange_strong(word, word | Interrupted)) {
    reinterpret_cast<InterruptHandler*>(word & ~TagMask)->handle(reason);
  }
}

void CoreBase::adoptInterruptHandler(InterruptHandler* handler) {
  exception_wrapper reason;
  if (publishInterruptHandler(handler, reason)) {
    // The handler was not stored in the word, so its reference ends here, even if handle() throws.
    auto release = makeGuard([handler] { handler->release(); });
    handler->handle(reason);
  }
}

bool CoreBase::publishInterruptHandler(InterruptHandler* handler, exception_wrapper& reason) {
  while (true) {
    uintptr_t word = NoInterrupt;
    if (interruptWord_.compare_exchange_strong(word, reinterpret_cast<uintptr_t>(handler) | HasHandler)) return false;
    if (InterruptRelay* relay = relayIn(word)) {
      relay->setProducer(InterruptHandler::Reference(handler));
      return false;
    }
    if ((word & TagMask) == HasHandler) throwFromNoexcept<std::logic_error>("set-interrupt-handler duplicate");
    if ((word & TagMask) == Interrupted) throwFromNoexcept<std::logic_error>("set-interrupt-handler after done");
    // What is left is a boxed reason. Winning the exchange makes the box this call's to empty;
    // losing it means the word has changed, and the loop looks again.
    if (interruptWord_.compare_exchange_strong(word, Interrupted)) {
      reason = unbox(word);
      return true;
    }
  }
}

void CoreBase::copyInterruptHandler(const CoreBase& other) noexcept {
  InterruptHandler* handler = handlerIn(other.interruptWord_.load(std::memory_order_acquire));
  if (!handler) return;
  handler->acquire();
  // Overwrites without looking, so this core must hold no handler or box yet. The pointer is
  // copied, but not the mark Interrupted.
  interruptWord_.store(reinterpret_cast<uintptr_t>(handler) | HasHandler, std::memory_order_release);
}

void CoreBase::relayInterrupts() {
  auto* relay = new InterruptRelay(nullptr);
  // The old handler's reference moves from the word to the relay, hence no acquire().
  uintptr_t before = interruptWord_.exchange(reinterpret_cast<uintptr_t>(relay) | HasHandler);
  relay->setProducer(InterruptHandler::Reference(handlerIn(before)));
}

void CoreBase::forgetProducer() {
  if (InterruptRelay* relay = relayIn(interruptWord_.load(std::memory_order_acquire))) relay->setProducer(nullptr);
}

// The target takes the relay over, as it may be linked to a third core in turn.
void CoreBase::handInterruptsTo(CoreBase& target) noexcept {
  InterruptRelay* relay = relayIn(interruptWord_.load(std::memory_order_acquire));
  if (!relay || target.resultAvailable()) return;
  try {
    relay->acquire();
    exception_wrapper reason;  // why the target itself was interrupted
    InterruptHandler::Reference replaced;
    relay->setProducerFrom([&] {
      uintptr_t before = target.interruptWord_.exchange(reinterpret_cast<uintptr_t>(relay) | HasHandler);
      if ((before & TagMask) == HasException) reason = unbox(before);
      InterruptHandler* handler = handlerIn(before);
      // This reference is for the relay; the one that the word held passes to `replaced`.
      if (handler) handler->acquire();
      replaced.reset(handler);
      return InterruptHandler::Reference(handler);
    });
    // Asked without the relay's lock: it is the relay itself where a function returned a future that waits for it.
    if (replaced && replaced->relay()) reason = replaced->relay()->reason();
    if (reason) relay->handle(reason);
  } catch (...) {
    // Whoever interrupted is long gone, and the link must be made.
    Executor::logUnhandledException("An interrupt handler");
  }
}

void CoreBase::settleOnDestroy() noexcept {
  State state = state_.load(std::memory_order_relaxed);
  // A proxy that no continuation came for still holds its target. In Empty that attachment is gone
  // already, dropped by forwardToProxy().
  if (state == Proxy) {
    proxyTarget_->dropReference();
  } else if (!(state & (kResultMask | Empty))) {
    throwFromNoexcept<std::logic_error>("~Core unexpected state");
  }
}

CoreBase::~CoreBase() {
  uintptr_t word = interruptWord_.load(std::memory_order_relaxed);
  if ((word & TagMask) == HasException) {
    unbox(word);
  } else if (InterruptHandler* handler = handlerIn(word)) {
    handler->release();
  }
}

}  // namespace tavrin::futures::detail
