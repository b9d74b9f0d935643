#pragma once

#include "tavrin/File.h"
#include "tavrin/io/async/AtomicNotificationQueue.h"
#include "tavrin/io/async/EventBase.h"
#include "tavrin/io/async/EventHandler.h"

namespace tavrin {

// Brings functions from any thread to an event base's loop. While there are some, the loop looks here once a pass; a
// producer makes a system call only when it finds the queue armed, that is, empty since the loop last looked.
class EventBaseAtomicNotificationQueue : private EventHandler {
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
  // True when there is nothing: then the next push() wakes the loop.
  bool armIfEmpty() { return queue_.armIfEmpty(); }
  bool hasTasks() const { return queue_.hasTasks(); }
  // False when there was nothing.
  bool runBatch() { return queue_.runBatch(run_); }
  void setBatchLimit(uint32_t limit) { queue_.setBatchLimit(limit); }

 private:
  void handlerReady(uint16_t events) noexcept override;
  void requireSameProcess() const noexcept;
  void wakeLoop();
  void readWakeUps();

  EventBase& base_;
  Function<bool(Task&)> run_;
  AtomicNotificationQueue queue_;
  File wakeUp_;  // an eventfd
  const pid_t processId_;
  bool edgeTriggered_ = false;
  uint64_t seenWakeUps_ = 0;
};

}  // namespace tavrin
