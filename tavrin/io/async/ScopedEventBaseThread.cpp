#include "tavrin/io/async/ScopedEventBaseThread.h"

#include "tavrin/io/async/EventBaseManager.h"
#include "tavrin/system/ThreadName.h"

namespace tavrin {

ScopedEventBaseThread::ScopedEventBaseThread(EventBase::Settings settings, EventBaseManager* manager, TextRange name)
    : manager_(manager ? *manager : EventBaseManager::instance()),
      storage_(std::in_place, std::move(settings)),
      eventBase_(&*storage_),
      thread_([this, name = name.str()] { run(name); }) {
  eventBase_->spinUntilRunning();
}

ScopedEventBaseThread::~ScopedEventBaseThread() {
  eventBase_->terminateLoopSoon();
  stop_.post();
  thread_.join();
}

void ScopedEventBaseThread::run(const std::string& name) {
  if (!name.empty()) setCurrentThreadName(name);
  manager_.setThreadEventBase(eventBase_, false);
  eventBase_->loopForever();
  eventBase_->registerDestructionCallback([this] { manager_.clearThreadEventBase(); });
  // Others may have ended the loop; the base lives until its owner lets it go.
  stop_.wait();
  storage_.reset();
}

}  // namespace tavrin
