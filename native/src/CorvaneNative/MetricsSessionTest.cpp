#include "CorvaneNative/MetricsSession.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <optional>

#include <protozero/pbf_writer.hpp>

#include "CorvaneRpc/CorvaneServiceClient.h"
#include "CorvaneRpc/FakeChannel.h"

namespace {

using protozero::pbf_writer;
using testing::ElementsAre;

// Packets of the counter "c", one for each time.
std::string traceOf(std::initializer_list<uint64_t> times) {
  std::string trace, descriptor;
  pbf_writer track(descriptor);
  track.add_uint64(1, 1);
  track.add_string(2, "c");
  track.add_message(8, std::string());
  pbf_writer writer(trace);
  pbf_writer(writer, 1).add_message(60, descriptor);
  for (uint64_t time : times) {
    pbf_writer packet(writer, 1);
    packet.add_uint64(8, time * 1'000'000);
    pbf_writer event(packet, 11);
    event.add_int32(9, 4);
    event.add_uint64(11, 1);
    event.add_int64(30, 0);
  }
  return trace;
}

struct MetricsSessionTest : testing::Test {
  void run() { base.runLoopIgnoringKeepAlive(); }
  void send(const std::string& chunk) {
    // A struct's field 0, of type binary.
    std::string element{'\x08', '\x00'};
    for (size_t length = chunk.size();; length >>= 7) {
      element += static_cast<char>((length & 0x7f) | (length > 0x7f ? 0x80 : 0));
      if (length <= 0x7f) break;
    }
    channel->stream->onStreamNext(sorvel::StreamPayload(tavrin::IOBuf::copyBuffer(element + chunk + '\0'), {}));
    run();
  }
  std::vector<int64_t> process(int32_t spacing = 0) {
    std::vector<int64_t> times;
    session->processMetrics(spacing, [&](int64_t time, auto&&...) { times.push_back(time / 1'000'000); });
    return times;
  }

  sorvel::StreamServer server;
  tavrin::EventBase base;
  std::shared_ptr<sorvel::FakeChannel> channel = sorvel::FakeChannel::create(&base, server);
  sorvel::Client<CorvaneRpc::CorvaneService> client{channel};
  std::string endReason;
  std::function<void(const std::string&)> report = [this](const std::string& reason) { endReason = reason; };
  std::optional<MetricsSession> session{std::in_place, base, client, "config", report};
};

TEST_F(MetricsSessionTest, HandsOutWhatArrivedUntilTheStreamEnds) {
  run();
  EXPECT_THAT(channel->requests.front().bytes, testing::HasSubstr("config"));
  EXPECT_THAT(process(), ElementsAre());
  send(traceOf({1, 1001, 2000, 2002}));
  send(traceOf({3003}));
  EXPECT_THAT(process(1000), ElementsAre(1001, 2002, 3003));

  send(traceOf({4000}));
  channel->stream->onStreamComplete();
  run();
  EXPECT_EQ(endReason, "the device sends no more");
  EXPECT_FALSE(session->ended());
  EXPECT_THAT(process(), ElementsAre(4000));
  EXPECT_TRUE(session->ended());
}

TEST_F(MetricsSessionTest, EndsWhenTheDeviceRefuses) {
  channel->answer.error = tavrin::exception_wrapper(std::runtime_error("refused"));
  session.emplace(base, client, "config", report);
  run();
  EXPECT_TRUE(session->ended());
  EXPECT_THAT(endReason, testing::HasSubstr("refused"));
}

TEST_F(MetricsSessionTest, TellsTheDeviceToStop) {
  run();
  session.reset();
  run();
  EXPECT_EQ(server.cancels, 1);
  // Before the stream was there.
  session.emplace(base, client, "config", report);
  session.reset();
  run();
  EXPECT_EQ(server.cancels, 2);
  EXPECT_EQ(endReason, "");
}

TEST_F(MetricsSessionTest, TheCallbackMayStopThrowAndCallAgain) {
  run();
  send(traceOf({1, 2}));
  send(traceOf({3, 4}));
  EXPECT_THROW(session->processMetrics(0, [](auto&&...) { throw 1; }), int);

  std::vector<int64_t> times;
  session->processMetrics(0, [&](int64_t time, auto&&...) {
    times.push_back(time / 1'000'000);
    if (times.size() == 1) {
      send(traceOf({5, 6, 7}));
      EXPECT_THAT(process(), ElementsAre());
    }
  });
  EXPECT_THAT(times, ElementsAre(3, 4)) << "a call must not go on for as long as more arrives";
  session->processMetrics(0, [&](int64_t time, auto&&...) {
    times.push_back(time / 1'000'000);
    if (times.size() == 4) session->stop();
  });
  EXPECT_THAT(times, ElementsAre(3, 4, 5, 6));
}

TEST_F(MetricsSessionTest, EndsInsteadOfFillingTheMemory) {
  run();
  // One is taken whatever its size; no other waits beside it.
  send(traceOf({1}) + std::string(33 << 20, '\0'));
  EXPECT_EQ(server.cancels, 0);
  send(traceOf({2}));
  EXPECT_EQ(server.cancels, 1);
  EXPECT_EQ(endReason, "nobody takes the samples");
  EXPECT_FALSE(session->ended());
  EXPECT_THAT(process(), ElementsAre(1));
  EXPECT_TRUE(session->ended());
}

}  // namespace
