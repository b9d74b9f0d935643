#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "tavrin/Executor.h"
#include "tavrin/Function.h"
#include "tavrin/detail/IntrusiveList.h"
#include "tavrin/io/async/AsyncTimeout.h"
#include "tavrin/io/async/EventBaseBackend.h"
#include "tavrin/io/async/EventBaseLoopTimes.h"
#include "tavrin/io/async/HHWheelTimer.h"
#include "tavrin/io/async/Request.h"

namespace tavrin {

class EventBaseLocalBase;
class VirtualEventBase;

// Runs events, timers and functions on the one thread that drives it. Functions may be handed to it from any thread;
// everything else belongs to the loop thread, or to any single thread while no loop runs. The functions must not throw.
class EventBase : public TimeoutManager,
                  public DrivableExecutor,
                  public IOExecutor,
                  public SequencedExecutor,
                  public ScheduledExecutor,
                  public GetThreadIdCollector {
 public:
  struct Settings {
    bool noTimeMeasurement = false;
    Function<std::unique_ptr<EventBaseBackendBase>()> makeBackend;  // empty: libevent
    std::chrono::milliseconds wheelTickInterval{10};
    std::chrono::milliseconds loopTimeSlice{0};  // budget of a pass for callbacks and functions; 0: none
  };

  // A function of an object that runs in the coming pass of the loop.
  class LoopCallback : public detail::ListHook<LoopCallback> {
   public:
    virtual ~LoopCallback() = default;
    virtual void invoke() = 0;
    void unqueue() {
      context_.reset();
      unlink();
    }
    bool isQueued() const { return isLinked(); }

   private:
    friend class EventBase;
    std::shared_ptr<RequestContext> context_;
  };

  // Told when the base is destroyed, on the destroying thread. Must be cancelled before it is destroyed, unless it ran;
  // in onBaseDestroyed() it may destroy itself.
  class OnDestructionCallback : public detail::ListHook<OnDestructionCallback> {
   public:
    OnDestructionCallback() = default;
    virtual ~OnDestructionCallback();
    virtual void onBaseDestroyed() noexcept = 0;
    // Any thread. True when it will not run. Waits for one that runs on another thread; then, and from inside it,
    // false.
    bool cancel();

   private:
    friend class EventBase;
    friend class VirtualEventBase;
    struct List;
    std::shared_ptr<List> list_;
  };

  // Sees everything that the loop runs. Loop thread. unlink() or its destruction ends that, but not inside these calls.
  class CallbackObserver : public detail::ListHook<CallbackObserver> {
   public:
    enum Kind { HANDLER = 0, LOOP_CALLBACK = 1, QUEUED_FUNCTION = 2 };

    virtual ~CallbackObserver() = default;
    // The id is the same in both calls, and may be that of something gone in the second.
    virtual void callbackStarting(const void* id, Kind kind) noexcept = 0;
    virtual void callbackStopped(const void* id, Kind kind) noexcept = 0;
  };

  EventBase() : EventBase(Settings()) {}
  explicit EventBase(Settings settings);
  explicit EventBase(std::chrono::milliseconds wheelTickInterval);
  explicit EventBase(bool measureLoopTime);
  // Takes over the libevent base.
  EventBase(event_base* base, bool measureLoopTime);
  // Runs what is still queued, and the loop until its keep-alives are gone: a function or callback that always queues
  // itself anew keeps it from ending. Not on a thread that drives it.
  ~EventBase() override;

  // Driving. Each answers true when the loop ended normally.
  bool runLoop();
  // Waits for an event unless told EVLOOP_NONBLOCK.
  bool runLoopOnce(int flags = 0);
  bool runLoopIgnoringKeepAlive();
  // Until terminateLoopSoon().
  void loopForever();
  // For backends that wait elsewhere: 2 when the loop is to be driven again once its backend is ready, 0 at its end, 1
  // after an error.
  int runLoopUntilSuspended();
  // For a loop of the caller's own: pollBegin() once, pollOnce() at will, pollEnd() once, on one thread.
  void pollBegin();
  bool pollOnce();
  void pollEnd();
  // Any thread. Asked for before the loop starts, it ends the next one at once.
  void terminateLoopSoon();

  // Any thread.
  bool isRunning() const;
  // Also true on every thread while no loop runs, unless enableStrictLoopThread() was called.
  bool isInLoopThread() const;
  bool inRunningEventBaseThread() const;
  void checkInLoopThread() const;
  void enableStrictLoopThread();
  void spinUntilRunning() const;

  // Any thread. Functions handed over by one foreign thread run in that order, each under the caller's context.
  // On the loop thread the function becomes a loop callback of the next pass.
  void runInLoopThread(Function<void()> function);
  // Also on the loop thread through the queue: after the callbacks of this pass.
  void runInLoopThreadAlwaysQueued(Function<void()> function);
  // Waits until it ran. Throws std::logic_error on the loop thread.
  void runInLoopThreadAndWait(Function<void()> function);
  // At once when on the loop thread.
  void runHereOrInLoopThread(Function<void()> function);
  void runHereOrInLoopThreadAndWait(Function<void()> function);

  // Loop thread. `sameIteration`: in this pass, when called from a callback of it.
  void queueLoopCallback(LoopCallback* callback, bool sameIteration = false,
                         std::shared_ptr<RequestContext> context = RequestContext::saveCurrent());
  void queueLoopFunction(Function<void()> function, bool sameIteration = false);
  void queueBeforeLoopCallback(LoopCallback* callback);
  void queueAfterLoopCallback(LoopCallback* callback);
  size_t loopCallbackCount() const;
  size_t notificationQueueSize() const;
  void setQueueBatchLimit(uint32_t limit);

  // Any thread. The callback stays the caller's; the function is kept here.
  void registerDestructionCallback(OnDestructionCallback& callback);
  void registerDestructionCallback(Function<void()> function);
  // These run first, while the loop still works.
  void registerPreDestructionCallback(OnDestructionCallback& callback);
  void registerPreDestructionCallback(Function<void()> function);

  // The base's wheel timer, made on first use. Loop thread.
  HHWheelTimer& timer();

  // The base's own view, made on first use. It ends in the base's destructor, once nobody holds it. The other form
  // answers null while there is none. Any thread.
  VirtualEventBase& virtualEventBase();
  VirtualEventBase* tryVirtualEventBase() const;

  // Of the base, and of the threads that drive it.
  void setName(const std::string& name);
  const std::string& name() const;
  event_base* libeventBase() const;
  static const char* libeventVersion();
  const char* libeventMethod() const;
  EventBaseBackendBase* backend() const;
  // The thread that drives the loop; 0: none.
  uint64_t loopThreadOsId() const;

  // Loop thread.
  void addCallbackObserver(CallbackObserver& observer) { callbackObservers_.push_back(observer); }
  void setLoadAvgMsec(std::chrono::milliseconds interval) { loopTimes().setLoadAvgMsec(interval); }
  void resetLoopTimeAverages(double value = 0) { loopTimes().reset(value); }
  bool nothingHandledYet() const { return loopTimes().nothingHandledYet(); }
  EventBaseLoopTimes& loopTimes() const;

  // Executor. Keep-alives hold the loop, and the destructor, until they are released.
  void add(Function<void()> function) override { runInLoopThread(std::move(function)); }
  bool keepAliveAcquire() noexcept override;
  void keepAliveRelease() noexcept override;
  int64_t keepAliveCount() const;
  void driveQueue() override;
  EventBase* getEventBase() override { return this; }
  void scheduleAt(Function<void()> function, TimePoint when) override;
  TimePoint currentTime() override;
  WorkerProvider* threadIdCollector() override;

  // TimeoutManager.
  void bindTimeout(AsyncTimeout* timeout, TimeoutKind kind) override;
  void unbindTimeout(AsyncTimeout* timeout) override;
  bool scheduleTimeout(AsyncTimeout* timeout, std::chrono::milliseconds delay) override;
  void cancelTimeout(AsyncTimeout* timeout) override;
  void bumpHandlingTime() override;
  bool isInManagerThread() override { return isInLoopThread(); }

 private:
  friend class EventBaseLocalBase;
  friend class EventHandler;
  struct Core;

  template <typename Run>
  void observed(const void* id, CallbackObserver::Kind kind, Run&& run) {
    if (callbackObservers_.empty()) [[likely]]
      return run();
    for (CallbackObserver& observer : callbackObservers_) observer.callbackStarting(id, kind);
    run();
    for (CallbackObserver& observer : callbackObservers_) observer.callbackStopped(id, kind);
  }

  detail::IntrusiveList<CallbackObserver, CallbackObserver> callbackObservers_;
  std::unique_ptr<Core> core_;
};

}  // namespace tavrin
