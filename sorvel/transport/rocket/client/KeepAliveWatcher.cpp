/*
 * Sends keep-alive frames at a fixed interval and closes the transport once the last answer is
 * older than the time-out. start() sends the first frame and arms the timer; each expiry then
 * checks the age of lastAnswer_, arms the timer again and sends the next frame.
 * handleKeepaliveFrame() moves lastAnswer_ forward.
 */
#include "sorvel/transport/rocket/client/KeepAliveWatcher.h"

#include <utility>

#include <fmt/format.h>

#include "sorvel/transport/rocket/framing/FrameSerializer.h"
#include "tavrin/io/async/EventBase.h"
#include "tavrin/logging/Log.h"
#include "tavrin/portability/Clock.h"

namespace sorvel::rocket {

KeepAliveWatcher::KeepAliveWatcher(tavrin::EventBase* base, tavrin::AsyncTransport* transport,
                                   std::chrono::milliseconds timeout)
    : base_(base), transport_(transport), timeout_(timeout), interval_(timeout / 5) {
  // Integer division: 4 ms gives an interval of 0, 5 ms gives 1.
  if (interval_.count() <= 0) {
    TAVRIN_LOG(FATAL) << fmt::format("KeepAlive Timeout is too small to be meanlingful: {}ms!", timeout.count());
  }
}

void KeepAliveWatcher::start(std::unique_ptr<SetupFrame>& setup) {
  // An early return leaves `setup` with the caller, who can pass it again later.
  if (started_ || !base_ || !transport_->good()) return;
  started_ = true;
  // Starts the count afresh; after a pause, an old time would close the transport at the first
  // check.
  lastAnswer_ = tavrin::steadyNow();
  DestroyGuard guard(this);
  sendKeepAlive(std::move(setup));
  // The write may have failed at once.
  if (started_) checkTimeout();
}

void KeepAliveWatcher::stop() {
  started_ = false;
  cancelTimeout();
}

void KeepAliveWatcher::detachEventBase() {
  stop();
  base_ = nullptr;
}

void KeepAliveWatcher::attachEventBase(tavrin::EventBase* base) {
  if (base_) TAVRIN_LOG(ERROR) << "Attempted attach without detaching first!";
  base_ = base;
  std::unique_ptr<SetupFrame> none;
  start(none);
}

void KeepAliveWatcher::handleKeepaliveFrame(std::unique_ptr<tavrin::IOBuf> frame) {
  if (KeepAliveFrame(std::move(frame)).flags.has(Flags::kRespond)) {
    TAVRIN_LOG_EVERY_SECONDS(WARNING, 10) << "Received Respond Flagged Keep Alive Frame, ignoring!";
    return;
  }
  lastAnswer_ = tavrin::steadyNow();
}

void KeepAliveWatcher::sendKeepAlive(std::unique_ptr<SetupFrame> setup) {
  DestroyGuard guard(this);
  FrameSerializer frames;
  // The setup frame goes into the same write, ahead of the keep-alive.
  if (setup) std::move(*setup).writeInto(frames);
  KeepAliveFrame(Flags(Flags::kRespond), nullptr).writeInto(frames);
  transport_->writeChain(this, std::move(frames).move());
}

void KeepAliveWatcher::checkTimeout() {
  // With a time-out of 1000 ms the checks are 200 ms apart, so silence is noticed up to about 200
  // ms late.
  if (tavrin::steadyNow() - lastAnswer_ <= timeout_) return base_->timer().scheduleTimeout(this, interval_);
  TAVRIN_LOG_EVERY_SECONDS(ERROR, 1) << "Slow Connection Detected, closing socket.";
  // Set before closing, so that callbacks run by closeNow() already see closedTransport() as true.
  closed_ = true;
  transport_->closeNow();
}

void KeepAliveWatcher::timeoutExpired() noexcept {
  DestroyGuard guard(this);
  if (!transport_->good()) return stop();
  // The timer is armed before the write: if that fails at once, writeErr() calls stop() and
  // cancels it.
  checkTimeout();
  if (!closed_) sendKeepAlive();
}

}  // namespace sorvel::rocket
