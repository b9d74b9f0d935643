/*
 * Checks what a RocketClientChannel sends to a test server and what its callers hear back, all on
 * one thread. The fixture sends a request of a chosen kind; the server side records it and, if a
 * test has set `answer`, responds from there. Callbacks turn every outcome into a line of text in
 * `heard`, which tests compare after running the event base. Nothing moves between client and
 * server unless a test runs that loop, so a line heard without running it proves that a call ended
 * at once.
 */
#include "sorvel/async/RocketClientChannel.h"

#include <functional>
#include <map>
#include <string>
#include <vector>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "sorvel/Envelope.h"
#include "sorvel/Exceptions.h"
#include "sorvel/PluggableFunctions.h"
#include "sorvel/async/RocketTestServer.h"
#include "sorvel/protocol/InputRig.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel {
namespace {

using protocol::test::bytes;
using rocket::ErrorCode;
using rocket::Flags;
using rocket::StreamId;
using rocket::TestServer;
using std::chrono::milliseconds;
using Kind = RequestKind;

// The number in the text is the exception's type, so "transport error 1: ..." and "transport error
// 10: ..." tell two causes apart. Anything else falls back to the wrapper's own description, which
// tests match by its end.
std::string textOf(const tavrin::exception_wrapper& error) {
  if (const auto* exception = error.get<transport::TTransportException>()) {
    return fmt::format("transport error {}: {}", static_cast<int>(exception->getType()), exception->what());
  }
  if (const auto* exception = error.get<TApplicationException>()) {
    return fmt::format("application error {}: {}", static_cast<int>(exception->getType()), exception->getMessage());
  }
  return error.describe().toStdString();
}
std::string textOf(const StringMap& headers) {
  std::string text;
  // Goes through a sorted map, so the text doesn't depend on the order in which StringMap keeps
  // its entries. Each pair brings its own leading space and can be appended directly: "reply data"
  // and load 7 give "reply data load=7".
  for (const auto& [key, value] : std::map(headers.begin(), headers.end())) text += fmt::format(" {}={}", key, value);
  return text;
}
// "reply DATA" or "exception TYPE MESSAGE"
std::string textOf(MessageType type, const tavrin::IOBuf& response) {
  // A declared exception arrives as a reply too; only its headers, appended by the caller, show
  // the difference.
  if (type != MessageType::EXCEPTION) return "reply " + response.toString();
  TApplicationException exception;
  // Reads the compact protocol regardless of the request, so only calls in that protocol may get
  // an exception in a buffer.
  CompactProtocolReader reader(&response);
  exception.read(reader);
  return fmt::format("exception {} {}", static_cast<int>(exception.getType()), exception.getMessage());
}

// Holds both ends of a connection on one event base. Tests set `answer`, send, and then take the
// lines heard.
struct RocketClientChannelTest : testing::Test {
  // Lives until its one callback, which records the outcome and deletes it. It refers to the
  // fixture, so it must not outlive the test.
  struct Call final : RequestClientCallback {
    explicit Call(RocketClientChannelTest& test) : test(test) {}
    void onResponse(ClientReceiveState&& state) noexcept override {
      // Three outcomes are told apart: a buffer is an answer, a header without a buffer is
      // "nothing", and neither means a one-way request was "written".
      if (state.hasResponseBuffer()) {
        test.hear(textOf(state.messageType(), *state.responseBuffer()) + textOf(state.header()->getHeadersOrEmpty()));
      } else {
        test.hear(state.header() ? "nothing" : "written");
      }
      // Moved only after the text has been made from it; lets a test look at the header and
      // statistics of the latest response.
      test.last = std::move(state);
      delete this;
    }
    void onResponseError(tavrin::exception_wrapper error) noexcept override {
      test.hear(textOf(error));
      delete this;
    }
    RocketClientChannelTest& test;
  };

