/*
 * Builds a base from its settings, takes in work for its loop and runs down what is left when it
 * is destroyed. The constructors all end in the one that takes Settings, which makes Core and then
 * starts the queue. Functions from foreign threads go through that queue, while the driving thread
 * can append straight to the unlocked callback list; the atomic loopThread tells the two apart.
 * Destruction callbacks sit in lists with a mutex of their own, and each registered callback
 * shares ownership of its list, so cancelling still works after the base is gone.
 */
#include "tavrin/io/async/EventBase.h"

#include <cerrno>
#include <stdexcept>

#include "tavrin/Exceptions.h"
#include "tavrin/ScopeGuard.h"
#include "tavrin/String.h"
#include "tavrin/io/async/EventBaseCore.h"
#include "tavrin/logging/Log.h"
#include "tavrin/portability/Clock.h"
#include "tavrin/portability/ThreadId.h"
#include "tavrin/synchronization/Baton.h"
#include "tavrin/system/ThreadName.h"

namespace tavrin {

namespace {

EventBase::Settings settingsMeasuring(bool measureLoopTime) {
  EventBase::Settings settings;
  settings.noTimeMeasurement = !measureLoopTime;
  return settings;
}

EventBase::Settings settingsOver(event_base* base, bool measureLoopTime) {
  if (!base) {
    TAVRIN_LOG(ERROR) << "EventBase(): Pass nullptr as event base.";
    throw std::invalid_argument("EventBase(): event base cannot be nullptr");
  }
  EventBase::Settings settings = settingsMeasuring(measureLoopTime);
  // Only captures the pointer; the backend is made from it later, while Core is constructed.
  settings.makeBackend = [base] { return std::make_unique<EventBaseBackend>(base); };
  return settings;
}

EventBase::Settings settingsWithTick(std::chrono::milliseconds interval) {
  EventBase::Settings settings;
  settings.wheelTickInterval = interval;
  return settings;
}

// Owns itself: it must come from new and is gone after its one invoke(), so nobody may keep a
// pointer to it past that call.
class FunctionLoopCallback : public EventBase::LoopCallback {
 public:
  explicit FunctionLoopCallback(Function<void()> function) : function_(std::move(function)) {}
  void invoke() noexcept override {
    function_();
    delete this;
  }

 private:
  Function<void()> function_;
};

class FunctionOnDestructionCallback : public EventBase::OnDestructionCallback {
 public:
  explicit FunctionOnDestructionCallback(Function<void()> function) : function_(std::move(function)) {}
  void onBaseDestroyed() noexcept override {
    function_();
    delete this;
  }

