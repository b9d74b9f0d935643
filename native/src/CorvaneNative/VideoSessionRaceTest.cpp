/*
 * Runs sessions against a fake channel and sends them encoded pictures as the device would. The
 * tests run the event base by hand to let answers, packets and endings through, and poll for
 * pictures that take time to appear. The server's count of cancels shows whether the device was
 * told to stop.
 */
#include "CorvaneNative/VideoSession.h"

#include <gtest/gtest.h>

#include "CorvaneNative/VideoTestStream.h"
#include "CorvaneRpc/CorvaneServiceClient.h"
#include "CorvaneRpc/FakeChannel.h"

namespace {

// A packet in the binary protocol.
sorvel::StreamPayload element(int64_t time, const std::string& data) {
  // Writes the highest byte first: 0x0a0001 in three bytes becomes 0a 00 01.
  auto big = [](uint64_t value, int bytes) {
    std::string text;
    while (bytes--) text += static_cast<char>(value >> (8 * bytes));
    return text;
  };
  // The time takes eight bytes, and the data follows its own length in four. The closing zeros
  // need a counted string, since a literal would end at the first one.
  std::string bytes = big(0x0c0000, 3) + big(0x0a0001, 3) + big(time, 8) + big(0x0b0002, 3) + big(data.size(), 4) +
                      data + std::string(2, '\0');
  return sorvel::StreamPayload(tavrin::IOBuf::copyBuffer(bytes), {});
}

struct VideoSessionRaceTest : testing::Test {
  // Must match the encoding that element() writes.
  VideoSessionRaceTest() { channel->protocol = sorvel::kBinaryProtocol; }
  std::unique_ptr<VideoSession> create(VideoConfig config = {320, 240, 1'000'000, {}}) {
    return VideoSession::create(base, client, config, [this](const std::string& reason) { endReason = reason; });
  }
  // Sends pictures, each once the one before it is shown.
  void show(VideoSession& session, int64_t startTime) {
    for (int i = 0; i < 3; ++i) {
      channel->stream->onStreamNext(element(startTime + i, stream[i]));
      ASSERT_TRUE(video_test::soon([&] {
        // Packets reach the session on the event base, so each look runs its loop first.
        base.runLoopIgnoringKeepAlive();
        // The encoded pictures are numbered from 1, their index from 0.
        return shown(session) == i + 1;
      }));
    }
  }
  static int shown(VideoSession& session) {
    return video_test::fetchNumber([&](auto... to) { session.fetchFrame(to...); });
  }

  std::string endReason;
  std::vector<std::string> stream = video_test::encode(320, 240, 1, 3);
  sorvel::StreamServer server;
  tavrin::EventBase base;
  std::shared_ptr<sorvel::FakeChannel> channel = sorvel::FakeChannel::create(&base, server);
  sorvel::Client<CorvaneRpc::CorvaneService> client{channel};
};

TEST_F(VideoSessionRaceTest, ShowsWhatTheDeviceSends) {
  auto session = create();
  // The request goes out within create(), before the loop has run.
  ASSERT_EQ(channel->requests.size(), 1u);
  EXPECT_EQ(channel->requests[0].method, "subscribeToVideo");
  EXPECT_EQ(shown(*session), -1);
  EXPECT_FALSE(session->createSnapshot());
  base.runLoopOnce(1);
  show(*session, 100);
  EXPECT_TRUE(video_test::soon([&] { return session->createSnapshot() != nullptr; }));
  EXPECT_FALSE(session->ended());
}

TEST_F(VideoSessionRaceTest, KeepsItsPicturesWhenTheStreamEndsAndGoesOn) {
  auto session = create();
  base.runLoopIgnoringKeepAlive();
  show(*session, 100);
  channel->stream->onStreamComplete();
  base.runLoopIgnoringKeepAlive();
  EXPECT_TRUE(session->ended());
  EXPECT_EQ(endReason, "the device sends no more");
  EXPECT_EQ(shown(*session), 3);

  EXPECT_TRUE(session->resume(client));
  EXPECT_FALSE(session->ended());
  base.runLoopIgnoringKeepAlive();
  // The new stream has sent nothing yet, so this is still the first one's last picture.
  EXPECT_EQ(shown(*session), 3);
  // These times follow the earlier 100 to 102; if the time went back, the recording would start
  // afresh.
  show(*session, 200);
  // The recording follows at its own pace, and so does what a snapshot shows of it.
  std::chrono::milliseconds patience(10);
  EXPECT_TRUE(video_test::soon([&] {
    auto snapshot = session->createSnapshot();
    if (!snapshot) return false;
    // The second picture of the first stream, which must outlast the change of streams.
    snapshot->setTargetTime(101);
    // Each try takes a new snapshot, as one already taken gains no later pictures, and waits twice
    // as long for its decoder: 20 ms, 40 ms and so on.
    std::this_thread::sleep_for(patience *= 2);
    return video_test::fetchNumber([&](auto... to) { snapshot->fetchFrame(to...); }) == 2;
  }));
  // The first stream ended by itself and the second still runs, so there was nothing to cancel.
  EXPECT_EQ(server.cancels, 0);
}

TEST_F(VideoSessionRaceTest, EndsWhenTheStreamCannotStartOrFails) {
  channel->answer.error = tavrin::exception_wrapper(std::runtime_error("refused"));
  // The refusal arrives through the loop, so a session is still returned, and ended() tells of it
  // afterwards.
  auto refused = create();
  base.runLoopIgnoringKeepAlive();
  EXPECT_TRUE(refused->ended());

  channel->answer.error = {};
  auto failing = create();
  base.runLoopIgnoringKeepAlive();
  EXPECT_FALSE(failing->ended());
  channel->stream->onStreamError(tavrin::exception_wrapper(std::runtime_error("lost")));
  base.runLoopIgnoringKeepAlive();
  EXPECT_TRUE(failing->ended());

  // A refused configuration must not reach the device, so the count stays the same.
  size_t requests = channel->requests.size();
  EXPECT_FALSE(create({0, 0, 1'000'000, {}}));
  EXPECT_EQ(channel->requests.size(), requests);
}

TEST_F(VideoSessionRaceTest, TheDeviceIsToldOfTheEnd) {
  // The unused result is destroyed at the end of this statement, while the answer still waits for
  // the loop.
  create();  // gone before the answer is looked at
  base.runLoopIgnoringKeepAlive();
  EXPECT_EQ(server.cancels, 1);
  auto session = create();
  base.runLoopIgnoringKeepAlive();
  session.reset();
  base.runLoopIgnoringKeepAlive();
  EXPECT_EQ(server.cancels, 2);
}

}  // namespace
