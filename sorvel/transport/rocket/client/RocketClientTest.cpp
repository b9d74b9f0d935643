/*
 * A client is exercised as a whole here, through calls, setup, the ways a connection ends, time
 * limits, interactions, pushes and compressors; the id source and the flush queue are then tested
 * on their own. Tests feed server frames in by hand and compare the lines from sent() and
 * takeHeard(), apart from one that joins the client to EchoServer over a socket pair. Request ids
 * run 1, 3, 5 in the order in which requests start on a connection, so inserting a call shifts the
 * ids that later lines of a test rely on. Taking lines empties the list, hence the bare sent() and
 * takeHeard() before some steps.
 */
#include "sorvel/transport/rocket/client/RocketClient.h"

#include <functional>
#include <stdexcept>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/transport/rocket/client/FlushManager.h"
#include "sorvel/transport/rocket/client/RocketClientTestBase.h"
#include "sorvel/transport/rocket/payload/CustomCompressorFactory.h"
#include "tavrin/io/async/AsyncSocket.h"
#include "tavrin/net/NetOps.h"

namespace sorvel::rocket {
namespace {

using Lines = std::vector<std::string>;
using namespace std::chrono_literals;

struct RocketClientTest : RocketClientTestBase {};

TEST_F(RocketClientTest, AnswersReachTheirCalls) {
  call("a");
  call("b");
  client->sendRequestFnf(data("c"), std::make_unique<Call>(*this, "c"));
  EXPECT_EQ(sent(), (Lines{"SETUP", "REQUEST 1 a", "REQUEST 3 b", "REQUEST 5 c"}));
  // Answers come in another order than the calls. Call a gets A with kFollows and then A again,
  // joined to AA.
  answer(3, "B");
  answer(1, "A", Flags(Flags::kNext | Flags::kFollows));
  answer(1, "A");
  call("d");
  EXPECT_EQ(sent(), (Lines{"REQUEST 7 d"}));
  receive(ErrorFrame(7, RocketException(ErrorCode::REJECTED, "no")));
  // The request c needs no answer, so it is told first, as soon as its write is done.
  EXPECT_EQ(takeHeard(), (Lines{"c: written", "b: B", "a: AA", "d: REJECTED 'no'"}));
  EXPECT_TRUE(client->isConnectionDetachable());
}

// Answers requests with their own data, and streams with as many 32 KB elements as it has credits for.
struct EchoServer : tavrin::DelayedDestruction {
  explicit EchoServer(tavrin::AsyncTransport::UniquePtr transport) : socket(std::move(transport)) {
    socket->setReadCallback(&parser);
  }
  // parser is declared after socket and so destroyed before it; the socket has to forget the
  // callback first.
  ~EchoServer() override { socket->setReadCallback(nullptr); }
  void close(tavrin::exception_wrapper) { socket->closeNow(); }
  void handleFrame(std::unique_ptr<tavrin::IOBuf> frame) {
    tavrin::io::Cursor cursor(frame.get());
    // Id and type are read through a cursor into frame, before one of the branches moves the frame
    // into its typed form.
    StreamId id = readStreamId(cursor);
    FrameType type = readFrameTypeAndFlags(cursor).first;
    if (type == FrameType::REQUEST_RESPONSE) {
      send(PayloadFrame(id, std::move(RequestResponseFrame(std::move(frame)).payload), Flags(0x60)));
    } else if (type == FrameType::REQUEST_STREAM) {
      // The count in the frame includes the credit for the first response, so a stream opened with
      // 20 gets 21 frames: the first response and 20 elements.
      for (int i = RequestStreamFrame(std::move(frame)).initialRequestN; i > 0; --i) sendElement(id);
    } else if (type == FrameType::REQUEST_N) {
      for (int i = RequestNFrame(std::move(frame)).requestN; i > 0; --i) sendElement(id);
    }
  }
  void sendElement(StreamId id) {
    send(PayloadFrame(id, Payload::makeFromData(tavrin::IOBuf::copyBuffer(std::string(32 << 10, 'x'))), Flags(0x20)));
  }
  template <typename Frame>
  void send(Frame&& frame) {
    socket->writeChain(nullptr, std::forward<Frame>(frame).serialize());
  }

