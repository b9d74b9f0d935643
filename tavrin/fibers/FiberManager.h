#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <memory>
#include <type_traits>
#include <typeindex>
#include <utility>

#include "tavrin/Executor.h"
#include "tavrin/Function.h"
#include "tavrin/TextRange.h"
#include "tavrin/Try.h"
#include "tavrin/detail/AtomicStack.h"
#include "tavrin/detail/IntrusiveList.h"
#include "tavrin/fibers/EventLoopDriver.h"
#include "tavrin/fibers/Fiber.h"
#include "tavrin/fibers/GuardPageAllocator.h"

namespace tavrin::fibers {

// Runs what is added to it on fibers: tasks may wait for a baton or a future in the middle, and the thread goes on with
// other work meanwhile. The loop's timers and functions have their turn when no fiber is ready: fibers that keep waking
// each other hold them up. Everything but add() belongs to the driver's loop thread; so does the destruction, which
// doesn't wait: tasks that haven't ended by then never do, and what they hold is lost. None may be waiting for a remote
// call or a future then, which would write into the stack that is gone when it completes. Nothing that the manager
// calls or lets go of may destroy it.
class FiberManager : public Executor {
 public:
  struct Options {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    static constexpr size_t kDefaultStackSizeFactor = 4;
#else
    static constexpr size_t kDefaultStackSizeFactor = 1;
#endif
    size_t stackSize = 64 * 1024;
    size_t stackSizeFactor = kDefaultStackSizeFactor;  // what the build needs on top
    size_t stackRecordInterval = 0;                    // measure the stack use of every n-th task; 0: of none
    size_t maxPooledFibers = 1000;                     // idle ones that trimming leaves
    size_t guardPagesPerStack = 1;                     // 0: unguarded stacks from the heap
    uint32_t poolTrimPeriodMs = 0;                     // 0: never trimmed; else the timer keeps the loop running
  };

  // Sees the tasks on the loop thread. It ends when it is unlinked or destroyed, which it may do while it is told.
  class ExecutionObserver : public tavrin::detail::ListHook<ExecutionObserver> {
   public:
    virtual ~ExecutionObserver() = default;
    // Around each stretch that a fiber runs without waiting.
    virtual void fiberStarting(const Fiber& fiber) noexcept = 0;
    virtual void fiberStopped(const Fiber& fiber) noexcept = 0;
  };

  // Something to be on the stack around every wait of a fiber, such as another runtime's own idea of stacks.
  class SwitchRunner {
   public:
    virtual ~SwitchRunner() = default;
    // Calls the function and returns when it has returned.
    virtual void run(Function<void()> function) = 0;
  };

  // Fibers of managers with the same type of local data hand theirs on to each other.
  explicit FiberManager(std::shared_ptr<EventLoopDriver> driver) : FiberManager(std::move(driver), Options()) {}
  FiberManager(std::shared_ptr<EventLoopDriver> driver, Options options, std::type_index localType = typeid(void));
  ~FiberManager() override;

  // The calling thread's slot: the manager whose fibers it runs at the moment, or null.
  static FiberManager*& getCurrentFiberManager() noexcept {
    static constinit thread_local FiberManager* current = nullptr;
    return current;
  }
  // The fiber that runs now; null on the thread's main stack.
  Fiber* activeFiber() const noexcept { return activeFiber_; }

  // Any thread. Runs the function on a fiber, under the caller's request context.
  void add(Function<void()> function) override { addRemoteTask(std::move(function)); }
  void addRemoteTask(Function<void()> function);

  // For the driver: runs all fibers that can run.
  void runFibers();

  // Called with what a task throws, and in what context. By default it logs an ERROR.
  void setExceptionHandler(Function<void(std::exception_ptr, TextRange)> handler) {
    exceptionHandler_ = std::move(handler);
  }
  // Null: none. It must outlive its use here.
  void setSwitchRunner(SwitchRunner* runner) noexcept { switchRunner_ = runner; }
  void addExecutionObserver(ExecutionObserver& observer) { executionObservers_.push_back(observer); }
  void removeExecutionObserver(ExecutionObserver& observer) { observer.unlink(); }
  tavrin::detail::IntrusiveList<ExecutionObserver, ExecutionObserver>& executionObservers() {
    return executionObservers_;
  }

