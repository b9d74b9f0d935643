#pragma once

#include "tavrin/io/async/AsyncSocketException.h"
#include "tavrin/net/NetworkSocket.h"

namespace tavrin {

class AsyncSocket;
class EventBase;

// Where an AsyncSocket tells of its life, for those who watch sockets without being their reader or writer. Nobody can
// register yet, so nothing is done.
class AsyncSocketObservers {
 public:
  void closing(AsyncSocket&) {}
  void connectAttempt(AsyncSocket&) {}
  void connectSuccess(AsyncSocket&) {}
  void connectError(AsyncSocket&, const AsyncSocketException&) {}
  void loopAttached(AsyncSocket&, EventBase*) {}
  void loopDetached(AsyncSocket&, EventBase*) {}
  void handleAttached(AsyncSocket&) {}
  void handleDetached(AsyncSocket&) {}
  void moved(AsyncSocket& /*from*/, AsyncSocket& /*to*/) {}
  void destroyed(AsyncSocket&) {}
};

}  // namespace tavrin
