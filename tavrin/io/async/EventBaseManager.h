#pragma once

#include <memory>
#include <optional>

#include "tavrin/ThreadLocal.h"
#include "tavrin/io/async/EventBase.h"

namespace tavrin {

// Knows which event base belongs to which thread. Each call is about the calling thread.
class EventBaseManager {
 public:
  // The process-wide one; never destroyed.
  static EventBaseManager& instance();

  // Throws std::runtime_error when the thread has one. An owned base is deleted with its entry or its thread.
  void setThreadEventBase(EventBase* base, bool owned);
  void clearThreadEventBase();
  // Made on first use, and then owned by the thread.
  EventBase* threadEventBase();

  // For the bases made from now on.
  void setObserver(std::shared_ptr<LoopTimeObserver> observer) { observer_ = std::move(observer); }

 private:
  struct EventBaseInfo {
    std::unique_ptr<EventBase> owned;
    EventBase* base = nullptr;
  };

  ThreadLocal<EventBaseInfo> info_;
  std::shared_ptr<LoopTimeObserver> observer_;
};

}  // namespace tavrin
