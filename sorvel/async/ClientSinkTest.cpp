/*
 * Drives a sink on a single event base and compares two views of it: the frames in the server's
 * log, and result, the text of what the producer ended with. A test calls open(), which waits for
 * the first response and leaves the bridge in client; feed() moves client into a producer; grant()
 * and answer() then play the server. Progress needs a running loop, which runUntil(), turn() and
 * the helpers built on them provide, so the order of these calls decides what each side has seen.
 */
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "sorvel/Envelope.h"
#include "sorvel/Exceptions.h"
#include "sorvel/async/ClientSinkBridge.h"
#include "sorvel/async/RocketClientChannel.h"
#include "sorvel/async/RocketTestServer.h"
#include "sorvel/async/StreamErrors.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel {
namespace {

using detail::ClientSinkBridge;
using rocket::ErrorCode;
using rocket::Flags;
using rocket::RocketException;
using rocket::TestServer;
using Item = tavrin::Try<StreamPayload>;
using Items = ClientSinkBridge::Items;

Item item(std::string_view text) { return Item(StreamPayload(tavrin::IOBuf::copyBuffer(text), {})); }
// Takes the string by value, so that the coroutine's frame owns it across suspensions. The view of
// letter need not last, because item() copies the byte.
Items letters(std::string text) {
  for (char letter : text) co_yield item({&letter, 1});
}

// The two known types are tried before describe(), so errors from the server read as "REJECTED" or
// "encoded record" and others as "std::runtime_error: bad".
std::string textOf(const tavrin::exception_wrapper& error) {
  if (const auto* exception = error.get<RocketException>())
    return std::string(errorCodeName(exception->getErrorCode()));
  if (const auto* exception = error.get<detail::EncodedError>()) return "encoded " + exception->encoded->toString();
  return std::string(error.describe());
}
std::string textOf(const Item& result) {
  if (result.hasException()) return textOf(result.exception());
  return result.hasValue() ? "final " + result->payload->toString() : "nothing";
}

// A sink over a connection. The server and the producer share this thread.
struct ClientSinkTest : testing::Test {
  struct Call final : RequestClientCallback {
    explicit Call(ClientSinkTest& test) : test(test) {}
    void onResponse(ClientReceiveState&& state) noexcept override {
      test.client = state.extractSinkBridge();
      test.opened = state.responseBuffer()->toString();
      delete this;
    }
    void onResponseError(tavrin::exception_wrapper error) noexcept override {
      test.opened = textOf(error);
      delete this;
    }
    ClientSinkTest& test;
  };

  ~ClientSinkTest() override {
    // The client goes first so that an unused sink can end; the loop then runs what is still
    // queued before the count is compared.
    client.reset();
    channel->closeNow();
    base.runLoopIgnoringKeepAlive();
    EXPECT_EQ(base.keepAliveCount(), keepAlives) << "the bridge is still there";
  }

  void open() {
    // Emptied like opened and result below, as one test may open several sinks and
    // expectAtServer() compares the whole log.
    server.log.clear();
    server.onRequest = [this](TestServer::Request&& request) {
      id = request.id;
      if (refuses) return server.refuse(id, ErrorCode::REJECTED, {});
      ResponseRpcMetadata metadata;
      metadata.payloadMetadata.ensure().emplace<PayloadMetadata::Type::responseMetadata>();
      server.answer(id, metadata, "first", Flags(Flags::kNext));
    };
    opened.clear();
    result.reset();
    channel->sendRequestSink({}, MethodMetadata({"method", 0, "", 0, ""}), {tavrin::IOBuf::copyBuffer("arguments")},
                             std::make_shared<transport::THeader>(),
                             ClientSinkBridge::create(RequestClientCallbackHolder(new Call(*this))), nullptr);
    runUntil([&] { return !opened.empty(); });
  }
  void feed(Items items) {
    // A cancelled source stays cancelled, so each producer gets a fresh one.
    cancelSource = tavrin::CancelSource();
    ClientSinkBridge::sink(std::move(client), std::move(items))
        .start(tavrin::Executor::KeepAlive(&base), cancelSource.token(), [this](tavrin::Try<Item>&& outcome) {
          // "throws" marks a producer that ended by an exception; an error that came back as its
          // result is printed without it.
          result = outcome.hasValue() ? textOf(*outcome) : "throws " + textOf(outcome.exception());
        });
  }
  void grant(int32_t n) { server.send(rocket::RequestNFrame(id, n)); }
  void answer(std::string_view text) { server.answer(id, {}, text); }

