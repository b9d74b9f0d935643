/*
 * Feeds numbered pictures to a recorder and reads the numbers back out of snapshots, which shows
 * what the recorder kept. Each look takes a new snapshot, sets its target time and draws until a
 * number can be read, since encoding and decoding go on in other threads. A test therefore waits
 * for the newest picture before it looks at older ones.
 */
#include "CorvaneNative/VideoRecorder.h"

#include <gtest/gtest.h>

#include "CorvaneNative/VideoTestStream.h"

namespace {

using namespace std::chrono_literals;

// Picture times are in nanoseconds.
constexpr int64_t kSecond = 1'000'000'000;

struct VideoRecorderTest : testing::Test {
  void add(int number, int64_t time, int width = 64, int height = 48) {
    AVFramePtr picture = video_test::numberedPicture(width, height, number);
    picture->pts = time;
    recorder->add(std::move(picture));
  }
  // In a snapshot taken now.
  int shownAt(int64_t time, std::chrono::milliseconds patience = 10s) {
    // The result is -1 both without a snapshot and when no number shows up in time, so tests that
    // expect nothing pass a short patience.
    auto snapshot = recorder->createSnapshot();
    if (!snapshot) return -1;
    snapshot->setTargetTime(time);
    int number = -1;
    auto end = std::chrono::steady_clock::now() + patience;
    while (number < 0 && std::chrono::steady_clock::now() < end) {
      number = video_test::fetchNumber([&](auto... to) { snapshot->fetchFrame(to...); });
    }
    return number;
  }
  bool newestIs(int number) {
    // No picture is later than this time, so the snapshot picks its last one.
    return video_test::soon([&] { return shownAt(INT64_MAX) == number; });
  }

  std::unique_ptr<VideoRecorder> recorder = VideoRecorder::create({64, 48, 1'000'000, 2s});
};

TEST_F(VideoRecorderTest, KeepsTheWindow) {
  EXPECT_FALSE(recorder->createSnapshot());
  // Ten pictures a second, and a key picture at least every sixty.
  for (int i = 0; i < 180; ++i) {
    add(i, i * kSecond / 10);
    // Waiting at every third picture lets the encoder catch up, so that none has to be left out.
    if (i % 3 == 2) {
      ASSERT_TRUE(newestIs(i));
    }
    if (i == 2) {
      EXPECT_EQ(shownAt(0), 0);
    }
  }
  // The window and a second begin at 14.9 s.
  for (int number : {149, 150, 179}) EXPECT_EQ(shownAt(number * kSecond / 10), number);
  // With a key picture among any sixty, one lies between 90 and 149. Nothing before 9.0 s is
  // needed to decode 14.9 s, so 8.8 s finds nothing.
  EXPECT_EQ(shownAt(88 * kSecond / 10, 50ms), -1);

  // A quiet screen: the last picture is what the whole window shows.
  add(200, 100 * kSecond);
  ASSERT_TRUE(newestIs(200));
  EXPECT_EQ(shownAt(99 * kSecond), 179);
}

TEST_F(VideoRecorderTest, LeavesOutPicturesButNeverTheNewest) {
  // Nothing waits here, so which pictures are left out depends on the encoder's speed; just the
  // last one is certain.
  for (int i = 0; i < 200; ++i) add(i, i * kSecond / 60);
  EXPECT_TRUE(newestIs(199));
}

TEST_F(VideoRecorderTest, StartsAfreshForAnotherSizeOrClock) {
  add(1, 1 * kSecond);
  ASSERT_TRUE(newestIs(1));
  add(2, 2 * kSecond, 128, 96);
  ASSERT_TRUE(newestIs(2));
  EXPECT_EQ(shownAt(1 * kSecond, 50ms), -1);
  add(3, 1 * kSecond, 128, 96);
  ASSERT_TRUE(newestIs(3));
  // This repeats the time of picture 3. The look at 2 s below still finds 3.
  add(4, 1 * kSecond, 128, 96);
  add(5, 3 * kSecond, 128, 96);
  ASSERT_TRUE(newestIs(5));
  EXPECT_EQ(shownAt(2 * kSecond), 3);
  // Refused, and then accepted again.
  add(6, 4 * kSecond, 127, 95);
  add(7, 5 * kSecond, 64, 48);
  EXPECT_TRUE(newestIs(7));
}

TEST_F(VideoRecorderTest, KeepsTheColours) {
  // Pure red in BT.709.
  AVFramePtr red = video_test::numberedPicture(64, 48, 0);
  red->pts = 0;
  red->colorspace = AVCOL_SPC_BT709;
  std::memset(red->data[0], 63, red->linesize[0] * 48);
  std::memset(red->data[1], 102, red->linesize[1] * 24);
  std::memset(red->data[2], 240, red->linesize[2] * 24);
  recorder->add(std::move(red));

  std::unique_ptr<VideoSnapshot> snapshot;
  ASSERT_TRUE(video_test::soon([&] { return (snapshot = recorder->createSnapshot()) != nullptr; }));
  snapshot->setTargetTime(0);
  uint8_t pixels[4 * 4 * 3] = {};
  // The pixels start as zeros and stay so until something is drawn, so a set alpha byte tells that
  // the picture has come.
  ASSERT_TRUE(video_test::soon([&] { return snapshot->fetchFrame(pixels, 4, 3), pixels[3] != 0; }));
  // The matrix matters: with BT.601 the same values would give a red of about 233.
  EXPECT_NEAR(pixels[0], 255, 4);
  EXPECT_NEAR(pixels[1], 0, 4);
  EXPECT_NEAR(pixels[2], 0, 4);
}

TEST(VideoRecorderRefusalTest, SizesThatCannotBeEncoded) {
  EXPECT_FALSE(VideoRecorder::create({63, 48, 1'000'000, 2s}));
  EXPECT_FALSE(VideoRecorder::create({0, 0, 1'000'000, 2s}));
}

}  // namespace
