#include <stdexcept>

#include "tavrin/Exceptions.h"
#include "tavrin/ScopeGuard.h"
#include "tavrin/io/async/EventBaseCore.h"
#include "tavrin/logging/Log.h"
#include "tavrin/portability/Clock.h"
#include "tavrin/portability/ThreadId.h"
#include "tavrin/system/ThreadName.h"

// How a thread drives an event base. One pass of the loop: before-loop callbacks, events (the functions that other
// threads handed over among them), loop callbacks, after-loop callbacks.

namespace tavrin {

bool EventBase::runLoop() { return core_->drive(0, {}); }

bool EventBase::runLoopOnce(int flags) { return core_->drive(flags | EVLOOP_ONCE, {}); }

bool EventBase::runLoopIgnoringKeepAlive() { return core_->drive(0, {.skipKeepAlive = true}); }

void EventBase::loopForever() {
  keepAliveAcquire();
  auto release = makeGuard([this] { core_->dropOwnKeepAlive(); });
  if (!core_->drive(0, {})) throwSystemErrorFromErrno("error in EventBase::loopForever()");
}

int EventBase::runLoopUntilSuspended() {
  core_->beginDriving();
  auto end = makeGuard([this] { core_->endDriving(); });
  return core_->runLoopBody(EVLOOP_NONBLOCK, {.allowSuspend = true});
}

void EventBase::pollBegin() { core_->beginDriving(); }

bool EventBase::pollOnce() { return core_->runLoopBody(EVLOOP_ONCE | EVLOOP_NONBLOCK, {}) == Core::kEnded; }

void EventBase::pollEnd() { core_->endDriving(); }

void EventBase::driveQueue() {
  keepAliveAcquire();
  auto release = makeGuard([this] { core_->dropOwnKeepAlive(); });
  runLoopOnce();
}

void EventBase::terminateLoopSoon() {
  if (core_->strictLoopThread) {
    TAVRIN_LOG(FATAL) << "Check failed: !strictLoopThread_ terminateLoopSoon() not allowed in strict loop thread mode";
  }
  TAVRIN_VLOG(5) << "EventBase(): Received terminateLoopSoon() command.";
  // The loop may end, and its owner destroy the base, as soon as the flag is set.
  KeepAlive keepAlive(this);
  core_->stopRequested.store(true, std::memory_order_release);
  core_->queue.push([] {});
}

bool EventBase::Core::drive(int flags, LoopModes modes) {
  beginDriving();
  auto end = makeGuard([this] { endDriving(); });
  return runLoopBody(flags, modes) == kEnded;
}

void EventBase::Core::beginDriving() {
  TAVRIN_VLOG(5) << "EventBase(): Starting loop.";
  const auto thread = static_cast<int64_t>(currentOsThreadId());
  int64_t previous = loopThread.load(std::memory_order_relaxed);
  if (previous >= 0 || !loopThread.compare_exchange_strong(previous, thread, std::memory_order_acq_rel)) {
    TAVRIN_LOG(FATAL) << "Check failed: expected == prevLoopTid (" << kNotDriven << " vs. " << previous
                      << ") Driving an EventBase (in thread " << thread
                      << ") while it is already being driven (in thread " << previous << ") is forbidden.";
  }
  if (!name.empty()) setCurrentThreadName(name);
}

void EventBase::Core::endDriving() { threadIds.releaseThread(insideLoop ? kSuspended : kNotDriven); }

EventBase::Core::LoopResult EventBase::Core::runLoopBody(int flags, LoopModes modes) {
  bool resumed = insideLoop;
  if (!resumed) times.beginLoop();
  insideLoop = true;
  auto leave = makeGuard([this] {
    insideLoop = false;
    stopRequested.store(false, std::memory_order_relaxed);
  });

  int result = kEventsRan;
  bool another = true;
  while (another && !stopRequested.load(std::memory_order_acquire)) {
    if (!std::exchange(resumed, false)) {
      times.beginPass();
      runEachPass(beforeLoopCallbacks);
    }

    result = runEvents(flags, modes);
    if (result == kBackendPending) {
      result = kEventsRan;
      if (modes.allowSuspend && loopCallbacks.empty() && !stopRequested.load(std::memory_order_acquire)) {
        leave.dismiss();
        return kPending;
      }
    }
    const bool ran = runPendingLoopCallbacks();
    another = ran || result == kEventsRan;
    runEachPass(afterLoopCallbacks);
    times.endPass(queue.size());
    if (flags & EVLOOP_ONCE) break;
  }

  return outcomeOf(result);
}

// Decides whether the loop may wait, whether the queue's next batch is due and whether there is nothing left to do.
// Only with an empty queue does it answer anything but kEventsRan or an error: from then on a new function wakes the
// backend.
int EventBase::Core::runEvents(int flags, LoopModes modes) {
  const bool queueEmpty = queue.armIfEmpty();
  const bool held = !queueEmpty || !mayRunOutOfEvents(modes);
  const bool mayWait = queueEmpty && held && loopCallbacks.empty() && !(flags & EVLOOP_NONBLOCK);

  int result = kEventsRan;
  if (queueEmpty || (flags & EVLOOP_ONCE) || timeToPoll()) {
    result = backend->runBackendLoop(mayWait ? EVLOOP_ONCE : EVLOOP_ONCE | EVLOOP_NONBLOCK);
  }
  if (queue.hasTasks()) {
    times.bumpHandlingTime();
    queue.runBatch();
    return result == kNoEvents || result == kBackendPending ? kEventsRan : result;
  }
  return !held && result == kEventsRan ? kNoEvents : result;
}

// While functions keep coming, their batches are short against the system calls of looking for events.
bool EventBase::Core::timeToPoll() {
  const TimePoint now = steadyNow();
  if (now - lastPoll < std::chrono::microseconds(50)) return false;
  lastPoll = now;
  return true;
}

EventBase::Core::LoopResult EventBase::Core::outcomeOf(int backendResult) {
  if (backendResult < 0) {
    TAVRIN_LOG(ERROR) << "EventBase: -- error in event loop, res = " << backendResult;
    return kFailed;
  }
  if (backendResult > kNoEvents) {
    TAVRIN_LOG(ERROR) << "EventBase: unknown event loop result = " << backendResult;
    return kFailed;
  }
  if (backendResult == kNoEvents) TAVRIN_VLOG(5) << "EventBase: ran out of events (exiting loop)!";
  TAVRIN_VLOG(5) << "EventBase(): Done with loop.";
  return kEnded;
}

// Keep-alives

bool EventBase::keepAliveAcquire() noexcept {
  core_->keepAlives.fetch_add(1, std::memory_order_relaxed);
  return true;
}

void EventBase::keepAliveRelease() noexcept {
  int64_t count = core_->keepAlives.load(std::memory_order_acquire);
  do {
    // The last one goes on the loop thread: a loop that only it held ends then, and the base may be destroyed.
    if (count == 1 && !inRunningEventBaseThread()) {
      core_->queue.push([core = core_.get()] { core->dropOwnKeepAlive(); });
      return;
    }
  } while (
      !core_->keepAlives.compare_exchange_weak(count, count - 1, std::memory_order_acq_rel, std::memory_order_acquire));
}

int64_t EventBase::keepAliveCount() const { return core_->keepAlives.load(std::memory_order_acquire); }

// The queue's own event keeps the loop waiting only while somebody holds the base.
bool EventBase::Core::mayRunOutOfEvents(LoopModes modes) const {
  if (!modes.skipKeepAlive && base.keepAliveCount() > 0) return false;
  event_base* events = backend->libeventBase();
  return events && event_base_get_num_events(events, EVENT_BASE_COUNT_ADDED) <= 1;
}

// Callbacks and functions

EventBase::Core::TimePoint EventBase::Core::sliceEnd() const {
  return loopTimeSlice.count() > 0 ? steadyNow() + loopTimeSlice : TimePoint::max();
}

bool EventBase::Core::runPendingLoopCallbacks() {
  times.bumpHandlingTime();
  if (loopCallbacks.empty()) return false;
  CallbackList callbacks(std::move(loopCallbacks));
  currentPass = &callbacks;
  // What a deadline or an exception left over comes first in the next pass.
  auto finish = makeGuard([&] {
    currentPass = nullptr;
    loopCallbacks.spliceFront(callbacks);
  });
  runCallbackList(callbacks, sliceEnd());
  return true;
}

void EventBase::Core::runEachPass(CallbackList& list) {
  if (list.empty()) return;
  CallbackList callbacks(std::move(list));
  auto finish = makeGuard([&] { list.spliceFront(callbacks); });
  runCallbackList(callbacks, TimePoint::max());
}

// At least one callback runs, whatever the deadline.
void EventBase::Core::runCallbackList(CallbackList& list, TimePoint deadline) {
  auto restore = makeGuard(
      [previous = RequestContext::saveCurrent()]() mutable { RequestContext::exchangeCurrent(std::move(previous)); });
  do {
    LoopCallback* callback = list.pop_front();
    RequestContext::exchangeCurrent(std::move(callback->context_));
    base.observed(callback, CallbackObserver::LOOP_CALLBACK, [callback] { callback->invoke(); });
  } while (!list.empty() && (deadline == TimePoint::max() || steadyNow() < deadline));
}

bool EventBase::Core::runQueued(AtomicNotificationQueue::Task& task) noexcept {
  if (loopTimeSlice.count() > 0 && queueDeadlinePass != times.pass()) {
    queueDeadlinePass = times.pass();
    queueDeadline = sliceEnd();
  }
  auto previous = RequestContext::exchangeCurrent(std::move(task.context));
  base.observed(&task, CallbackObserver::QUEUED_FUNCTION, [&task] { std::exchange(task.function, nullptr)(); });
  RequestContext::exchangeCurrent(std::move(previous));
  return loopTimeSlice.count() <= 0 || steadyNow() < queueDeadline;
}

}  // namespace tavrin
