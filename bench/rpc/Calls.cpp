/*
 * Times the same two workloads, small calls and a stream of large elements, over rocket, gRPC and
 * plain libevent. The benchmark function sets up its connection and a server thread before the
 * timed loop and tears them down after it. Calls keep a fixed number in flight: a first batch is
 * started, then answers start further calls until the iteration's quota is used up. The streams
 * stay open across iterations, which just count elements. On the way out the client side closes or
 * cancels first, because the server threads are joined by destructors and stop only when told to.
 */
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include <Yardstick.grpc.pb.h>
#include <event2/buffer.h>
#include <event2/bufferevent.h>
#include <event2/event.h>
#include <grpcpp/grpcpp.h>

#include "bench/Comparison.h"
#include "bench/LoopbackConnection.h"
#include "bench/rpc/RocketServer.h"
#include "sorvel/async/ClientBufferedStream.h"
#include "sorvel/async/RocketClientChannel.h"

// Calls and streams over a loopback connection, client and server on threads of their own.
namespace bench {
namespace {

using sorvel::rocket::PayloadSerializer;
using tavrin::EventBase;

// Calls in one iteration. It must be no less than the largest number in flight, here 100, or the
// quota would be overrun by the first batch.
constexpr int kCalls = 1000;
constexpr int kElements = 200;
const std::string kSmall(20, 'x');
// Rocket and libevent send these bytes themselves; the gRPC server is told only the size and makes
// an equal element.
const std::string kLarge(32768, 'x');

// ---- Ours

class RocketConnection {
 public:
  // End 1 of the connection goes to the server's thread and end 0 to the client's socket, which is
  // driven by base on the benchmark's own thread.
  RocketConnection() {
    LoopbackConnection connection;
    server_ = std::jthread(&RocketServer::run, connection.release(1));
    auto socket = tavrin::AsyncSocket::newSocket(&base, tavrin::NetworkSocket(connection.release(0)));
    channel = sorvel::RocketClientChannel::newChannel(std::move(socket));
  }
  // Closing must come before the members go: server_ is destroyed first and joins a thread whose
  // loop runs until the connection closes.
  ~RocketConnection() { channel->closeNow(); }

  // Sends a call or starts a stream with this argument.
  template <typename Callback>
  void send(void (sorvel::RequestChannel::*send)(const sorvel::RpcOptions&, sorvel::MethodMetadata&&,
                                                 sorvel::SerializedRequest&&,
                                                 std::shared_ptr<sorvel::transport::THeader>, Callback,
                                                 std::unique_ptr<tavrin::IOBuf>),
            const std::string& argument, std::type_identity_t<Callback> callback) {
    // Static, so that the address handed to MethodMetadata stays valid after send returns.
    static const sorvel::MethodMetadata::Data method{"method", 0, "Service", 0, ""};
    Message message;
    message.data = argument;
    (channel.get()->*send)({}, sorvel::MethodMetadata(&method), {PayloadSerializer::packRecord(message)},
                           std::make_shared<sorvel::transport::THeader>(), std::move(callback), nullptr);
  }

  // Declared before channel, so it outlives the channel whose socket was made on it.
  EventBase base;
  sorvel::RocketClientChannel::Ptr channel;

 private:
  std::jthread server_;
};

// Completes one call.
class Answer final : public sorvel::RequestClientCallback {
 public:
  // Keeps a reference, not a copy, so the handler has to outlive the call; it may also be assigned
  // after this object is made, as long as that happens before the answer comes.
  explicit Answer(std::function<void(sorvel::ClientReceiveState&&)>& handle) : handle_(handle) {}
  void onResponse(sorvel::ClientReceiveState&& state) noexcept override {
    // The object was made with a bare new and frees itself here, once the handler has returned.
    std::unique_ptr<Answer> self(this);
    handle_(std::move(state));
  }
  void onResponseError(tavrin::exception_wrapper error) noexcept override {
    std::unique_ptr<Answer> self(this);
    // The handler is not run on this path, so a benchmark's count of answers would never reach
    // zero and its loop would wait on.
    TAVRIN_LOG(FATAL) << "A call failed: " << error.describe();
  }