 private:
  Function<void()> function_;
};

// An empty factory means the default libevent backend. A factory that returns null is refused
// here, because the rest of the class uses the backend without a null check.
std::unique_ptr<EventBaseBackendBase> makeBackend(EventBase::Settings& settings) {
  if (!settings.makeBackend) return std::make_unique<EventBaseBackend>();
  auto backend = settings.makeBackend();
  if (!backend) throw std::runtime_error("EventBase: the settings made no backend");
  return backend;
}

}  // namespace

EventBase::Core::Core(EventBase& owner, Settings settings)
    : base(owner),
      wheelTickInterval(settings.wheelTickInterval),
      loopTimeSlice(settings.loopTimeSlice),
      backend(makeBackend(settings)),
      times(&owner, !settings.noTimeMeasurement),
      queue(owner, [this](AtomicNotificationQueue::Task& task) { return runQueued(task); }) {}

EventBase::EventBase(Settings settings) : core_(std::make_unique<Core>(*this, std::move(settings))) {
  // The queue asks the base for its libevent base, which is reached through core_. That pointer is
  // not set until Core's constructor has returned, so the start cannot move in there.
  core_->queue.start();
}

EventBase::EventBase(std::chrono::milliseconds wheelTickInterval) : EventBase(settingsWithTick(wheelTickInterval)) {}

EventBase::EventBase(bool measureLoopTime) : EventBase(settingsMeasuring(measureLoopTime)) {}

EventBase::EventBase(event_base* base, bool measureLoopTime) : EventBase(settingsOver(base, measureLoopTime)) {}

// Whatever runs here may hand over more work, take keep-alives and store locals, so all of it is looked through again
// until nothing is left. Only timers end at a fixed point: what is scheduled after they were cancelled may never run.
EventBase::~EventBase() {
  if (loopThreadOsId() != 0) TAVRIN_LOG(FATAL) << "EventBase " << this << " destroyed while a thread drives it";
  // With no loop running, the destroying thread must count as the loop thread again, or
  // checkInLoopThread() would abort in the callbacks run below.
  core_->strictLoopThread = false;
  core_->preDestructionCallbacks->runAll();
  if (VirtualEventBase* view = tryVirtualEventBase()) view->endWhenReleased();
  while (keepAliveCount() > 0) runLoopOnce();
  core_->destructionCallbacks->runAll();
  if (core_->wheel) core_->wheel->cancelAllTimeouts();
  // Destroying locals can queue new work, and that work can store new locals. The outer loop
  // therefore ends only after a round in which destroyLocals() found nothing.
  do {
    while (core_->runLeftovers()) {
    }
  } while (core_->destroyLocals());
  // Has to come after the rounds above, since runLeftovers() looks at the view each time.
  delete core_->virtualBase.load();
  TAVRIN_VLOG(5) << "EventBase(): Destroyed.";
}

// What may hold the base goes first. The last keep-alive is released on this thread, in the loop or by the queue: a
// base that nobody holds here is one that no other thread has touched since the last look.
bool EventBase::Core::runLeftovers() {
  base.clearCobTimeouts();
  VirtualEventBase* view = base.tryVirtualEventBase();
  if (view) view->clearCobTimeouts();
  bool ran = wheel && wheel->dropAllTimeouts() > 0;
  // The |= still calls its right side when ran is already true, so one round serves every source
  // instead of stopping at the first that had work.
  ran |= preDestructionCallbacks->runAll();
  ran |= destructionCallbacks->runAll();
  // The view's callbacks may hold the base, too.
  if (view && !view->destructionCallbacks_->empty()) view->endWhenReleased();
  if (base.keepAliveCount() > 0) {
    base.runLoopOnce();
    // Reports work even if the pass did nothing, so that the caller starts over and checks the
    // keep-alives again before the queue is drained for good.
    return true;
  }
  ran |= runPendingLoopCallbacks();
  while (queue.runBatch()) ran = true;
  return ran;
}

// Threads

bool EventBase::isRunning() const { return core_->loopThread.load(std::memory_order_acquire) != Core::kNotDriven; }

// On a base that is not driven, every thread gets true unless strict mode is on. Code that needs
// the thread really driving the loop must ask inRunningEventBaseThread() instead.
bool EventBase::isInLoopThread() const {
  const int64_t thread = core_->loopThread.load(std::memory_order_acquire);
  if (thread == Core::kNotDriven) return !core_->strictLoopThread.load(std::memory_order_relaxed);
  return thread == static_cast<int64_t>(currentOsThreadId());
}

bool EventBase::inRunningEventBaseThread() const {
  return core_->loopThread.load(std::memory_order_relaxed) == static_cast<int64_t>(currentOsThreadId());
}

void EventBase::checkInLoopThread() const {
  if (isInLoopThread()) [[likely]]
    return;
  const int64_t thread = core_->loopThread;
  TAVRIN_LOG(FATAL) << "Check failed: evbTid == curTid (" << thread << " vs. " << currentOsThreadId()
                    << ") This logic must be executed in the event base thread. Event base thread name: \""
                    << getThreadName(thread).value_or("") << "\", current thread name: \""
                    << getCurrentThreadName().value_or("") << "\"";
}

void EventBase::enableStrictLoopThread() {
  if (isRunning()) TAVRIN_LOG(FATAL) << "Check failed: !isRunning() ";
  core_->strictLoopThread = true;
}

// Spins without a time limit, so some other thread must be about to drive the loop.
void EventBase::spinUntilRunning() const {
  while (!isRunning()) std::this_thread::yield();
}

uint64_t EventBase::loopThreadOsId() const {
  const int64_t thread = core_->loopThread.load(std::memory_order_acquire);
  // Values below zero are states and not thread ids; callers see them as 0.
  return thread > 0 ? thread : 0;
}

// Keeps the driving thread from leaving the loop while somebody uses its id. The constructor
// counts without locking because collectLoopThreadIds() already holds the mutex; the destructor
// runs at the holder's convenience and locks for itself.
class EventBase::Core::ThreadIds::Guard : public WorkerProvider::KeepAlive {
 public:
  explicit Guard(ThreadIds& ids) : ids_(ids) { ++ids_.guards_; }
  ~Guard() override {
    std::lock_guard lock(ids_.mutex_);
    if (--ids_.guards_ == 0) ids_.unused_.notify_all();
  }

