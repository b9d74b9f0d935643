#include "CorvaneRpc/CorvaneServiceClient.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>
#include <vector>

#include "CorvaneRpc/FakeChannel.h"
#include "sorvel/async/CallCompletion.h"
#include "sorvel/protocol/InputRig.h"
#include "tavrin/fibers/ManualLoopDriver.h"
#include "tavrin/io/Checksum.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel {
namespace {

using namespace protocol::test;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;
using CorvaneClient = Client<CorvaneRpc::CorvaneService>;

struct ClientTest : testing::Test {
  StreamServer server;
  tavrin::EventBase base;
  std::shared_ptr<FakeChannel> channel = FakeChannel::create(&base, server);
  CorvaneClient client{channel};
};

// Lets a caller's callback end in a function that reads the result.
std::unique_ptr<RequestCallback> readingWith(std::function<void(ClientReceiveState&)> read) {
  struct Callback : RequestCallback {
    void requestSent() override {}
    void replyReceived(ClientReceiveState&& state) override { read(state); }
    void requestError(ClientReceiveState&& state) override { read(state); }
    std::function<void(ClientReceiveState&)> read;
  };
  auto callback = std::make_unique<Callback>();
  callback->read = std::move(read);
  return callback;
}

// "ok", or what the call failed with.
std::string outcomeOf(const std::function<void()>& call) {
  try {
    call();
    return "ok";
  } catch (...) {
    return tavrin::exception_wrapper::current().describe().c_str();
  }
}

// All forms of each call.
struct Form {
  const char* name;
  std::function<void(CorvaneClient&)> call;
};
const std::string kConfig = "cfg";
std::vector<Form> heartbeatForms() {
  return {
      {"sync", [](CorvaneClient& c) { c.syncHeartbeat(); }},
      {"future", [](CorvaneClient& c) { c.futureHeartbeat().get(); }},
      {"semifuture", [](CorvaneClient& c) { c.semifutureHeartbeat().get(); }},
      {"callback",
       [](CorvaneClient& c) {
         tavrin::exception_wrapper error;
         c.heartbeat(readingWith([&](ClientReceiveState& state) { error = c.recvWrappedHeartbeat(state); }));
         if (error) error.throw_exception();
       }},
      {"function",
       [](CorvaneClient& c) {
         tavrin::exception_wrapper error;
         c.heartbeat([&](ClientReceiveState&& state) {
           try {
             c.recvHeartbeat(state);
           } catch (...) {
             error = tavrin::exception_wrapper::current();
           }
         });
         if (error) error.throw_exception();
       }},
  };
}
std::vector<Form> traceForms() {
  return {
      {"sync", [](CorvaneClient& c) { EXPECT_TRUE(c.syncSubscribeToTrace(kConfig)); }},
      {"semifuture", [](CorvaneClient& c) { EXPECT_TRUE(c.semifutureSubscribeToTrace(kConfig).get()); }},
      {"callback",
       [](CorvaneClient& c) {
         tavrin::exception_wrapper error;
         CorvaneClient::TraceStream stream;
         c.subscribeToTrace(
             readingWith([&](ClientReceiveState& state) { error = c.recvWrappedSubscribeToTrace(stream, state); }),
             kConfig);
         if (error) error.throw_exception();
         EXPECT_TRUE(stream);
       }},
  };
}
std::vector<Form> videoForms() {
  return {
      {"sync", [](CorvaneClient& c) { EXPECT_TRUE(c.syncSubscribeToVideo(1920, 1080, 8000000)); }},
      {"semifuture", [](CorvaneClient& c) { EXPECT_TRUE(c.semifutureSubscribeToVideo(1920, 1080, 8000000).get()); }},
      {"callback",
       [](CorvaneClient& c) {
         CorvaneClient::VideoStream stream;
         c.subscribeToVideo(readingWith([&](ClientReceiveState& state) {
                              if (!state.isException()) stream = c.recvSubscribeToVideo(state);
                            }),
                            1920, 1080, 8000000);
         EXPECT_TRUE(stream);
       }},
  };
}

TEST_F(ClientTest, WritesEachCallInTheChannelsProtocol) {
  const struct {
    const char* method;
    std::vector<Form> forms;
    const char *binary, *compact;
  } calls[] = {
      {"heartbeat", heartbeatForms(), "00", "00"},
      {"subscribeToTrace", traceForms(), "0B 0001 00000003 636667 00", "18 03 636667 00"},
      {"subscribeToVideo", videoForms(), "06 0001 0780 06 0002 0438 08 0003 007A1200 00",
       "14 801E 14 F010 15 80C8D007 00"},
  };
  for (const auto& call : calls) {
    for (const Form& form : call.forms) {
      SCOPED_TRACE(std::string(call.method) + ", " + form.name);
      for (uint16_t protocol : {kBinaryProtocol, kCompactProtocol}) {
        channel->protocol = protocol;
        form.call(client);
        ASSERT_EQ(channel->requests.size(), 1u);
        EXPECT_EQ(channel->requests[0].method, call.method);
        EXPECT_EQ(channel->requests[0].bytes, bytes(protocol == kBinaryProtocol ? call.binary : call.compact));
        EXPECT_EQ(channel->requests[0].checksum, std::nullopt);
        channel->requests.clear();
      }
      channel->protocol = 1;
      EXPECT_THAT(outcomeOf([&] { form.call(client); }), testing::EndsWith("Could not find Protocol"));
      EXPECT_THAT(channel->requests, IsEmpty());
    }
  }
}

TEST_F(ClientTest, EveryFormGivesTheReplyOrItsError) {
  auto refused = tavrin::makeExceptionWrapper<transport::TTransportException>(transport::TTransportException::NOT_OPEN,
                                                                              "no connection");
  const struct {
    FakeChannel::Answer answer;
    const char* outcome;
  } cases[] = {
      {{MessageType::REPLY, bytes("00"), {}}, "ok"},
      {{MessageType::REPLY, bytes("15 02 1C 15 02 00 00"), {}}, "ok"},  // a newer service's fields
      {{MessageType::REPLY, {}, {}}, "sorvel::TApplicationException: recv_ called without result"},
      {{MessageType::REPLY, bytes("15"), {}}, "std::out_of_range"},
      {{MessageType::EXCEPTION, bytes("18 02 6E6F 15 0C 00"), {}}, "sorvel::TApplicationException: no"},
      {{MessageType::CALL, bytes("00"), {}},
       "sorvel::TApplicationException: TApplicationException: Invalid message type"},
      {{{}, {}, refused}, "sorvel::transport::TTransportException: no connection"},
  };
  for (const auto& c : cases) {
    channel->answer = c.answer;
    for (const auto& forms : {heartbeatForms(), traceForms()}) {
      for (const Form& form : forms) {
        EXPECT_THAT(outcomeOf([&] { form.call(client); }), StartsWith(c.outcome)) << form.name;
      }
    }
  }
  channel->answer = {};
  channel->drops = true;
  EXPECT_EQ(outcomeOf([&] { client.semifutureHeartbeat().get(); }), "std::logic_error: Request callback detached");
  base.runLoopIgnoringKeepAlive();  // the first responses that were no replies leave no stream open
  EXPECT_EQ(base.keepAliveCount(), 0);
}

// The device decides how deeply its records are nested: too deeply for a fiber's stack.
TEST_F(ClientTest, AnswersMayBeNestedDeeplyOnAFiber) {
  const std::string nested(10'000, '\x1c');
  channel->answer.body = nested;
  auto driver = std::make_shared<tavrin::fibers::ManualLoopDriver>();
  tavrin::fibers::FiberManager fibers(driver);
  std::vector<std::string> outcomes;
  for (const Form& form : heartbeatForms()) {
    fibers.add([&, form] { outcomes.push_back(outcomeOf([&] { form.call(client); })); });
  }
  driver->run();
  EXPECT_THAT(outcomes, testing::AllOf(testing::SizeIs(5), testing::Each(StartsWith("std::out_of_range"))));

  channel->answer = {};
  std::string element;
  client.semifutureSubscribeToVideo(1, 2, 3)
      .get()
      .subscribe(
          tavrin::Executor::KeepAlive(&fibers),
          [&](tavrin::Try<CorvaneRpc::VideoPacket>&& packet) { element = packet.exception().describe().c_str(); })
      .detach();
  channel->stream->onStreamNext(StreamPayload(chainOf({nested}), {}));
  driver->run();
  EXPECT_THAT(element, StartsWith("std::out_of_range"));
  base.runLoopIgnoringKeepAlive();
}

TEST_F(ClientTest, AStreamDeliversDecodedElementsAndCancelsItselfWhenDropped) {
  std::vector<std::string> received;
  client.semifutureSubscribeToVideo(1080, 1920, 1000)
      .get()
      .subscribe(tavrin::Executor::KeepAlive(tavrin::InlineExecutor::shared()),
                 [&](tavrin::Try<CorvaneRpc::VideoPacket>&& packet) {
                   received.push_back(packet.hasValue() ? std::string(packet->getData()) : "end");
                 })
      .detach();
  auto packet = chainOf({bytes("0C 00 16 0A 18 02 6162 00 00")});
  channel->stream->onStreamNext(StreamPayload(std::move(packet), {}));
  channel->stream->onStreamComplete();
  base.runLoopIgnoringKeepAlive();
  EXPECT_THAT(received, ElementsAre("ab", "end"));
  EXPECT_EQ(server.cancels, 0);

  client.semifutureSubscribeToTrace("").get();
  base.runLoopIgnoringKeepAlive();
  EXPECT_EQ(server.cancels, 1);
}

TEST_F(ClientTest, CallsMayGoWithoutACallback) {
  client.heartbeat(std::unique_ptr<RequestCallback>());
  client.subscribeToTrace(nullptr, "a");
  base.runLoopIgnoringKeepAlive();
  EXPECT_EQ(channel->requests.size(), 2u);
  EXPECT_EQ(server.cancels, 1);
}

TEST_F(ClientTest, ACompletionThatIsDestroyedBreaksItsPromise) {
  tavrin::Promise<CallOutcome<CorvaneClient::TraceStream>> promise;
  auto outcome = promise.getSemiFuture();
  std::make_unique<FutureCallback<CorvaneClient::TraceStream>>(std::move(promise), nullptr, channel).reset();
  EXPECT_EQ(outcomeOf([&] { std::move(outcome).get(); }),
            "tavrin::BrokenPromise: Broken promise for type name "
            "`tavrin::Expected<std::pair<sorvel::ClientBufferedStream<std::basic_string<char>>, "
            "sorvel::ClientReceiveState>, std::pair<tavrin::exception_wrapper, sorvel::ClientReceiveState>>`");
}

TEST_F(ClientTest, AWaitingCallDrivesTheLoopAndReturnsTheResponsesHeaders) {
  channel->answersLater = true;
  RpcOptions options;
  client.syncHeartbeat(options);
  EXPECT_EQ(options.getReadHeaders().at("load"), "7");
}

TEST_F(ClientTest, AddsAChecksumWhenAskedOrSampled) {
  client.semifutureSubscribeToTrace(RpcOptions().setEnableChecksum(true), "a");
  channel->setChecksumSamplingRate(1);
  client.semifutureSubscribeToTrace("a");
  std::string request = bytes("18 01 61 00");
  for (const auto& sent : channel->requests) {
    EXPECT_EQ(sent.checksum, static_cast<int32_t>(tavrin::crc32c(request.data(), request.size())));
  }
  EXPECT_EQ(channel->requests.size(), 2u);
}

TEST_F(ClientTest, InterceptorsAndHandlersFollowACall) {
  struct Observer : ClientInterceptorBase, TProcessorEventHandler {
    std::string getName() const override { return "observer"; }
    void onRequest(RequestInfo request) override {
      const auto* width = request.arguments.get<int16_t>(0);
      seen += width ? "request " + std::to_string(*width) + ", " : "request, ";
      if (refuse) throw std::runtime_error("refused");
    }
    void onResponse(ResponseInfo) override { seen += "response, "; }
    void writeData(void*, std::string_view method, const SerializedMessage& message) override {
      seen += std::string(method) + " " + hex(&message.buffer) + ", ";
    }
    void afterRead(void*, std::string_view, transport::THeader*, uint32_t size) override {
      seen += "read " + std::to_string(size) + ", ";
    }
    void handlerError(void*, std::string_view, const tavrin::exception_wrapper&) override { seen += "error, "; }
    std::string seen;
    bool refuse = false;
  };
  auto observer = std::make_shared<Observer>();
  CorvaneClient observed(channel, std::make_shared<std::vector<std::shared_ptr<ClientInterceptorBase>>>(1, observer));
  observed.addEventHandler(observer);
  auto seen = [&] { return std::exchange(observer->seen, ""); };

  observed.semifutureSubscribeToVideo(1, 2, 3).get();
  EXPECT_EQ(seen(), "request 1, CorvaneService.subscribeToVideo 14021404150600, read 1, response, ");
  observed.syncHeartbeat();
  EXPECT_EQ(seen(), "request, CorvaneService.heartbeat 00, response, read 1, ");
  channel->answer.type = MessageType::CALL;
  EXPECT_THROW(observed.semifutureHeartbeat().get(), TApplicationException);
  EXPECT_EQ(seen(), "request, CorvaneService.heartbeat 00, error, response, ");

  observer->refuse = true;
  channel->requests.clear();
  EXPECT_THROW(observed.semifutureHeartbeat().get(), ClientInterceptorException);
  EXPECT_THROW(observed.syncHeartbeat(), ClientInterceptorException);
  EXPECT_THAT(channel->requests, IsEmpty());
}

}  // namespace
}  // namespace sorvel
