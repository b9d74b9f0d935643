/*
 * Lets a caller wait for the end of a call, and passes outcomes on to a reply function or to
 * interceptors. sendAndWait() makes the call, then drives the base itself or sleeps until
 * onResponse() or onResponseError() has filled the caller's state and signalled the baton.
 */
#include "sorvel/async/CallCompletion.h"

#include <stdexcept>

#include "tavrin/Exceptions.h"
#include "tavrin/fibers/EventBaseLoopDriver.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel {

void ClientBatonCallback::sendAndWait(tavrin::EventBase* base, tavrin::Function<void()> send) {
  if (base && !base->isRunning()) {
    // A fiber would be parked, by the channel too, with nobody left to drive the base.
    return tavrin::fibers::runInMainContext([&] {
      send();
      while (!baton_.isSignalled()) base->driveQueue();
    });
  }
  // Checked before send(), so a refused call was never made.
  if (base && base->inRunningEventBaseThread() && !tavrin::fibers::onFiberOf(base)) {
    tavrin::throwException<std::logic_error>("A call can't be waited for on the thread that its answer comes on");
  }
  send();
  baton_.wait();
}

void ClientBatonCallback::onResponse(ClientReceiveState&& state) noexcept {
  state_ = std::move(state);
  // Comes last, since the waiter may now return and end the life of this callback, which is on its
  // stack.
  baton_.signal();
}

void ClientBatonCallback::onResponseError(tavrin::exception_wrapper error) noexcept {
  state_ = ClientReceiveState(std::move(error), nullptr);
  baton_.signal();
}

void FunctionReplyCallback::requestError(ClientReceiveState&& state) {
  TAVRIN_VLOG(1) << "Got an exception in FunctionReplyCallback replyReceiveError: " << state.exception().describe();
  reply_(std::move(state));
}

void detail::showResponseToInterceptors(const ClientReceiveState& state) {
  if (ContextStack* context = state.context()) context->processClientInterceptorsOnResponse(state.header()).value();
}

}  // namespace sorvel
