#include "sorvel/transport/rocket/client/FlushManager.h"

#include <utility>

#include "tavrin/io/async/EventBaseLocal.h"

namespace sorvel::rocket {

using tavrin::EventBase;

FlushManager& FlushManager::of(EventBase& base) {
  // Never destroyed: event bases may outlive the process's other statics.
  static auto* flushManagerKey = new tavrin::EventBaseLocalBase;
  if (void* found = flushManagerKey->lookup(base)) return *static_cast<FlushManager*>(found);
  auto* created = new FlushManager(base);
  flushManagerKey->store(base, created, [](void* manager) { delete static_cast<FlushManager*>(manager); });
  return *created;
}

void FlushManager::enqueueFlush(EventBase::LoopCallback& flush) {
  pending_.push_back(flush);
  if (!isQueued()) base_.queueLoopCallback(this);
}

void FlushManager::invoke() {
  // Once more in this pass, behind the callbacks that stand in it already.
  if (std::exchange(secondPass_, !secondPass_) == false) return base_.queueLoopCallback(this, true);
  auto flushes = std::move(pending_);
  while (EventBase::LoopCallback* flush = flushes.pop_front()) flush->invoke();
}

}  // namespace sorvel::rocket
