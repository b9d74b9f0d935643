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
#include "tavrin/Executor.h"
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

// Joins a coroutine, which sends a sink's items, and the transport, which takes them on its connection's event base. To
// the server go items; an exception, or an empty Try as the normal end, is the last one. To the client come credits
// and, last, the final response or its error. Each side holds a reference: the server's goes with the sink's end there,
// the client's with the ClientPtr or the coroutine.
class ClientSinkBridge final
    : public TwoWayBridge<ClientSinkConsumer, std::variant<tavrin::Try<StreamPayload>, uint64_t>, ClientSinkBridge,
                          tavrin::Try<StreamPayload>, ClientSinkBridge>,
      public SinkClientCallback {
 public:
  using ClientPtr = ClientSinkPtr;
  using FirstResponseCallback = FirstResponseClientCallback<ClientPtr>;
  using Items = tavrin::coro::AsyncGenerator<tavrin::Try<StreamPayload>>;

  // The bridge goes to the channel as the sink's callback. The first response, or the failure to get one, completes the
  // request callback.
  static SinkClientCallbackHolder create(RequestClientCallbackHolder callback);

  // Sends the items, each once the server allows it, and gives the final response or its error. An item that is no
  // value ends the sink at once, with an empty result. Throws what the generator threw, and OperationCancelled when the
  // task is cancelled; the server is told of both.
  static tavrin::coro::Task<tavrin::Try<StreamPayload>> sink(ClientPtr client, Items items);

  // Ends the sink with an exception. Harmless after its end.
  void cancel(tavrin::Try<StreamPayload> payload);

 private:
  friend class TwoWayBridge;
  friend class BridgeQueue<ClientSinkBridge, tavrin::Try<StreamPayload>>;
  friend class ServerTask<ClientSinkBridge>;

  explicit ClientSinkBridge(std::unique_ptr<FirstResponseCallback> callback) : firstResponse_(std::move(callback)) {}
  ~ClientSinkBridge() override = default;

  // The client's side.
  tavrin::coro::Task<std::optional<tavrin::Try<StreamPayload>>> receive(uint64_t& credits);
  void cancelByClient();

  // The transport's side.
  bool onFirstResponse(FirstResponsePayload&& response, tavrin::EventBase* base, SinkServerCallback* server) override;
  void onFirstResponseError(tavrin::exception_wrapper error) override;
  void onFinalResponse(StreamPayload&& payload) override;
  void onFinalResponseError(tavrin::exception_wrapper error) override;
  bool onSinkRequestN(uint64_t n) override;
  void resetServerCallback(SinkServerCallback& server) override { server_ = &server; }

  // As the consumer of the items.
  void consume();
  void canceled() { releaseServerSide(); }
  void processServerMessages();
  void abandonServer();
  bool passOn(tavrin::Try<StreamPayload>&& item);
  void end(tavrin::Try<StreamPayload>&& result);
  void releaseServerSide();

  // The event base's, except that consume() reads the executor while the server side waits.
  std::unique_ptr<FirstResponseCallback> firstResponse_;
  SinkServerCallback* server_ = nullptr;
  tavrin::Executor::KeepAlive executor_;

  tavrin::CancelSource serverCancelSource_;  // requested when the sink has ended at the server
  ClientSinkConsumer consumer_;              // a cancelled wait leaves it in the queue
};

}  // namespace sorvel::detail
