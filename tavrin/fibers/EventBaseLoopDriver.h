#pragma once

#include <memory>

#include "tavrin/fibers/EventLoopDriver.h"
#include "tavrin/fibers/FiberManager.h"
#include "tavrin/io/async/EventBase.h"

namespace tavrin::fibers {

// Runs fibers on an event base's thread, between its other events:
//
//   FiberManager fibers(std::make_shared<EventBaseLoopDriver>(eventBase));
//
// The manager must be destroyed before the event base.
class EventBaseLoopDriver final : public EventLoopDriver,
                                  public std::enable_shared_from_this<EventBaseLoopDriver>,
                                  private EventBase::LoopCallback {
 public:
  explicit EventBaseLoopDriver(EventBase& eventBase) : eventBase_(eventBase) {}

  void attachManager(FiberManager* manager) override;
  void scheduleRun() override;
  void scheduleRunThreadSafe() override;
  HHWheelTimer* wheelTimer() override { return &eventBase_.timer(); }
  bool isLoopThread() const override { return eventBase_.inRunningEventBaseThread(); }
  Executor::KeepAlive keepLoop() override { return Executor::KeepAlive(eventBase_); }

 private:
  void invoke() override;

  EventBase& eventBase_;
  FiberManager* manager_ = nullptr;
};

// Whether the caller runs on a fiber of the loop that drives the base, where it may wait for what the base does. The
// base may be null.
inline bool onFiberOf(const EventBase* eventBase) {
  return onFiber() && eventBase && eventBase->inRunningEventBaseThread();
}

}  // namespace tavrin::fibers
