#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include <sys/types.h>

#include "tavrin/logging/LogWriter.h"

namespace tavrin {

// Queues messages for a thread of its own, "log_writer", so that nobody who logs waits for output. When more than the
// buffer's limit is waiting, further messages are dropped and counted. The child of a fork that AtFork didn't see has
// no such thread: there, who logs writes.
//
// A subclass says where they go, and calls cleanup() first thing in its destructor.
class AsyncLogWriter : public LogWriter {
 public:
  static constexpr size_t kDefaultBufferLimit = 1 << 20;

  ~AsyncLogWriter() override;

  void write(std::string&& text, uint32_t flags) override;
  void write(TextRange text, uint32_t flags) override { write(text.str(), flags); }
  // Waits for nothing on the thread of any writer, as two that warn might wait for each other; nor in a child
  // without the thread.
  void flush() override;

  // In bytes. One message may go over it.
  void setBufferLimit(size_t bytes);
  size_t bufferLimit() const;

  // Ends the thread and writes the rest on this one.
  void cleanup();

  // Told how many messages were dropped, each time some were; null for nobody.
  static void setDiscardObserver(void (*observer)(size_t));

 protected:
  AsyncLogWriter();

  // On the writer's thread, in cleanup() or, without the thread, in write(). `discarded` messages were dropped since
  // the last batch. Must not flush.
  virtual void writeBatch(std::vector<std::string>& batch, size_t discarded) = 0;

 private:
  // Not in a fork's child that AtFork didn't see.
  bool threadIsInThisProcess() const;
  void startThread();
  void stopThread(std::unique_lock<std::mutex>& lock);
  void forgetParent();  // in a fork's child
  void writeWithoutThread(std::string&& text);
  void writerLoop();
  void handOver(std::vector<std::string>& batch, size_t discarded);
  std::vector<std::string>& currentQueue() { return queues_[swaps_ & 1]; }
  void restartAfterFork();

  mutable std::mutex mutex_;  // guards all below
  std::condition_variable messageReady_;
  std::condition_variable progress_;                // the thread took a batch, or ended
  std::array<std::vector<std::string>, 2> queues_;  // one fills while the other is written
  uint64_t swaps_ = 0;
  size_t bufferLimit_ = kDefaultBufferLimit;
  size_t bufferedBytes_ = 0;
  size_t discarded_ = 0;  // since the last swap
  bool running_ = false;  // the thread may still write
  bool stopping_ = false;
  bool destroying_ = false;
  std::thread thread_;
  std::atomic<pid_t> process_;  // the thread's; read without the lock

  std::unique_lock<std::mutex> forkLock_;  // held while the process forks
};

}  // namespace tavrin
