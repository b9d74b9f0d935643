#pragma once

#include <cstdint>
#include <unordered_set>

namespace tavrin {

class EventBase;

// A key under which each event base may hold a value of its own. Values are destroyed with their base, on its thread,
// or after the key is gone. The calls are for the base's loop thread.
class EventBaseLocalBase {
 public:
  EventBaseLocalBase();
  EventBaseLocalBase(const EventBaseLocalBase&) = delete;
  EventBaseLocalBase& operator=(const EventBaseLocalBase&) = delete;
  // Any thread.
  ~EventBaseLocalBase();

  // Null when there is none.
  void* lookup(EventBase& base) const;
  // The base takes the value over. If it has one already, that stays and the new one is destroyed.
  void store(EventBase& base, void* value, void (*destroy)(void*));
  void erase(EventBase& base);

 private:
  friend class EventBase;

  const uint64_t key_;
  std::unordered_set<EventBase*> bases_;
};

}  // namespace tavrin
