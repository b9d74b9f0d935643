#pragma once

#include <optional>
#include <string>

#include <pthread.h>

#include "tavrin/TextRange.h"
#include "tavrin/io/async/EventBase.h"
#include "tavrin/synchronization/Baton.h"

namespace tavrin {

class EventBaseManager;

// A thread that runs an event loop. The destructor ends the loop, and with it the base, and joins the thread.
class ScopedEventBaseThread : public IOExecutor, public SequencedExecutor {
 public:
  ScopedEventBaseThread() : ScopedEventBaseThread(TextRange()) {}
  explicit ScopedEventBaseThread(TextRange name) : ScopedEventBaseThread(EventBase::Settings(), nullptr, name) {}
  explicit ScopedEventBaseThread(EventBaseManager* manager) : ScopedEventBaseThread(manager, TextRange()) {}
  ScopedEventBaseThread(EventBaseManager* manager, TextRange name)
      : ScopedEventBaseThread(EventBase::Settings(), manager, name) {}
  // Null: the process-wide manager. Throws when the thread can't start.
  ScopedEventBaseThread(EventBase::Settings settings, EventBaseManager* manager, TextRange name);
  ScopedEventBaseThread(const ScopedEventBaseThread&) = delete;
  ScopedEventBaseThread& operator=(const ScopedEventBaseThread&) = delete;
  ~ScopedEventBaseThread() override;

  EventBase* getEventBase() override { return eventBase_; }
  void add(Function<void()> function) override { eventBase_->add(std::move(function)); }
  bool keepAliveAcquire() noexcept override { return eventBase_->keepAliveAcquire(); }
  void keepAliveRelease() noexcept override { eventBase_->keepAliveRelease(); }

 private:
  void run();

  EventBaseManager& manager_;
  std::optional<EventBase> storage_;  // destroyed by the thread
  EventBase* const eventBase_;
  Baton stop_;
  const std::string name_;
  pthread_t thread_;
};

}  // namespace tavrin