  // The consumer of streams and the producer of sinks.
  template <typename Callback, typename Server>
  struct Consumer : Callback {
    explicit Consumer(RocketClientChannelTest& test) : test(test) {}
    bool onFirstResponse(FirstResponsePayload&& response, tavrin::EventBase*, Server* callback) override {
      // The first response comes in an envelope, which yields the method name and message type
      // that the text shows.
      auto message = detail::stripEnvelope(std::move(response.payload));
      test.hear("first " + message->methodName + " " + textOf(message->messageType, *message->payload) +
                (response.metadata.otherMetadata ? textOf(*response.metadata.otherMetadata) : ""));
      server = callback;
      return true;
    }
    void onFirstResponseError(tavrin::exception_wrapper error) override { test.hear("no first: " + textOf(error)); }
    void resetServerCallback(Server&) override {}
    RocketClientChannelTest& test;
    // Set by a successful first response and not cleared when a stream or sink ends, so use it
    // only right after such a response.
    Server* server = nullptr;
  };
  struct Stream : Consumer<StreamClientCallback, StreamServerCallback> {
    using Consumer::Consumer;
    bool onStreamNext(StreamPayload&& payload) override { return test.hear("next " + payload.payload->toString()); }
    void onStreamError(tavrin::exception_wrapper error) override { test.hear("end: " + textOf(error)); }
    void onStreamComplete() override { test.hear("end"); }
    bool onStreamHeaders(HeadersPayload&&) override { return true; }
  };
  struct Sink : Consumer<SinkClientCallback, SinkServerCallback> {
    using Consumer::Consumer;
    void onFinalResponse(StreamPayload&& payload) override { test.hear("end " + payload.payload->toString()); }
    void onFinalResponseError(tavrin::exception_wrapper error) override { test.hear("end: " + textOf(error)); }
    bool onSinkRequestN(uint64_t) override { return true; }
  };

  RocketClientChannelTest() {
    server.onRequest = [this](TestServer::Request&& request) {
      // Stored before answering, since the answer needs the id of the request just stored.
      requests.push_back(std::move(request));
      // Without an answer set, the request stays open, which tests of calls under way rely on.
      if (answer) answer(requests.back().id);
    };
  }

  // Calls under way would outlive the test.
  ~RocketClientChannelTest() override { channel->closeNow(); }

  // Sends one request of the given kind from the loop's own thread. Single calls get a fresh Call
  // each, but streams and sinks share one member callback, so a test must end one before it starts
  // the next of that kind.
  void send(Kind kind, const RpcOptions& options = {}, const std::function<void(transport::THeader&)>& prepare = {}) {
    MethodMetadata method({"method", 0, "", 0, ""});
    SerializedRequest request{tavrin::IOBuf::copyBuffer("arguments")};
    auto header = std::make_shared<transport::THeader>();
    // Runs last before sending, so a test can change the protocol or compression of this one
    // request.
    if (prepare) prepare(*header);
    auto call = [this] { return RequestClientCallbackHolder(new Call(*this)); };
    switch (kind) {
      case Kind::SINGLE_REQUEST_SINGLE_RESPONSE:
        return channel->sendRequestResponse(options, std::move(method), std::move(request), header, call(), nullptr);
      case Kind::SINGLE_REQUEST_NO_RESPONSE:
        return channel->sendRequestNoResponse(options, std::move(method), std::move(request), header, call(), nullptr);
      case Kind::SINGLE_REQUEST_STREAMING_RESPONSE:
        return channel->sendRequestStream(options, std::move(method), std::move(request), header,
                                          StreamClientCallbackHolder(&stream), nullptr);
      case Kind::SINK:
        return channel->sendRequestSink(options, std::move(method), std::move(request), header,
                                        SinkClientCallbackHolder(&sink), nullptr);
    }
  }
  void call(const RpcOptions& options = {}) { send(Kind::SINGLE_REQUEST_SINGLE_RESPONSE, options); }
  // As generated clients do.
  void callOnLoop() {
    RequestChannel::sendRequestOnLoop<Kind::SINGLE_REQUEST_SINGLE_RESPONSE>(
        channel, {}, MethodMetadata({"method", 0, "", 0, ""}), {tavrin::IOBuf::copyBuffer("arguments")},
        std::make_shared<transport::THeader>(), RequestClientCallbackHolder(new Call(*this)), nullptr);
  }
  // Returns true so that stream callbacks which must return a bool can hand on its result.
  bool hear(std::string what) {
    heard.push_back(std::move(what));
    return true;
  }
  // Checks the condition before each turn of the loop, so nothing runs if it already holds. The
  // turns don't block, which lets the 60 second limit take effect even when no event comes.
  void runUntil(const std::function<bool()>& done) {
    for (auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60); !done();) {
      ASSERT_LT(std::chrono::steady_clock::now(), end);
      base.runLoopOnce(EVLOOP_NONBLOCK);
    }
  }
  // Waits for at least `count` lines but takes all there are and leaves `heard` empty, so the next
  // wait starts from zero.
  std::vector<std::string> hearing(size_t count) {
    runUntil([&] { return heard.size() >= count; });
    return std::exchange(heard, {});
  }

