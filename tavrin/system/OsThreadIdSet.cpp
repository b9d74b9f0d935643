/*
 * Keeps thread ids under one lock and holds leaving threads back with another: the guard from
 * collectIds() shares exitLock_, which removeId() must get exclusively before it returns.
 */
#include "tavrin/system/OsThreadIdSet.h"

namespace tavrin {

namespace {

struct WorkerKeepAlive : WorkerProvider::KeepAlive {
  explicit WorkerKeepAlive(ReadWriteMutex& exitLock) : hold(exitLock) {}
  SharedHolder<> hold;
};

}  // namespace

WorkerProvider::IdsWithKeepAlive OsThreadIdSet::collectIds() {
  auto guard = std::make_unique<WorkerKeepAlive>(exitLock_);
  SharedHolder<> hold(mutex_);
  return {std::move(guard), {ids_.begin(), ids_.end()}};
}

void OsThreadIdSet::addId(pid_t id) {
  ExclusiveGuard<> hold(mutex_);
  ids_.insert(id);
}

void OsThreadIdSet::removeId(pid_t id) {
  {
    ExclusiveGuard<> hold(mutex_);
    ids_.erase(id);
  }
  // Only after mutex_ is released: collectIds() takes exitLock_ first and mutex_ second, so
  // waiting here with mutex_ held could deadlock.
  ExclusiveGuard<> waitForKeepAlives(exitLock_);
}

}  // namespace tavrin
