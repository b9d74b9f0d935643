/*
 * Computes one observed value and tracks what it was computed from. A refresh first brings the
 * dependencies up to the wanted version, runs the creator only if one of them changed or it was
 * forced to, and then schedules the dependents. Reads made by the creator come back through
 * readSnapshot(), which records them and refreshes them in turn. Replaced values and dependencies
 * are carried out of the locks before they are released.
 */
#include "tavrin/observer/detail/Core.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "tavrin/Exceptions.h"
#include "tavrin/logging/Log.h"
#include "tavrin/observer/detail/ObserverManager.h"

namespace tavrin::observer_detail {

Core::Core(Function<std::shared_ptr<const void>()> creator, CreationInfo info)
    : info_(std::move(info)), creator_(std::move(creator)) {}

std::shared_ptr<Core> Core::makeCore(Function<std::shared_ptr<const void>()> creator, CreationInfo info) {
  return std::shared_ptr<Core>(new Core(std::move(creator), std::move(info)));
}

Core::~Core() {
  for (auto& dependency : dependencies_) dependency->removeStaleDependents();
}

Core::VersionedData Core::readSnapshot() {
  // Outside a computation nothing is recorded and the snapshot is returned as it stands, even if a
  // newer version is under way.
  if (ObserverManager::DependencyRecorder::add(*this)) {
    const uint64_t version = ObserverManager::getInstance().version();
    if (version_ < version) refresh(version);
  }
  SharedHolder<> lock(snapshotLock_);
  return snapshot_;
}

uint64_t Core::refresh(uint64_t version) {
  TAVRIN_CHECK(ObserverManager::inManagerThread());
  if (version_ >= version) return versionLastChange_;
  // Let go at the end, when this isn't locked and nothing is noted: destructors may read observers, also this one.
  ObserverManager::DependencySuspension suspension;
  Replaced replaced;
  bool changed = false;
  {
    ExclusiveGuard<> lock(refreshLock_);
    // Another thread may have done the work while this one waited for the lock.
    if (version_ >= version) return versionLastChange_;
    const bool forced = std::exchange(forceRefresh_, false);
    if (forced || version_ == 0 || dependencyChanged(version)) changed = compute(version, replaced);
    // Only now, since the steps above compare with the old version: at 5, a dependency that last
    // changed at 6 calls for a computation. If the first one throws, this stays 0 and the next
    // refresh tries again.
    version_ = version;
  }
  if (changed) notifyDependents(version);
  return versionLastChange_;
}

bool Core::dependencyChanged(uint64_t version) {
  for (auto& dependency : dependencies_) {
    try {
      if (dependency->refresh(version) > version_) return true;
    } catch (...) {
      TAVRIN_LOG(ERROR) << "Exception while checking dependencies for updates: "
                        << describeException(std::current_exception());
      // Counts as a change, so the creator runs and meets the failure itself.
      return true;
    }
  }
  return false;
}

// True when there is a new value.
bool Core::compute(uint64_t version, Replaced& replaced) {
  VersionedData fresh;
  bool failed = false;
  try {
    ObserverManager::DependencyRecorder recorder(replaced.dependencies);
    fresh = {creator_(), version, std::chrono::system_clock::now()};
    if (!fresh.data) throwException<std::logic_error>("Observer creator returned nullptr.");
  } catch (...) {
    TAVRIN_LOG(ERROR) << "Exception while refreshing Observer: " << describeException(std::current_exception());
    // There is no former value to fall back on yet.
    if (version_ == 0) throw;
    failed = true;
    fresh.data = snapshot_.data;
  }
  // Compares the objects' addresses, not their contents.
  const bool changed = fresh.data != snapshot_.data;
  if (changed) {
    ExclusiveGuard<> lock(snapshotLock_);
    std::swap(snapshot_, fresh);
    versionLastChange_ = version;
  }
  // After a swap this is the former value. The caller releases it once refreshLock_ is free.
  replaced.value = std::move(fresh.data);
  updateDependencies(replaced.dependencies, failed);
  return changed;
}

// What the creator read last, also when its value stayed. After a failure the former ones count too: it may not have
// come to read them. Leaves what may be let go.
void Core::updateDependencies(Dependencies& recorded, bool failed) {
  for (auto& dependency : recorded) {
    if (dependencies_.insert(dependency).second) dependency->addDependent(weak_from_this());
  }
  // All that was recorded is in dependencies_ by now, so equal sizes mean equal sets. With {a, b,
  // c} before and {a, c} recorded, 3 and 2 differ and b is given up.
  if (failed || recorded.size() == dependencies_.size()) return;
  dependencies_.swap(recorded);
  for (auto& former : recorded) {
    if (!dependencies_.count(former)) former->removeStaleDependents();
  }
}

void Core::notifyDependents(uint64_t version) {
  std::vector<std::weak_ptr<Core>> dependents;
  {
    SharedHolder<> lock(dependentsLock_);
    dependents = dependents_;
  }
  for (auto& weak : dependents) {
    if (auto dependent = weak.lock()) ObserverManager::scheduleRefresh(std::move(dependent), version);
  }
}

void Core::addDependent(std::weak_ptr<Core> dependent) {
  ExclusiveGuard<> lock(dependentsLock_);
  dependents_.push_back(std::move(dependent));
}

void Core::removeStaleDependents() {
  // A reference taken here may be the last one, and the end of that core leads back to this lock.
  std::vector<std::shared_ptr<Core>> living;
  // Declared after living, so it is released before those references are.
  ExclusiveGuard<> lock(dependentsLock_);
  // Spreads the cost of a sweep: 40 entries take ten calls, fewer than 8 are swept at each call.
  if (++staleDependents_ < dependents_.size() / 4) return;
  staleDependents_ = 0;
  std::unordered_set<const Core*> seen;
  std::erase_if(dependents_, [&](const std::weak_ptr<Core>& dependent) {
    living.push_back(dependent.lock());
    return !living.back() || !seen.insert(living.back().get()).second;
  });
}

size_t Core::dependentCount() {
  SharedHolder<> lock(dependentsLock_);
  return dependents_.size();
}

}  // namespace tavrin::observer_detail
