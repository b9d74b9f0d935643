#pragma once

#include "tavrin/File.h"
#include "tavrin/io/async/AtomicNotificationQueue.h"
#include "tavrin/io/async/EventBase.h"
#include "tavrin/io/async/EventHandler.h"

namespace tavrin {

// Brings functions from any thread to an event base's loop. While the loop works it looks here once a pass; a producer
// makes a system call only when it finds the loop about to sleep.
class EventBaseAtomicNotificationQueue : private EventBase::LoopCallback, private EventHandler {
 public:
  using Task = AtomicNotificationQueue::Task;

  // `run` gets each task on the loop thread and answers false to end the batch.
  EventBaseAtomicNotificationQueue(EventBase& base, Function<bool(Task&)> run);
  // Destroys what is left, and waits for producers that were told to wake the loop.
  ~EventBaseAtomicNotificationQueue() override;

  // Loop thread; once, before anything else.
  void start();

  // Any thread.
  void push(Function<void()> function);
  size_t size() const { return queue_.size(); }

  // Loop thread.
  // True when libevent has no events but the queue's own, of this number.
  bool isAlone(int eventCount) const;
  bool hasTasks() const { return queue_.hasTasks(); }
  void runBatchAndRequeue();
  // Until the queue is empty. True when there was something.
  bool runAll();
  void setBatchLimit(uint32_t limit) { queue_.setBatchLimit(limit); }

 private:
  void invoke() override;
  void handlerReady(uint16_t events) noexcept override;
  void requireSameProcess() const noexcept;
  void runSoon();
  void wakeLoop();
  void readWakeUps();

  EventBase& base_;
  Function<bool(Task&)> run_;
  AtomicNotificationQueue queue_;
  File wakeUp_;  // an eventfd
  const pid_t processId_;
  uint64_t ownWakeUps_ = 0;
  uint64_t seenWakeUps_ = 0;
};

}  // namespace tavrin
