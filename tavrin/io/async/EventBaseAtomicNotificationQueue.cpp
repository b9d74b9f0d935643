/*
 * Lets other threads hand functions to the loop and wakes it through an eventfd. push() stores the
 * function with the caller's context and writes to the descriptor only when the queue asks for it.
 * The handler runs no functions; it just ends the wait, and the loop then serves the queue.
 */
#include "tavrin/io/async/EventBaseAtomicNotificationQueue.h"

#include <cerrno>
#include <stdexcept>

#include "tavrin/Exceptions.h"
#include "tavrin/String.h"
#include "tavrin/logging/Log.h"
#include "tavrin/portability/RetryingCalls.h"
#include "tavrin/system/ProcessId.h"

namespace tavrin {

namespace {

File makeEventDescriptor() {
  File descriptor(portability::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  if (!descriptor) throwSystemErrorFromErrno("Failed to create event descriptor for AtomicNotificationQueue");
  return descriptor;
}

}  // namespace

EventBaseAtomicNotificationQueue::EventBaseAtomicNotificationQueue(EventBase& base, Function<bool(Task&)> run)
    : base_(base), run_(std::move(run)), wakeUp_(makeEventDescriptor()), processId_(cachedProcessId()) {}

void EventBaseAtomicNotificationQueue::start() {
  // Edge-triggered, the descriptor needs no reading.
  event_base* events = base_.libeventBase();
  // Without a libevent base or edge triggering, the descriptor stays readable until handlerReady()
  // reads it, and the loop would never sleep.
  edgeTriggered_ = events && (event_base_get_features(events) & EV_FEATURE_ET);
  initHandler(&base_, NetworkSocket(wakeUp_.fd()));
  registerHandler(READ | PERSIST | (edgeTriggered_ ? EV_ET : 0));
}

EventBaseAtomicNotificationQueue::~EventBaseAtomicNotificationQueue() {
  queue_.discardAll();
  unregisterHandler();
  // In a forked child the outstanding wake-ups belong to the parent, so there is nothing to wait
  // for.
  if (processId_ != cachedProcessId()) return;
  // A thread may have pushed but not yet written, and the descriptor must stay open until it has.
  // Reading an eventfd returns the sum of the writes and clears it, so three wake-ups may arrive
  // as one count of 3.
  while (seenWakeUps_ < queue_.wakeUps()) {
    pollfd descriptor{wakeUp_.fd(), POLLIN, 0};
    portability::poll(&descriptor, 1, -1);
    readWakeUps();
  }
}

void EventBaseAtomicNotificationQueue::push(Function<void()> function) {
  if (queue_.push(std::move(function), RequestContext::saveCurrent())) wakeLoop();
}

void EventBaseAtomicNotificationQueue::handlerReady(uint16_t) noexcept {
  // The loop looks at the queue in every pass.
  if (!edgeTriggered_) readWakeUps();
}

void EventBaseAtomicNotificationQueue::wakeLoop() {
  requireSameProcess();
  const uint64_t one = 1;
  if (writeRetrying(wakeUp_.fd(), &one, sizeof(one)) != sizeof(one)) {
    throwSystemErrorFromErrno("failed to signal AtomicNotificationQueue after write");
  }
}

void EventBaseAtomicNotificationQueue::readWakeUps() {
  requireSameProcess();
  uint64_t count = 0;
  if (portability::read(wakeUp_.fd(), &count, sizeof(count)) == sizeof(count)) {
    // Adds the count and not 1, as the destructor compares this total with the wake-ups announced.
    seenWakeUps_ += count;
  } else if (errno != EAGAIN && errno != EINTR) {
    TAVRIN_LOG(FATAL) << "EventBase: failed to read the queue's event descriptor: " << errnoDescription(errno);
  }
}

// A fork's child shares the descriptor with its parent and would take its wake-ups.
void EventBaseAtomicNotificationQueue::requireSameProcess() const noexcept {
  const pid_t current = cachedProcessId();
  if (current != processId_) [[unlikely]] {
    throwFromNoexcept<std::runtime_error>("Pid mismatch. Pid = " + std::to_string(current) + ". Expecting " +
                                          std::to_string(processId_));
  }
}

}  // namespace tavrin
