/*
 * Checks how records are told apart by their bytes, and that the decoder gives the right pictures
 * and times however the stream is cut, padded or damaged. The fixture's decoder calls back within
 * decode() or flush(), on the same thread, so take() needs no waiting. The number read from each
 * picture tells which one of the stream it is.
 */
#include "CorvaneNative/VideoDecoder.h"

#include <gmock/gmock.h>

#include <random>

#include "CorvaneNative/VideoTestStream.h"

namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

struct VideoDecoderTest : testing::Test {
  // Number and time of each picture since the last call.
  std::vector<std::pair<int, int64_t>> take() { return std::exchange(pictures, {}); }

  std::vector<std::pair<int, int64_t>> pictures;
  // Must come after pictures: members go in reverse order, so the callback's target outlives the
  // decoder.
  std::unique_ptr<VideoDecoder> decoder = VideoDecoder::create(
      [this](AVFramePtr picture) { pictures.emplace_back(video_test::numberIn(*picture), picture->pts); });
};

TEST(VideoContentTest, TellsWhatARecordHolds) {
  // The low five bits of a unit's first byte are its type: 0x67 gives 7, no slice, while 0x65
  // gives 5 and 0x41 gives 1. The top bit of the next byte is set in 0x9a, so a picture begins
  // there, but not in 0x1a. A slice whose second byte is missing can't be judged and counts as
  // Headers.
  const struct {
    std::string record;
    VideoContent content;
  } cases[] = {
      {"\0\0\1\x67\x42\0\0\0\1\x68\xce"s, VideoContent::Headers},
      {"\0\0\0\1\x09\x10\0\0\1\x65\x88"s, VideoContent::KeyPicture},
      {"\0\0\0\1\x41\x9a\x12"s, VideoContent::Picture},
      {"\0\0\0\1\x41\x1a\x12"s, VideoContent::Rest},  // a picture's second slice
      {"\0\1\x41\x9a"s, VideoContent::Rest},
      {"\x41\x9a\0\0\1\x65\x88"s, VideoContent::Rest},
      {""s, VideoContent::Rest},
      {"\0\0\0"s, VideoContent::Rest},
      {"\0\0\1"s, VideoContent::Headers},
      {"\0\0\1\x65"s, VideoContent::Headers},
  };
  for (const auto& [record, content] : cases) EXPECT_EQ(contentOf(record), content) << testing::PrintToString(record);
}

TEST_F(VideoDecoderTest, EachPictureComesWithItsRecord) {
  auto stream = video_test::encode(320, 240, 1, 20);
  for (int i = 0; i < 20; ++i) {
    decoder->decode(1000 + i, stream[i]);
    EXPECT_THAT(take(), ElementsAre(Pair(i + 1, 1000 + i)));
    // A record shorter than kFullRecord is flushed at once, so nothing is held back.
    EXPECT_FALSE(decoder->patience());
  }
}

TEST_F(VideoDecoderTest, PicturesInSeveralRecords) {
  // Zeros behind a picture belong to it. Here they make it large.
  auto stream = video_test::encode(1280, 720, 1, 6, {.x264Options = "slices=3"});
  const std::string& key = stream[0];
  size_t headers = key.find("\0\0\1\x65"s);
  ASSERT_NE(headers, key.npos);
  decoder->decode(0, key.substr(0, headers));
  EXPECT_FALSE(decoder->patience());
  std::string rest = key.substr(headers);
  // At least three full records and one of 5 bytes. Only that short one tells the decoder that the
  // picture is complete.
  rest.resize(std::max(rest.size(), 3 * VideoDecoder::kFullRecord + 5), '\0');
  for (size_t at = 0; at < rest.size(); at += VideoDecoder::kFullRecord) {
    EXPECT_THAT(take(), IsEmpty());
    decoder->decode(7, rest.substr(at, VideoDecoder::kFullRecord));
  }
  // The time is 7 and not the headers' 0, because headers alone don't count as a held picture.
  EXPECT_THAT(take(), ElementsAre(Pair(1, 7)));

  // A picture that ends with a full record waits for the next one, or the end of patience.
  std::string full = stream[1];
  // Makes sure that the resize below only adds zeros and cuts nothing off.
  ASSERT_LT(full.size(), VideoDecoder::kFullRecord);
  full.resize(VideoDecoder::kFullRecord, '\0');
  decoder->decode(8, full);
  EXPECT_THAT(take(), IsEmpty());
  EXPECT_EQ(decoder->patience(), 1000ms);
  // The start of picture 3 ends picture 2, which keeps its own time 8. Picture 3 is in a short
  // record and follows at once with 9.
  decoder->decode(9, stream[2]);
  EXPECT_THAT(take(), ElementsAre(Pair(2, 8), Pair(3, 9)));
  full = stream[3];
  full.resize(VideoDecoder::kFullRecord, '\0');
  decoder->decode(10, full);
  decoder->flush();
  EXPECT_THAT(take(), ElementsAre(Pair(4, 10)));

  // One record larger than the service makes today, and two pictures in one.
  full = stream[4];
  full.resize(3 * VideoDecoder::kFullRecord, '\0');
  // decode() feeds this to the parser in pieces of kFullRecord, the size its buffer holds. Both
  // pictures get the time of their common record.
  decoder->decode(11, full + stream[5]);
  EXPECT_THAT(take(), ElementsAre(Pair(5, 11), Pair(6, 11)));
}