  // Declared first, hence destroyed last: the server and the channel both need the base. The
  // channel comes at the end, after the stream and sink callbacks that it may still refer to.
  tavrin::EventBase base;
  TestServer server{base};
  std::vector<TestServer::Request> requests;
  // Called with the stream id of each new request. Tests give it lambdas that capture their locals
  // by reference, so it must not be called once those are gone.
  std::function<void(StreamId)> answer;
  std::vector<std::string> heard;
  ClientReceiveState last;
  Stream stream{*this};
  Sink sink{*this};
  std::shared_ptr<RocketClientChannel> channel =
      RocketClientChannel::share(RocketClientChannel::newChannel(server.connect()));
};

// Tests rely on this order: index 0 is the plain call, 1 the one-way request, 2 the stream and 3
// the sink.
constexpr Kind kKinds[] = {Kind::SINGLE_REQUEST_SINGLE_RESPONSE, Kind::SINGLE_REQUEST_NO_RESPONSE,
                           Kind::SINGLE_REQUEST_STREAMING_RESPONSE, Kind::SINK};

// The response metadata carries no values; that it is the chosen member of the union is what marks
// the answer as a plain reply.
ResponseRpcMetadata reply() {
  ResponseRpcMetadata metadata;
  metadata.payloadMetadata.ensure().emplace<PayloadMetadata::Type::responseMetadata>();
  return metadata;
}
using Exception = PayloadExceptionMetadata::Type;
// Builds metadata for an exception of the given kind, named "N" with the message "W", which appear
// as uex=N and uexw=W in the expected texts.
template <Exception type>
ResponseRpcMetadata exception(std::function<void(ResponseRpcMetadata&)> change = {}) {
  ResponseRpcMetadata metadata;
  auto& base = metadata.payloadMetadata.ensure().emplace<PayloadMetadata::Type::exceptionMetadata>();
  base.name_utf8.set("N");
  base.what_utf8.set("W");
  base.metadata.ensure().emplace<type>();
  // Comes last, so a change may also remove or replace what was set above.
  if (change) change(metadata);
  return metadata;
}
// Only for metadata whose payload metadata is still an exception, as `exception` makes it.
auto& exceptionIn(ResponseRpcMetadata& metadata) {
  return metadata.payloadMetadata->get<PayloadMetadata::Type::exceptionMetadata>();
}

