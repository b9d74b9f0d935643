#include "tavrin/coro/Activation.h"

namespace tavrin::coro {
namespace {

// What this thread's resuming loop runs after the coroutine that suspends itself now.
struct Next {
  std::coroutine_handle<> coroutine;
  AsyncCallFrame* frame;
};
constinit thread_local Next next{nullptr, nullptr};

// The code of a coroutine that is not at its end: by all compilers' convention, what the first word of its frame points
// to. Addresses in the code that awaits it won't do, as equal stretches of that are merged.
const void* codeOf(std::coroutine_handle<> coroutine) { return *static_cast<void* const*>(coroutine.address()); }

void resumeLoop(Next current) {
  do {
    resumeWithNewRoot(current.coroutine, *current.frame);
    current = std::exchange(next, {nullptr, nullptr});
  } while (current.coroutine);
}

}  // namespace

void Activation::enterFrom(Activation& caller, std::coroutine_handle<> callerCoroutine,
                           std::coroutine_handle<> coroutine, const Environment& environment) noexcept {
  environment_ = &environment;
  caller_ = &caller;
  callerCoroutine_ = callerCoroutine;
  frame_.parent = &caller.frame_;
  frame_.instructionPointer = codeOf(coroutine);
  caller.frame_.stackRoot = nullptr;
  next = {coroutine, &frame_};
}

void Activation::returnToCaller() noexcept {
  frame_.stackRoot = nullptr;
  next = {callerCoroutine_, &caller_->frame_};
}

bool Activation::suspendUntil(SignalBaton& baton, SignalBaton::Waiter& waiter) noexcept {
  AsyncCallRoot* root = frame_.stackRoot;
  root->topFrame = nullptr;
  markSuspendedLeaf(frame_);
  // From a success on, the coroutine may run elsewhere, or be gone.
  if (baton.tryEnqueueWaiter(waiter)) return true;
  frame_.stackRoot = root;
  root->topFrame = &frame_;
  return false;
}

void Activation::scheduleResume(std::coroutine_handle<> coroutine, std::shared_ptr<RequestContext> context) {
  // The coroutine may be over, and the environment gone, before add() returns.
  Executor::KeepAlive executor = environment_->executor;
  executor->add([coroutine, context = std::move(context), &frame = frame_]() mutable {
    RequestContextScope scope(std::move(context));
    resumeLoop({coroutine, &frame});
  });
}

void Activation::start(std::coroutine_handle<> coroutine, const Environment& environment) {
  environment_ = &environment;
  frame_.parent = detachedRootFrame();
  frame_.instructionPointer = codeOf(coroutine);
  scheduleResume(coroutine, RequestContext::saveCurrent());
}

}  // namespace tavrin::coro