TEST_F(VideoDecoderTest, ShortRecordsThatDoNotEndAPicture) {
  auto stream = video_test::encode(320, 240, 1, 6);
  auto decodeHalves = [&](int i) {
    size_t half = stream[i].size() / 2;
    decoder->decode(i, stream[i].substr(0, half));
    decoder->decode(i, stream[i].substr(half));
  };
  // Torn once, and the stream is known.
  decodeHalves(0);
  take();
  decoder->decode(1, video_test::encode(320, 240, 1, 1)[0]);
  for (int i = 1; i < 6; ++i) {
    decodeHalves(i);
    // Each picture now comes out only when the next begins: for i = 3, picture 3 with time 2. The
    // first was sent again with time 1, not 0.
    EXPECT_THAT(take(), ElementsAre(Pair(i, i == 1 ? 1 : i - 1)));
    EXPECT_EQ(decoder->patience(), 50ms);
  }
  decoder->flush();
  EXPECT_THAT(take(), ElementsAre(Pair(6, 5)));
  EXPECT_FALSE(decoder->patience());
}

TEST_F(VideoDecoderTest, PassesOverWhatIsNoPicture) {
  auto stream = video_test::encode(320, 240, 1, 5);
  decoder->decode(0, stream[1]);  // without the key picture before it
  decoder->decode(1, "");
  decoder->decode(2, stream[0]);
  std::string bad = stream[1];
  std::fill(bad.begin() + 5, bad.end(), '\xff');
  decoder->decode(3, bad);
  // Rest with no picture held, so it is ignored. Its time differs from the last one, or the
  // decoder would take it for the second half of a torn picture and hold back those that follow.
  decoder->decode(4, "garbage");
  take();
  for (int i = 1; i < 5; ++i) {
    decoder->decode(10 + i, stream[i]);
    EXPECT_THAT(take(), ElementsAre(Pair(i + 1, 10 + i)));
  }

  // Damage of any kind must not end it.
  std::minstd_rand random(1);
  for (int i = 0; i < 300; ++i) {
    std::string record = stream[random() % stream.size()];
    for (int n = random() % 4; n > 0; --n) record[random() % record.size()] = static_cast<char>(random());
    record.resize(random() % 4 ? record.size() : random() % record.size());
    decoder->decode(100 + i, record);
  }
  take();
  decoder->decode(1000, stream[0]);
  // Only the last picture counts, as remains of a damaged one may come out before it.
  EXPECT_THAT(take().back(), Pair(1, 1000));
}

TEST_F(VideoDecoderTest, FollowsTheSize) {
  decoder->decode(1, video_test::encode(320, 240, 1, 1)[0]);
  decoder->decode(2, video_test::encode(240, 320, 2, 2)[0]);
  EXPECT_THAT(take(), ElementsAre(Pair(1, 1), Pair(2, 2)));
}

TEST_F(VideoDecoderTest, SkippedPicturesAreNotShownButTheirHeadersCount) {
  auto stream = video_test::encode(320, 240, 1, 1);
  std::string cut = stream[0];
  size_t headers = cut.find("\0\0\1\x65"s);
  // The full size makes decode() hold the picture back, so that skip() has something to hide.
  cut.resize(VideoDecoder::kFullRecord, '\0');
  decoder->decode(1, cut);
  decoder->skip();
  EXPECT_THAT(take(), IsEmpty());
  // The slices alone can be decoded only because skip() still sent the held headers through the
  // decoder.
  decoder->decode(2, stream[0].substr(headers));
  EXPECT_THAT(take(), ElementsAre(Pair(1, 2)));
}

}  // namespace