  // Whether a task runs or waits.
  bool hasPendingWork() const noexcept { return activeFibers_ > 0 || hasRemoteWork(); }
  // Whether other threads have handed over something that runFibers() hasn't seen yet.
  bool hasRemoteWork() const noexcept { return !remoteReady_.empty() || !remoteTasks_.empty(); }
  size_t allocatedFiberCount() const noexcept { return allocatedFibers_; }
  size_t pooledFiberCount() const noexcept { return pooledFibers_; }
  // The most stack that a task was seen to use.
  size_t stackHighWater() const noexcept { return stackHighWater_; }
  EventLoopDriver& loopDriver() const noexcept { return *driver_; }
  const Options& options() const noexcept { return options_; }

 private:
  friend class Fiber;

  struct RemoteTask {
    Function<void()> function;
    FiberLocalData localData;
    std::shared_ptr<RequestContext> requestContext;
    RemoteTask* next = nullptr;
  };

  class FibersPoolResizer final : public HHWheelTimer::Callback {
   public:
    explicit FibersPoolResizer(FiberManager& manager) : manager_(manager) {}
    void trimAndReschedule();

   private:
    void timeoutExpired() noexcept override { trimAndReschedule(); }
    void timeoutCancelled() noexcept override {}
    FiberManager& manager_;
  };

  template <typename T, T* T::*next>
  void pushRemote(tavrin::detail::AtomicStack<T, next>& stack, T& object);
  void enqueueRemoteReady(Fiber& fiber);
  void enqueueReady(Fiber& fiber);
  size_t noteStackUse(size_t use) noexcept { return stackHighWater_ = std::max(stackHighWater_, use); }

  Fiber& takeFiber();
  Fiber& startTask(RemoteTask& task);
  void runFiber(Fiber& fiber);
  static void swapThreadState(Fiber& fiber);
  template <typename Tell>
  void tellObservers(Tell&& tell);
  void recycle(Fiber& fiber);
  void destroyPooledFiber();
  void trimFiberPool();

  Fiber* activeFiber_ = nullptr;
  Fiber* currentFiber_ = nullptr;  // whose task is being run, be it by a step on the main stack
  tavrin::detail::IntrusiveList<Fiber, Fiber> readyFibers_;
  tavrin::detail::IntrusiveList<Fiber, Fiber> fiberPool_;
  bool isLoopScheduled_ = false;

  size_t allocatedFibers_ = 0;
  size_t pooledFibers_ = 0;
  size_t activeFibers_ = 0;
  size_t fiberSequence_ = 0;
  size_t peakActiveFibers_ = 0;  // since the pool was last trimmed
  size_t stackHighWater_ = 0;

  const std::shared_ptr<EventLoopDriver> driver_;
  const Options options_;  // with the factor multiplied in
  const std::type_index localType_;
  GuardPageAllocator stackAllocator_;
  SwitchRunner* switchRunner_ = nullptr;
  tavrin::detail::IntrusiveList<ExecutionObserver, ExecutionObserver> executionObservers_;
  Function<void(std::exception_ptr, TextRange)> exceptionHandler_;

  tavrin::detail::AtomicStack<Fiber, &Fiber::nextRemoteReady_> remoteReady_;
  tavrin::detail::AtomicStack<RemoteTask, &RemoteTask::next> remoteTasks_;

  // Of the code that called runFibers().
  int numUncaughtExceptions_ = 0;
  std::exception_ptr currentException_;

  FibersPoolResizer poolResizer_{*this};
  bool isResizerStarted_ = false;
};

// For telling option records apart.
uint64_t optionsHash(const FiberManager::Options& options) noexcept;

// Whether the caller runs on a fiber.
inline bool onFiber() noexcept {
  FiberManager* manager = FiberManager::getCurrentFiberManager();
  return manager && manager->activeFiber();
}

// Runs the function on the thread's main stack, where stack space is plenty, and hands back what it returns or throws.
template <typename F>
std::invoke_result_t<F> runInMainContext(F&& function) {
  if (!onFiber()) return std::forward<F>(function)();

  using Result = Try<std::invoke_result_t<F>>;
  struct Step final : ParkedStep {
    explicit Step(F& given) : function(given) {}
    void run(Fiber&) noexcept override { result = captureTry(std::forward<F>(function)); }
    F& function;
    Result result;
  };
  Step step(function);
  FiberManager::getCurrentFiberManager()->activeFiber()->suspendWithState(Fiber::State::AwaitingImmediate, step);
  return std::move(step.result).value();
}

}  // namespace tavrin::fibers