  void runUntil(const std::function<bool()>& done) {
    for (auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60); !done();) {
      // A failed ASSERT leaves only this function and the callers go on, which is why outcome()
      // can fall back to an empty string.
      ASSERT_LT(std::chrono::steady_clock::now(), end) << server.log;
      base.runLoopOnce(EVLOOP_NONBLOCK);
    }
  }
  // Waits for the expected length, then turns the loop ten times more so that surplus frames would
  // show. With id 1, "COMPLETE {0} " is compared as "COMPLETE 1 ". For an empty expectation the
  // wait is over at once, and those ten turns alone can reveal a stray frame.
  void expectAtServer(std::string frames) {
    frames = fmt::format(fmt::runtime(frames), id);
    runUntil([&] { return server.log.size() >= frames.size(); });
    turn();
    EXPECT_EQ(server.log, frames);
  }
  void turn() {
    for (int i = 0; i < 10; ++i) base.runLoopOnce(EVLOOP_NONBLOCK);
  }
  std::string outcome() {
    runUntil([&] { return result.has_value(); });
    return result.value_or("");
  }

  tavrin::EventBase base;
  TestServer server{base};
  RocketClientChannel::Ptr channel = RocketClientChannel::newChannel(server.connect());
  // Initialized after server and channel, so that what they hold belongs to the baseline.
  const int64_t keepAlives = base.keepAliveCount();
  rocket::StreamId id = 0;
  bool refuses = false;
  std::string opened;
  ClientSinkPtr client;
  tavrin::CancelSource cancelSource;
  std::optional<std::string> result;
};

TEST_F(ClientSinkTest, ItemsGoOutAsTheServerAllowsThem) {
  open();
  EXPECT_EQ(opened, "first");
  feed(letters("abc"));
  expectAtServer("");
  grant(2);
  expectAtServer("ITEM {0} a ITEM {0} b ");
  grant(1);
  expectAtServer("ITEM {0} a ITEM {0} b ITEM {0} c ");
  // The end needs a credit too.
  grant(1);
  expectAtServer("ITEM {0} a ITEM {0} b ITEM {0} c COMPLETE {0} ");
  // COMPLETE has gone out, yet the producer still waits for the final response.
  EXPECT_FALSE(result);
  answer("z");
  EXPECT_EQ(outcome(), "final z");
}

Items failing() {
  co_yield item("a");
  throw std::runtime_error("bad");
}
// An exception ends the sink, so the generator must not be resumed after it.
Items raising() {
  co_yield Item(tavrin::exception_wrapper(RocketException(ErrorCode::REJECTED)));
  ADD_FAILURE() << "asked for more than the last item";
}
Items waiting() {
  // Nobody posts this, so the generator stays suspended while making its item until it is
  // cancelled. "late" must not reach the server.
  tavrin::coro::SignalBaton never;
  co_await tavrin::coro::waitOrCancel(never);
  co_yield item("late");
}

