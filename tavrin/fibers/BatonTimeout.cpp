/*
 * Lets a handler end a wait by settling the baton as timed out, while a request to schedule that
 * handler with a positive delay is refused with std::logic_error.
 */
#include <stdexcept>

#include "tavrin/Exceptions.h"
#include "tavrin/fibers/Baton.h"
#include "tavrin/fibers/FiberManager.h"

namespace tavrin::fibers {

void Baton::wait(TimeoutHandler& timeout) {
  timeout.timedOut_ = false;
  timeout.timeoutFunction_ = [this, &timeout] { settle(kTimedOut, &timeout.timedOut_); };
  timeout.manager_ = FiberManager::getCurrentFiberManager();
  wait();
  timeout.cancelTimeout();
}

void Baton::TimeoutHandler::scheduleTimeout(std::chrono::milliseconds delay) {
  if (delay.count() <= 0) return;
  throwException<std::logic_error>("Baton::TimeoutHandler::scheduleTimeout works on a fiber only");
}

}  // namespace tavrin::fibers