  tavrin::AsyncTransport::UniquePtr socket;
  Parser<EchoServer> parser{*this};
};

TEST_F(RocketClientTest, CallsAndStreamsShareASocket) {
  tavrin::NetworkSocket pair[2];
  // Both ends are put on the fixture's event base, so one runLoopOnce() can move client and server
  // alike.
  ASSERT_EQ(tavrin::netops::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, pair), 0);
  std::unique_ptr<EchoServer, tavrin::DelayedDestruction::Destructor> server(
      new EchoServer(tavrin::AsyncSocket::newSocket(&base, pair[0])));
  client.reset(new Client(base, tavrin::AsyncSocket::newSocket(&base, pair[1]), {}, 0, nullptr));

  struct Reader : Stream {
    using Stream::Stream;
    bool onStreamNext(StreamPayload&& payload) override {
      size_t size = payload.payload->totalChainLength();
      EXPECT_EQ(size, size_t{32 << 10});
      // server is the member inherited from Stream, not the EchoServer above. The window starts at
      // 20 elements and is topped up by 10 at each tenth: after ten elements 10 are left, and the
      // request makes it 20 again, so the server doesn't run dry.
      if (++elements % 10 == 0) server->onStreamRequestN(10);
      // By now 20 + 1000 elements have been asked for and 1000 seen, so up to 20 may still arrive.
      // After cancel() they find no stream, and the count stays at exactly 1000.
      if (elements == 1000) cancel();
      return true;
    }
    int elements = 0;
  } reader(*this, "stream");
  stream(reader, 20);
  for (int i = 0; i < 100; ++i) call(std::to_string(i), 10s);
  while (client->operationsInFlight() > 0) base.runLoopOnce();
  EXPECT_EQ(reader.elements, 1000);
  for (int i = 0; i < 100; ++i) EXPECT_THAT(heard, testing::Contains(fmt::format("{0}: {0}", i)));

