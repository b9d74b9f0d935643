/*
 * Runs the threads behind all observers. Changes go into one queue, from which a single thread
 * collects batches, marks their cores for a forced refresh and raises the version. The refreshes
 * then go through a second queue to a pool, and each may schedule those of its dependents. Every
 * scheduled refresh holds the version lock shared until it is done, so the version, which needs
 * the lock exclusively, can't rise in the middle of an update.
 */
#include "tavrin/observer/detail/ObserverManager.h"

#include <future>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include <unistd.h>

#include "tavrin/Exceptions.h"
#include "tavrin/Flags.h"
#include "tavrin/ScopeGuard.h"
#include "tavrin/Singleton.h"
#include "tavrin/concurrency/UnboundedTaskQueue.h"
#include "tavrin/fibers/FiberManager.h"
#include "tavrin/logging/Log.h"
#include "tavrin/system/ThreadName.h"

TAVRIN_DEFINE_int32(observer_manager_pool_size, 4, "How many internal threads ObserverManager should use");

namespace tavrin::observer_detail {
namespace {

const std::string kThreadName = "ObserverMngr";

// These outlive the threads that serve them: requests may come at any time.
auto& currentTasks() {
  static auto& queue = *new UnboundedTaskQueue<Function<void()>, true>;
  return queue;
}
auto& nextChanges() {
  static auto& queue = *new UnboundedTaskQueue<Function<std::shared_ptr<Core>()>>;
  return queue;
}

}  // namespace

// The threads that compute values.
class ObserverManager::CurrentQueue {
 public:
  CurrentQueue() {
    if (FLAGS_observer_manager_pool_size < 1) {
      TAVRIN_LOG(ERROR) << "--observer_manager_pool_size should be >= 1";
      FLAGS_observer_manager_pool_size = 1;
    }
    // If a thread can't be started, those already running are stopped and joined; destroying a
    // joinable std::thread would terminate the process.
    auto undo = makeGuard([this] { stop(); });
    for (int i = 0; i < FLAGS_observer_manager_pool_size; ++i) threads_.emplace_back([i] { work(i); });
    undo.dismiss();
  }
  CurrentQueue(const CurrentQueue&) = delete;
  ~CurrentQueue() { stop(); }

 private:
  static void work(int index) {
    setCurrentThreadName(kThreadName + std::to_string(index));
    inManagerThread_ = true;
    while (Function<void()> task = currentTasks().dequeue()) {
      try {
        task();
      } catch (...) {
        TAVRIN_LOG(ERROR) << "Exception while running CurrentQueue task: "
                          << describeException(std::current_exception());
      }
    }
  }

  void stop() {
    // An empty task ends the loop of the one thread that takes it, so there must be one for each.
    for (size_t i = 0; i < threads_.size(); ++i) currentTasks().enqueue(nullptr);
    for (std::thread& thread : threads_) thread.join();
  }

  std::vector<std::thread> threads_;
};

// The thread that collects changes and raises the version.
class ObserverManager::NextQueue {
 public:
  NextQueue() : thread_([this] { work(); }) {}
  NextQueue(const NextQueue&) = delete;
  ~NextQueue() {
    stop_ = true;
    // Wakes the thread if it is blocked in dequeue(). stop_ has to be set before, or it could go
    // back to waiting.
    nextChanges().enqueue([] { return nullptr; });
    thread_.join();
  }

  void waitForEmpty() {
    std::future<void> empty;
    {
      std::lock_guard lock(waitersMutex_);
      empty = emptyWaiters_.emplace_back().get_future();
    }
    // Comes after the waiter is registered. The other way round, the thread could handle this
    // request, find no waiter and block again.
    nextChanges().enqueue([] { return nullptr; });
    empty.wait();
  }

 private:
  static constexpr size_t kMaxBatch = 1024;

  void work() {
    setCurrentThreadName(kThreadName + "NQ");
    ObserverManager& manager = getInstance();
    while (!stop_) {
      std::vector<std::shared_ptr<Core>> batch = collect();
      {
        // Waits until every refresh of the version before has let go of its hold.
        ExclusiveGuard<ReadWriteMutexReadPriority> lock(manager.versionLock_);
        for (auto& core : batch) core->setForceRefresh();
        ++manager.version_;
      }
      // The exclusive lock must be free by now, because scheduleRefresh() takes it shared on this
      // same thread.
      for (auto& core : batch) scheduleRefresh(std::move(core), manager.version_);
      if (nextChanges().empty()) notifyWaiters();
    }
    // Whoever still waits when the thread stops would otherwise wait forever.
    notifyWaiters();
  }

