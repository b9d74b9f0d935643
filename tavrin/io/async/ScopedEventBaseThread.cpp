#include "tavrin/io/async/ScopedEventBaseThread.h"

#include <system_error>

#include "tavrin/io/async/EventBaseManager.h"
#include "tavrin/portability/Threads.h"
#include "tavrin/system/ThreadName.h"

namespace tavrin {
namespace {

// What peers send may be nested deep, and is read on these threads. The default depends on the process's limits.
constexpr size_t kStackSize = 8 << 20;

}  // namespace

ScopedEventBaseThread::ScopedEventBaseThread(EventBase::Settings settings, EventBaseManager* manager, TextRange name)
    : manager_(manager ? *manager : EventBaseManager::instance()),
      storage_(std::in_place, std::move(settings)),
      eventBase_(&*storage_),
      name_(name.str()) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, kStackSize);
  auto run = [](void* self) -> void* { return static_cast<ScopedEventBaseThread*>(self)->run(), nullptr; };
  int error = pthread_create(&thread_, &attributes, run, this);
  pthread_attr_destroy(&attributes);
  if (error) throw std::system_error(error, std::generic_category(), "Starting the thread of an event base");
  eventBase_->spinUntilRunning();
}

ScopedEventBaseThread::~ScopedEventBaseThread() {
  eventBase_->terminateLoopSoon();
  stop_.post();
  pthread_join(thread_, nullptr);
}

void ScopedEventBaseThread::run() {
  if (!name_.empty()) setCurrentThreadName(name_);
  manager_.setThreadEventBase(eventBase_, false);
  eventBase_->loopForever();
  eventBase_->registerDestructionCallback([this] { manager_.clearThreadEventBase(); });
  // Others may have ended the loop; the base lives until its owner lets it go.
  stop_.wait();
  storage_.reset();
}

}  // namespace tavrin
