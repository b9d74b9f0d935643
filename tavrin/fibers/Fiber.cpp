/*
 * Runs tasks one after another on a stack of the fiber's own. After each task runLoop() turns idle
 * and switches out, and the next entry carries on with what task_ holds then. suspendWithState()
 * leaves in the middle of a task, and resume() queues the fiber to go on from there. Stack use and
 * running time are recorded along the way.
 */
#include "tavrin/fibers/Fiber.h"

#include <algorithm>
#include <exception>

#include "tavrin/fibers/FiberManager.h"
#include "tavrin/logging/Log.h"

namespace tavrin::fibers {

namespace {
constexpr uint64_t kStackFill = 0x3c91a6e53c91a6e5;
}

Fiber::Fiber(FiberManager& manager)
    : fiberManager_(manager),
      fiberStackSize_(manager.options_.stackSize),
      fiberStackLimit_(manager.stackAllocator_.allocate(fiberStackSize_)) {
  beginStack();
}

Fiber::~Fiber() {
  stack_.release();
  fiberManager_.stackAllocator_.deallocate(fiberStackLimit_, fiberStackSize_);
}

void Fiber::beginStack() {
  stack_.init(fiberStackLimit_, fiberStackSize_, [](boost::context::detail::transfer_t from) {
    auto* fiber = static_cast<Fiber*>(from.data);
    fiber->stack_.arrive(from);
    fiber->runLoop();
  });
}

void Fiber::prepare(bool recordStack) {
  recordsStack_ = recordStack;
  if (!recordStack || isStackFilled_) return;
  const std::byte* stackLimit = fiberStackLimit_;
  TAVRIN_CHECK(reinterpret_cast<intptr_t>(stackLimit) % sizeof(uint64_t) == 0u);
  TAVRIN_CHECK(fiberStackSize_ % sizeof(uint64_t) == 0u);
  // The fill overwrites the whole stack, so the context on it is given up first and begun anew
  // afterwards.
  stack_.release();
  std::fill_n(reinterpret_cast<uint64_t*>(fiberStackLimit_), fiberStackSize_ / sizeof(uint64_t), kStackFill);
  isStackFilled_ = true;
  beginStack();
}

inline void Fiber::switchOut() {
  fiberManager_.activeFiber_ = nullptr;
  stack_.leave();
}

void Fiber::runLoop() {
  while (true) {
    if (measuresTime_) startTime_ = Clock::now();
    state_ = State::Running;
    try {
      task_();
    } catch (...) {
      fiberManager_.exceptionHandler_(std::current_exception(), "running Fiber func_/resultFunc_");
    }
    if (measuresTime_) runningTime_ += Clock::now() - startTime_;
    if (recordsStack_) recordStackUse();
    state_ = State::Idle;
    switchOut();
  }
}

void Fiber::recordStackUse() {
  const auto* word = reinterpret_cast<const uint64_t*>(fiberStackLimit_);
  const auto* end = reinterpret_cast<const uint64_t*>(fiberStackLimit_ + fiberStackSize_);
  while (word != end && *word == kStackFill) ++word;
  // The first word without the fill is taken as the deepest use: of 16384 bytes, or 2048 words,
  // with 1500 untouched, (2048 - 1500) * 8 = 4384 bytes were used.
  const size_t newHighWatermark = fiberManager_.noteStackUse((end - word) * sizeof(uint64_t));
  TAVRIN_VLOG(3) << "Max stack usage: " << newHighWatermark;
  TAVRIN_CHECK(newHighWatermark < fiberManager_.options_.stackSize - 64) << "Fiber stack overflow";
}

void Fiber::noteStackPosition() {
  // The stack grows down, so this is the distance from its upper end; deeper calls that have
  // returned already aren't seen.
  const size_t position = fiberStackLimit_ + fiberStackSize_ - static_cast<std::byte*>(__builtin_frame_address(0));
  fiberManager_.noteStackUse(position);
  TAVRIN_VLOG(4) << "Stack usage: " << position;
}

void Fiber::suspendWithState(State state, ParkedStep& step) {
  using std::current_exception, std::uncaught_exceptions;
  auto suspend = [&]() __attribute__((always_inline)) {
    // The C++ runtime keeps exception state per thread, not per stack. Switching inside a catch
    // block would mix it with that of other fibers, so it must equal what the manager holds.
    if (state != State::AwaitingImmediate) {
      TAVRIN_CHECK(fiberManager_.currentException_ == current_exception());
      TAVRIN_CHECK(fiberManager_.numUncaughtExceptions_ == uncaught_exceptions());
    }
    if (measuresTime_) runningTime_ += Clock::now() - startTime_;
    state_ = state;
    parkedStep_ = &step;
    noteStackPosition();
    switchOut();
    if (measuresTime_) startTime_ = Clock::now();
    state_ = State::Running;
  };
  if (auto* runner = fiberManager_.switchRunner_) {
    runner->run([&suspend] { suspend(); });
  } else {
    suspend();
  }
}

void Fiber::resume() {
  // Set before queueing, because from then on the loop may run the fiber and change the state
  // itself.
  state_ = State::Ready;
  if (fiberManager_.driver_->isLoopThread()) {
    fiberManager_.enqueueReady(*this);
  } else {
    fiberManager_.enqueueRemoteReady(*this);
  }
}

std::optional<std::chrono::nanoseconds> Fiber::runningTime() const {
  if (!measuresTime_) return std::nullopt;
  // Off the loop thread only finished stretches count. With 5 ms finished and 2 ms into the
  // current one, the loop thread gets 7 ms and others get 5 ms.
  const bool runsHere = state_ == State::Running && fiberManager_.driver_->isLoopThread();
  return runningTime_ + (runsHere ? Clock::now() - startTime_ : std::chrono::nanoseconds(0));
}

}  // namespace tavrin::fibers