TEST_F(RocketClientChannelTest, TheServerLearnsOfTheClientAndOfEachRequest) {
  for (Kind kind : kKinds) send(kind);
  // Only the one-way request is heard of, as nobody answers the other three.
  EXPECT_EQ(hearing(1)[0], "written");
  runUntil([&] { return requests.size() == 4; });
  for (size_t i = 0; i < 4; ++i) {
    // Client streams have odd ids: the four requests get 1, 3, 5 and 7.
    EXPECT_EQ(requests[i].id, 2 * i + 1);
    EXPECT_EQ(requests[i].data, "arguments");
    EXPECT_EQ(requests[i].metadata.name->view(), "method");
    EXPECT_EQ(requests[i].metadata.kind, kKinds[i]);
    EXPECT_EQ(requests[i].metadata.clientTimeoutMs, 60000);
  }
  EXPECT_EQ(server.setup.minVersion, 8);
  EXPECT_EQ(server.setup.maxVersion, 10);
  EXPECT_EQ(*server.setup.clientMetadata->agent, "RocketClientChannel.cpp");
  // The one-way request was done once written, which leaves three of the four in flight.
  EXPECT_EQ(channel->getSaturationStatus().inFlight, 3u);

  channel->setTimeout(1500);
  EXPECT_EQ(channel->getTimeout(), 1500u);
  EXPECT_EQ(channel->getTransport()->getSendTimeout(), 1500u);
  // The channel's timeout of 1500 holds for this call, the next one's own 70 goes before it, and
  // with the channel's set to 0 the last sends no timeout at all.
  call();
  call(RpcOptions().setTimeout(milliseconds(70)));
  channel->setTimeout(0);
  call();
  runUntil([&] { return requests.size() == 7; });
  EXPECT_EQ(requests[4].metadata.clientTimeoutMs, 1500);
  EXPECT_EQ(requests[5].metadata.clientTimeoutMs, 70);
  EXPECT_FALSE(requests[6].metadata.clientTimeoutMs);
}

// Every channel of this program is on such a host.
const bool hostIsKnown = pluggable::getClientHostMetadata.install([]() -> std::optional<ClientHostMetadata> {
  // The first member is left empty; the test below sees that as a missing hostname, even if the
  // caller gave one.
  return ClientHostMetadata{{}, StringMap{{"rack", "1"}, {"row", "2"}}};
});

TEST_F(RocketClientChannelTest, TheHostsMetadataCompletesTheCallers) {
  // Uses the flag so that a failed installation shows here and not as a puzzling difference in the
  // metadata.
  ASSERT_TRUE(hostIsKnown);
  RequestSetupMetadata setup;
  // This guess must vanish, as the host's metadata has no hostname, while the caller's "row" below
  // must win over the host's "2" and "rack" is added.
  setup.clientMetadata.ensure().hostname.set("guess");
  setup.clientMetadata->otherMetadata = StringMap{{"row", "mine"}};
  // The fixture's destructor closes only the channel it then holds, so the first one is closed
  // here before it is replaced.
  channel->closeNow();
  channel = RocketClientChannel::newChannel(server.connect(), std::move(setup));
  call();
  runUntil([&] { return !requests.empty(); });
  EXPECT_FALSE(server.setup.clientMetadata->hostname);
  EXPECT_EQ(*server.setup.clientMetadata->otherMetadata, (StringMap{{"rack", "1"}, {"row", "mine"}}));
}

