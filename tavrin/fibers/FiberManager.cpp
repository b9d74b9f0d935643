/*
 * Hands tasks and woken fibers over to the loop thread and gives them their turns there. Producers
 * push onto one of two atomic stacks and ask the driver for a run; runFibers() empties both and
 * calls runFiber() for what it finds. That switches to the fiber's stack and, when control comes
 * back, either runs the step the fiber left behind or returns the fiber to the pool, where the
 * next task finds it. The counters and the other lists have no locks and belong to the loop
 * thread.
 */
#include "tavrin/fibers/FiberManager.h"

#include <algorithm>
#include <chrono>

#include "tavrin/Exceptions.h"
#include "tavrin/hash/Mix.h"
#include "tavrin/logging/Log.h"

namespace tavrin::fibers {
namespace {

FiberManager::Options multiplied(FiberManager::Options options) {
  options.stackSize *= std::exchange(options.stackSizeFactor, 1);
  return options;
}

constexpr auto logException = [](std::exception_ptr exception, TextRange context) {
  TAVRIN_LOG(ERROR) << "Exception thrown in FiberManager with context '" << std::string_view(context)
                    << "': " << describeException(exception).c_str();
};

}  // namespace

FiberManager::FiberManager(std::shared_ptr<EventLoopDriver> driver, Options options, std::type_index localType)
    : driver_(std::move(driver)),
      options_(multiplied(options)),
      localType_(localType),
      stackAllocator_(options_.guardPagesPerStack),
      exceptionHandler_(logException) {
  driver_->attachManager(this);
}

FiberManager::~FiberManager() {
  driver_->attachManager(nullptr);
  while (!fiberPool_.empty()) destroyPooledFiber();
  // What is dropped may add what was chained on it.
  while (!remoteTasks_.empty()) {
    // The stack is emptied before the deletes, so what a destructor pushes lands on it afresh and
    // the outer loop goes round again.
    remoteTasks_.forEach(remoteTasks_.takeAll(), [](RemoteTask& task) { delete &task; });
  }
}

template <typename T, T* T::*next>
void FiberManager::pushRemote(tavrin::detail::AtomicStack<T, next>& stack, T& object) {
  // The loop may run the object before it is told to, and then be destroyed with this manager.
  std::shared_ptr<EventLoopDriver> driver = driver_;
  Executor::KeepAlive loop = driver->keepLoop();
  // Two adds before the loop gets its turn cause one request: push() tells whether this one has to
  // ask.
  if (stack.push(&object)) driver->scheduleRunThreadSafe();
}

void FiberManager::enqueueRemoteReady(Fiber& fiber) { pushRemote(remoteReady_, fiber); }

void FiberManager::addRemoteTask(Function<void()> function) {
  auto task = std::make_unique<RemoteTask>();
  task->function = std::move(function);
  task->requestContext = RequestContext::saveCurrent();
  FiberManager* adding = getCurrentFiberManager();
  // Looks at currentFiber_ rather than activeFiber_, so an add() from an AwaitingImmediate step on
  // the main stack inherits the data too.
  if (adding && adding->currentFiber_ && adding->localType_ == localType_) {
    task->localData = adding->currentFiber_->localData();
  }
  pushRemote(remoteTasks_, *task.release());
}

void FiberManager::enqueueReady(Fiber& fiber) {
  readyFibers_.push_back(fiber);
  // runFibers() keeps the flag set while it works, so a fiber woken meanwhile needs no request:
  // its last loop finds it.
  if (!std::exchange(isLoopScheduled_, true)) driver_->scheduleRun();
}

void FiberManager::runFibers() {
  FiberManager* outer = std::exchange(getCurrentFiberManager(), this);
  // The baseline for fibers that wait: an exception in flight beyond the caller's own belongs to
  // the fiber and must not stay behind on the thread.
  currentException_ = std::current_exception();
  numUncaughtExceptions_ = std::uncaught_exceptions();
  isLoopScheduled_ = true;

  remoteReady_.forEach(remoteReady_.takeAllOldestFirst(), [this](Fiber& fiber) { readyFibers_.push_back(fiber); });
  // Taken before any fiber runs: tasks added from here on wait for the next call, so tasks that
  // add tasks can't keep this one going.
  RemoteTask* tasks = remoteTasks_.takeAllOldestFirst();
  // What these and the tasks wake comes last.
  auto ready = std::move(readyFibers_);
  while (Fiber* fiber = ready.pop_front()) runFiber(*fiber);
  // Each gets its fiber only now: one that doesn't wait leaves it to the next.
  remoteTasks_.forEach(tasks, [this](RemoteTask& task) { runFiber(startTask(task)); });
  while (Fiber* fiber = readyFibers_.pop_front()) runFiber(*fiber);

  isLoopScheduled_ = false;
  currentException_ = nullptr;
  getCurrentFiberManager() = outer;
}

Fiber& FiberManager::startTask(RemoteTask& remote) {
  std::unique_ptr<RemoteTask> task(&remote);
  Fiber& fiber = takeFiber();
  fiber.task_ = std::move(task->function);
  fiber.localData_ = std::move(task->localData);
  fiber.requestContext_ = std::move(task->requestContext);
  fiber.measuresTime_ = !executionObservers_.empty();
  fiber.runningTime_ = {};
  fiber.state_ = Fiber::State::Ready;
  return fiber;
}

// Exchanges, so one call installs the fiber's state and saves the thread's, and a second call
// undoes it. The calls must come in pairs.
void FiberManager::swapThreadState(Fiber& fiber) {
  RequestContext::swapCurrent(fiber.requestContext_);
  fiber.asyncCallRoot_ = exchangeAsyncCallRoot(fiber.asyncCallRoot_);
}

template <typename Tell>
void FiberManager::tellObservers(Tell&& tell) {
  for (auto next = executionObservers_.begin(); next != executionObservers_.end();) {
    ExecutionObserver& observer = *next;
    // Moves on before the call, as the observer may unlink or destroy itself in it.
    ++next;
    tell(observer);
  }
}

void FiberManager::runFiber(Fiber& fiber) {
  currentFiber_ = &fiber;
  swapThreadState(fiber);
  tellObservers([&](ExecutionObserver& observer) { observer.fiberStarting(fiber); });
  while (true) {
    activeFiber_ = &fiber;
    fiber.stack_.enter(&fiber);
    if (fiber.state_ != Fiber::State::AwaitingImmediate) break;
    // Runs under the fiber's request context, and observers aren't told: for them the stretch goes
    // on.
    fiber.parkedStep_->run(fiber);
  }
  tellObservers([&](ExecutionObserver& observer) { observer.fiberStopped(fiber); });
  swapThreadState(fiber);
  currentFiber_ = nullptr;

  if (fiber.state_ == Fiber::State::Awaiting) {
    // The fiber may be resumed from now on, by other threads too.
    fiber.parkedStep_->run(fiber);
  } else {
    recycle(fiber);
  }
}

Fiber& FiberManager::takeFiber() {
  if (options_.poolTrimPeriodMs != 0 && !std::exchange(isResizerStarted_, true)) poolResizer_.trimAndReschedule();
  Fiber* fiber = fiberPool_.pop_front();
  if (fiber) {
    --pooledFibers_;
  } else {
    fiber = new Fiber(*this);
    ++allocatedFibers_;
  }
  peakActiveFibers_ = std::max(peakActiveFibers_, ++activeFibers_);
  ++fiberSequence_;
  // The sequence counts from 1: an interval of 2 measures the second task, the fourth and so on.
  fiber->prepare(options_.stackRecordInterval != 0 && fiberSequence_ % options_.stackRecordInterval == 0);
  return *fiber;
}

void FiberManager::recycle(Fiber& fiber) {
  // The fiber still counts as active while destructors run here, so hasPendingWork() holds until
  // they are done.
  fiber.task_ = nullptr;
  fiber.localData_.reset();
  fiber.requestContext_.reset();
  // The last one used is the next one, as its stack is still in the caches.
  fiberPool_.push_front(fiber);
  ++pooledFibers_;
  --activeFibers_;
}

void FiberManager::destroyPooledFiber() {
  delete fiberPool_.pop_front();
  --pooledFibers_;
  --allocatedFibers_;
}

// With 50 fibers allocated, 5 of them active, a peak of 10 and a limit of 20 pooled ones, 25 are
// destroyed: the pool falls from 45 to 20 and stops the loop, though 25 allocated is still above
// the peak.
void FiberManager::trimFiberPool() {
  while (allocatedFibers_ > peakActiveFibers_ && pooledFibers_ > options_.maxPooledFibers) destroyPooledFiber();
  peakActiveFibers_ = activeFibers_;
}

void FiberManager::FibersPoolResizer::trimAndReschedule() {
  manager_.trimFiberPool();
  if (HHWheelTimer* timer = manager_.driver_->wheelTimer()) {
    RequestContextScope none(nullptr);
    timer->scheduleTimeout(this, std::chrono::milliseconds(manager_.options_.poolTrimPeriodMs));
  }
}

uint64_t optionsHash(const FiberManager::Options& options) noexcept {
  uint64_t result = hash::fnv1a64(options.stackSize);
  auto add = [&result](auto value) { result = hash::mix128to64(hash::fnv1a64(result), hash::fnv1a64(value)); };
  add(options.stackSizeFactor);
  add(options.stackRecordInterval);
  add(options.maxPooledFibers);
  add(options.guardPagesPerStack);
  add(options.poolTrimPeriodMs);
  return result;
}

}  // namespace tavrin::fibers
