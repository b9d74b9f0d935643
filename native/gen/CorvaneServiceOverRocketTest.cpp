#include <functional>
#include <string>
#include <vector>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "CorvaneRpc/CorvaneServiceClient.h"
#include "sorvel/Envelope.h"
#include "sorvel/async/RocketClientChannel.h"
#include "sorvel/async/RocketTestServer.h"
#include "sorvel/protocol/InputRig.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel {
namespace {

using protocol::test::bytes;
using rocket::ErrorCode;
using rocket::Flags;
using rocket::StreamId;

// The client of the device service over a real connection, whose other end is the test.
struct CorvaneServiceOverRocketTest : testing::Test {
  ~CorvaneServiceOverRocketTest() override { channel->closeNow(); }

  void run(const std::function<bool()>& done) {
    for (auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60); !done();) {
      ASSERT_LT(std::chrono::steady_clock::now(), end);
      base.runLoopOnce(EVLOOP_NONBLOCK);
    }
  }
  // "ok", or what the call failed with.
  template <typename T>
  std::string outcomeOf(tavrin::SemiFuture<T> call) {
    auto future = std::move(call).via(&base);
    run([&] { return future.isReady(); });
    try {
      std::move(future).get();
      return "ok";
    } catch (const TApplicationException& exception) {
      return fmt::format("{} {}", static_cast<int>(exception.getType()), exception.getMessage());
    } catch (...) {
      return tavrin::exception_wrapper::current().describe().toStdString();
    }
  }

  tavrin::EventBase base;
  rocket::TestServer server{base};
  std::shared_ptr<RocketClientChannel> channel =
      RocketClientChannel::share(RocketClientChannel::newChannel(server.connect()));
  Client<CorvaneRpc::CorvaneService> client{channel};
};

using Exception = PayloadExceptionMetadata::Type;
template <Exception type>
ResponseRpcMetadata exception() {
  ResponseRpcMetadata metadata;
  auto& base = metadata.payloadMetadata.ensure().emplace<PayloadMetadata::Type::exceptionMetadata>();
  base.what_utf8.set("why");
  base.metadata.ensure().emplace<type>();
  return metadata;
}

TEST_F(CorvaneServiceOverRocketTest, EachKindOfAnswerReachesTheCaller) {
  ResponseRpcMetadata reply, unknownMember;
  reply.payloadMetadata.ensure().emplace<PayloadMetadata::Type::responseMetadata>();
  unknownMember.payloadMetadata.ensure();
  const std::string message =
      makeLegacyResponse(kCompactProtocol, "heartbeat", tavrin::IOBuf::copyBuffer(bytes("00")))->toString();
  ResponseRpcError busy;
  busy.code = ResponseErrorCode::OVERLOAD;
  busy.what_utf8.set("busy");

  auto answer = [&](const ResponseRpcMetadata& metadata, std::string data) {
    return [&, metadata, data](StreamId id, Flags flags) { server.answer(id, metadata, data, flags); };
  };
  auto refusal = [&](ErrorCode code) { return [&, code](StreamId id, Flags) { server.refuse(id, code, busy); }; };
  const struct {
    const char* name;
    std::function<void(StreamId, Flags)> answer;
    const char* call;  // null: doesn't occur
    const char* stream;
  } cases[] = {
      {"reply", answer(reply, bytes("00")), "ok", "ok"},
      {"empty reply", answer(reply, ""), "std::out_of_range: underflow", "std::out_of_range: underflow"},
      // No call declares an exception: its field is skipped like any unknown one.
      {"declared exception", answer(exception<Exception::declaredException>(), bytes("1C 18 01 78 00 00")), "ok", "ok"},
      {"unknown exception", answer(exception<Exception::appUnknownException>(), ""), "0 why", "0 why"},
      {"any exception",
       answer(exception<Exception::anyException>(), bytes("1C 1C DC 18 01 75 00 00 00 1C 15 04 00 18 01 61 00")),
       "0 why", "0 why"},
      {"refusal", refusal(ErrorCode::REJECTED), "11 busy", "11 busy"},
      {"other error", refusal(ErrorCode::APPLICATION_ERROR), "0 Unexpected error frame type: 513",
       "0 Unexpected error frame type: 513"},
      {"unknown metadata", answer(unknownMember, bytes("00")), "0 Invalid payload metadata type",
       "0 Invalid payload metadata type"},
      // A record answers a call, but a whole message begins a stream.
      {"record without metadata", answer({}, bytes("00")), "ok", "7 Invalid message envelope!"},
      {"message without metadata", answer({}, message), nullptr, "ok"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    server.onRequest = [&](rocket::TestServer::Request&& request) {
      const bool streams = request.metadata.kind == RequestKind::SINGLE_REQUEST_STREAMING_RESPONSE;
      c.answer(request.id, Flags(streams ? Flags::kNext : Flags::kNext | Flags::kComplete));
    };
    if (c.call) {
      EXPECT_EQ(outcomeOf(client.semifutureHeartbeat()), c.call);
    }
    EXPECT_EQ(outcomeOf(client.semifutureSubscribeToTrace("config")), c.stream);
    run([&] { return channel->getSaturationStatus().inFlight == 0; });  // no stream stays open
  }
  EXPECT_TRUE(channel->good());
}

}  // namespace
}  // namespace sorvel