 private:
  ThreadIds& ids_;
};

WorkerProvider::IdsWithKeepAlive EventBase::Core::ThreadIds::collectLoopThreadIds() {
  std::lock_guard lock(mutex_);
  const int64_t thread = core_.loopThread.load(std::memory_order_relaxed);
  if (thread < 0) return {};
  return {std::make_unique<Guard>(*this), {static_cast<pid_t>(thread)}};
}

// Waits until every id handed out has been given back. The store happens under the same mutex, so
// a collector either gets its guard before the wait ends or sees the new value, never the old id
// without protection. A thread that still holds a guard itself would wait here forever.
void EventBase::Core::ThreadIds::releaseThread(int64_t next) {
  std::unique_lock lock(mutex_);
  unused_.wait(lock, [this] { return guards_ == 0; });
  core_.loopThread.store(next, std::memory_order_release);
}

WorkerProvider* EventBase::threadIdCollector() { return &core_->threadIds; }

// Functions from anywhere

void EventBase::runInLoopThread(Function<void()> function) {
  if (!function) return;
  // Not isInLoopThread(): that is true for any thread while no loop runs, and several threads
  // could then change the unlocked callback list at once.
  if (inRunningEventBaseThread()) {
    queueLoopFunction(std::move(function));
  } else {
    core_->queue.push(std::move(function));
  }
}

void EventBase::runInLoopThreadAlwaysQueued(Function<void()> function) {
  if (!function) {
    TAVRIN_LOG(ERROR) << "EventBase " << this << ": Scheduling nullptr callbacks is not allowed";
    return;
  }
  core_->queue.push(std::move(function));
}

void EventBase::runInLoopThreadAndWait(Function<void()> function) {
  // The function could only run after this call returned to the loop, so waiting here would never
  // end.
  if (inRunningEventBaseThread()) {
    TAVRIN_LOG(ERROR) << "EventBase " << this << ": Waiting in the event loop is not allowed";
    throw std::logic_error("EventBase: waiting in the event loop is not allowed");
  }
  // Its end releases the caller, whether the function ran or was dropped with the base.
  struct Call {
    Function<void()> function;
    bool& ran;
    Baton& ended;
    ~Call() {
      // The function goes before the post, since its captures may refer to the caller's stack,
      // which can unwind as soon as the caller wakes. For the same reason nothing may follow the
      // post: the baton lives on that stack too.
      function = nullptr;
      ended.post();
    }
  };
  bool ran = false;
  Baton ended;
  runInLoopThread([call = std::unique_ptr<Call>(new Call{std::move(function), ran, ended})]() mutable {
    call->function();
    // A plain bool is enough, as it is written before the post and read after the wait.
    call->ran = true;
    // Releases the caller now and not whenever the queue or the callback gets round to destroying
    // this lambda.
    call.reset();
  });
  ended.wait();
  if (!ran) throw std::runtime_error("EventBase: destroyed before it ran the function that was waited for");
}

void EventBase::runHereOrInLoopThread(Function<void()> function) {
  // While no loop runs and strict mode is off, this is true everywhere, so the function then runs
  // on the calling thread.
  if (isInLoopThread()) {
    function();
  } else {
    runInLoopThreadAlwaysQueued(std::move(function));
  }
}

void EventBase::runHereOrInLoopThreadAndWait(Function<void()> function) {
  if (isInLoopThread()) {
    function();
  } else {
    runInLoopThreadAndWait(std::move(function));
  }
}

size_t EventBase::notificationQueueSize() const { return core_->queue.size(); }

void EventBase::setQueueBatchLimit(uint32_t limit) { core_->queue.setBatchLimit(limit); }

// Loop callbacks

void EventBase::queueLoopCallback(LoopCallback* callback, bool sameIteration, std::shared_ptr<RequestContext> context) {
  // A callback is in one list at a time, so queueing it again moves it to the end. Outside a pass
  // currentPass is null, and sameIteration then makes no difference.
  callback->unlink();
  callback->context_ = std::move(context);
  (sameIteration && core_->currentPass ? *core_->currentPass : core_->loopCallbacks).push_back(*callback);
}

void EventBase::queueLoopFunction(Function<void()> function, bool sameIteration) {
  queueLoopCallback(new FunctionLoopCallback(std::move(function)), sameIteration);
}

void EventBase::queueBeforeLoopCallback(LoopCallback* callback) {
  // Also drops a context left from an earlier queueLoopCallback(), as none is stored for this
  // list.
  callback->unqueue();
  core_->beforeLoopCallbacks.push_back(*callback);
}

void EventBase::queueAfterLoopCallback(LoopCallback* callback) {
  callback->unqueue();
  core_->afterLoopCallbacks.push_back(*callback);
}

size_t EventBase::loopCallbackCount() const { return core_->loopCallbacks.size(); }

// Destruction callbacks

bool EventBase::OnDestructionCallback::List::runAll() {
  std::unique_lock lock(mutex);
  bool ran = false;
  while (OnDestructionCallback* callback = callbacks.pop_front()) {
    // Taking the callback off the list and marking it as running happen under one lock, so
    // cancel() finds it linked, running or finished, with no gap between. The lock is released for
    // the call itself, which lets the callback register or cancel others; what it adds to this
    // list runs in the same loop.
    running = callback;
    runner = std::this_thread::get_id();
    lock.unlock();
    callback->onBaseDestroyed();
    lock.lock();
    // The callback may have deleted itself by now, so only the list's own fields are touched.
    running = nullptr;
    ended.notify_all();
    ran = true;
  }
  return ran;
}

bool EventBase::OnDestructionCallback::List::empty() {
  std::lock_guard lock(mutex);
  return callbacks.empty();
}

EventBase::OnDestructionCallback::~OnDestructionCallback() {
  // Null means it was never registered. Otherwise the shared list is still there to lock, even if
  // the base is gone.
  if (!list_) return;
  std::lock_guard lock(list_->mutex);
  if (isLinked()) TAVRIN_LOG(FATAL) << "OnDestructionCallback must be canceled if needed prior to destruction";
}

bool EventBase::OnDestructionCallback::cancel() {
  if (!list_) return false;
  std::unique_lock lock(list_->mutex);
  if (isLinked()) {
    unlink();
    return true;
  }
  // Waiting for a run on another thread means the caller may free the object once this returns. On
  // the runner's own thread the wait would block the very call it waits for, so it is skipped.
  if (list_->running == this && list_->runner != std::this_thread::get_id()) {
    list_->ended.wait(lock, [this] { return list_->running != this; });
  }
  return false;
}

void EventBase::OnDestructionCallback::List::add(OnDestructionCallback& callback) {
  // Takes it off any list it was on. This must precede the lock below: cancel() may lock the same
  // mutex, which is not recursive.
  callback.cancel();
  callback.list_ = shared_from_this();
  std::lock_guard lock(mutex);
  callbacks.push_back(callback);
}

void EventBase::OnDestructionCallback::List::add(Function<void()> function) {
  add(*new FunctionOnDestructionCallback(std::move(function)));
}

void EventBase::registerDestructionCallback(OnDestructionCallback& callback) {
  core_->destructionCallbacks->add(callback);
}

void EventBase::registerDestructionCallback(Function<void()> function) {
  core_->destructionCallbacks->add(std::move(function));
}

void EventBase::registerPreDestructionCallback(OnDestructionCallback& callback) {
  core_->preDestructionCallbacks->add(callback);
}

void EventBase::registerPreDestructionCallback(Function<void()> function) {
  core_->preDestructionCallbacks->add(std::move(function));
}

// Names and parts

void EventBase::setName(const std::string& name) {
  core_->name = name;
  // Renames only a thread that is driving the loop at this moment; otherwise the name is just
  // stored.
  if (uint64_t thread = loopThreadOsId()) setThreadName(thread, name);
}

const std::string& EventBase::name() const { return core_->name; }

event_base* EventBase::libeventBase() const { return core_->backend->libeventBase(); }

const char* EventBase::libeventVersion() { return event_get_version(); }

const char* EventBase::libeventMethod() const {
  event_base* base = libeventBase();
  // A backend without a libevent base yields an empty string, not null.
  return base ? event_base_get_method(base) : "";
}

EventBaseBackendBase* EventBase::backend() const { return core_->backend.get(); }

VirtualEventBase& EventBase::virtualEventBase() {
  if (VirtualEventBase* existing = tryVirtualEventBase()) return *existing;
  std::lock_guard lock(core_->virtualBaseCreation);
  // Looked up again under the lock, because another thread may have made the view since the first
  // look. It gets an empty keep-alive, as the base's destructor waits for real ones to go before
  // it deletes the view.
  if (!tryVirtualEventBase()) core_->virtualBase = new VirtualEventBase(*this, Executor::KeepAlive());
  return *tryVirtualEventBase();
}

VirtualEventBase* EventBase::tryVirtualEventBase() const { return core_->virtualBase.load(std::memory_order_acquire); }

EventBaseLoopTimes& EventBase::loopTimes() const { return core_->times; }

// Timers

HHWheelTimer& EventBase::timer() {
  if (!core_->wheel) core_->wheel = HHWheelTimer::newTimer(this, core_->wheelTickInterval);
  return *core_->wheel;
}

void EventBase::scheduleAt(Function<void()> function, TimePoint when) {
  const TimePoint now = currentTime();
  // A time already past becomes a delay of zero. Rounding up keeps the function from being
  // scheduled early: 1.2 ms left becomes 2 ms, where truncation would give 1 ms.
  const auto delay = when > now ? when - now : TimePoint::duration::zero();
  timer().scheduleTimeoutFn(std::move(function), std::chrono::ceil<std::chrono::milliseconds>(delay));
}

EventBase::TimePoint EventBase::currentTime() { return steadyNow(); }

void EventBase::bindTimeout(AsyncTimeout* timeout, TimeoutKind kind) {
  timeout->event().setInternal(false);
  timeout->event().setEventBase(this);
  timeout->event().setInternal(kind == TimeoutKind::INTERNAL);
}

void EventBase::unbindTimeout(AsyncTimeout* timeout) {
  // The event has to be off its base first, as libevent does not let a pending event change bases.
  cancelTimeout(timeout);
  timeout->event().bindEventBase(nullptr);
}

bool EventBase::scheduleTimeout(AsyncTimeout* timeout, std::chrono::milliseconds delay) {
  // Splits milliseconds into seconds and microseconds: 1500 becomes 1 s and 500 * 1000 = 500000
  // us.
  const timeval when{.tv_sec = delay.count() / 1000, .tv_usec = delay.count() % 1000 * 1000};
  if (timeout->event().add(&when) >= 0) return true;
  TAVRIN_LOG(ERROR) << "EventBase: failed to schedule timeout: " << errnoDescription(errno);
  return false;
}

void EventBase::cancelTimeout(AsyncTimeout* timeout) {
  // Does nothing for a timeout that is not scheduled, so cancelling twice is harmless.
  if (timeout->event().isRegistered()) timeout->event().remove();
}

void EventBase::bumpHandlingTime() { core_->times.bumpHandlingTime(); }

}  // namespace tavrin