// The one typed value is an exception "u" whose bytes are "abc".
TEST_F(RocketClientChannelTest, AnswersBecomeRepliesAndExceptions) {
  const std::string typedValue = bytes("1C 1C DC 18 01 75 00 00 19 0C 00 1C 15 04 00 18 03 616263 00");
  // A complete message with its own envelope, method "x" and data "d". A plain call hands it on
  // untouched; streams and sinks strip the envelope and show "x" instead of "method".
  const std::string whole = makeLegacyResponse(kCompactProtocol, "x", tavrin::IOBuf::copyBuffer("d"))->toString();
  // That the field is present is enough: it puts a "p" before the header names, so uex becomes
  // puex.
  const auto proxied = [](ResponseRpcMetadata& metadata) { metadata.proxiedPayloadMetadata.ensure(); };
  // Each case gives what the server sends and what the caller must hear, first for a plain call,
  // then for streams and sinks.
  const struct {
    ResponseRpcMetadata metadata;
    std::string data;
    std::string single;
    std::string first;  // of a stream or sink
  } cases[] = {
      {reply(), "data", "reply data", "first method reply data"},
      {exception<Exception::declaredException>(), "data", "reply data uex=N uexw=W",
       "first method reply data uex=N uexw=W"},
      {exception<Exception::declaredException>([&](ResponseRpcMetadata& metadata) {
         proxied(metadata);
         auto& declared = exceptionIn(metadata).metadata->get<Exception::declaredException>();
         declared.errorClassification.ensure().blame = ErrorClassBlame::CLIENT;
       }),
       "data", "reply data exm=JQQA puex=N puexw=W", "first method reply data exm=JQQA puex=N puexw=W"},
      {exception<Exception::appUnknownException>([](ResponseRpcMetadata& metadata) {
         auto& unknown = exceptionIn(metadata).metadata->get<Exception::appUnknownException>();
         unknown.errorClassification.ensure().blame = ErrorClassBlame::CLIENT;
         // The old "uex" must be replaced by the exception's name, while the unrelated "load" has
         // to survive.
         metadata.otherMetadata = StringMap{{"uex", "old"}, {"load", "9"}};
       }),
       "", "exception 0 W ex=23 load=9 uex=N uexw=W", "first method exception 0 W ex=23 load=9 uex=N uexw=W"},
      {exception<Exception::DEPRECATED_proxyException>(proxied), "data",
       "exception 0 W panyex=ZGF0YQ==", "first method exception 0 W panyex=ZGF0YQ=="},
      {exception<Exception::anyException>(), typedValue, "exception 0 W anyex=YWJj anyext=u",
       "first method exception 0 W anyex=YWJj anyext=u"},
      // The same without a protocol, which is this one then, and in the binary protocol.
      {exception<Exception::anyException>(), bytes("1C 1C DC 18 01 75 00 00 19 0C 00 28 03 616263 00"),
       "exception 0 W anyex=YWJj anyext=u", "first method exception 0 W anyex=YWJj anyext=u"},
      {exception<Exception::anyException>(), bytes("1C 1C DC 18 01 75 00 00 19 0C 00 1C 15 02 00 18 03 616263 00"),
       "exception 0 W", "first method exception 0 W"},
      {exception<Exception::anyException>(), typedValue.substr(0, 10),
       "application error 0: anyException deserialization failure: std::out_of_range: underflow",
       "no first: application error 0: anyException deserialization failure: std::out_of_range: underflow"},
      {exception<Exception::anyException>(
           [](ResponseRpcMetadata& metadata) { exceptionIn(metadata).metadata->clear(); }),
       "", "exception 0 W uex=N uexw=W", "first method exception 0 W uex=N uexw=W"},
      {exception<Exception::anyException>(
           [](ResponseRpcMetadata& metadata) { exceptionIn(metadata).metadata.reset(); }),
       "", "application error 0: Missing payload exception metadata",
       "no first: application error 0: Missing payload exception metadata"},
      {exception<Exception::anyException>([](ResponseRpcMetadata& metadata) { metadata.payloadMetadata->clear(); }), "",
       "application error 0: Invalid payload metadata type",
       "no first: application error 0: Invalid payload metadata type"},
      // Without metadata about the data, the data tells itself what it is.
      {{}, whole, "reply " + whole, "first x reply d"},
  };
  for (const auto& c : cases) {
    // The waits below search the log for this case's CANCEL and ERROR, which entries of an earlier
    // case would satisfy too soon.
    server.log.clear();
    answer = [&](StreamId id) { server.answer(id, c.metadata, c.data); };
    call();
    EXPECT_EQ(hearing(1)[0], c.single);

    // Sends the first response without completing the stream, so that the client's side has to end
    // it.
    answer = [&](StreamId id) { server.answer(id, c.metadata, c.data, Flags(Flags::kNext)); };
    // Expected texts that begin with "no first" mean that the consumer was refused a first
    // response and got no server callback.
    const bool fails = c.first.starts_with("no");
    send(Kind::SINGLE_REQUEST_STREAMING_RESPONSE);
    EXPECT_EQ(hearing(1)[0], c.first);
    // Only a consumer that accepted its first response can cancel. Otherwise the channel must
    // cancel by itself, and the wait below expects the same CANCEL either way.
    if (!fails) stream.server->onStreamCancel();
    runUntil([&] { return server.log.starts_with("CANCEL"); });
    send(Kind::SINK);
    EXPECT_EQ(hearing(1)[0], c.first);
    if (!fails) sink.server->onSinkError(tavrin::makeExceptionWrapper<std::runtime_error>("enough"));
    // Searched for anywhere, since the log already begins with the stream's CANCEL.
    runUntil([&] { return server.log.find("ERROR") != std::string::npos; });
  }
}

