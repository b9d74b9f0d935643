/*
 * Carries a sink's items from a coroutine to the transport, and credits and the final response
 * back, over two queues. sink() spends one credit per item and then waits for the response, while
 * processServerMessages() hands queued items to the server callback. When the server finishes,
 * end() queues the response and stops the item generator through a cancel token.
 */
#include "sorvel/async/ClientSinkBridge.h"

#include "sorvel/Exceptions.h"
#include "sorvel/async/RequestClientCallbackWrapper.h"
#include "sorvel/transport/rocket/Types.h"
#include "tavrin/logging/Log.h"

namespace sorvel::detail {

using rocket::ErrorCode;
using rocket::RocketException;
using tavrin::exception_wrapper;
using Result = tavrin::Try<StreamPayload>;

// Runs when a sink is dropped unused: the server is told first, since the bridge may be gone after
// release().
void ClientSinkDeleter::operator()(ClientSinkBridge* bridge) const {
  bridge->cancel(Result(
      exception_wrapper(TApplicationException(TApplicationException::INTERRUPTION, "never called sink object"))));
  bridge->release();
}

SinkClientCallbackHolder ClientSinkBridge::create(RequestClientCallbackHolder callback) {
  return SinkClientCallbackHolder(new ClientSinkBridge(
      std::make_unique<RequestClientCallbackWrapper<ClientSinkPtr>>(std::move(callback), BufferOptions())));
}

// ---- The client's side

void ClientSinkBridge::cancel(Result payload) {
  TAVRIN_CHECK(payload.hasException());
  serverQueue_.push(std::move(payload));
}

void ClientSinkBridge::cancelByClient() { cancel(Result(exception_wrapper(RocketException(ErrorCode::CANCELED)))); }

tavrin::coro::Task<Result> ClientSinkBridge::sink(ClientSinkPtr client, Items items) {
  struct Release {
    void operator()(ClientSinkBridge* bridge) const { bridge->release(); }
  };
  // From here on the sink is in use, and told its end below.
  const std::unique_ptr<ClientSinkBridge, Release> self(client.release());
  const tavrin::CancelToken cancelled = (co_await tavrin::coro::currentEnvironment()).cancelToken;
  const tavrin::CancelToken ended = self->serverCancelSource_.token();
  // The generator stops for either reason, but the two tokens stay separate because the code below
  // must tell them apart.
  const tavrin::CancelToken unwanted = tavrin::CancelToken::merge(cancelled, ended);

  uint64_t credits = 0;
  while (!ended.isCancellationRequested()) {
    // A grant of 2 lets two items through before the loop comes back here to wait.
    if (credits == 0) {
      std::optional<Result> response = co_await self->receive(credits);
      if (response) co_return std::move(*response);
      if (cancelled.isCancellationRequested()) {
        self->cancelByClient();
        throw tavrin::OperationCancelled();
      }
      continue;
    }

    std::optional<Result> item;
    exception_wrapper failure;
    try {
      item = co_await items.next(unwanted);
    } catch (...) {
      failure = exception_wrapper::current();
    }
    // Checked before the failure and the cancellation: once the server has ended the sink, its
    // response decides the result.
    if (ended.isCancellationRequested()) break;
    if (cancelled.isCancellationRequested()) {
      self->cancelByClient();
      // The generator's own exception takes precedence over the plain cancellation.
      if (failure) failure.throw_exception();
      throw tavrin::OperationCancelled();
    }
    if (failure) {
      self->cancel(Result(failure));
      failure.throw_exception();
    }
    if (!item) {
      // Pushes an empty Try, which passOn() turns into onSinkComplete().
      self->serverQueue_.push();
      break;
    }
    // Has to be read before the item is moved away.
    const bool isLast = !item->hasValue();
    self->serverQueue_.push(std::move(*item));
    if (isLast) co_return Result();
    --credits;
  }

  while (true) {
    std::optional<Result> response = co_await self->receive(credits);
    if (response) co_return std::move(*response);
    // The server has already ended the sink or its completion is queued, so cancellation is not
    // reported again.
    if (cancelled.isCancellationRequested()) throw tavrin::OperationCancelled();
  }
}

// Waits for the server, or for the task's cancellation. Answers the final response when it has come.
tavrin::coro::Task<std::optional<Result>> ClientSinkBridge::receive(uint64_t& credits) {
  tavrin::coro::SignalBaton& ready = consumer_.renew();
  // False means messages are already there, so there is nothing to wait for.
  if (clientQueue_.wait(&consumer_)) co_await tavrin::coro::waitOrCancel(ready);
  for (ClientMessages messages = clientQueue_.getMessages(); !messages.empty(); messages.popFront()) {
    if (Result* response = std::get_if<Result>(&messages.front())) co_return std::move(*response);
    // Grants add up: 3 and 2 waiting together give 5 credits.
    credits += std::get<uint64_t>(messages.front());
  }
  co_return std::nullopt;
}

// ---- The transport's side

bool ClientSinkBridge::onSinkRequestN(uint64_t n) {
  // A grant of zero would only wake the coroutine for nothing.
  if (n > 0) clientQueue_.push(n);
  return true;
}

void ClientSinkBridge::onFinalResponse(StreamPayload&& payload) { end(Result(std::move(payload))); }
void ClientSinkBridge::onFinalResponseError(exception_wrapper error) { end(Result(std::move(error))); }

// Closing the items goes last: it may give up the last reference.
void ClientSinkBridge::end(Result&& result) {
  server_ = nullptr;
  // Queued before the cancellation is requested, so that a sink() stopped by the token finds the
  // response in receive().
  clientQueue_.push(std::move(result));
  serverCancelSource_.requestCancellation();
  serverQueue_.close();
}

void ClientSinkBridge::processServerMessages() {
  while (!serverQueue_.wait(this)) {
    for (ServerMessages messages = serverQueue_.getMessages(); !messages.empty(); messages.popFront()) {
      // The server may end the sink inside this call.
      if (passOn(std::move(messages.front())) && !serverQueue_.isClosed()) continue;
      // Messages left in the batch are dropped, and nothing of the bridge is touched after its
      // server side is released.
      serverQueue_.close();
      return releaseServerSide();
    }
  }
}

// False: nothing more may be passed on.
bool ClientSinkBridge::passOn(Result&& item) {
  // The callback's answer decides whether more items may follow; an error below is the last
  // message regardless.
  if (item.hasValue()) return server_->onSinkNext(std::move(*item));
  if (!item.hasException()) return server_->onSinkComplete();
  server_->onSinkError(std::move(item.exception()));
  return false;
}

}  // namespace sorvel::detail
