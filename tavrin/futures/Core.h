#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <type_traits>
#include <utility>

#include "tavrin/ExceptionWrapper.h"
#include "tavrin/Executor.h"
#include "tavrin/Function.h"
#include "tavrin/Try.h"
#include "tavrin/futures/DeferredExecutor.h"
#include "tavrin/futures/InterruptHandler.h"
#include "tavrin/io/async/Request.h"

namespace tavrin::futures::detail {

// Ends the process: "OPERATION unexpected state: STATE".
[[noreturn]] void unexpectedState(const char* operation, unsigned state) noexcept;

// Whether a continuation may run on the completing thread when that belongs to its executor already.
enum class InlineContinuation { permit, forbid };

// What a promise and its future share: one result and one continuation, each given once. Whoever comes second runs the
// continuation or hands it to the executor.
//
//   Start ----- setResult ----> OnlyResult ------------- setCallback ---> Done
//   Start ----- setCallback --> OnlyCallback[AllowInline] - setResult --> Done
//   Start ----- linkProxy ----> Proxy ------------------ setCallback ---> Empty, the continuation moved to the target
//   OnlyCallback[AllowInline] - linkProxy ---------------------------> Empty, likewise
class CoreBase {
 public:
  // Gets the core with the result, the executor it runs on (empty: none), and why scheduling it failed, or null.
  // It must not throw on an executor.
  using Continuation = Function<void(CoreBase&, Executor::KeepAlive&&, exception_wrapper*)>;

  CoreBase(const CoreBase&) = delete;
  CoreBase& operator=(const CoreBase&) = delete;

  // Any side.
  bool resultAvailable() const noexcept;

  // Consumer's side.
  void setCallback(Continuation continuation, std::shared_ptr<RequestContext> context, InlineContinuation permission);
  bool hasCallback() const noexcept { return state_.load(std::memory_order_acquire) & kCallbackMask; }
  // Free to change until the continuation is set.
  ExecutorOrDeferred& executorSlot() noexcept { return executorSlot_; }
  void raiseInterrupt(exception_wrapper reason);

  // Producer's side. The result was stored before; `completing` names the executor that this runs on.
  void setResult(Executor::KeepAlive&& completing);
  template <typename F>
  void setInterruptHandler(F&& function);
  // Takes over a reference.
  void adoptInterruptHandler(InterruptHandler* handler);
  // Answer interrupts the way the other core does.
  void copyInterruptHandler(const CoreBase& other) noexcept;
  // For a core that linkProxy() may come for, before others see it: its consumers' interrupts will follow the link.
  void relayInterrupts();
  // For such a core, before the link, once the producer before it is done: else each relay of a long chain keeps the
  // one before it.
  void forgetProducer();
  // The target's result becomes this core's. Takes over the caller's attachments of both.
  void linkProxy(CoreBase& target);

  // Drops one attachment; the last one destroys the core.
  void dropReference() noexcept {
    if (isLast(attachCount_)) delete this;
  }

 protected:
  enum State : uint8_t {
    Start = 1,
    OnlyResult = 2,
    OnlyCallback = 4,
    OnlyCallbackAllowInline = 8,
    Proxy = 16,
    Done = 32,
    Empty = 64
  };
  static constexpr uint8_t kResultMask = OnlyResult | Done;
  static constexpr uint8_t kCallbackMask = OnlyCallback | OnlyCallbackAllowInline | Done | Empty;

  CoreBase(State state, uint8_t attachments) noexcept : state_(state), attachCount_(attachments) {}
  virtual ~CoreBase();

  // Settles what a core may not take with it; ends the process when the result or the continuation never came.
  void settleOnDestroy() noexcept;
  // The core at the end of the proxies.
  const CoreBase& last() const noexcept;

 private:
  friend class CoreCallbackGuard;

  // Gives up one reference; whoever holds the only one needs no exchange with others.
  static bool isLast(std::atomic<uint8_t>& count) noexcept {
    return count.load(std::memory_order_acquire) == 1 || count.fetch_sub(1, std::memory_order_acq_rel) == 1;
  }

  void runContinuation(Executor::KeepAlive&& completing, State prior);
  bool isTaskGoneUnrun() const noexcept;
  void callContinuation(Executor::KeepAlive&& executor, exception_wrapper* failure);
  void forwardToProxy(InlineContinuation permission);
  void dropCallbackReference() noexcept;
  // Whether the handler must run now; the reason is set then.
  bool publishInterruptHandler(InterruptHandler* handler, exception_wrapper& reason);
  void handInterruptsTo(CoreBase& target) noexcept;
  // Null where there is none.
  static InterruptHandler* handlerIn(uintptr_t word) noexcept {
    return word & HasHandler ? reinterpret_cast<InterruptHandler*>(word & ~TagMask) : nullptr;
  }
  static InterruptRelay* relayIn(uintptr_t word) noexcept {
    InterruptHandler* handler = handlerIn(word);
    return handler ? handler->relay() : nullptr;
  }
  // Empties the box that a word with HasException points to.
  static exception_wrapper unbox(uintptr_t word) noexcept {
    return std::move(*std::unique_ptr<exception_wrapper>(reinterpret_cast<exception_wrapper*>(word & ~TagMask)));
  }

  // The low bits of the interrupt word; the rest points to an InterruptHandler or to a boxed exception_wrapper.
  enum Tag : uintptr_t { NoInterrupt = 0, HasHandler = 1, HasException = 2, Interrupted = 3, TagMask = 3 };

  Continuation continuation_;
  std::atomic<State> state_;
  std::atomic<uint8_t> attachCount_;
  std::atomic<uint8_t> callbackRefCount_{0};  // who may still use continuation_ and requestContext_
  ExecutorOrDeferred executorSlot_;
  std::shared_ptr<RequestContext> requestContext_;
  std::atomic<uintptr_t> interruptWord_{NoInterrupt};
  CoreBase* proxyTarget_ = nullptr;  // in state Proxy; holds one attachment of it
};

template <typename T>
class Core final : public CoreBase {
 public:
  // For a promise and its future.
  Core() noexcept : CoreBase(Start, 2) {}
  // Complete at birth, for a future alone.
  explicit Core(Try<T>&& result) : CoreBase(OnlyResult, 1), result_(std::move(result)) {}

  Try<T>& result() noexcept { return result_; }
  // Producer's side, before setResult(). Asks of T no more than that it can be moved.
  void storeResult(Try<T>&& result) noexcept {
    std::destroy_at(&result_);
    std::construct_at(&result_, std::move(result));
  }
  // Where a proxied core finds its result.
  Try<T>& lastResult() noexcept { return const_cast<Core&>(static_cast<const Core&>(last())).result_; }

 private:
  ~Core() override { settleOnDestroy(); }

  Try<T> result_;
};

template <typename F>
void CoreBase::setInterruptHandler(F&& function) {
  if (resultAvailable()) return;
  adoptInterruptHandler(new InterruptHandlerImpl<std::decay_t<F>>(std::forward<F>(function)));
}

}  // namespace tavrin::futures::detail