 private:
  std::function<void(sorvel::ClientReceiveState&&)>& handle_;
};

// toSend counts calls not yet started, toReceive those not yet answered. With 100 in flight the
// first batch leaves 900 to send; the first 900 answers start one call each, the last 100 start
// none, and the thousandth ends the loop.
template <int inFlight>
void callOverRocket(State& state) {
  RocketConnection connection;
  int toSend = 0, toReceive = 0;
  // Declared ahead of call, which passes it on by reference, and filled in afterwards, because its
  // body uses call in turn.
  std::function<void(sorvel::ClientReceiveState &&)> received;
  auto call = [&] {
    --toSend;
    connection.send<sorvel::RequestClientCallbackHolder>(&sorvel::RequestChannel::sendRequestResponse, kSmall,
                                                         sorvel::RequestClientCallbackHolder(new Answer(received)));
  };
  received = [&](sorvel::ClientReceiveState&& answer) {
    Message message;
    PayloadSerializer::unpackRecord(message, *answer.responseBuffer());
    benchmark::DoNotOptimize(message.data.data());
    if (toSend > 0) call();
    if (--toReceive == 0) connection.base.terminateLoopSoon();
  };
  for (auto _ : state) {
    toSend = toReceive = kCalls;
    for (int i = 0; i < inFlight; ++i) call();
    connection.base.loopForever();
  }
  state.SetItemsProcessed(state.iterations() * kCalls);
}

// An exception is passed on as it is; otherwise the payload is unpacked into a message, so the
// subscriber sees both through one Try.
tavrin::Try<Message> decodeElement(tavrin::Try<sorvel::StreamPayload>&& payload) {
  if (payload.hasException()) return tavrin::Try<Message>(std::move(payload.exception()));
  Message message;
  PayloadSerializer::unpackRecord(message, *payload->payload);
  return tavrin::Try<Message>(std::move(message));
}

void streamOverRocket(State& state) {
  RocketConnection connection;
  sorvel::ClientBufferedStream<Message> stream;
  // Runs on the first response: takes the stream out of it and ends the first run of the loop, so
  // that subscribing can begin.
  std::function<void(sorvel::ClientReceiveState &&)> started = [&](sorvel::ClientReceiveState&& answer) {
    stream = {answer.extractStreamBridge(), &decodeElement, answer.bufferOptions()};
    connection.base.terminateLoopSoon();
  };
  connection.send<sorvel::StreamClientCallbackHolder>(
      &sorvel::RequestChannel::sendRequestStream, kLarge,
      sorvel::detail::ClientStreamBridge::create(sorvel::RequestClientCallbackHolder(new Answer(started)), {}));
  connection.base.loopForever();

  // Signed on purpose: elements that arrive before they are asked for take it below zero.
  int left = 0;
  auto subscription =
      std::move(stream).subscribe(tavrin::Executor::KeepAlive(&connection.base), [&](tavrin::Try<Message>&& element) {
        // An element without a value is not counted.
        if (element.hasValue() && --left == 0) connection.base.terminateLoopSoon();
      });
  for (auto _ : state) {
    // If 30 elements came early, left is -30 and becomes 170, so the loop waits for just those. If
    // 200 or more came early, the sum is not positive and the loop is not entered, as nothing
    // would be left to end it.
    left += kElements;  // some may have come early
    if (left > 0) connection.base.loopForever();
  }
  state.SetItemsProcessed(state.iterations() * kElements);
  // Cancelling comes first, since detach takes the subscription by move.
  subscription.cancel();
  std::move(subscription).detach();
}

// ---- gRPC

// Calls go through completion queues, gRPC's fastest way; streams through its blocking one.
class GrpcServer {
 public:
  // Port 0 lets the system choose, and BuildAndStart stores the choice in port. The queue has to
  // be added before the server is built, and calls can be requested only once it has started.
  GrpcServer() {
    grpc::ServerBuilder builder;
    builder.AddListeningPort("127.0.0.1:0", grpc::InsecureServerCredentials(), &port);
    builder.RegisterService(&service_);
    queue_ = builder.AddCompletionQueue();
    server_ = builder.BuildAndStart();
    // More than the 100 calls the benchmarks keep in flight, so a request finds one waiting.
    for (int i = 0; i < 200; ++i) acceptCall();
    thread_ = std::jthread([this] { serveCalls(); });
  }
  // gRPC wants the server shut down before its queue. The deadline of now cuts off calls still
  // running, such as an endless stream, and the queue's shutdown makes Next return false once it
  // is drained, which ends serveCalls.
  ~GrpcServer() {
    server_->Shutdown(std::chrono::system_clock::now());
    queue_->Shutdown();
  }

  int port = 0;

 private:
  struct Service final : yardstick::Calls::WithAsyncMethod_Echo<yardstick::Calls::Service> {
    grpc::Status Stream(grpc::ServerContext*, const yardstick::StreamRequest* request,
                        grpc::ServerWriter<yardstick::Message>* writer) override {
      yardstick::Message element;
      element.set_data(std::string(static_cast<size_t>(request->elementsize()), 'x'));
      // Write returns false once the call is cancelled or broken, and that is the only way out of
      // the stream.
      while (writer->Write(element)) {
      }
      return grpc::Status::OK;
    }
  };
  // State of one Echo, whose address serves as the tag. It must stay in place until its last tag
  // has come back.
  struct Call {
    grpc::ServerContext context;
    yardstick::Message request, answer;
    grpc::ServerAsyncResponseWriter<yardstick::Message> writer{&context};
    bool answered = false;
  };

