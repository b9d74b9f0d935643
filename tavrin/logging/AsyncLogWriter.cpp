#include "tavrin/logging/AsyncLogWriter.h"

#include <atomic>
#include <memory>
#include <utility>

#include <pthread.h>

#include "tavrin/ScopeGuard.h"
#include "tavrin/detail/AtFork.h"
#include "tavrin/logging/LoggerDB.h"
#include "tavrin/system/ProcessId.h"
#include "tavrin/system/ThreadName.h"

namespace tavrin {
namespace {
std::atomic<void (*)(size_t)> discardObserver{nullptr};
constinit thread_local bool onWriterThread = false;

// What a fork's child found waiting in a writer: kept, so that leak checkers find it.
struct ParentsLines {
  std::array<std::vector<std::string>, 2> queues;
  ParentsLines* next = nullptr;
};
std::atomic<ParentsLines*> parentsLines{nullptr};

// Held by who writes without a thread. In the child of a further fork nobody is left to unlock it.
constinit std::mutex oneAtATime;
const int freedInChild = ::pthread_atfork(nullptr, nullptr, [] { std::construct_at(&oneAtATime); });
}  // namespace

AsyncLogWriter::AsyncLogWriter() {
  // First, as a fork restarts it.
  startThread();
  detail::AtFork::addHandlers(
      this,
      [this] {
        // Without the thread nobody needs the lock, which a thread of the parent may have held.
        if (!threadIsInThisProcess()) return true;
        forkLock_ = std::unique_lock(mutex_);
        stopThread(forkLock_);
        return true;
      },
      [this] { restartAfterFork(); },
      [this] {
        if (!forkLock_) std::construct_at(&mutex_);
        forgetParent();
        process_ = cachedProcessId();
        restartAfterFork();
      });
}

AsyncLogWriter::~AsyncLogWriter() {
  if (!destroying_) {
    LoggerDB::reportInternalWarning(__FILE__, __LINE__, "cleanup() is not called before destroying");
    std::unique_lock lock(mutex_);
    stopThread(lock);
  }
  detail::AtFork::removeHandlers(this);
}

void AsyncLogWriter::setDiscardObserver(void (*observer)(size_t)) { discardObserver = observer; }

void AsyncLogWriter::setBufferLimit(size_t bytes) {
  std::lock_guard lock(mutex_);
  bufferLimit_ = bytes;
}

size_t AsyncLogWriter::bufferLimit() const {
  std::lock_guard lock(mutex_);
  return bufferLimit_;
}

void AsyncLogWriter::write(std::string&& text, uint32_t flags) {
  if (!threadIsInThisProcess()) return writeWithoutThread(std::move(text));
  std::lock_guard lock(mutex_);
  if (bufferedBytes_ >= bufferLimit_ && !(flags & kNeverDiscard)) {
    ++discarded_;
    return;
  }
  bufferedBytes_ += text.size();
  std::vector<std::string>& queue = currentQueue();
  queue.push_back(std::move(text));
  // The thread only waits for the first.
  if (queue.size() == 1) messageReady_.notify_one();
}

void AsyncLogWriter::writeWithoutThread(std::string&& text) {
  if (onWriterThread) return;  // a warning about what is being written
  // Not mutex_: the parent's thread may have held that.
  std::lock_guard lock(oneAtATime);
  onWriterThread = true;
  auto leave = makeGuard([] { onWriterThread = false; });
  std::vector<std::string> batch;
  batch.push_back(std::move(text));
  writeBatch(batch, 0);
}

void AsyncLogWriter::flush() {
  if (onWriterThread || !threadIsInThisProcess()) return;
  std::unique_lock lock(mutex_);
  // At the first swap the messages are taken; at the second they were written. Empty ones make it come.
  for (uint64_t written = swaps_ + 2; swaps_ < written && !destroying_; progress_.wait(lock)) {
    currentQueue().emplace_back();
    messageReady_.notify_one();
  }
}

void AsyncLogWriter::cleanup() {
  if (!threadIsInThisProcess()) std::construct_at(&mutex_);  // a thread of the parent may have held it
  std::unique_lock lock(mutex_);
  destroying_ = true;
  stopThread(lock);
  progress_.notify_all();
  std::vector<std::string> rest = std::move(currentQueue());
  size_t discarded = std::exchange(discarded_, 0);
  lock.unlock();
  if (!rest.empty() || discarded) handOver(rest, discarded);
}

// A fork and the writer's end may both want this: one joins the thread, and neither goes on while it writes. The lock
// is free meanwhile.
void AsyncLogWriter::stopThread(std::unique_lock<std::mutex>& lock) {
  if (!threadIsInThisProcess()) {
    forgetParent();  // AtFork didn't see the fork
    return;
  }
  stopping_ = true;
  messageReady_.notify_one();
  progress_.wait(lock, [this] { return !running_; });
  if (!thread_.joinable()) return;
  std::thread thread = std::move(thread_);
  lock.unlock();
  thread.join();
  lock.lock();
}

void AsyncLogWriter::forgetParent() {
  // The parent writes them. Not freed here: its thread may have been about to do so.
  auto* kept = new ParentsLines{std::move(queues_)};
  kept->next = parentsLines.exchange(kept);
  bufferedBytes_ = discarded_ = 0;
  running_ = false;
  // The thread and who waited are not in this process, and would be waited for.
  std::construct_at(&thread_);
  std::construct_at(&messageReady_);
  std::construct_at(&progress_);
}

bool AsyncLogWriter::threadIsInThisProcess() const { return process_ == cachedProcessId(); }

void AsyncLogWriter::startThread() {
  stopping_ = false;
  running_ = true;
  process_ = cachedProcessId();
  thread_ = std::thread([this] { writerLoop(); });
}

void AsyncLogWriter::restartAfterFork() {
  auto lock = std::move(forkLock_);
  // Where there was none, other threads may be writing without it.
  if (threadIsInThisProcess() && !destroying_) startThread();
}

void AsyncLogWriter::writerLoop() {
  setCurrentThreadName("log_writer");
  onWriterThread = true;
  std::unique_lock lock(mutex_);
  while (true) {
    messageReady_.wait(lock, [this] { return stopping_ || !currentQueue().empty(); });
    if (stopping_) break;
    std::vector<std::string>& batch = currentQueue();
    ++swaps_;
    bufferedBytes_ = 0;
    size_t discarded = std::exchange(discarded_, 0);
    lock.unlock();
    progress_.notify_all();
    handOver(batch, discarded);
    batch.clear();  // keeps its memory
    lock.lock();
  }
  running_ = false;
  progress_.notify_all();
}

void AsyncLogWriter::handOver(std::vector<std::string>& batch, size_t discarded) {
  writeBatch(batch, discarded);
  auto observer = discardObserver.load();
  if (discarded && observer) observer(discarded);
}

}  // namespace tavrin
