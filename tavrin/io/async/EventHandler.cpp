/*
 * Ties a descriptor to an event base through a libevent event record. A handler fills in the
 * record and registers it for an interest; the base's backend then watches it, and eventCallback
 * brings each event back to handlerReady. A handler has to be unregistered before its descriptor
 * or base is changed with the checked methods, which abort otherwise. Filling in the record wipes
 * its base and flags, so these are set again after it each time.
 */
#include "tavrin/io/async/EventHandler.h"

#include <cerrno>
#include <cstdlib>

#include "tavrin/Exceptions.h"
#include "tavrin/String.h"
#include "tavrin/io/async/EventBase.h"
#include "tavrin/logging/Log.h"

namespace tavrin {

namespace {
// An event that has fired but whose callback hasn't run yet counts as registered too, so it can
// still be removed.
constexpr int kRegistered = EVLIST_TIMEOUT | EVLIST_INSERTED | EVLIST_SIGNAL | EVLIST_ACTIVE;
}

BackendEvent::~BackendEvent() {
  if (userData && freeUserData) freeUserData(userData);
}

void BackendEvent::setEvent(int descriptor, short interest, event_callback_fn callback, void* argument) {
  event_assign(&event_, nullptr, descriptor, interest, callback, argument);
}

void BackendEvent::bindEventBase(EventBase* base) {
  base_ = base;
  // Written straight into the record, so null clears the base; setEventBase leaves the record as
  // it is when given null.
  event_.ev_base = base ? base->libeventBase() : nullptr;
}

int BackendEvent::setEventBase(EventBase* base) {
  base_ = base;
  event_base* libeventBase = base ? base->libeventBase() : nullptr;
  return libeventBase ? event_base_set(libeventBase, &event_) : 0;
}

void BackendEvent::setInternal(bool internal) {
  event_.ev_evcallback.evcb_flags &= ~EVLIST_INTERNAL;
  if (internal) event_.ev_evcallback.evcb_flags |= EVLIST_INTERNAL;
}

bool BackendEvent::isInternal() const { return event_.ev_evcallback.evcb_flags & EVLIST_INTERNAL; }

EventBaseBackendBase* BackendEvent::backend() const { return base_ ? base_->backend() : nullptr; }

int BackendEvent::add(const timeval* timeout) {
  EventBaseBackendBase* backend = this->backend();
  // Without a base this fails with -1, just like a refusal by the backend.
  return backend ? backend->addBackendEvent(&event_, timeout) : -1;
}

int BackendEvent::remove() {
  EventBaseBackendBase* backend = this->backend();
  return backend ? backend->deleteBackendEvent(&event_) : -1;
}

bool BackendEvent::activate(int result) {
  EventBaseBackendBase* backend = this->backend();
  return backend && backend->activateBackendEvent(&event_, result);
}

bool BackendEvent::makeEdgeTriggered() {
  EventBaseBackendBase* backend = this->backend();
  return backend && backend->enableEdgeTriggering(&event_);
}

void BackendEvent::endWaitIfInternal() {
  if (isInternal()) {
    if (EventBaseBackendBase* backend = this->backend()) backend->breakBackendLoop();
  }
}

bool BackendEvent::isRegistered() const { return event_.ev_evcallback.evcb_flags & kRegistered; }

EventHandler::EventHandler(EventBase* base, NetworkSocket socket) : eventBase_(base) {
  // An interest of 0: the record knows its descriptor and callback but waits for nothing until it
  // is registered.
  event_.setEvent(socket.fd, 0, &eventCallback, this);
  if (base) {
    event_.setEventBase(base);
  } else {
    // event_assign without a base may fall back on libevent's current one, so the record is
    // cleared explicitly.
    event_.bindEventBase(nullptr);
  }
}

EventHandler::~EventHandler() { unregisterHandler(); }

bool EventHandler::registerImpl(uint16_t interest, bool internal) {
  if (isHandlerRegistered()) {
    // Nothing to do for the same interest. Going from READ to READ and WRITE, say, takes the event
    // out first, because libevent forbids filling in a record that is pending.
    if (event_.raw()->ev_events == static_cast<short>(interest) && event_.isInternal() == internal) return true;
    event_.remove();
  }
  EventBase* base = event_.eventBase();
  const int descriptor = event_.raw()->ev_fd;
  event_.setEvent(descriptor, static_cast<short>(interest), &eventCallback, this);
  event_.setEventBase(base);
  // Comes after the base is set: event_base_set refuses a record that has flags beyond the initial
  // one.
  event_.setInternal(internal);
  if (event_.add(nullptr) >= 0) return true;
  TAVRIN_LOG(ERROR) << "EventBase: failed to register event handler for fd " << descriptor << ": "
                    << errnoDescription(errno);
  event_.remove();
  return false;
}

void EventHandler::unregisterHandler() {
  if (isHandlerRegistered()) event_.remove();
}

bool EventHandler::isHandlerRegistered() const { return event_.isRegistered(); }

bool EventHandler::isPending() const {
  // True between the firing and the callback, and only if reading is among the results; a pending
  // write alone doesn't count.
  return (event_.raw()->ev_evcallback.evcb_flags & EVLIST_ACTIVE) && (event_.raw()->ev_res & EV_READ);
}

void EventHandler::attachEventBase(EventBase* base) {
  event_.setEventBase(base);
  eventBase_ = base;
}

void EventHandler::detachEventBase() {
  requireNotRegistered("detachEventBase");
  event_.bindEventBase(nullptr);
}

void EventHandler::changeHandlerFD(NetworkSocket socket) {
  requireNotRegistered("changeHandlerFD");
  EventBase* base = event_.eventBase();
  // Puts the interest back to 0, so the handler must be registered again to hear from the new
  // descriptor.
  event_.setEvent(socket.fd, 0, &eventCallback, this);
  event_.bindEventBase(base);
}

void EventHandler::initHandler(EventBase* base, NetworkSocket socket) {
  requireNotRegistered("initHandler");
  event_.setEvent(socket.fd, 0, &eventCallback, this);
  event_.setEventBase(base);
  eventBase_ = base;
}

void EventHandler::requireNotRegistered(const char* operation) const {
  if (!isHandlerRegistered()) return;
  TAVRIN_LOG(ERROR) << operation << " called on registered handler; aborting";
  // Refilling a record that is still in libevent's lists would corrupt them, so the process ends
  // here.
  std::abort();
}

void EventHandler::eventCallback(evutil_socket_t, short events, void* argument) {
  auto* handler = static_cast<EventHandler*>(argument);
  // Base and id are fetched before the handler runs, as it may delete itself. The id is just an
  // address that names this handler to observers.
  EventBase* base = handler->eventBase_;
  const void* id = &handler->eventBase_;
  // Done before the handler runs, since afterwards the record may no longer exist.
  handler->event_.endWaitIfInternal();
  base->bumpHandlingTime();
  // The handler may be gone when this returns.
  base->observed(id, EventBase::CallbackObserver::HANDLER,
                 [&] { handler->handlerReady(static_cast<uint16_t>(events)); });
}

}  // namespace tavrin