  // Nobody here keeps the pointer: it travels through the queue as a tag, and serveCalls takes
  // ownership when it returns.
  void acceptCall() {
    auto* call = new Call;
    service_.RequestEcho(&call->context, &call->request, &call->writer, queue_.get(), queue_.get(), call);
  }
  // A tag comes back twice, first with a request and then when the answer is finished; answered
  // tells the two apart.
  void serveCalls() {
    void* tag;
    for (bool ok; queue_->Next(&tag, &ok);) {
      std::unique_ptr<Call> call(static_cast<Call*>(tag));
      // A tag that is not ok, as for a request still waiting at shutdown, ends the call too;
      // leaving here deletes it.
      if (!ok || call->answered) continue;
      // Replaces the call just used, so the number waiting does not shrink.
      acceptCall();
      call->answered = true;
      call->answer.set_data(call->request.data());
      // Ownership goes back to the queue after this. Only this thread takes tags, so the call
      // can't be deleted before the release.
      call->writer.Finish(call->answer, grpc::Status::OK, call.get());
      (void)call.release();
    }
  }

  // The order matters: thread_ is last and so is joined first, while the server, queue and service
  // it uses still exist.
  Service service_;
  std::unique_ptr<grpc::ServerCompletionQueue> queue_;
  std::unique_ptr<grpc::Server> server_;
  std::jthread thread_;
};

// The server comes first because the stub's initializer reads its port.
struct GrpcConnection {
  GrpcServer server;
  std::unique_ptr<yardstick::Calls::Stub> stub = yardstick::Calls::NewStub(
      grpc::CreateChannel("127.0.0.1:" + std::to_string(server.port), grpc::InsecureChannelCredentials()));
};

template <int inFlight>
void callOverGrpc(State& state) {
  // Holds what gRPC writes to while the call runs, so it lives on the heap until its tag returns.
  struct Call {
    grpc::ClientContext context;
    yardstick::Message answer;
    grpc::Status status;
    std::unique_ptr<grpc::ClientAsyncResponseReader<yardstick::Message>> reader;
  };
  GrpcConnection connection;
  grpc::CompletionQueue queue;
  auto start = [&] {
    auto* call = new Call;
    yardstick::Message request;
    request.set_data(kSmall);
    call->reader = connection.stub->AsyncEcho(&call->context, request, &queue);
    call->reader->Finish(&call->answer, &call->status, call);
  };
  for (auto _ : state) {
    for (int i = 0; i < inFlight; ++i) start();
    // With 1 in flight 999 calls are left to send, with 100 it is 900. The count runs below zero
    // on the last answers and is set anew in the next iteration.
    int toSend = kCalls - inFlight;
    for (int toReceive = kCalls; toReceive > 0; --toReceive) {
      void* tag;
      bool ok;
      queue.Next(&tag, &ok);
      std::unique_ptr<Call> call(static_cast<Call*>(tag));
      if (!call->status.ok()) TAVRIN_LOG(FATAL) << "A call failed: " << call->status.error_message();
      benchmark::DoNotOptimize(call->answer.data().data());
      if (toSend-- > 0) start();
    }
  }
  state.SetItemsProcessed(state.iterations() * kCalls);
}

// Blocking reads on one stream, which the server fills as fast as flow control lets it, also
// between iterations.
void streamOverGrpc(State& state) {
  GrpcConnection connection;
  grpc::ClientContext context;
  yardstick::StreamRequest request;
  request.set_elementsize(static_cast<int32_t>(kLarge.size()));
  auto reader = connection.stub->Stream(&context, request);
  yardstick::Message element;
  for (auto _ : state) {
    for (int i = 0; i < kElements; ++i) reader->Read(&element);
  }
  state.SetItemsProcessed(state.iterations() * kElements);
  // The server never ends the stream by itself, so Finish without a cancel would wait for an end
  // that doesn't come.
  context.TryCancel();
  reader->Finish();
}

// ---- The ceiling: the same bytes without a protocol

using LibeventBase = std::unique_ptr<event_base, decltype(&event_base_free)>;
using LibeventSocket = std::unique_ptr<bufferevent, decltype(&bufferevent_free)>;

// The descriptor belongs to the bufferevent from here on and is closed with it, which is also how
// the other side learns of the end.
LibeventSocket makeSocket(event_base* base, int connection, bufferevent_data_cb read, bufferevent_event_cb ended,
                          void* argument) {
  LibeventSocket socket(bufferevent_socket_new(base, connection, BEV_OPT_CLOSE_ON_FREE), &bufferevent_free);
  bufferevent_setcb(socket.get(), read, nullptr, ended, argument);
  // Libevent moves at most 16 KB at a time by default, which would split each 32 KB element; 1 MB
  // lets one pass carry many.
  bufferevent_set_max_single_read(socket.get(), 1 << 20);
  bufferevent_set_max_single_write(socket.get(), 1 << 20);
  bufferevent_enable(socket.get(), EV_READ | EV_WRITE);
  return socket;
}

// Requests and answers of fixed sizes.
struct Exchange {
  std::string request, answer;
  int inFlight;
  int count;  // an iteration
};

// The server's side. Requests are told apart by their size alone, with no framing.
void answerRequests(const Exchange& exchange, int connection) {
  LibeventBase base(event_base_new(), &event_base_free);
  auto read = [](bufferevent* socket, void* argument) {
    auto& exchange = *static_cast<const Exchange*>(argument);
    evbuffer* input = bufferevent_get_input(socket);
    // One read may bring several requests or part of one: 50 bytes hold two of 20, and the last 10
    // wait for the next read.
    while (evbuffer_get_length(input) >= exchange.request.size()) {
      evbuffer_drain(input, exchange.request.size());
      bufferevent_write(socket, exchange.answer.data(), exchange.answer.size());
    }
  };
  // The client closing its end arrives here as an event and stops the loop, so that the thread can
  // be joined.
  auto ended = [](bufferevent* socket, short, void*) { event_base_loopbreak(bufferevent_get_base(socket)); };
  auto socket = makeSocket(base.get(), connection, read, ended, const_cast<Exchange*>(&exchange));
  event_base_dispatch(base.get());
}

// The client's side, with the same two counters as the other call benchmarks. Exchange must
// outlive the server's thread, which gets it by reference.
void exchangeOverLibevent(State& state, const Exchange& exchange) {
  struct Client {
    const Exchange& exchange;
    int toSend, toReceive;
  } client{exchange, 0, 0};
  auto read = [](bufferevent* socket, void* argument) {
    auto& client = *static_cast<Client*>(argument);
    evbuffer* input = bufferevent_get_input(socket);
    while (evbuffer_get_length(input) >= client.exchange.answer.size()) {
      evbuffer_drain(input, client.exchange.answer.size());
      if (client.toSend-- > 0) {
        bufferevent_write(socket, client.exchange.request.data(), client.exchange.request.size());
      }
      if (--client.toReceive == 0) event_base_loopbreak(bufferevent_get_base(socket));
    }
  };
  LoopbackConnection connection;
  // Declared before the client's base and socket, so these are destroyed first: the socket closes,
  // the server's loop ends, and then the join succeeds.
  std::jthread server(&answerRequests, std::cref(exchange), connection.release(1));
  LibeventBase base(event_base_new(), &event_base_free);
  auto socket = makeSocket(base.get(), connection.release(0), read, nullptr, &client);
  for (auto _ : state) {
    client.toReceive = exchange.count;
    client.toSend = exchange.count - exchange.inFlight;
    for (int i = 0; i < exchange.inFlight; ++i) {
      bufferevent_write(socket.get(), exchange.request.data(), exchange.request.size());
    }
    // Returns when the read callback breaks the loop on the last answer.
    event_base_dispatch(base.get());
  }
  state.SetItemsProcessed(state.iterations() * exchange.count);
}
template <int inFlight>
void callOverLibevent(State& state) {
  exchangeOverLibevent(state, {kSmall, kSmall, inFlight, kCalls});
}
// A one-byte request stands in for a stream's credit: 100 elements are asked for at the start, and
// the first 100 to arrive ask for the other 100.
void streamOverLibevent(State& state) { exchangeOverLibevent(state, {"x", kLarge, 100, kElements}); }

const Comparisons rows = {
    {"small calls, 1 in flight", "gRPC", 1, 1, callOverRocket<1>, callOverGrpc<1>},
    {"small calls, 1 in flight", "ceiling: libevent alone", 0, 1, callOverRocket<1>, callOverLibevent<1>},
    {"small calls, 100 in flight", "gRPC", 1, 1, callOverRocket<100>, callOverGrpc<100>},
    {"small calls, 100 in flight", "ceiling: libevent alone", 0, 1, callOverRocket<100>, callOverLibevent<100>},
    {"stream of 32 KB elements", "gRPC", 1, 1, streamOverRocket, streamOverGrpc},
    {"stream of 32 KB elements", "ceiling: libevent alone", 0, 1, streamOverRocket, streamOverLibevent},
};

}  // namespace
}  // namespace bench
