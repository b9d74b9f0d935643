#include "tavrin/io/async/EventBaseLocal.h"

#include <atomic>
#include <mutex>

#include "tavrin/ScopeGuard.h"
#include "tavrin/io/async/EventBaseCore.h"

namespace tavrin {

namespace {

// Guards the sets in which keys and bases know each other, all of them: they seldom change. No user code runs under it.
constinit std::mutex linksMutex;

uint64_t nextKey() {
  static std::atomic<uint64_t> next{0};
  return next.fetch_add(1, std::memory_order_relaxed);
}

}  // namespace

EventBaseLocalBase::EventBaseLocalBase() : key_(nextKey()) {}

EventBaseLocalBase::~EventBaseLocalBase() {
  std::lock_guard lock(linksMutex);
  for (EventBase* base : bases_) {
    base->core_->localOwners.erase(this);
    base->runInLoopThread([core = base->core_.get(), key = key_] { core->eraseLocal(key); });
  }
}

void* EventBaseLocalBase::lookup(EventBase& base) const {
  auto found = base.core_->locals.find(key_);
  return found == base.core_->locals.end() ? nullptr : found->second.get();
}

void EventBaseLocalBase::store(EventBase& base, void* value, void (*destroy)(void*)) {
  std::unique_ptr<void, void (*)(void*)> owned(value, destroy);
  if (!base.core_->locals.try_emplace(key_, std::move(owned)).second) return;
  auto undo = makeGuard([&] { erase(base); });
  std::lock_guard lock(linksMutex);
  bases_.insert(&base);
  base.core_->localOwners.insert(this);
  undo.dismiss();
}

void EventBaseLocalBase::erase(EventBase& base) {
  {
    std::lock_guard lock(linksMutex);
    bases_.erase(&base);
    base.core_->localOwners.erase(this);
  }
  base.core_->eraseLocal(key_);
}

void EventBase::Core::eraseLocal(uint64_t key) {
  // The value's destructor may look for the entry.
  auto local = locals.extract(key);
}

bool EventBase::Core::destroyLocals() {
  const bool any = !locals.empty();
  while (!locals.empty()) {
    {
      std::lock_guard lock(linksMutex);
      for (EventBaseLocalBase* owner : localOwners) owner->bases_.erase(&base);
      localOwners.clear();
    }
    // The value's destructor may store others.
    eraseLocal(locals.begin()->first);
  }
  return any;
}

}  // namespace tavrin
