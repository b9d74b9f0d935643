#pragma once

#include "tavrin/detail/IntrusiveList.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel::rocket {

// Lets all connections of an event base write at the end of a loop pass, when its other callbacks have run: what they
// queued leaves in one write for each connection. Loop thread only.
class FlushManager final : private tavrin::EventBase::LoopCallback {
 public:
  // The event base's own, made on first use and destroyed with it.
  static FlushManager& of(tavrin::EventBase& base);

  // The callback, which must not be queued anywhere, runs once. Queued by another flush callback, it runs in a later
  // pass.
  void enqueueFlush(tavrin::EventBase::LoopCallback& flush);

 private:
  explicit FlushManager(tavrin::EventBase& base) : base_(base) {}
  void invoke() override;

  tavrin::EventBase& base_;
  tavrin::detail::IntrusiveList<LoopCallback, LoopCallback> pending_;
  bool secondPass_ = false;
};

}  // namespace sorvel::rocket
