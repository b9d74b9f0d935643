#pragma once

#include <memory>
#include <utility>

#include "sorvel/async/RequestCallback.h"
#include "sorvel/async/RequestChannel.h"
#include "tavrin/Expected.h"
#include "tavrin/Function.h"
#include "tavrin/fibers/Baton.h"
#include "tavrin/futures/Future.h"
#include "tavrin/logging/Log.h"

// What generated clients give to a channel to learn how a call ended.
namespace sorvel {

// For a caller that waits. Lives on its stack.
class ClientBatonCallback final : public RequestClientCallback {
 public:
  // The state receives what the call delivers.
  explicit ClientBatonCallback(ClientReceiveState& state, tavrin::Executor::KeepAlive executor = {})
      : state_(state), executor_(std::move(executor)) {}

  // Makes the call and returns once it completed; throws what the function throws. The base is the channel's, and must
  // not begin to end before the call is made. While nobody drives it, this thread does. Beside a thread that does, and
  // on a fiber of its loop, the caller sleeps, and the loop must go on; on that loop's thread otherwise, it is a
  // std::logic_error.
  //
  // A fiber that waits must end before its manager does, as the call's context lies on its stack. It may not wait
  // inside a catch block: that ends the process.
  void sendAndWait(tavrin::EventBase* base, tavrin::Function<void()> send);

  void onResponse(ClientReceiveState&& state) noexcept override;
  void onResponseError(tavrin::exception_wrapper error) noexcept override;
  bool isSync() const override { return true; }
  bool isInlineSafe() const override { return true; }
  tavrin::Executor::KeepAlive getExecutor() const override { return executor_; }

 private:
  ClientReceiveState& state_;
  tavrin::Executor::KeepAlive executor_;
  tavrin::fibers::Baton baton_;
};

// Hands everything to one function.
class FunctionReplyCallback final : public RequestCallback {
 public:
  explicit FunctionReplyCallback(tavrin::Function<void(ClientReceiveState&&)> reply) : reply_(std::move(reply)) {}

  void requestSent() override {}
  void replyReceived(ClientReceiveState&& state) override { reply_(std::move(state)); }
  void requestError(ClientReceiveState&& state) override;

 private:
  tavrin::Function<void(ClientReceiveState&&)> reply_;
};

// How a call ended, with what is left of its response.
using CallFailure = std::pair<tavrin::exception_wrapper, ClientReceiveState>;
template <typename T>
using CallOutcome = tavrin::Expected<std::pair<T, ClientReceiveState>, CallFailure>;

// Fulfils a promise. The channel lives until then.
template <typename T>
class FutureCallback : public RequestCallback {
 public:
  // Reads the result out of a response. Answers what is wrong with it; empty on success.
  using Receive = tavrin::exception_wrapper (*)(T& result, ClientReceiveState& state);

  FutureCallback(tavrin::Promise<CallOutcome<T>> promise, Receive receive, std::shared_ptr<RequestChannel> channel)
      : promise_(std::move(promise)), receive_(receive), channel_(std::move(channel)) {}

  void requestSent() override {}
  void replyReceived(ClientReceiveState&& state) override {
    TAVRIN_CHECK(!state.isException());
    T result{};
    if (auto error = receive_(result, state)) {
      fail(std::move(error), std::move(state));
    } else {
      promise_.setValue(std::pair(std::move(result), std::move(state)));
    }
  }
  void requestError(ClientReceiveState&& state) override {
    TAVRIN_CHECK(state.isException());
    auto error = std::move(state.exception());
    fail(std::move(error), std::move(state));
  }

 private:
  void fail(tavrin::exception_wrapper error, ClientReceiveState&& state) {
    promise_.setValue(tavrin::makeUnexpected(CallFailure(std::move(error), std::move(state))));
  }

  tavrin::Promise<CallOutcome<T>> promise_;
  Receive receive_;
  std::shared_ptr<RequestChannel> channel_;
};

// The same for a future whose functions don't run where the call completes.
template <typename T>
class SemiFutureCallback final : public FutureCallback<T> {
 public:
  using FutureCallback<T>::FutureCallback;
  bool isInlineSafe() const override { return true; }
};

namespace detail {
// The interceptors' part in a response. Throws what they threw.
void showResponseToInterceptors(const ClientReceiveState& state);
}  // namespace detail

// The result, once the interceptors have seen the response. Throws what went wrong.
template <typename T>
T extractResult(CallOutcome<T>&& outcome) {
  detail::showResponseToInterceptors(outcome ? outcome->second : outcome.error().second);
  if (!outcome) outcome.error().first.throw_exception();
  return std::move(outcome->first);
}

}  // namespace sorvel