  std::vector<std::shared_ptr<Core>> collect() {
    std::vector<std::shared_ptr<Core>> batch;
    // Blocks for the first change only; the loop then takes what is already queued. Null answers
    // don't count towards kMaxBatch.
    Function<std::shared_ptr<Core>()> change = nextChanges().dequeue();
    do {
      if (auto core = change()) batch.push_back(std::move(core));
    } while (!stop_ && batch.size() < kMaxBatch && nextChanges().tryDequeue(change));
    return batch;
  }

  void notifyWaiters() {
    std::lock_guard lock(waitersMutex_);
    for (auto& waiter : emptyWaiters_) waiter.set_value();
    emptyWaiters_.clear();
  }

  std::atomic<bool> stop_{false};
  std::mutex waitersMutex_;
  std::vector<std::promise<void>> emptyWaiters_;
  // Last, so that the members work() uses exist before the thread starts.
  std::thread thread_;
};

class ObserverManager::UpdatesManager {
 public:
  void waitForEmpty() { next_.waitForEmpty(); }

  // Makes sure that there is one. Empty at the end of the process.
  static std::shared_ptr<UpdatesManager> get() { return Singleton<UpdatesManager>::tryGet(); }

 private:
  static const Singleton<UpdatesManager> registration_;

  const pid_t process_ = ::getpid();
  // Declared before next_ and so destroyed after it: the collecting thread may be waiting for
  // refreshes that only these threads can finish.
  CurrentQueue current_;
  NextQueue next_;
};

const Singleton<ObserverManager::UpdatesManager> ObserverManager::UpdatesManager::registration_ =
    Singleton<UpdatesManager>(nullptr, [](UpdatesManager* manager) {
      // exit() in a creator or a callback: the threads can't end before that returns, so they end with the process.
      // In a fork's child they aren't there.
      if (!inManagerThread() && manager->process_ == ::getpid()) delete manager;
    }).shouldEagerLoadOnReenable();

ObserverManager& ObserverManager::getInstance() {
  static ObserverManager& instance = *new ObserverManager;
  return instance;
}

void ObserverManager::initCore(Core& core) {
  // A creator may need more stack than a fiber has.
  fibers::runInMainContext([&core] {
    // Puts back the former value rather than false, as a creator on a pool thread may itself make
    // an observer.
    auto restore = makeGuard([before = std::exchange(inManagerThread_, true)] { inManagerThread_ = before; });
    ObserverManager& manager = getInstance();
    SharedHolder<ReadWriteMutexReadPriority> lock(manager.versionLock_);
    core.refresh(manager.version_);
  });
}

void ObserverManager::scheduleNext(Function<std::shared_ptr<Core>()> change) {
  nextChanges().enqueue(std::move(change));
  UpdatesManager::get();
}

void ObserverManager::scheduleRefresh(std::shared_ptr<Core> core, uint64_t minVersion) {
  // Several dependencies may ask for the same refresh; those that come after it is done cost
  // nothing.
  if (core->version() >= minVersion) return;
  ObserverManager& manager = getInstance();
  // The hold goes with the task, done or dropped.
  scheduleCurrent([weak = std::weak_ptr<Core>(core), &manager,
                   hold = SharedHolder<ReadWriteMutexReadPriority>(manager.versionLock_)] {
    // The version is still the one of the request, as the hold keeps it from rising. A core that
    // has ended meanwhile is skipped.
    if (auto core = weak.lock()) core->refresh(manager.version_);
  });
}

void ObserverManager::scheduleCurrent(Function<void()> task) {
  currentTasks().enqueue(std::move(task));
  UpdatesManager::get();
}

void ObserverManager::waitForAllUpdates() {
  auto updates = UpdatesManager::get();
  if (!updates) return;
  updates->waitForEmpty();
  // The changes are collected by now, and their refreshes have their holds; getting the lock means
  // that those are done. A creator must not call this, since it would wait for the hold it runs
  // under.
  ExclusiveGuard<ReadWriteMutexReadPriority> lock(getInstance().versionLock_);
}

}  // namespace tavrin::observer_detail
