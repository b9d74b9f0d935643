#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <future>
#include <memory>

#include "tavrin/io/async/EventBase.h"

namespace tavrin {

// A view of an event base with a life of its own: it ends once nobody holds a keep-alive of it, while the base runs on.
// Timeouts and functions run on the base's thread. Who holds the view holds the base too.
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

  // Executor. A function that was added holds the view until it ran. Any thread.
  void add(Function<void()> function) override;
  bool keepAliveAcquire() noexcept override;
  void keepAliveRelease() noexcept override;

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
  friend class EventBase;

  // Without a keep-alive: the base's own view, which the base ends and destroys.
  VirtualEventBase(EventBase& base, Executor::KeepAlive keepAlive);
  // For the base's own view: drops the view's hold on itself, the first time, and holds the base until the view has
  // ended. Whoever holds the view after that makes it end once more.
  void endWhenReleased();
  void release() noexcept;
  void releaseHere() noexcept;
  void end() noexcept;

  EventBase& base_;
  Executor::KeepAlive baseKeepAlive_;
  std::atomic<int64_t> keepAlives_{1};  // one is the view's own, until destroy()
  const std::shared_ptr<EventBase::OnDestructionCallback::List> destructionCallbacks_;
  std::exception_ptr failure_;  // the loop thread's
  std::promise<void> ended_;
  bool destroyCalled_ = false;
  bool holdsItself_ = true;  // used for the base's own view only
};

}  // namespace tavrin
