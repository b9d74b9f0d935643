#pragma once

#include <cstddef>
#include <memory>

#include <event2/event.h>

#include "tavrin/Function.h"

namespace tavrin {

// The reactor under an event base.
class EventBaseBackendBase {
 public:
  virtual ~EventBaseBackendBase() = default;
  // Numbers that a backend may have: its own descriptor, and the receive queue that it polls.
  virtual int pollDescriptor() const { return -1; }
  virtual int receiveQueueId() const { return -1; }
  // Receives into the buffer and hands the completion the count, or a negative error number. Without support it drops
  // the completion.
  virtual void receiveAsync(int /*descriptor*/, void* /*buffer*/, size_t /*length*/, Function<void(int)>) {}
  virtual event_base* libeventBase() = 0;
  virtual int runBackendLoop(int flags) = 0;
  virtual int breakBackendLoop() = 0;
  virtual int addBackendEvent(event* event, const timeval* timeout) = 0;
  virtual int deleteBackendEvent(event* event) = 0;
  virtual bool activateBackendEvent(event* event, int result) = 0;
  virtual bool enableEdgeTriggering(event*) { return false; }
};

class EventBaseBackend : public EventBaseBackendBase {
 public:
  // Over a new libevent base. Throws std::runtime_error when there can be none.
  EventBaseBackend();
  // Takes the libevent base over.
  explicit EventBaseBackend(event_base* base) : base_(base) {}

  event_base* libeventBase() override { return base_.get(); }
  int runBackendLoop(int flags) override { return event_base_loop(base_.get(), flags); }
  int breakBackendLoop() override { return event_base_loopbreak(base_.get()); }
  int addBackendEvent(event* event, const timeval* timeout) override { return event_add(event, timeout); }
  int deleteBackendEvent(event* event) override { return event_del(event); }
  bool activateBackendEvent(event* event, int result) override {
    event_active(event, result, 1);
    return true;
  }

 private:
  struct Free {
    void operator()(event_base* base) const;
  };
  std::unique_ptr<event_base, Free> base_;
};

}  // namespace tavrin
