#pragma once

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <vector>

#include <sys/uio.h>

#include "tavrin/ObserverContainer.h"
#include "tavrin/io/async/AsyncSocketException.h"

namespace tavrin {

class AsyncSocket;
class EventBase;

// What happens to a socket, for those who watch it without being its reader or writer. The calls come on the socket's
// thread. An observer may add and remove observers in them, but leaves the socket as it is.
class AsyncSocketObserverInterface {
 public:
  using TimePoint = std::chrono::steady_clock::time_point;

  // Bytes that are about to be sent. Offsets count all bytes that the socket sends.
  struct PreWriteState {
    size_t startOffset;
    size_t endOffset;  // of the last byte
    uint32_t flags;
    TimePoint when;
    const iovec* vectors;
    size_t vectorCount;
  };

  // What observers want of such a send.
  class PreWriteRequests {
   public:
    void addFlags(uint32_t flags) { flags_ |= flags; }
    // The send ends with that byte, and then has these flags; the rest follows in another. The first such byte counts.
    void splitAfter(size_t offset, uint32_t flags = 0) {
      if (offset < splitOffset_) {
        splitOffset_ = offset;
        flagsAtSplit_ = 0;
      }
      if (offset == splitOffset_) flagsAtSplit_ |= flags;
    }

   private:
    friend class AsyncSocket;
    uint32_t flags_ = 0;
    size_t splitOffset_ = std::numeric_limits<size_t>::max();
    uint32_t flagsAtSplit_ = 0;
  };

  // The kernel did something with a byte that was sent.
  struct ByteEvent {
    size_t offset;
    size_t bytesInSend;
    uint32_t flags;
    TimePoint when;
  };

  virtual ~AsyncSocketObserverInterface() = default;

  virtual void onClose(AsyncSocket*) noexcept {}
  virtual void onConnectAttempt(AsyncSocket*) noexcept {}
  virtual void onConnectSuccess(AsyncSocket*) noexcept {}
  virtual void onConnectError(AsyncSocket*, const AsyncSocketException&) noexcept {}
  virtual void onLoopAttached(AsyncSocket*, EventBase*) noexcept {}
  virtual void onLoopDetached(AsyncSocket*, EventBase*) noexcept {}
  // Byte events are not offered: those who ask for them hear that they are unavailable.
  virtual void onByteEvent(AsyncSocket*, const ByteEvent&) noexcept {}
  virtual void onByteEventsEnabled(AsyncSocket*) noexcept {}
  virtual void onByteEventsUnavailable(AsyncSocket*, const AsyncSocketException&) noexcept {}
  virtual void onPreWrite(AsyncSocket*, const PreWriteState&, PreWriteRequests&) noexcept {}
  virtual void onHandleDetached(AsyncSocket*) noexcept {}
  virtual void onHandleAttached(AsyncSocket*) noexcept {}
};

// Stays with the socket that it was added to.
class AsyncSocketLifecycleObserver : public AsyncSocketObserverInterface {
 public:
  struct Config {
    bool byteEvents = false;
    bool preWrites = false;  // onPreWrite()
  };

  AsyncSocketLifecycleObserver() = default;
  explicit AsyncSocketLifecycleObserver(Config config) : config_(config) {}
  const Config& config() const { return config_; }

  // The connection went over to another socket.
  virtual void onMoved(AsyncSocket* /*from*/, AsyncSocket* /*to*/) noexcept {}
  virtual void onObserverAttached(AsyncSocket*) noexcept {}
  virtual void onObserverDetached(AsyncSocket*) noexcept {}
  virtual void onDestroyed(AsyncSocket*) noexcept {}

 private:
  const Config config_;
};

// Observers that follow the connection when it goes over to another socket. The socket's events reach all of them,
// whatever they subscribed to.
using AsyncSocketObserverContainer = ObserverContainer<AsyncSocketObserverInterface, AsyncSocket>;
using AsyncSocketObserver = AsyncSocketObserverContainer::Observer;

namespace detail {

// In the order in which they came. They may come and go while they are told something.
class LifecycleObserverList {
 public:
  using Observer = AsyncSocketLifecycleObserver;

  // False when it is there already.
  bool add(Observer* observer) {
    if (std::find(observers_.begin(), observers_.end(), observer) != observers_.end()) return false;
    observers_.push_back(observer);
    return true;
  }
  // False when it wasn't there.
  bool remove(Observer* observer) {
    const auto found = std::find(observers_.begin(), observers_.end(), observer);
    if (found == observers_.end()) return false;
    if (telling_ == 0) {
      observers_.erase(found);
    } else {
      *found = nullptr;
    }
    return true;
  }
  bool empty() const { return observers_.empty(); }
  template <typename F>
  void tell(F&& event) {
    if (empty()) return;
    ++telling_;
    for (size_t i = 0; i < observers_.size(); ++i) {
      if (Observer* const observer = observers_[i]) event(*observer);
    }
    if (--telling_ == 0) std::erase(observers_, nullptr);
  }
  std::vector<Observer*> list() const {
    std::vector<Observer*> all = observers_;
    std::erase(all, nullptr);
    return all;
  }

 private:
  std::vector<Observer*> observers_;  // null: removed meanwhile
  int telling_ = 0;
};

}  // namespace detail

}  // namespace tavrin
