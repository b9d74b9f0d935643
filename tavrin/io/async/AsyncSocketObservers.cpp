#include "tavrin/io/async/AsyncSocketObservers.h"

#include "tavrin/io/async/AsyncSocket.h"
#include "tavrin/logging/Log.h"

namespace tavrin {

void AsyncSocket::addLifecycleObserver(LifecycleObserver* observer) {
  if (!lifecycleObservers_.add(observer)) {
    TAVRIN_LOG(FATAL) << "Check failed: std::find(observers.begin(), observers.end(), observer) == observers.end() ";
  }
  observer->onObserverAttached(this);
  if (!observer->config().byteEvents) return;
  if (byteEvents_.failure) {
    observer->onByteEventsUnavailable(this, *byteEvents_.failure);
  } else if (byteEvents_.enabled) {
    observer->onByteEventsEnabled(this);
  } else if (state_ == SocketState::ESTABLISHED) {
    enableByteEvents();
  }
}

bool AsyncSocket::removeLifecycleObserver(LifecycleObserver* observer) {
  if (!lifecycleObservers_.remove(observer)) return false;
  observer->onObserverDetached(this);
  return true;
}

void AsyncSocket::enableByteEvents() {
  if (byteEvents_.enabled || byteEvents_.failure) return;
  failByteEvents(AsyncSocketException(AsyncSocketException::NOT_SUPPORTED,
                                      withAddr("failed to enable byte events: platform not supported")));
}

void AsyncSocket::failByteEvents(const AsyncSocketException& exception) {
  byteEvents_.failure.emplace(exception);
  lifecycleObservers_.tell([&](LifecycleObserver& observer) {
    if (observer.config().byteEvents) observer.onByteEventsUnavailable(this, exception);
  });
}

void AsyncSocket::applyPreWriteRequests(const iovec*& vectors, size_t& count, uint32_t& flags, iovec* room) {
  size_t total = 0;
  for (size_t i = 0; i < count; ++i) total += vectors[i].iov_len;
  if (total == 0) return;

  const AsyncSocketObserverInterface::PreWriteState state{.startOffset = rawBytesWritten_,
                                                          .endOffset = rawBytesWritten_ + total - 1,
                                                          .flags = flags,
                                                          .when = std::chrono::steady_clock::now(),
                                                          .vectors = vectors,
                                                          .vectorCount = count};
  AsyncSocketObserverInterface::PreWriteRequests requests;
  lifecycleObservers_.tell([&](LifecycleObserver& observer) {
    if (observer.config().preWrites) observer.onPreWrite(this, state, requests);
  });
  flags |= requests.flags_;
  const size_t last = requests.splitOffset_;
  if (last < state.startOffset || last > state.endOffset) return;
  flags |= requests.flagsAtSplit_;
  if (last == state.endOffset) return;
  flags |= WriteFlags::CORK;
  count = splitIovecRange(0, last - state.startOffset, vectors, count, room);
  vectors = room;
}

}  // namespace tavrin
