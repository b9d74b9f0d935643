#pragma once

#include <atomic>
#include <thread>

#include "tavrin/fibers/EventLoopDriver.h"
#include "tavrin/fibers/FiberManager.h"

namespace tavrin::fibers {

// For tests: the thread that made it drives the fibers by hand.
class ManualLoopDriver final : public EventLoopDriver {
 public:
  void attachManager(FiberManager* manager) override { manager_ = manager; }
  void scheduleRun() override { scheduleRunThreadSafe(); }
  void scheduleRunThreadSafe() override {
    ++requests;
    isDue_ = true;
  }
  HHWheelTimer* wheelTimer() override { return nullptr; }
  bool isLoopThread() const override { return std::this_thread::get_id() == thread_; }
  Executor::KeepAlive keepLoop() override { return {}; }

  // Until nothing is left that can run.
  void run() {
    while (isDue_.exchange(false)) manager_->runFibers();
  }

  std::atomic<int> requests{0};

 private:
  const std::thread::id thread_ = std::this_thread::get_id();
  std::atomic<bool> isDue_{false};
  FiberManager* manager_ = nullptr;
};

}  // namespace tavrin::fibers
