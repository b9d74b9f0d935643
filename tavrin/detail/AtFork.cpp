/*
 * Keeps one list of handlers for the process and runs them around a fork. The list's mutex is
 * taken in prepare(), held across the fork and released in finish(), which runs in the parent and
 * in the child, each on its own copy. Meanwhile other threads can neither change the list nor fork
 * through runFork(). A flag per thread lets a nested runFork() go straight to the fork, where it
 * would otherwise wait for the mutex that its own thread holds.
 */
#include "tavrin/detail/AtFork.h"

#include <algorithm>
#include <list>
#include <mutex>
#include <stdexcept>

#include "tavrin/Exceptions.h"
#include "tavrin/ScopeGuard.h"
#include "tavrin/portability/ThreadId.h"

namespace tavrin::detail {
namespace {

struct AtForkTask {
  const void* handle;
  Function<bool()> prepare;
  Function<void()> parent;
  Function<void()> child;
};

class AtForkList {
 public:
  static AtForkList& shared() {
    // Never freed, so it can still be used while static objects are destroyed.
    static AtForkList& list = *new AtForkList;
    return list;
  }

  void add(AtForkTask task) {
    std::lock_guard lock(mutex_);
    // Null handles aren't compared, so any number of registrations may go without one.
    if (task.handle && find(task.handle) != tasks_.end()) {
      throwException<std::invalid_argument>("at-fork: append: duplicate");
    }
    tasks_.push_back(std::move(task));
  }

  void remove(const void* handle) {
    std::lock_guard lock(mutex_);
    auto task = find(handle);
    if (task == tasks_.end()) throwException<std::out_of_range>("at-fork: remove: missing");
    tasks_.erase(task);
  }

  bool contains(const void* handle) {
    std::lock_guard lock(mutex_);
    return find(handle) != tasks_.end();
  }

  // Returns with the mutex held; parent() or child() gives it back.
  void prepare() noexcept {
    mutex_.lock();
    while (true) {
      auto refused =
          std::find_if(tasks_.rbegin(), tasks_.rend(), [](auto& task) { return task.prepare && !task.prepare(); });
      if (refused == tasks_.rend()) return;
      // Undoes only those that ran before the refusal. The one that refused has nothing to give
      // back, and the older ones weren't asked yet.
      for (auto task = tasks_.rbegin(); task != refused; ++task) {
        if (task->parent) task->parent();
      }
    }
  }

  void finish(Function<void()> AtForkTask::*step) noexcept {
    for (AtForkTask& task : tasks_) {
      if (task.*step) (task.*step)();
    }
    mutex_.unlock();
  }

 private:
  std::list<AtForkTask>::iterator find(const void* handle) {
    return std::find_if(tasks_.begin(), tasks_.end(), [&](auto& task) { return task.handle == handle; });
  }

  std::mutex mutex_;
  std::list<AtForkTask> tasks_;
};

constinit thread_local bool inFork = false;

pid_t forkWith(Function<pid_t()>& fork) {
  pid_t pid = fork();
  // The child's thread has another id than the one cached before the fork.
  if (pid == 0) cachedThreadId = 0;
  return pid;
}

}  // namespace

void AtFork::addHandlers(const void* handle, Function<bool()> prepare, Function<void()> parent,
                         Function<void()> child) {
  AtForkList::shared().add({handle, std::move(prepare), std::move(parent), std::move(child)});
}

void AtFork::removeHandlers(const void* handle) {
  if (handle) AtForkList::shared().remove(handle);
}

bool AtFork::contains(const void* handle) { return handle && AtForkList::shared().contains(handle); }

pid_t AtFork::runFork(Function<pid_t()> fork) {
  if (inFork) return forkWith(fork);
  AtForkList& list = AtForkList::shared();
  // Stays -1 if `fork` throws, so that the parent steps run then, as they do after a failed fork.
  pid_t pid = -1;
  list.prepare();
  auto finish = makeGuard([&] { list.finish(pid == 0 ? &AtForkTask::child : &AtForkTask::parent); });
  inFork = true;
  // Guards run in reverse: the flag is cleared first, then the handlers finish.
  auto leave = makeGuard([] { inFork = false; });
  return pid = forkWith(fork);
}

}  // namespace tavrin::detail
