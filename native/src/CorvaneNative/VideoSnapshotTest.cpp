/*
 * Tests that a snapshot shows the picture in force at a requested time, using H.264 pictures that
 * carry their own number. Each test encodes packets, creates a snapshot from a key packet and a
 * window of packets, sets target times and reads the number back from the fetched pixels. An
 * expected picture is polled for, while an expected absence is checked after a short sleep.
 */
#include "CorvaneNative/VideoSnapshot.h"

#include <gtest/gtest.h>

#include "CorvaneNative/VideoTestStream.h"

namespace {

using namespace std::chrono_literals;

constexpr int kNothing = -1;

int shown(VideoSnapshot& snapshot) {
  return video_test::fetchNumber([&](auto... to) { snapshot.fetchFrame(to...); });
}
int shownAt(VideoSnapshot& snapshot, int64_t time) {
  snapshot.setTargetTime(time);
  int number = kNothing;
  video_test::soon([&] { return (number = shown(snapshot)) != kNothing; });
  return number;
}

TEST(VideoSnapshotTest, ShowsThePictureOfEachTime) {
  // Times 100, 110 ... Key pictures are 10, 20 and 30; the window begins with 12.
  auto packets = video_test::encodePackets(64, 48, 10, 39, {.keyPictureInterval = 10});
  for (auto& packet : packets) (*packet)->pts *= 10;
  // Taken before the erase, which drops 10 and 11 from the window; the shared pointer keeps packet
  // 10 alive.
  auto key = packets[0];
  packets.erase(packets.begin(), packets.begin() + 2);
  auto snapshot = VideoSnapshot::create(key, packets);
  ASSERT_TRUE(snapshot);
  EXPECT_EQ(shown(*snapshot), kNothing);
  // At 199 the latest picture is 19, whose key picture 10 lies outside the window; 200 is the
  // first time that shows one.
  for (int64_t nothing : {INT64_MIN, int64_t{0}, int64_t{199}}) {
    snapshot->setTargetTime(nothing);
    std::this_thread::sleep_for(20ms);
    EXPECT_EQ(shown(*snapshot), kNothing) << nothing;
  }
  const struct {
    int64_t time;
    int number;
  } cases[] = {{250, 25}, {250, 25}, {249, 24}, {259, 25}, {260, 26}, {310, 31},
               {299, 29}, {200, 20}, {200, 20}, {390, 39}, {389, 38}, {INT64_MAX, 39}};
  // A picture holds until the next one's time: 259 still gives 25, 260 gives 26. Setting the same
  // time again must deliver again.
  for (const auto& [time, number] : cases) EXPECT_EQ(shownAt(*snapshot, time), number) << time;

  // Only the last of several is shown.
  for (int i = 200; i <= 350; ++i) snapshot->setTargetTime(i);
  int number = kNothing;
  EXPECT_TRUE(video_test::soon([&] { return (number = shown(*snapshot)) != kNothing; }));
  EXPECT_EQ(number, 35);
}

TEST(VideoSnapshotTest, GoesOnAfterABadPacket) {
  auto packets = video_test::encodePackets(64, 48, 1, 20, {.keyPictureInterval = 10});
  // Index 5 is picture 6. Picture 7 is predicted from it and can't appear, but 5 needs only 1 to
  // 5, and 15 starts afresh at key picture 11.
  av_packet_make_writable(packets[5]->get());
  std::memset((*packets[5])->data, 0xff, (*packets[5])->size);
  auto snapshot = VideoSnapshot::create(packets[0], packets);
  snapshot->setTargetTime(7);
  std::this_thread::sleep_for(50ms);
  EXPECT_EQ(shown(*snapshot), kNothing);
  EXPECT_EQ(shownAt(*snapshot, 5), 5);
  EXPECT_EQ(shownAt(*snapshot, 15), 15);
}

// What an encoder gives that looks ahead.
TEST(VideoSnapshotTest, PicturesThatTheDecoderHoldsBack) {
  auto packets =
      video_test::encodePackets(64, 48, 1, 20, {.keyPictureInterval = 10, .x264Options = "aud=1:force-cfr=1"});
  auto snapshot = VideoSnapshot::create(packets[0], packets);
  // Covers a step forward, a repeat, a jump past key picture 11 and a return before it.
  for (int number : {3, 4, 4, 12, 2}) EXPECT_EQ(shownAt(*snapshot, number), number);
}

}  // namespace
