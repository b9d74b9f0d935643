/*
 * Brings runFibers() onto the event base's thread, as a queued loop callback or as a function
 * handed over from any thread.
 */
#include "tavrin/fibers/EventBaseLoopDriver.h"

namespace tavrin::fibers {

void EventBaseLoopDriver::attachManager(FiberManager* manager) {
  manager_ = manager;
  if (!manager) unqueue();
}

void EventBaseLoopDriver::scheduleRun() {
  if (!isQueued()) eventBase_.queueLoopCallback(this, false, nullptr);
}

void EventBaseLoopDriver::scheduleRunThreadSafe() {
  // Owns the driver until it has run; manager_ may be null by then, and invoke() does nothing.
  eventBase_.runInLoopThread([self = shared_from_this()] { self->invoke(); });
}

void EventBaseLoopDriver::invoke() {
  if (manager_) manager_->runFibers();
}

}  // namespace tavrin::fibers
