#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <variant>

#include "sorvel/async/RequestCallback.h"
#include "sorvel/async/StreamCallbacks.h"
#include "sorvel/async/TwoWayBridge.h"
#include "tavrin/Cancellation.h"
#include "tavrin/Try.h"
#include "tavrin/coro/AsyncGenerator.h"
#include "tavrin/coro/SignalBaton.h"
#include "tavrin/coro/Task.h"

namespace sorvel::detail {

// Wakes the coroutine that feeds a sink.
class ClientSinkConsumer {
 public:
  // Before each wait.
  tavrin::coro::SignalBaton& renew() { return ready_.emplace(); }
  void consume() { ready_->signal(); }
  void canceled() { ready_->signal(); }

 private:
  std::optional<tavrin::coro::SignalBaton> ready_;
};

// Joins a coroutine, which sends a sink's items, and the transport, which takes them. To the server go items; an
// exception, or an empty Try as the normal end, is the last one. To the client come credits and, last, the final
// response or its error.
class ClientSinkBridge final
    : public TwoWayBridge<ClientSinkPtr, SinkClientCallback, SinkServerCallback, ClientSinkConsumer,
                          std::variant<tavrin::Try<StreamPayload>, uint64_t>, tavrin::Try<StreamPayload>> {
 public:
  using Items = tavrin::coro::AsyncGenerator<tavrin::Try<StreamPayload>>;

  // The bridge goes to the channel as the sink's callback. The first response, or the failure to get one, completes the
  // request callback.
  static SinkClientCallbackHolder create(RequestClientCallbackHolder callback);

  // Sends the items, each once the server allows it, and gives the final response or its error. An item that is no
  // value ends the sink at once, with an empty result. Throws what the generator threw, and OperationCancelled when the
  // task is cancelled; the server is told of both.
  static tavrin::coro::Task<tavrin::Try<StreamPayload>> sink(ClientSinkPtr client, Items items);

  // Ends the sink with an exception. Harmless after its end.
  void cancel(tavrin::Try<StreamPayload> payload);

 private:
  using TwoWayBridge::TwoWayBridge;

  // The client's side.
  tavrin::coro::Task<std::optional<tavrin::Try<StreamPayload>>> receive(uint64_t& credits);
  void cancelByClient();

  // The transport's side.
  void onFinalResponse(StreamPayload&& payload) override;
  void onFinalResponseError(tavrin::exception_wrapper error) override;
  bool onSinkRequestN(uint64_t n) override;

  void processServerMessages() override;
  bool passOn(tavrin::Try<StreamPayload>&& item);
  void end(tavrin::Try<StreamPayload>&& result);

  tavrin::CancelSource serverCancelSource_;  // requested when the sink has ended at the server
  ClientSinkConsumer consumer_;              // a cancelled wait leaves it in the queue
};

}  // namespace sorvel::detail
