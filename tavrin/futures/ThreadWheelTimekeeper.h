#pragma once

#include <thread>

#include "tavrin/futures/Timekeeper.h"
#include "tavrin/io/async/EventBase.h"

namespace tavrin {

// Keeps the time with an event base's wheel timer. Durations are rounded up to milliseconds. When the event base ends,
// all waits fail, also those that this makes somebody ask for: whoever always asks again keeps it from ending.
class EventBaseThreadTimekeeper : public Timekeeper {
 public:
  // The event base's loop must outlive the timekeeper.
  explicit EventBaseThreadTimekeeper(EventBase& eventBase) : eventBase_(eventBase) {}

  SemiFuture<Unit> after(std::chrono::microseconds duration) override;

 private:
  EventBase& eventBase_;
};

// The same with an event base and a thread of its own.
class ThreadWheelTimekeeper final : public EventBaseThreadTimekeeper {
 public:
  ThreadWheelTimekeeper();
  // Pending timeouts fail.
  ~ThreadWheelTimekeeper() override;

 private:
  EventBase ownEventBase_;
  std::thread loopThread_;
};

}  // namespace tavrin
