#include "tavrin/logging/HandlerWriters.h"

#include <exception>
#include <mutex>
#include <set>
#include <thread>
#include <utility>

#include "tavrin/logging/StandardLogHandler.h"

namespace tavrin::detail {
namespace {

struct OwnedWriters {
  // Never destroyed: writers may finish while the process ends.
  static OwnedWriters& get() {
    static OwnedWriters& owned = *new OwnedWriters;
    return owned;
  }

  std::mutex mutex;
  std::set<std::shared_ptr<AsyncLogWriter>> writers;
};

// Nobody writes to it any more. The caller's pointer keeps it until the lock is free.
void finish(const std::shared_ptr<AsyncLogWriter>& writer) {
  writer->flush();
  OwnedWriters& owned = OwnedWriters::get();
  std::lock_guard lock(owned.mutex);
  owned.writers.erase(writer);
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

ReleasedHandlers::~ReleasedHandlers() {
  for (auto& handler : handlers) {
    auto* standard = dynamic_cast<StandardLogHandler*>(handler.get());
    if (!standard) continue;
    if (auto* writer = dynamic_cast<AsyncLogWriter*>(standard->writer().get())) writer->flush();
  }
}

void flushHandlerWriters() {
  OwnedWriters& owned = OwnedWriters::get();
  std::unique_lock lock(owned.mutex);
  auto writers = owned.writers;
  lock.unlock();
  for (auto& writer : writers) writer->flush();
}

}  // namespace tavrin::detail
