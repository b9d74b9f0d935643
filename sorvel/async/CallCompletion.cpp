#include "sorvel/async/CallCompletion.h"

#include "tavrin/fibers/FiberManager.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel {

void ClientBatonCallback::wait(tavrin::EventBase* base) {
  if (!base || (tavrin::fibers::onFiber() && base->inRunningEventBaseThread())) return baton_.wait();
  tavrin::fibers::runInMainContext([&] {
    while (!baton_.isSignalled()) base->driveQueue();
  });
}

void ClientBatonCallback::onResponse(ClientReceiveState&& state) noexcept {
  state_ = std::move(state);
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
