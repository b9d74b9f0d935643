#pragma once

#include <unordered_set>

#include "tavrin/Executor.h"
#include "tavrin/synchronization/ReadWriteMutex.h"

namespace tavrin {

// The operating system's numbers of a group of threads. Any thread.
class OsThreadIdSet {
 public:
  // While the guard of the answer lives, none of its threads gets through removeId().
  WorkerProvider::IdsWithKeepAlive collectIds();
  void addId(pid_t id);
  void removeId(pid_t id);

 private:
  ReadWriteMutex mutex_;
  std::unordered_set<pid_t> ids_;
  ReadWriteMutex exitLock_;
};

}  // namespace tavrin