TEST_F(ClientSinkTest, EitherSideEndsIt) {
  // Each case opens its own sink on the shared connection. The one that breaks the connection has
  // to stay last, since a case after it could not open a sink.
  const struct {
    const char* name;
    std::function<void()> happen;
    const char* atServer;
    const char* outcome;  // null: there is no producer
  } cases[] = {
      {"final response while out of credits",
       [&] {
         feed(letters("ab"));
         answer("z");
       },
       "", "final z"},
      {"final response while an item is made",
       [&] {
         feed(waiting());
         grant(1);
         // Runs the loop so that the producer uses the credit and is inside the generator when the
         // answer comes.
         expectAtServer("");
         answer("z");
       },
       "", "final z"},
      {"server's error",
       [&] {
         feed(letters("ab"));
         server.send(rocket::ErrorFrame(id, RocketException(ErrorCode::APPLICATION_ERROR, "record")));
       },
       "", "encoded record"},
      {"server's error without data",
       [&] {
         feed(letters("ab"));
         server.send(rocket::ErrorFrame(id, RocketException(ErrorCode::REJECTED)));
       },
       "", "REJECTED"},
      {"an exception among the items",
       [&] {
         feed(raising());
         grant(5);
       },
       "ERROR {0} REJECTED ", "nothing"},
      {"a generator that throws",
       [&] {
         feed(failing());
         grant(5);
       },
       "ITEM {0} a ERROR {0} APPLICATION_ERROR ", "throws std::runtime_error: bad"},
      {"cancelled while out of credits",
       [&] {
         feed(letters("ab"));
         expectAtServer("");
         cancelSource.requestCancellation();
       },
       "ERROR {0} CANCELED ", "throws tavrin::OperationCancelled: coroutine operation cancelled"},
      {"cancelled while an item is made",
       [&] {
         feed(waiting());
         grant(1);
         expectAtServer("");
         cancelSource.requestCancellation();
       },
       "ERROR {0} CANCELED ", "throws tavrin::OperationCancelled: coroutine operation cancelled"},
      {"cancelled while waiting for the final response",
       [&] {
         feed(letters(""));
         grant(1);
         expectAtServer("COMPLETE {0} ");
         cancelSource.requestCancellation();
         // Makes sure that the producer has left before the answer arrives, which then finds
         // nobody.
         outcome();
         answer("too late");
       },
       "COMPLETE {0} ", "throws tavrin::OperationCancelled: coroutine operation cancelled"},
      {"never used", [&] { client.reset(); }, "ERROR {0} APPLICATION_ERROR ", nullptr},
      {"never started", [&] { (void)ClientSinkBridge::sink(std::move(client), letters("a")); },
       "ERROR {0} APPLICATION_ERROR ", nullptr},
      {"the connection breaks",
       [&] {
         feed(letters("ab"));
         server.disconnect();
       },
       "",
       "sorvel::transport::TTransportException: Channel got EOF. Check for server hitting connection limit, "
       "connection age timeout, server connection idle timeout, and server crashes."},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    open();
    c.happen();
    // Without a producer nothing sets result, and outcome() would run into its deadline.
    if (c.outcome) {
      EXPECT_EQ(outcome(), c.outcome);
    }
    expectAtServer(c.atServer);
  }
}

TEST_F(ClientSinkTest, ARefusedSinkAnswersWithAnException) {
  refuses = true;
  open();
  // client was never assigned here, because onResponseError() sets only opened.
  feed(letters("a"));
  EXPECT_EQ(outcome(), "sorvel::TApplicationException: Initial response error");
}

// A server without a connection, which takes one item and no more.
struct ModestServer : SinkServerCallback {
  bool onSinkNext(StreamPayload&& payload) override {
    taken += payload.payload->toString();
    return false;
  }
  void onSinkError(tavrin::exception_wrapper) override { taken += "!"; }
  bool onSinkComplete() override { return true; }
  void resetClientCallback(SinkClientCallback&) override {}
  std::string taken;
};

TEST_F(ClientSinkTest, ItemsAfterTheServersEndAndEmptyGrantsAreNothing) {
  ModestServer modest;
  SinkClientCallback* sink = ClientSinkBridge::create(RequestClientCallbackHolder(new Call(*this))).release();
  sink->onFirstResponse({makeLegacyResponse(kCompactProtocol, "m", tavrin::IOBuf::copyBuffer("first")), {}, {}}, &base,
                        &modest);
  feed(letters("abc"));
  sink->onSinkRequestN(0);
  turn();
  EXPECT_EQ(modest.taken, "");
  // Two credits, but the false from the first onSinkNext() ends the sink, so "b" is not delivered.
  sink->onSinkRequestN(2);
  turn();
  EXPECT_EQ(modest.taken, "a");
  // The producer has to end, while modest, whose side is already over, must not get an error,
  // which would add "!".
  cancelSource.requestCancellation();
  turn();
  EXPECT_EQ(modest.taken, "a");
  EXPECT_TRUE(result);
}

TEST_F(ClientSinkTest, OnlyAnExceptionCancels) {
  open();
  // An empty Try holds no exception. The death happens in a child process, so client is still
  // whole for the fixture's destructor.
  EXPECT_DEATH(client->cancel(Item()), "Check failed: payload.hasException\\(\\) ");
}

}  // namespace
}  // namespace sorvel
