#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "tavrin/Function.h"
#include "tavrin/observer/detail/Core.h"
#include "tavrin/synchronization/ReadWriteMutex.h"

namespace tavrin::observer_detail {

// Keeps observed values up to date. Changes are collected; each batch of them gets a new version, at which the values
// and then their dependents are computed again by a few threads. The version rises only when none of that is left to
// do.
//
// The threads begin with the first request and end with the process's singletons. What is asked for later never
// happens.
class ObserverManager {
 public:
  // Notes what is read on this thread while it lives, in place of an outer one.
  class DependencyRecorder;
  // Nothing is noted on this thread while it lives.
  class DependencySuspension;

  static ObserverManager& getInstance();
  // Whether this thread computes values right now.
  static bool inManagerThread() { return inManagerThread_; }

  // Computes a new value on the calling thread. Its creator's exception reaches the caller.
  static void initCore(Core& core);

  // The function runs soon, on one thread for all such requests. It answers what must be computed again because of it;
  // null if nothing is there any more. It must not throw.
  static void scheduleNext(Function<std::shared_ptr<Core>()> change);
  // Brings the core up to that version at least.
  static void scheduleRefresh(std::shared_ptr<Core> core, uint64_t minVersion);
  // Runs the task on one of the threads that compute values.
  static void scheduleCurrent(Function<void()> task);

  // Until everything that was asked for before the call is done.
  static void waitForAllUpdates();

  uint64_t version() const { return version_; }

 private:
  class CurrentQueue;
  class NextQueue;
  class UpdatesManager;

  static inline constinit thread_local bool inManagerThread_ = false;

  // Held shared by whatever computes or waits to. Not all of it is seen by a thread that wants to raise the version:
  // readers must get in while it waits.
  ReadWriteMutexReadPriority versionLock_;
  std::atomic<uint64_t> version_{1};
};

class ObserverManager::DependencySuspension {
 public:
  DependencySuspension() : DependencySuspension(nullptr) {}
  DependencySuspension(const DependencySuspension&) = delete;
  DependencySuspension& operator=(const DependencySuspension&) = delete;
  ~DependencySuspension() { current_ = previous_; }

 protected:
  explicit DependencySuspension(Core::Dependencies* recorded) : previous_(current_) { current_ = recorded; }
  static inline constinit thread_local Core::Dependencies* current_ = nullptr;

 private:
  Core::Dependencies* const previous_;
};

class ObserverManager::DependencyRecorder : DependencySuspension {
 public:
  explicit DependencyRecorder(Core::Dependencies& recorded) : DependencySuspension(&recorded) {}

  // False when nobody takes notes.
  static bool add(Core& core) {
    if (!current_) return false;
    current_->insert(core.shared_from_this());
    return true;
  }
};

}  // namespace tavrin::observer_detail
