#include "sorvel/transport/rocket/client/RocketClient.h"

#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "sorvel/transport/rocket/client/RocketClientTestBase.h"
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
  answer(3, "B");
  answer(1, "A", Flags(Flags::kNext | Flags::kFollows));
  answer(1, "A");
  call("d");
  EXPECT_EQ(sent(), (Lines{"REQUEST 7 d"}));
  receive(ErrorFrame(7, RocketException(ErrorCode::REJECTED, "no")));
  EXPECT_EQ(takeHeard(), (Lines{"c: written", "b: B", "a: AA", "d: REJECTED 'no'"}));
  EXPECT_TRUE(client->isConnectionDetachable());
}

// Answers requests with their own data, and streams with as many 32 KB elements as it has credits for.
struct EchoServer : tavrin::DelayedDestruction {
  explicit EchoServer(tavrin::AsyncTransport::UniquePtr transport) : socket(std::move(transport)) {
    socket->setReadCallback(&parser);
  }
  ~EchoServer() override { socket->setReadCallback(nullptr); }
  void close(tavrin::exception_wrapper) { socket->closeNow(); }
  void handleFrame(std::unique_ptr<tavrin::IOBuf> frame) {
    tavrin::io::Cursor cursor(frame.get());
    StreamId id = readStreamId(cursor);
    FrameType type = readFrameTypeAndFlags(cursor).first;
    if (type == FrameType::REQUEST_RESPONSE) {
      send(PayloadFrame(id, std::move(RequestResponseFrame(std::move(frame)).payload), Flags(0x60)));
    } else if (type == FrameType::REQUEST_STREAM) {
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
  ASSERT_EQ(tavrin::netops::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, pair), 0);
  std::unique_ptr<EchoServer, tavrin::DelayedDestruction::Destructor> server(
      new EchoServer(tavrin::AsyncSocket::newSocket(&base, pair[0])));
  client.reset(new Client(base, tavrin::AsyncSocket::newSocket(&base, pair[1]), {}, 0, nullptr));

  struct Reader : Stream {
    using Stream::Stream;
    bool onStreamNext(StreamPayload&& payload) override {
      size_t size = payload.payload->totalChainLength();
      EXPECT_EQ(size, size_t{32 << 10});
      if (++elements % 10 == 0) server->onStreamRequestN(10);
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
  server.reset();
  while (client->operationsInFlight() > 0) base.runLoopOnce();
  EXPECT_THAT(heard.back(), testing::StartsWith("too late: transport"));
  client.reset();
}

}  // namespace
}  // namespace sorvel::rocket
