#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <typeinfo>
#include <unordered_set>
#include <vector>

#include "tavrin/Function.h"
#include "tavrin/synchronization/ReadWriteMutex.h"

namespace tavrin::observer_detail {

// One computed value. While it is computed, it reads others: those are its dependencies, and when one of them changes
// it is computed again. They must not form a cycle.
//
// All changes carry a version of the manager's. A refresh brings a value, and first its dependencies, up to a version.
// Locks are taken from the dependent towards the dependency.
class Core : public std::enable_shared_from_this<Core> {
 public:
  using Dependencies = std::unordered_set<std::shared_ptr<Core>>;

  struct VersionedData {
    std::shared_ptr<const void> data;  // null only before the first refresh
    uint64_t version = 0;
    std::chrono::system_clock::time_point time;
  };

  struct CreationInfo {
    const std::type_info* creator;
    const std::type_info* value;
    std::string name;  // may be empty
  };

  // A creator that answers the same object as before has changed nothing. It runs in refresh().
  static std::shared_ptr<Core> makeCore(Function<std::shared_ptr<const void>()> creator, CreationInfo info);
  ~Core();

  // The value there is. Inside a refresh it becomes a dependency, and is brought up to date first.
  VersionedData readSnapshot();

  // For the manager's threads. Answers the version of the last change. Only the first refresh throws, what the creator
  // threw; later ones log that and keep the value.
  uint64_t refresh(uint64_t version);
  // The next refresh computes the value whatever its dependencies say. Under the manager's exclusive version lock.
  void setForceRefresh() { forceRefresh_ = true; }

  uint64_t version() const { return version_; }
  uint64_t versionLastChange() const { return versionLastChange_; }
  const CreationInfo& info() const { return info_; }

  void addDependent(std::weak_ptr<Core> dependent);
  // For a dependency that was given up. Those that are gone, or stand there twice, are removed once in a while.
  void removeStaleDependents();
  size_t dependentCount();

 private:
  struct Replaced {
    std::shared_ptr<const void> value;
    Dependencies dependencies;
  };

  Core(Function<std::shared_ptr<const void>()> creator, CreationInfo info);

  bool dependencyChanged(uint64_t version);
  bool compute(uint64_t version, Replaced& replaced);
  void updateDependencies(Dependencies& recorded, bool failed);
  void notifyDependents(uint64_t version);

  const CreationInfo info_;
  std::atomic<uint64_t> version_{0};  // the value is known to be current up to this
  std::atomic<uint64_t> versionLastChange_{0};

  // Held for the whole of a refresh that has something to do. It guards what only refreshes use.
  ReadWriteMutex refreshLock_;
  Function<std::shared_ptr<const void>()> creator_;
  Dependencies dependencies_;
  bool forceRefresh_ = false;

  ReadWriteMutex snapshotLock_;
  VersionedData snapshot_;

  ReadWriteMutex dependentsLock_;
  std::vector<std::weak_ptr<Core>> dependents_;
  size_t staleDependents_ = 0;
};

}  // namespace tavrin::observer_detail