TEST_F(RocketClientChannelTest, AnAnswerWhoseFilesAreMissingFails) {
  ResponseRpcMetadata metadata = reply();
  // Announces one file descriptor, which the transport of this test can't receive.
  metadata.fdMetadata.ensure().numFds = 1;
  // Captures the metadata by reference, so the change made further down applies to the later
  // answers.
  answer = [&](StreamId id) { server.answer(id, metadata, "data"); };
  call();
  EXPECT_TRUE(hearing(1)[0].ends_with("RocketException"));
  // What is wrong with the answer itself comes first.
  metadata.payloadMetadata->clear();
  call();
  EXPECT_EQ(hearing(1)[0], "application error 0: Invalid payload metadata type");
  // A stream reports the missing file although its metadata is invalid as well: here the files are
  // looked at first, the other way round than for a plain call.
  send(Kind::SINGLE_REQUEST_STREAMING_RESPONSE);
  EXPECT_EQ(hearing(1)[0],
            "no first: transport error 17: `populatePayloadReceivedFds` called when the underlying socket was not a "
            "`AsyncFdSocket`");
}

TEST_F(RocketClientChannelTest, ARefusalIsAnAnswerAndEndsStreams) {
  ResponseRpcError overload;
  overload.code = ResponseErrorCode::OVERLOAD;
  overload.what_utf8.set("busy");
  answer = [&](StreamId id) { server.refuse(id, ErrorCode::REJECTED, overload); };
  call();
  EXPECT_EQ(hearing(1), std::vector<std::string>({"exception 11 busy ex=1"}));
  send(Kind::SINGLE_REQUEST_STREAMING_RESPONSE);
  // To a stream a refusal is a first response with an exception, followed by a normal end. A sink,
  // in contrast, ends with an error of its own.
  EXPECT_EQ(hearing(2), std::vector<std::string>({"first method exception 11 busy ex=1", "end"}));
  send(Kind::SINK);
  EXPECT_EQ(hearing(2), std::vector<std::string>({"first method exception 11 busy ex=1",
                                                  "end: application error 15: Initial response error"}));

  // In a protocol that no exception can be written in.
  send(kKinds[0], {}, [](transport::THeader& header) { header.setProtocolId(1); });
  // The caller still gets a response with a header, but no buffer.
  EXPECT_EQ(hearing(1)[0], "nothing");

  answer = [&](StreamId id) { server.refuse(id, ErrorCode::APPLICATION_ERROR, overload); };
  // Leaves out the one-way request, which waits for no answer. The end of the text is compared
  // because streams and sinks put "no first: " before it.
  for (Kind kind : {kKinds[0], kKinds[2], kKinds[3]}) {
    send(kind);
    EXPECT_TRUE(hearing(1)[0].ends_with("application error 0: Unexpected error frame type: 513"));
  }
}

TEST_F(RocketClientChannelTest, AnAnswersMetadataReachesTheHeaderAndTheStatistics) {
  auto metadata = reply();
  metadata.load = 7;
  // Competes with the load of 7 set above; the number must win in the header.
  metadata.otherMetadata = StringMap{{"load", "x"}};
  answer = [&](StreamId id) { server.answer(id, metadata, "data"); };
  call();
  EXPECT_EQ(hearing(1)[0], "reply data load=7");
  EXPECT_EQ(last.header()->getServerLoad(), 7);
  EXPECT_EQ(last.protocolId(), kCompactProtocol);
  const TransportStats& stats = last.transportStats();
  // "arguments" has 9 bytes and "data" has 4. Without compression the wire sizes are the same, and
  // only the sizes that include metadata are larger.
  EXPECT_EQ(stats.requestSerializedSizeBytes, 9u);
  EXPECT_EQ(stats.requestWireSizeBytes, 9u);
  EXPECT_GT(stats.requestMetadataAndPayloadSizeBytes, 9u);
  EXPECT_EQ(stats.responseSerializedSizeBytes, 4u);
  EXPECT_EQ(stats.responseWireSizeBytes, 4u);
  EXPECT_GT(stats.responseMetadataAndPayloadSizeBytes, 4u);
  EXPECT_GE(stats.requestWriteLatency.count(), 0);
  EXPECT_GT(stats.responseRoundTripLatency.count(), 0);
}

