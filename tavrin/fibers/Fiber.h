#pragma once

#include <any>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>

#include "tavrin/Function.h"
#include "tavrin/coro/AsyncCallStack.h"
#include "tavrin/detail/IntrusiveList.h"
#include "tavrin/fibers/StackSwitch.h"
#include "tavrin/io/async/Request.h"

namespace tavrin::fibers {

class Fiber;
class FiberManager;

// A value that belongs to a fiber. What the fiber adds to its own manager gets a copy.
using FiberLocalData = std::any;

// What is to be done for a fiber as soon as it is parked, on the thread's main stack.
class ParkedStep {
 public:
  virtual void run(Fiber& fiber) noexcept = 0;

 protected:
  ~ParkedStep() = default;
};

// A stack of its own that runs one task after another for its manager, on the manager's thread.
class Fiber : public detail::ListHook<Fiber> {
 public:
  enum class State : uint8_t { Idle = 0, Ready = 2, Running = 3, Awaiting = 4, AwaitingImmediate = 5 };

  Fiber(const Fiber&) = delete;
  Fiber& operator=(const Fiber&) = delete;

  // Called by the fiber itself: it switches to the main stack, where the step runs. After State::Awaiting it goes on
  // once somebody calls resume(); after AwaitingImmediate, right after the step.
  //
  // Exceptions in flight belong to the thread and not to the stack: awaiting inside a catch block or while an exception
  // unwinds the stack would mix them up, and ends the process.
  void suspendWithState(State state, ParkedStep& step);
  // Any thread. The fiber must be awaiting.
  void resume();

  FiberLocalData& localData() noexcept { return localData_; }
  // How long the current task has run, waits left out. Measured only while its manager has observers.
  std::optional<std::chrono::nanoseconds> runningTime() const;

 private:
  friend class FiberManager;
  using Clock = std::chrono::steady_clock;

  explicit Fiber(FiberManager& manager);
  ~Fiber();

  void prepare(bool recordStack);
  void beginStack();
  [[gnu::always_inline]] void switchOut();
  [[noreturn]] void runLoop();
  void recordStackUse();
  void noteStackPosition();

  State state_ = State::Idle;
  bool measuresTime_ = false;
  bool recordsStack_ = false;
  bool isStackFilled_ = false;
  FiberManager& fiberManager_;
  const size_t fiberStackSize_;
  std::byte* const fiberStackLimit_;

  StackSwitch stack_;
  ParkedStep* parkedStep_ = nullptr;
  // The fiber's while it is parked, the thread's while it runs.
  std::shared_ptr<RequestContext> requestContext_;
  AsyncCallRoot* asyncCallRoot_ = nullptr;
  Function<void()> task_;
  FiberLocalData localData_;
  Clock::time_point startTime_;
  std::chrono::nanoseconds runningTime_{0};
  Fiber* nextRemoteReady_ = nullptr;
};

}  // namespace tavrin::fibers
