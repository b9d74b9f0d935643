#pragma once

#include "tavrin/Executor.h"
#include "tavrin/io/async/HHWheelTimer.h"

namespace tavrin::fibers {

class FiberManager;

// The loop that a fiber manager runs on: it calls FiberManager::runFibers() when it was asked to.
class EventLoopDriver {
 public:
  virtual ~EventLoopDriver() = default;

  // Null when the manager ends; the loop must not call it any more then.
  virtual void attachManager(FiberManager* manager) = 0;

  // Loop thread.
  virtual void scheduleRun() = 0;
  // Null where there is none: fibers can't wait with a deadline then.
  virtual HHWheelTimer* wheelTimer() = 0;

  // Any thread.
  virtual void scheduleRunThreadSafe() = 0;
  virtual bool isLoopThread() const = 0;
  // Keeps the loop from being destroyed while another thread talks to it.
  virtual Executor::KeepAlive keepLoop() = 0;
};

}  // namespace tavrin::fibers