TEST_F(RocketClientChannelTest, WhatCannotBeSentFailsAtOnce) {
  struct Closed : CloseCallback {
    void channelClosed() override { ++count; }
    int count = 0;
  } closed;
  channel->setCloseCallback(&closed);

  auto unknownLevel = [](transport::THeader& header) {
    auto& codec = header.compressionConfigRef().emplace().codecConfig.ensure();
    // The cast makes a level that the packing code doesn't know, so the request fails before
    // anything is written.
    codec.emplace<CodecConfig::Type::zstdConfig>().levelPreset = static_cast<ZstdCompressionLevelPreset>(3);
  };
  for (Kind kind : kKinds) {
    send(kind, {}, unknownLevel);
    // Asserted before `hearing` could run the loop: the callback must have come from within
    // `send`.
    ASSERT_EQ(heard.size(), 1u);
    EXPECT_TRUE(
        hearing(1)[0].ends_with("transport error 0: Failed to pack request payload: Unknown "
                                "ZstdCompressionLevelPreset enum value: 3"));
  }
  // A request that couldn't be packed harms only itself, not the connection.
  EXPECT_TRUE(channel->good());

  // Still under way when the channel closes, so closing has to fail it.
  call();
  channel->closeNow();
  // Closing again must neither call the close callback nor fail the call a second time.
  channel->closeNow();
  EXPECT_EQ(closed.count, 1);
  EXPECT_FALSE(channel->good());
  EXPECT_EQ(channel->getTransport(), nullptr);
  EXPECT_THAT(std::exchange(heard, {}), testing::ElementsAre(testing::EndsWith("Client shutdown.")));
  // On a closed channel all kinds fail at once, and the message includes the reason for which it
  // was closed.
  for (Kind kind : kKinds) {
    send(kind);
    ASSERT_EQ(heard.size(), 1u);
    EXPECT_TRUE(
        hearing(1)[0].ends_with("transport error 1: Connection not open: "
                                "sorvel::transport::TTransportException: Client shutdown."));
  }
  // The loop never ran in this test, so even the call made before closing didn't reach the server.
  EXPECT_TRUE(requests.empty());
}

TEST_F(RocketClientChannelTest, CallsThatWaitForTheLoopAreUnderWay) {
  int detachable = 0;
  channel->setOnDetachable([&] { ++detachable; });
  // Kept open to the end, to show that an open interaction doesn't stop a closed channel from
  // becoming detachable.
  InteractionId open = channel->createInteraction(ViewOrOwnedString(std::string("open")));
  callOnLoop();
  // The loop hasn't run yet, but the waiting call already counts.
  EXPECT_EQ(channel->getSaturationStatus().inFlight, 1u);
  channel->closeNow();
  // The waiting call fails while the channel closes, without a turn of the loop.
  EXPECT_THAT(std::exchange(heard, {}), testing::ElementsAre(testing::EndsWith("Client shutdown.")));
  runUntil([&] { return detachable == 1; });

  callOnLoop();
  // Even on a closed channel a call waits for its turn on the loop and keeps the channel from
  // being detachable until then.
  EXPECT_FALSE(channel->isDetachable());
  runUntil([&] { return detachable == 2; });
  EXPECT_EQ(heard.size(), 1u);
  channel->terminateInteraction(std::move(open));
}

