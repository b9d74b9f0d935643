#include "tavrin/logging/HandlerWriters.h"

#include <exception>
#include <mutex>
#include <set>
#include <thread>
#include <utility>

#include <pthread.h>

namespace tavrin::detail {
namespace {

using Writers = std::set<std::shared_ptr<AsyncLogWriter>>;

struct OwnedWriters {
  // Never destroyed: writers may finish while the process ends.
  static OwnedWriters& get() {
    static OwnedWriters& owned = *new OwnedWriters;
    return owned;
  }

  OwnedWriters() {
    auto unlock = [] { get().mutex.unlock(); };
    ::pthread_atfork([] { get().mutex.lock(); }, unlock, unlock);
  }

  std::mutex mutex;
  Writers writers;
};

// Nobody writes to it any more.
void finish(const std::shared_ptr<AsyncLogWriter>& writer) {
  writer->flush();
  OwnedWriters& owned = OwnedWriters::get();
  Writers::node_type last;  // destroyed without the lock
  std::lock_guard lock(owned.mutex);
  last = owned.writers.extract(writer);
}

}  // namespace

std::shared_ptr<LogWriter> ownHandlerWriter(std::shared_ptr<AsyncLogWriter> writer) {
  OwnedWriters& owned = OwnedWriters::get();
  {
    std::lock_guard lock(owned.mutex);
    owned.writers.insert(writer);
  }
  LogWriter* used = writer.get();
  return {used, [writer = std::move(writer)](LogWriter*) mutable {
            try {
              // Not copied: this thread must not be the last to hold it.
              std::thread([writer = std::move(writer)] { finish(writer); }).detach();
            } catch (const std::exception&) {
              // It stays, and still writes everything.
            }
          }};
}

void flushHandlerWriters() {
  OwnedWriters& owned = OwnedWriters::get();
  Writers writers;
  {
    std::lock_guard lock(owned.mutex);
    writers = owned.writers;
  }
  for (auto& writer : writers) writer->flush();
}

}  // namespace tavrin::detail
