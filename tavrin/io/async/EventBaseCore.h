#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <unordered_map>
#include <unordered_set>

#include "tavrin/io/async/EventBase.h"
#include "tavrin/io/async/EventBaseAtomicNotificationQueue.h"
#include "tavrin/io/async/VirtualEventBase.h"

// The inside of EventBase, for its own sources.

namespace tavrin {

// The list outlives its base when another thread still waits in cancel().
struct EventBase::OnDestructionCallback::List : std::enable_shared_from_this<List> {
  // Any thread.
  void add(OnDestructionCallback& callback);
  void add(Function<void()> function);
  // True when there was one. Callbacks added meanwhile run too.
  bool runAll();
  bool empty();

  std::mutex mutex;
  std::condition_variable ended;
  detail::IntrusiveList<OnDestructionCallback, OnDestructionCallback> callbacks;
  OnDestructionCallback* running = nullptr;
  std::thread::id runner;
};

struct EventBase::Core {
  using CallbackList = detail::IntrusiveList<LoopCallback, LoopCallback>;
  using DestructionList = OnDestructionCallback::List;
  using TimePoint = std::chrono::steady_clock::time_point;

  // Values of loopThread beside a thread's id.
  static constexpr int64_t kNotDriven = -1;
  static constexpr int64_t kSuspended = -2;  // not driven, in the middle of a loop

  // Answers of a backend's loop, and of runLoopBody() below.
  enum BackendResult { kEventsRan = 0, kNoEvents = 1, kBackendPending = 2 };
  enum LoopResult { kEnded = 0, kFailed = 1, kPending = 2 };

  struct LoopModes {
    bool skipKeepAlive = false;
    bool allowSuspend = false;
  };

  class ThreadIds : public WorkerProvider {
   public:
    explicit ThreadIds(Core& core) : core_(core) {}
    IdsWithKeepAlive collectLoopThreadIds() override;
    // Once nobody uses the id of the loop's thread.
    void releaseThread(int64_t next);

   private:
    class Guard;
    Core& core_;
    std::mutex mutex_;
    std::condition_variable unused_;
    size_t guards_ = 0;
  };

  Core(EventBase& owner, Settings settings);

  void beginDriving();
  void endDriving();
  bool drive(int flags, LoopModes modes);
  LoopResult runLoopBody(int flags, LoopModes modes);
  int runEvents(int flags, LoopModes modes);
  bool timeToPoll();
  bool mayRunOutOfEvents(LoopModes modes) const;
  static LoopResult outcomeOf(int backendResult);
  void dropOwnKeepAlive() { keepAlives.fetch_sub(1, std::memory_order_acq_rel); }

  bool runPendingLoopCallbacks();
  void runEachPass(CallbackList& list);
  void runCallbackList(CallbackList& list, TimePoint deadline);
  bool runQueued(AtomicNotificationQueue::Task& task) noexcept;
  TimePoint sliceEnd() const;

  // For the destructor. Each answers whether there was anything.
  bool runLeftovers();
  bool destroyLocals();
  void eraseLocal(uint64_t key);

  EventBase& base;
  const std::chrono::milliseconds wheelTickInterval;
  const std::chrono::milliseconds loopTimeSlice;
  const std::unique_ptr<EventBaseBackendBase> backend;
  EventBaseLoopTimes times;
  std::string name;

  std::atomic<int64_t> loopThread{kNotDriven};
  std::atomic<bool> strictLoopThread{false};
  std::atomic<bool> stopRequested{false};
  // Those of the base's own view are among them.
  std::atomic<int64_t> keepAlives{0};
  std::atomic<VirtualEventBase*> virtualBase{nullptr};  // owned
  std::mutex virtualBaseCreation;
  ThreadIds threadIds{*this};
  const std::shared_ptr<DestructionList> preDestructionCallbacks = std::make_shared<DestructionList>();
  const std::shared_ptr<DestructionList> destructionCallbacks = std::make_shared<DestructionList>();

  // The loop thread's.
  bool insideLoop = false;  // also while suspended
  CallbackList loopCallbacks;
  CallbackList beforeLoopCallbacks;
  CallbackList afterLoopCallbacks;
  CallbackList* currentPass = nullptr;  // the loop callbacks being run
  TimePoint lastPoll;
  TimePoint queueDeadline;
  uint64_t queueDeadlinePass = 0;
  HHWheelTimer::UniquePtr wheel;
  std::unordered_map<uint64_t, std::unique_ptr<void, void (*)(void*)>> locals;
  std::unordered_set<EventBaseLocalBase*> localOwners;  // guarded by EventBaseLocalBase's lock

  EventBaseAtomicNotificationQueue queue;
};

}  // namespace tavrin
