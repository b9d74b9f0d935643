/*
 * Runs a whole VideoMirror with its real threads and polls for what it shows, since decoding ends
 * at no fixed moment. The tests cover fetching and snapshots during decoding, a last picture that
 * no record follows, and destruction with work still waiting.
 */
#include <gtest/gtest.h>

#include "CorvaneNative/VideoMirror.h"
#include "CorvaneNative/VideoTestStream.h"

namespace {

using namespace std::chrono_literals;

VideoConfig config() { return {320, 240, 1'000'000, 1s}; }
int shown(VideoMirror& mirror) {
  return video_test::fetchNumber([&](auto... to) { mirror.fetchFrame(to...); });
}

TEST(VideoMirrorRaceTest, OnlyWholeAndNewerPicturesAreShown) {
  auto stream = video_test::encode(320, 240, 1, 200);
  auto mirror = VideoMirror::create(config());
  ASSERT_TRUE(mirror);
  std::jthread device([&] {
    for (int i = 0; i < 200; ++i) {
      // One sixtieth of a second in nanoseconds: the stream spans over three seconds, though it is
      // sent much faster.
      mirror->add(i * int64_t{16'666'667}, stream[i]);
      std::this_thread::sleep_for(1ms);
    }
  });
  int last = -1, changes = 0;
  ASSERT_TRUE(video_test::soon([&] {
    int number = shown(*mirror);
    EXPECT_GE(number, last);
    changes += number != last;
    last = number;
    if (changes % 4 == 2) mirror->createSnapshot();
    return number == 200;
  }));
  // How many were seen in between depends on the machine; on a busy one, few.
  EXPECT_GT(changes, 2);
  // A picture that was shown stays.
  EXPECT_EQ(shown(*mirror), 200);
}

TEST(VideoMirrorRaceTest, ALastPictureThatFillsItsRecordShowsToo) {
  auto stream = video_test::encode(320, 240, 1, 2);
  // Held back as if more were to come, until a second without records makes the mirror flush it.
  stream[1].resize(VideoDecoder::kFullRecord, '\0');
  auto mirror = VideoMirror::create(config());
  for (int i = 0; i < 2; ++i) mirror->add(i, stream[i]);
  EXPECT_TRUE(video_test::soon([&] { return shown(*mirror) == 2; }));
}

TEST(VideoMirrorRaceTest, EndsAtAnyTime) {
  auto stream = video_test::encode(320, 240, 1, 20);
  for (int i = 0; i < 20; ++i) {
    // Destroyed at the end of each pass, with up to 19 records perhaps still waiting.
    auto mirror = VideoMirror::create(config());
    for (int n = 0; n < i; ++n) mirror->add(n, stream[n]);
    if (i % 2) std::this_thread::sleep_for(1ms);
  }
}

}  // namespace
