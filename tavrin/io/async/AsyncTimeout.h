#pragma once

#include <chrono>
#include <cstdint>
#include <memory>

#include "tavrin/Function.h"
#include "tavrin/detail/IntrusiveList.h"
#include "tavrin/io/async/EventHandler.h"
#include "tavrin/io/async/Request.h"

namespace tavrin {

class AsyncTimeout;

// An INTERNAL timeout alone doesn't keep the loop running.
enum class TimeoutKind { INTERNAL, NORMAL };

// What timeouts are bound to: an event base.
class TimeoutManager {
 public:
  TimeoutManager();
  virtual ~TimeoutManager();

  virtual void bindTimeout(AsyncTimeout* timeout, TimeoutKind kind) = 0;
  virtual void unbindTimeout(AsyncTimeout* timeout) = 0;
  virtual bool scheduleTimeout(AsyncTimeout* timeout, std::chrono::milliseconds delay) = 0;
  virtual bool scheduleTimeoutMicros(AsyncTimeout* timeout, std::chrono::microseconds delay);
  virtual void cancelTimeout(AsyncTimeout* timeout) = 0;
  virtual void bumpHandlingTime() = 0;
  virtual bool isInManagerThread() = 0;

  // Throws std::system_error when the timeout can't be scheduled; the other form answers false.
  void runAfterDelay(Function<void()> function, uint32_t milliseconds, TimeoutKind kind = TimeoutKind::NORMAL);
  bool tryRunAfterDelay(Function<void()> function, uint32_t milliseconds, TimeoutKind kind = TimeoutKind::NORMAL);
  // Drops what runAfterDelay() still has pending.
  void clearCobTimeouts();

 private:
  class CobTimeout;
  struct CobTimeouts;
  std::unique_ptr<CobTimeouts> cobTimeouts_;
};

// A timer of its own in the event loop. Many short-lived ones belong on the base's HHWheelTimer.
class AsyncTimeout {
 public:
  AsyncTimeout();
  explicit AsyncTimeout(TimeoutManager* manager, TimeoutKind kind = TimeoutKind::NORMAL);
  explicit AsyncTimeout(EventBase* base, TimeoutKind kind = TimeoutKind::NORMAL);
  AsyncTimeout(const AsyncTimeout&) = delete;
  AsyncTimeout& operator=(const AsyncTimeout&) = delete;
  virtual ~AsyncTimeout();

  virtual void timeoutExpired() noexcept = 0;

  // Runs timeoutExpired() once, under the given context. Scheduling again moves it.
  bool scheduleTimeout(std::chrono::milliseconds delay,
                       std::shared_ptr<RequestContext> context = RequestContext::saveCurrent());
  bool scheduleTimeout(uint32_t milliseconds, std::shared_ptr<RequestContext> context = RequestContext::saveCurrent()) {
    return scheduleTimeout(std::chrono::milliseconds(milliseconds), std::move(context));
  }
  bool scheduleTimeoutMicros(std::chrono::microseconds delay,
                             std::shared_ptr<RequestContext> context = RequestContext::saveCurrent());
  void cancelTimeout();
  bool isScheduled() const;

  void attachToManager(TimeoutManager* manager, TimeoutKind kind = TimeoutKind::NORMAL);
  void attachEventBase(EventBase* base, TimeoutKind kind = TimeoutKind::NORMAL);
  // Only while not scheduled.
  void detachEventBase();

  BackendEvent& event() { return event_; }

 private:
  static void eventCallback(evutil_socket_t, short, void* timeout);

  BackendEvent event_;
  TimeoutManager* timeoutManager_ = nullptr;
  std::shared_ptr<RequestContext> context_;
};

}  // namespace tavrin