  call("too late");
  // The server goes before the loop turns again, so this call can't be answered and has to end
  // with a transport error.
  server.reset();
  while (client->operationsInFlight() > 0) base.runLoopOnce();
  EXPECT_THAT(heard.back(), testing::StartsWith("too late: transport"));
  client.reset();
}

// ---- Setup

TEST_F(RocketClientTest, SetupCarriesTheMetadataBehindTheProtocolKey) {
  for (bool binary : {false, true}) {
    RequestSetupMetadata setup;
    setup.minVersion = 8;
    if (binary) setup.encodeMetadataUsingBinary = true;
    connect(setup);
    call("a");
    turn();
    tavrin::io::Cursor cursor(&transport->written);
    std::unique_ptr<tavrin::IOBuf> bytes;
    // A length stands before the frame. Reading it moves the cursor past it and tells how many
    // bytes belong to SETUP, which leaves out the request that follows in the same buffer.
    cursor.clone(bytes, readFrameOrMetadataSize(cursor));
    SetupFrame frame(std::move(bytes));
    EXPECT_EQ(frame.encodeMetadataUsingBinary, binary);
    EXPECT_TRUE(frame.rocketMimeTypes);
    tavrin::io::Cursor metadata(frame.payload.buffer());
    // Four bytes lead the metadata and are consumed by this check; the record starts right behind
    // them, in the protocol that binary chose.
    EXPECT_EQ(metadata.readBE<uint32_t>(), 0xF09F9A80);
    RequestSetupMetadata sent;
    if (binary) {
      BinaryProtocolReader reader(metadata);
      sent.read(reader);
    } else {
      CompactProtocolReader reader(metadata);
      sent.read(reader);
    }
    EXPECT_EQ(sent, setup);
    answer(1, "A");
  }
}

TEST_F(RocketClientTest, SetupWaitsForTheFirstRequestThatCanBeSent) {
  client->detachEventBase();
  // Refused before setupFrame_ was moved and before an id was drawn, which is why b below still
  // goes out behind SETUP and as request 1.
  call("a");
  EXPECT_EQ(takeHeard(), (Lines{"a: transport 10 'Cannot send requests on a detached client'"}));
  client->attachEventBase(base);
  call("b");
  EXPECT_EQ(sent(), (Lines{"SETUP", "REQUEST 1 b"}));
  answer(1, "B");
}

// ---- Endings of the connection

TEST_F(RocketClientTest, TheFirstReasonOfAnEndIsKept) {
  auto error = [this](ErrorCode code, std::string_view text) {
    receive(text.empty() ? ErrorFrame(0, RocketException(code)) : ErrorFrame(0, RocketException(code, text)));
  };
  struct Case {
    std::function<void()> happen;
    std::string reason;
  };
  ServerPushMetadata drain, compressor;
  drain.emplace<ServerPushMetadata::Type::drainCompletePush>().drainCompleteCode =
      DrainCode::EXCEEDED_INGRESS_MEM_LIMIT;
  compressor.emplace<ServerPushMetadata::Type::setupResponse>()
      .compressionSetupResponse.ensure()
      .emplace<CompressionSetupResponse::Type::custom>()
      .compressorName = "zap";
  const std::vector<Case> cases = {
      {[&] { error(ErrorCode::INVALID_SETUP, "x"); }, "transport 18 'Connection setup failed: x [INVALID_SETUP]'"},
      {[&] { error(static_cast<ErrorCode>(0x999), ""); },
       "transport 4 'Unhandled error frame on control stream [UNKNOWN]'"},
      {[&] {
         error(ErrorCode::CONNECTION_ERROR, "first");
         error(ErrorCode::CONNECTION_ERROR, "second");
         error(ErrorCode::CONNECTION_CLOSE, "");
       },
       "transport 4 'Unhandled error frame on control stream: first [CONNECTION_ERROR]'"},
      // A refused setup explains the errors before it.
      {[&] {
         error(ErrorCode::CONNECTION_ERROR, "first");
         error(ErrorCode::INVALID_SETUP, "x");
       },
       "transport 18 'Connection setup failed: x [INVALID_SETUP]'"},
      {[&] { answer(1, "", Flags()); },
       "transport 17 'Client received single response payload without next or complete flag'"},
      {[&] {
         // An error frame after part of an answer counts as a breach by the server: it ends the
         // whole connection and not just call 1.
         answer(1, "", Flags(Flags::kNext | Flags::kFollows));
         receive(ErrorFrame(1, RocketException(ErrorCode::REJECTED)));
       },
       "transport 17 'Partial payload has arrived before an error frame.'"},
      {[&] { receive(CancelFrame(1)); }, "transport 15 'Client attempting to handle unhandleable frame type: 9'"},
      {[&] { receive(MetadataPushFrame(MetadataPushFrame::FromMetadata(), tavrin::IOBuf::copyBuffer("\xff\xff"))); },
       "transport 7 'Failed to deserialize metadata push frame'"},
      {[&] { push(drain); }, "REJECTED '*"},
      {[&] { push(compressor); }, "transport 9 'Custom compressor zap is not supported on client.'"},
      {[&] { transport->closeNow(); }, "transport 4 'Channel got EOF.*"},
      {[&] { transport->deliver(tavrin::IOBuf::copyBuffer(std::string(20, '\0'))); }, "transport 0 '*"},
  };
  for (const Case& now : cases) {
    SCOPED_TRACE(now.reason);
    connect();
    call("call");
    turn();
    int closed = 0;
    // Counts the notices, since several errors in a row must still announce one end.
    client->setTeardownNotice([&] { ++closed; });
    now.happen();
    turn();
    // Without a * find() returns npos and substr() keeps the whole reason; otherwise the part
    // before the * is what gets compared.
    const std::string prefix = now.reason.substr(0, now.reason.find('*'));
    EXPECT_THAT(takeHeard(), testing::ElementsAre(testing::StartsWith("call: " + prefix)));
    EXPECT_EQ(closed, 1);
    EXPECT_EQ(client->connectionState(), RocketClient::ConnectionState::CLOSED);
    call("late");
    EXPECT_EQ(takeHeard(), (Lines{"late: transport 1 'Write not scheduled on disconnected client'"}));
  }
}

TEST_F(RocketClientTest, WhatRunsEndsInPeaceWhenTheServerCloses) {
  Stream& consumer = newStream("stream");
  Stream& late = newStream("late");
  Sink& producer = newSink("sink");
  stream(consumer);
  call("a");
  call("b");
  sink(producer);
  sent();
  answer(1, "", kNext);
  answer(7, "", kNext);
  producer.server->onSinkNext(element("e"));
  // Neither this call nor the late stream gets a turn before the server closes, so both are
  // dropped as unsent. The sink's element from the line before is just as unsent, but it belongs
  // to a running sink and still goes out.
  call("queued");
  stream(late);
  takeHeard();
  receive(ErrorFrame(0, RocketException(ErrorCode::CONNECTION_CLOSE)));
  EXPECT_THAT(takeHeard(), testing::ElementsAre(testing::AllOf(testing::StartsWith("queued: transport 1 'Dropping"),
                                                               testing::HasSubstr("Connection closed by server")),
                                                testing::StartsWith("late: first error transport 1 'Dropping")));
  // Running streams may still send after the server's announcement, because sendFrame() asks
  // refusal(true). The new call below asks without it and is refused.
  EXPECT_TRUE(consumer.server->onStreamRequestN(1));
  EXPECT_TRUE(producer.server->onSinkComplete());
  call("refused");
  EXPECT_EQ(sent(), (Lines{"PAYLOAD 7 120 e", "REQUEST_N 1 1", "PAYLOAD 7 140 "}));
  EXPECT_THAT(takeHeard(), testing::ElementsAre(testing::StartsWith("refused: transport 1")));
  // Stream 1, calls 3 and 5 and sink 7 are still open, and the connection has to last until b, the
  // last of them, has its answer. The close reason stays the server's.
  answer(3, "A");
  answer(1, "end");
  answer(7, "Z");
  answer(5, "B");
  EXPECT_EQ(takeHeard(), (Lines{"a: A", "stream: next end", "stream: complete", "sink: final Z", "b: B"}));
  EXPECT_EQ(textOf(client->closeReason()), "transport 4 'Connection closed by server'");
}

TEST_F(RocketClientTest, TheLastStreamsEndReachesAClosingServer) {
  Stream& consumer = newStream("stream");
  stream(consumer);
  sent();
  answer(1, "", kNext);
  receive(ErrorFrame(0, RocketException(ErrorCode::CONNECTION_CLOSE)));
  // Freeing the last stream would let the closing connection end at once. The hold in
  // cancelStream() keeps requests_ above zero until CANCEL is out.
  consumer.cancel();
  EXPECT_EQ(sent(), Lines{"CANCEL 1"});

  const struct {
    tavrin::exception_wrapper error;
    const char* frame;
  } cases[] = {
      {tavrin::exception_wrapper(RocketException(ErrorCode::REJECTED, "why")), "ERROR 1 REJECTED why"},
      {tavrin::exception_wrapper(sorvel::detail::EncodedStreamError(element("e"))), "PAYLOAD 1 160 e"},
  };
  // A sink can end with an ERROR frame or with an encoded element, which takes the path of
  // payloads. Either one has to leave before the closing connection ends.
  for (const auto& now : cases) {
    connect();
    Sink& producer = newSink("sink");
    sink(producer);
    sent();
    answer(1, "", kNext);
    receive(ErrorFrame(0, RocketException(ErrorCode::CONNECTION_CLOSE)));
    producer.fail(now.error);
    EXPECT_EQ(sent(), Lines{now.frame});
    EXPECT_EQ(textOf(client->closeReason()), "transport 4 'Connection closed by server'");
  }
}

TEST_F(RocketClientTest, FailedWritesTellWhoseFramesWereLost) {
  transport->writesAtOnce = false;
  call("a");
  turn();
  // The length of the first batch, SETUP and a, is taken here so that the sum below covers just
  // the frames after it.
  size_t first = transport->written.totalChainLength();
  transport->endWrite();
  call("b");
  call("c");
  client->sendRequestFnf(data("d"), std::make_unique<Call>(*this, "d"));
  turn();
  call("next batch");
  turn();
  // Beyond the first batch lie b, c, d and "next batch", so a quarter is about one frame. Ending
  // the write at frame + 1 falls just inside c: b is out whole, c is cut, d and the next batch
  // haven't begun.
  size_t frame = (transport->written.totalChainLength() - first) / 4;
  transport->endWrite(frame + 1);
  turn();
  const std::string lost = "transport 1 'Failed to write to remote endpoint. Wrote ";
  const std::string closed = ": transport 0 'Failed to write to remote endpoint.";
  // Those whose frames were lost are told first, with the byte counts. Then a and b, which had
  // left and waited for answers, hear the connection's own error.
  EXPECT_THAT(heard, testing::ElementsAre(testing::StartsWith("c: " + lost), testing::StartsWith("d: " + lost),
                                          testing::StartsWith("next batch: " + lost), testing::StartsWith("a" + closed),
                                          testing::StartsWith("b" + closed)));
}

// Ids are easy to guess.
TEST_F(RocketClientTest, AnswersToUnsentRequestsEndTheConnection) {
  call("a");
  // No turn has run, so the request is still queued. Accepting this answer would complete a call
  // that the server can't have seen; the call is dropped as unsent instead.
  answer(1, "A");
  turn();
  EXPECT_THAT(takeHeard(), testing::ElementsAre(testing::StartsWith("a: transport 1 'Dropping unsent")));
  EXPECT_EQ(textOf(client->closeReason()), "transport 17 'Received an answer to a request that has not been sent'");
}

TEST_F(RocketClientTest, NobodyCanSendMoreThanFitsIntoMemory) {
  auto block = tavrin::IOBuf::create(16 << 20);
  // This is 16,776,448 bytes. 64 such fragments make 1,073,692,672, still below the limit of
  // 1,073,741,824, and the 65th goes over it, so 70 attempts are enough.
  block->extendData(0xFFFD00);
  Stream& consumer = newStream("stream");
  stream(consumer);
  call("call");
  turn();
  // The first round overfills the stream, which has id 1. On the connection made after it, "other"
  // is 1 and "call" is 3, so the second round overfills the answer to a plain call.
  for (StreamId id : {1, 3}) {
    for (int i = 0; i < 70 && !client->closeReason(); ++i) {
      receive(PayloadFrame(id, Payload::makeFromData(block->clone()), Flags(Flags::kNext | Flags::kFollows)));
    }
    EXPECT_THAT(textOf(client->closeReason()), testing::HasSubstr("a payload of more than 1073741824 bytes"));
    turn();
    connect();
    call("other");
    call("call");
    turn();
  }
  // Answers the two calls of the third connection, which was made at the end of the second round.
  answer(1, "");
  answer(3, "");
}

TEST_F(RocketClientTest, AnEventBaseTakesItsConnectionsAlong) {
  auto other = std::make_unique<tavrin::EventBase>();
  client->detachEventBase();
  client->attachEventBase(*other);
  call("call", 1h);
  // One pass without blocking gets the request going on other. With a timeout of an hour, the
  // destruction of the event base is what ends the call.
  other->runLoopOnce(EVLOOP_NONBLOCK);
  // Streams hold the event base until they end.
  onNextEvent = [held = tavrin::Executor::KeepAlive(other.get())] {};
  other.reset();
  EXPECT_EQ(takeHeard(), (Lines{"call: transport 0 'Destroying EventBase'"}));
  // With its event base gone, the client must still take a call and let itself be destroyed. What
  // the call hears isn't checked.
  call("late");
  client.reset();
}

TEST_F(RocketClientTest, AConnectionThatClosedWhileDetachedEndsOnItsNextLoop) {
  int closed = 0;
  client->setTeardownNotice([&] { ++closed; });
  client->detachEventBase();
  transport->closeNow();
  turn();
  // A detached client has no loop to finish on, so turning base announces nothing. The notice
  // comes in the first turn after attaching.
  EXPECT_EQ(closed, 0);
  client->attachEventBase(base);
  turn();
  EXPECT_EQ(closed, 1);
  EXPECT_EQ(client->connectionState(), RocketClient::ConnectionState::CLOSED);
}

// ---- Time

TEST_F(RocketClientTest, RequestsTimeOutOnceTheyAreSent) {
  call("a", 20ms);
  call("b");
  auto start = std::chrono::steady_clock::now();
  while (heard.empty()) base.runLoopOnce();
  EXPECT_GE(std::chrono::steady_clock::now() - start, 20ms);
  EXPECT_THAT(takeHeard(), testing::ElementsAre(testing::StartsWith("a: transport 3 ")));
  // Id 1 was given up with the timeout. An answer that crosses it is dropped, and b shows that the
  // connection lives on.
  answer(1, "late");
  answer(3, "B");
  EXPECT_EQ(takeHeard(), (Lines{"b: B"}));
}

TEST_F(RocketClientTest, KeepAlivesFindADeadServer) {
  connect({}, 300);
  EXPECT_EQ(sent(), (Lines{"SETUP", "KEEPALIVE"}));
  call("call");
  auto start = std::chrono::steady_clock::now();
  auto age = [&] { return std::chrono::steady_clock::now() - start; };
  // 720 ms is more than twice the 300 given to connect(), so the connection would have ended by
  // now if the answers in this loop didn't count.
  while (age() < 720ms) {
    base.runLoopOnce();
    receive(KeepAliveFrame(Flags(), tavrin::IOBuf::copyBuffer("")));
  }
  EXPECT_FALSE(client->closeReason());
  // The request and at least three further keep-alives, since the first pair of frames was taken
  // above.
  EXPECT_GE(sent().size(), 4u);
  // The clock starts again right after the last answer that counts; from here on the server seems
  // silent although frames still arrive.
  start = std::chrono::steady_clock::now();
  while (heard.empty()) {
    base.runLoopOnce();
    // These don't count.
    if (client->transport()) receive(KeepAliveFrame(Flags(Flags::kRespond), tavrin::IOBuf::copyBuffer("")));
  }
  EXPECT_GE(age(), 300ms);
  EXPECT_EQ(takeHeard(), (Lines{"call: transport 4 'Connection was closed due to KeepAliveTimeout.'"}));
}

// ---- Interactions, idleness and pushes

TEST_F(RocketClientTest, InteractionsKeepTheConnectionBusy) {
  int idle = 0;
  client->setDetachableNotice([&] { ++idle; });
  client->addInteraction();
  // Nothing has been sent yet, so terminateInteraction() finds setupFrame_ still in place and
  // sends no push. The count falls all the same, and the notice comes with the turn.
  client->terminateInteraction(1);
  EXPECT_EQ(sent(), Lines());
  turn();
  EXPECT_EQ(idle, 1);
  client->addInteraction();
  call("a");
  sent();
  answer(1, "A");
  // The call has its answer, but the second interaction still counts.
  EXPECT_FALSE(client->isConnectionDetachable());
  client->terminateInteraction(2);
  EXPECT_EQ(sent(), (Lines{"PUSH"}));
  // The interaction's count has passed to the hold of the push, so the client becomes detachable
  // once that write is done.
  turn();
  EXPECT_TRUE(client->isConnectionDetachable());
  EXPECT_EQ(idle, 2);
}

TEST_F(RocketClientTest, PushesUpdateTheConnectionAndReachStreams) {
  Stream& consumer = newStream("stream");
  Sink& producer = newSink("sink");
  stream(consumer);
  sink(producer);
  turn();
  for (StreamId id : {1, 3}) answer(id, "", kNext);
  takeHeard();
  ServerPushMetadata headers;
  auto& push = headers.emplace<ServerPushMetadata::Type::streamHeadersPush>();
  push.headersPayloadContent.ensure().otherMetadata.ensure()["key"] = "value";
  // Just stream 1 hears of the headers. 3 is a sink and 9 belongs to nobody; both are passed over,
  // and the connection stays open.
  for (int id : {1, 3, 9}) {
    push.streamId = id;
    this->push(headers);
  }
  EXPECT_EQ(takeHeard(), (Lines{"stream: headers value"}));
  sent();
  EXPECT_TRUE(consumer.server->sendHeaders({*push.headersPayloadContent, {}}));
  EXPECT_EQ(sent(), (Lines{"HEADERS 1 value"}));
  // A push without a payload changes nothing and doesn't end the connection, as the later pushes
  // show.
  receive(MetadataPushFrame(MetadataPushFrame::FromMetadata(), nullptr));
  EXPECT_FALSE(client->serverSupportsZstd());
  ServerPushMetadata setup;
  setup.emplace<ServerPushMetadata::Type::setupResponse>().zstdSupported = true;
  this->push(setup);
  EXPECT_TRUE(client->serverSupportsZstd());
  // Of the codes only one ends a connection.
  ServerPushMetadata drain;
  drain.emplace<ServerPushMetadata::Type::drainCompletePush>().drainCompleteCode = static_cast<DrainCode>(2);
  this->push(drain);
  EXPECT_FALSE(client->closeReason());
}

// Reversing twice gives the input back, so one method serves both directions, and its effect is
// easy to see in the bytes.
struct Reverser : CustomCompressor {
  std::unique_ptr<tavrin::IOBuf> compressBuffer(std::unique_ptr<tavrin::IOBuf> data) const override {
    std::string text = data->toString();
    return tavrin::IOBuf::copyBuffer(std::string(text.rbegin(), text.rend()));
  }
  std::unique_ptr<tavrin::IOBuf> uncompressBuffer(std::unique_ptr<tavrin::IOBuf> data) const override {
    return compressBuffer(std::move(data));
  }
};

TEST_F(RocketClientTest, AgreedCompressorsServeTheirConnection) {
  struct Factory : CustomCompressorFactory {
    std::string compressorName() const override { return "reverse"; }
    std::shared_ptr<CustomCompressor> makeClientCompressor(const CompressionSetupRequest&,
                                                           const CompressionSetupResponse&) const override {
      if (fails) throw std::runtime_error("no memory");
      return std::make_shared<Reverser>();
    }
    bool fails = false;
  };
  auto factory = std::make_shared<Factory>();
  // The registry outlives the test, so the factory has to be taken out again at the end.
  ASSERT_TRUE(registerCustomCompressorFactory(factory));
  RequestSetupMetadata setup;
  setup.compressionSetupRequest.ensure().emplace<CompressionSetupRequest::Type::custom>().compressorName = "reverse";
  ServerPushMetadata response;
  response.emplace<ServerPushMetadata::Type::setupResponse>()
      .compressionSetupResponse.ensure()
      .emplace<CompressionSetupResponse::Type::custom>()
      .compressorName = "reverse";

  connect(setup);
  push(response);
  EXPECT_TRUE(client->hasCustomCompressor());
  RequestRpcMetadata metadata;
  metadata.compression = CompressionAlgorithm::CUSTOM;
  Payload packed =
      client->payloadSerializer()->pack(std::move(metadata), tavrin::IOBuf::copyBuffer("abc"), false, {}, nullptr);
  // The data comes last in the packed buffer, so abc passed through Reverser shows as cba at its
  // end.
  EXPECT_THAT(textOf(packed.buffer()), testing::EndsWith("cba"));

  // This connection asked for no compressor in its setup, so it closes when the server names one,
  // although the factory is registered. The third connection asks for it and closes because the
  // factory throws.
  connect();
  push(response);
  EXPECT_THAT(textOf(client->closeReason()), testing::StartsWith("transport 8 "));
  factory->fails = true;
  connect(setup);
  push(response);
  EXPECT_EQ(textOf(client->closeReason()),
            "transport 18 'Failed to make custom compressor on client due to: no memory'");
  EXPECT_TRUE(unregisterCustomCompressorFactory("reverse"));
}

// ---- Small parts

TEST_F(RocketClientTest, SynchronousFormsNeedAFiber) {
  // The test body doesn't run on a fiber, so the check stops the process before a frame is made.
  // EXPECT_DEATH runs the statement in a child process, which leaves this client as it was.
  EXPECT_DEATH(client->sendRequestResponseSync(data(""), 0s, nullptr), "Check failed: tavrin::fibers::onFiber\\(\\) ");
  EXPECT_DEATH(client->sendRequestFnfSync(data("")), "Check failed: tavrin::fibers::onFiber\\(\\) ");
}

TEST(StreamIdSource, SkipsWhatIsInUseAfterTheLargest) {
  // Up to the largest id the predicate isn't heeded: 0x7FFFFFFD is handed out although it is
  // called in use. After 0x7FFFFFFF counting starts again at 1, and now 1 and 3 are skipped, which
  // gives 5 and then 7.
  StreamIdSource ids(0x7FFFFFFD);
  auto next = [&] { return ids.next([](StreamId id) { return id == 1 || id == 3 || id == 0x7FFFFFFD; }); };
  EXPECT_EQ(next(), 0x7FFFFFFDu);
  EXPECT_EQ(next(), 0x7FFFFFFFu);
  EXPECT_EQ(next(), 5u);
  EXPECT_EQ(next(), 7u);
}

TEST(FlushManager, FlushesBehindEverythingElseOfThePass) {
  struct Callback : tavrin::EventBase::LoopCallback {
    void invoke() override { run(); }
    std::function<void()> run;
  };
  tavrin::EventBase base;
  std::string order;
  Callback first, second, other;
  first.run = [&] {
    order += '1';
    // At the first run order is "x1", of length 2, so the callback enqueues itself from within the
    // flush. That run has to wait for the next pass: "x12" comes first, then "x121", whose length
    // of 4 ends the chain.
    if (order.size() < 4) FlushManager::of(base).enqueueFlush(first);
  };
  second.run = [&] { order += '2'; };
  other.run = [&] { order += 'x'; };
  FlushManager::of(base).enqueueFlush(first);
  FlushManager::of(base).enqueueFlush(second);
  // Queued last but run first, as flushes wait for the other callbacks of the pass.
  base.queueLoopCallback(&other);
  base.runLoopOnce(EVLOOP_NONBLOCK);
  EXPECT_EQ(order, "x12");
  base.runLoopOnce(EVLOOP_NONBLOCK);
  EXPECT_EQ(order, "x121");
}

}  // namespace
}  // namespace sorvel::rocket
