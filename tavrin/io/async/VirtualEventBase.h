#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <future>
#include <memory>

#include "tavrin/io/async/EventBase.h"

namespace tavrin {

// A view of an event base with a life of its own: it ends once nobody holds a keep-alive of it, while the base runs on.
// Timeouts and functions run on the base's thread.
class VirtualEventBase : public TimeoutManager, public SequencedExecutor {
 public:
  // Keeps the base until the view has ended.
  explicit VirtualEventBase(EventBase& base);
  // Ends it and waits for that, unless destroy() was called. Another thread must run the base then. What a destruction
  // callback threw ends the process.
  ~VirtualEventBase() override;

  // Once. Ready when all keep-alives are gone and the destruction callbacks have run; the object may go then. Has the
  // first exception that a function among them threw.
  std::future<void> destroy();

  EventBase& eventBase() const { return base_; }

  // Any thread. They run at the end, on the base's thread.
  void runOnDestruction(EventBase::OnDestructionCallback& callback);
  void runOnDestruction(Function<void()> function);

  // Executor. A function that was added holds the view until it ran.
  void add(Function<void()> function) override;
  bool keepAliveAcquire() noexcept override;
  void keepAliveRelease() noexcept override;
  // Nobody but the view itself holds a keep-alive.
  bool isIdle() const { return keepAlives_.load(std::memory_order_acquire) == 1; }

  // TimeoutManager: the base's.
  void bindTimeout(AsyncTimeout* timeout, TimeoutKind kind) override { base_.bindTimeout(timeout, kind); }
  void unbindTimeout(AsyncTimeout* timeout) override { base_.unbindTimeout(timeout); }
  bool scheduleTimeout(AsyncTimeout* timeout, std::chrono::milliseconds delay) override {
    return base_.scheduleTimeout(timeout, delay);
  }
  void cancelTimeout(AsyncTimeout* timeout) override { base_.cancelTimeout(timeout); }
  void bumpHandlingTime() override { base_.bumpHandlingTime(); }
  bool isInManagerThread() override { return base_.isInLoopThread(); }

 private:
  void end() noexcept;

  EventBase& base_;
  Executor::KeepAlive baseKeepAlive_{base_};
  std::atomic<int64_t> keepAlives_{1};  // one is the view's own, until destroy()
  const std::shared_ptr<EventBase::OnDestructionCallback::List> destructionCallbacks_;
  std::exception_ptr failure_;  // the loop thread's
  std::promise<void> ended_;
  bool destroyCalled_ = false;
};

}  // namespace tavrin