TEST_F(RocketClientChannelTest, TheFirstRequestOfAnInteractionCreatesIt) {
  int detachable = 0;
  channel->setOnDetachable([&] { ++detachable; });
  EXPECT_TRUE(channel->isDetachable());
  InteractionId unused = channel->registerInteraction(ViewOrOwnedString(std::string("unused")), 5);
  InteractionId used = channel->createInteraction(ViewOrOwnedString(std::string("name")));
  const int64_t id = used.value();
  // Interactions alone, without any request, keep an open channel from being detachable.
  EXPECT_FALSE(channel->isDetachable());
  // No request ever used this one, so the server must not hear of its end.
  channel->terminateInteraction(std::move(unused));

  answer = [&](StreamId stream) { server.answer(stream, reply(), ""); };
  RpcOptions options;
  options.setInteractionId(used);
  // A request that isn't sent creates nothing.
  send(kKinds[0], options, [](transport::THeader& header) {
    auto& codec = header.compressionConfigRef().emplace().codecConfig.ensure();
    codec.emplace<CodecConfig::Type::zstdConfig>().levelPreset = static_cast<ZstdCompressionLevelPreset>(3);
  });
  // Of these two calls the first carries the id and name that create the interaction; the second
  // only refers to the id.
  call(options);
  call(options);
  // One failure to pack and two answers.
  hearing(3);
  ASSERT_EQ(requests.size(), 2u);
  EXPECT_EQ(requests[0].metadata.interactionCreate->interactionId, id);
  EXPECT_EQ(requests[0].metadata.interactionCreate->interactionName.view(), "name");
  EXPECT_FALSE(requests[1].metadata.interactionCreate);
  EXPECT_EQ(requests[1].metadata.interactionId, id);
  EXPECT_FALSE(channel->isDetachable());
  EXPECT_EQ(detachable, 0);

  channel->terminateInteraction(std::move(used));
  // Waits for both effects, so the test doesn't depend on which comes first.
  runUntil([&] { return !server.log.empty() && detachable > 0; });
  // The log holds a single entry, which also proves that nothing was sent for the unused
  // interaction.
  EXPECT_EQ(server.log, fmt::format("TERMINATE {} ", id));
  EXPECT_TRUE(channel->isDetachable());
}

TEST_F(RocketClientChannelTest, MovesToAnotherEventBaseAndOutlivesIt) {
  answer = [&](StreamId id) { server.answer(id, reply(), "data"); };
  // Another thread might begin to run the loop: the call waits for that.
  callOnLoop();
  EXPECT_FALSE(channel->isDetachable());
  hearing(1);
  ASSERT_TRUE(channel->isDetachable());
  // Allowed here because the answer has arrived and nothing waits for the loop any more, as just
  // asserted.
  channel->detachEventBase();
  EXPECT_TRUE(channel->isDetachable());
  EXPECT_EQ(channel->getEventBase(), nullptr);
  for (Kind kind : kKinds) {
    send(kind);
    EXPECT_TRUE(hearing(1)[0].ends_with("transport error 10: Cannot send requests on a detached client"));
  }
  {
    tavrin::EventBase other;
    channel->attachEventBase(&other);
    EXPECT_EQ(channel->getEventBase(), &other);
    call();
    // The server stays on the first base while the channel has moved, so both loops need turns for
    // the answer to come.
    while (heard.empty()) {
      other.runLoopOnce(EVLOOP_NONBLOCK);
      base.runLoopOnce(EVLOOP_NONBLOCK);
    }
    EXPECT_EQ(hearing(1)[0], "reply data");
    // Runs as the base ends. A caller who waits would hold up what the base still has to run.
    other.runInLoopThread([&] {
      callOnLoop();
      // Heard right after the call, so it failed on the spot and wasn't queued on a base that is
      // ending.
      EXPECT_EQ(std::exchange(heard, {}).size(), 1u);
    });
  }
  // The end of the base alone detached and closed the channel.
  EXPECT_EQ(channel->getEventBase(), nullptr);
  EXPECT_FALSE(channel->good());
  callOnLoop();
  // With no loop left to wait for, a later call fails in the caller's own thread.
  EXPECT_THAT(heard, testing::ElementsAre(testing::EndsWith("Destroying EventBase")));
}

}  // namespace
}  // namespace sorvel
