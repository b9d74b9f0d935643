/*
 * Arms one-shot timers through a manager and runs their handlers when the event fires. A timer
 * must be attached before it is scheduled, because scheduling goes straight through the manager
 * pointer. On expiry a static callback finds the timer through its argument, restores the request
 * context stored at scheduling and calls the virtual handler. Delayed functions take the same
 * path: each gets a timer on the heap, owned by the manager's list until it fires or is cleared.
 */
#include "tavrin/io/async/AsyncTimeout.h"

#include <cerrno>

#include "tavrin/Exceptions.h"
#include "tavrin/io/async/EventBase.h"
#include "tavrin/logging/Log.h"

namespace tavrin {

// Functions of runAfterDelay(), each with a timer of its own. They delete themselves.
class TimeoutManager::CobTimeout : public AsyncTimeout, public detail::ListHook<CobTimeout> {
 public:
  CobTimeout(TimeoutManager* manager, Function<void()> function, TimeoutKind kind)
      : AsyncTimeout(manager, kind), function_(std::move(function)) {}

  void timeoutExpired() noexcept override {
    // The function may clear the others, or end the manager as it goes.
    const std::unique_ptr<CobTimeout> self(this);
    // Off the list first, so that clearing the list from within the function can't delete this
    // object a second time.
    unlink();
    try {
      function_();
    } catch (const std::exception& exception) {
      TAVRIN_LOG(ERROR) << "TimeoutManager::runAfterDelay() callback threw "
                        << readableTypeName(typeid(exception).name()) << " exception: " << exception.what();
    } catch (...) {
      TAVRIN_LOG(ERROR) << "TimeoutManager::runAfterDelay() callback threw non-exception type";
    }
  }

 private:
  Function<void()> function_;
};

struct TimeoutManager::CobTimeouts : detail::IntrusiveList<CobTimeout, CobTimeout> {};

TimeoutManager::TimeoutManager() : cobTimeouts_(std::make_unique<CobTimeouts>()) {}

TimeoutManager::~TimeoutManager() { clearCobTimeouts(); }

bool TimeoutManager::scheduleTimeoutMicros(AsyncTimeout* timeout, std::chrono::microseconds delay) {
  // Rounds up so that the timer isn't early: 1500us becomes 2ms.
  return scheduleTimeout(timeout, std::chrono::ceil<std::chrono::milliseconds>(delay));
}

void TimeoutManager::runAfterDelay(Function<void()> function, uint32_t milliseconds, TimeoutKind kind) {
  if (!tryRunAfterDelay(std::move(function), milliseconds, kind)) {
    throwSystemErrorFromErrno("error in TimeoutManager::runAfterDelay(), failed to schedule timeout");
  }
}

bool TimeoutManager::tryRunAfterDelay(Function<void()> function, uint32_t milliseconds, TimeoutKind kind) {
  auto timeout = std::make_unique<CobTimeout>(this, std::move(function), kind);
  if (!timeout->scheduleTimeout(milliseconds)) return false;
  // Only an armed timer joins the list, which owns it from here. After a failure the unique_ptr
  // has freed it.
  cobTimeouts_->push_back(*timeout.release());
  return true;
}

// Deleting a timer also cancels it, through its base destructor. A function that is running has
// already left the list and is spared.
void TimeoutManager::clearCobTimeouts() {
  while (CobTimeout* timeout = cobTimeouts_->pop_front()) delete timeout;
}

// With -1 for the descriptor, only time can trigger the event.
AsyncTimeout::AsyncTimeout() { event_.setEvent(-1, EV_TIMEOUT, &eventCallback, this); }

AsyncTimeout::AsyncTimeout(TimeoutManager* manager, TimeoutKind kind) : AsyncTimeout() {
  if (manager) attachToManager(manager, kind);
}

AsyncTimeout::AsyncTimeout(EventBase* base, TimeoutKind kind)
    : AsyncTimeout(static_cast<TimeoutManager*>(base), kind) {}

AsyncTimeout::~AsyncTimeout() { cancelTimeout(); }

bool AsyncTimeout::scheduleTimeout(std::chrono::milliseconds delay, std::shared_ptr<RequestContext> context) {
  // Replaces the old context even if the scheduling then fails.
  context_ = std::move(context);
  return timeoutManager_->scheduleTimeout(this, delay);
}

bool AsyncTimeout::scheduleTimeoutMicros(std::chrono::microseconds delay, std::shared_ptr<RequestContext> context) {
  context_ = std::move(context);
  return timeoutManager_->scheduleTimeoutMicros(this, delay);
}

void AsyncTimeout::cancelTimeout() {
  if (!isScheduled()) return;
  timeoutManager_->cancelTimeout(this);
  context_.reset();
}

bool AsyncTimeout::isScheduled() const { return event_.isRegistered(); }

void AsyncTimeout::attachToManager(TimeoutManager* manager, TimeoutKind kind) {
  timeoutManager_ = manager;
  manager->bindTimeout(this, kind);
}

void AsyncTimeout::attachEventBase(EventBase* base, TimeoutKind kind) { attachToManager(base, kind); }

void AsyncTimeout::detachEventBase() {
  // Going on would leave the event registered with a manager that this timer no longer points to.
  if (isScheduled()) TAVRIN_LOG(FATAL) << "detachEventBase() called on scheduled timeout; aborting";
  if (TimeoutManager* manager = std::exchange(timeoutManager_, nullptr)) manager->unbindTimeout(this);
}

void AsyncTimeout::eventCallback(evutil_socket_t, short, void* argument) {
  auto* timeout = static_cast<AsyncTimeout*>(argument);
  timeout->event_.endWaitIfInternal();
  timeout->timeoutManager_->bumpHandlingTime();
  // The timeout may be gone when this returns.
  RequestContextScope scope(timeout->context_);
  // The context stays stored after firing, until the timer is scheduled again or destroyed.
  timeout->timeoutExpired();
}

}  // namespace tavrin
