#pragma once

#include <cstdint>

#include <event2/event.h>
#include <event2/event_struct.h>

#include "tavrin/net/NetworkSocket.h"

namespace tavrin {

class EventBase;
class EventBaseBackendBase;

// One libevent event and the event base it is bound to.
class BackendEvent {
 public:
  BackendEvent() = default;
  BackendEvent(const BackendEvent&) = delete;
  BackendEvent& operator=(const BackendEvent&) = delete;
  ~BackendEvent();

  void setEvent(int descriptor, short interest, event_callback_fn callback, void* argument);
  // Binds without asking libevent.
  void bindEventBase(EventBase* base);
  int setEventBase(EventBase* base);
  EventBase* eventBase() const { return base_; }

  int add(const timeval* timeout);
  int remove();
  bool activate(int result);
  bool makeEdgeTriggered();
  EventBaseBackendBase* backend() const;
  bool isRegistered() const;

  // An internal event alone doesn't keep the loop running. libevent goes on waiting after it, so its callback must end
  // the wait for the loop to see what it queued.
  void setInternal(bool internal);
  bool isInternal() const;
  void endWaitIfInternal();

  event* raw() { return &event_; }
  const event* raw() const { return &event_; }

  // Left to backends.
  void* userData = nullptr;
  void (*freeUserData)(void*) = nullptr;

 private:
  event event_{};
  EventBase* base_ = nullptr;
};

// Told when a descriptor is ready. One thread, the event base's.
class EventHandler {
 public:
  enum Interest : uint16_t { READ = EV_READ, WRITE = EV_WRITE, READ_WRITE = EV_READ | EV_WRITE, PERSIST = EV_PERSIST };

  explicit EventHandler(EventBase* base = nullptr, NetworkSocket socket = {});
  EventHandler(const EventHandler&) = delete;
  EventHandler& operator=(const EventHandler&) = delete;
  virtual ~EventHandler();

  virtual void handlerReady(uint16_t events) noexcept = 0;

  // Replaces the interest registered before. Without PERSIST, one event ends it.
  bool registerHandler(uint16_t interest) { return registerImpl(interest, false); }
  // An internal handler alone doesn't keep the loop running.
  bool registerInternalHandler(uint16_t interest) { return registerImpl(interest, true); }
  void unregisterHandler();
  bool isHandlerRegistered() const;
  bool isPending() const;

  // Only while not registered.
  void attachEventBase(EventBase* base);
  void detachEventBase();
  void changeHandlerFD(NetworkSocket socket);
  void initHandler(EventBase* base, NetworkSocket socket);

  EventBase* eventBase() const { return eventBase_; }

 protected:
  BackendEvent event_;

 private:
  bool registerImpl(uint16_t interest, bool internal);
  void requireNotRegistered(const char* operation) const;
  static void eventCallback(evutil_socket_t socket, short events, void* handler);

  EventBase* eventBase_;
};

}  // namespace tavrin
