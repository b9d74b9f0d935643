/*
 * Makes test video whose pictures can be told apart after encoding, decoding and scaling. A number
 * is painted as black and white bars, encoded with the number as its time, and later recovered by
 * sampling the bars from a decoded frame or from fetched pixels. Painting and reading must agree
 * on eight bars with the highest bit left, so numbers must lie between 0 and 255. A polling helper
 * serves code that delivers its result later.
 */
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "CorvaneNative/AVPointers.h"

extern "C" {
#include <libavutil/opt.h>
}

// For tests: H.264 pictures that show their number.
namespace video_test {

// The number in eight vertical bars, white for one, highest bit left.
inline AVFramePtr numberedPicture(int width, int height, int number) {
  AVFramePtr picture = AVFramePtr::make();
  picture->width = width;
  picture->height = height;
  picture->format = AV_PIX_FMT_YUV420P;
  // Allocates by the size and format set above, so those come first. Rows may be padded, which is
  // why pixels are addressed through linesize.
  EXPECT_EQ(av_frame_get_buffer(picture.get(), 0), 0);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      // The bar index x * 8 / width runs from 0 to 7. Number 10 is 00001010, so at width 64 the
      // columns 32 to 39 and 48 to 55 are white. 235 and 16 are white and black in limited range
      // luma.
      picture->data[0][y * picture->linesize[0] + x] = number >> (7 - x * 8 / width) & 1 ? 235 : 16;
    }
  }
  // 128 is neutral chroma, which leaves the picture grey. Both planes have half the rows, 24 for a
  // height of 48.
  for (int plane : {1, 2}) std::memset(picture->data[plane], 128, picture->linesize[plane] * height / 2);
  return picture;
}

struct Encoding {
  // Longer than a short test stream, so by default only the first picture is a key picture.
  int keyPictureInterval = 1000;
  int bitRate = 1'000'000;
  const char* x264Options = "aud=0";
};

// Pictures `first` to `last`, with their numbers as times. The first is a key picture.
inline std::vector<std::shared_ptr<AVPacketPtr>> encodePackets(int width, int height, int first, int last,
                                                               const Encoding& encoding = {}) {
  const AVCodec* codec = avcodec_find_encoder(AV_CODEC_ID_H264);
  AVCodecContextPtr encoder(avcodec_alloc_context3(codec));
  // Pushes the encoder's messages below the usual log levels.
  encoder->log_level_offset = AV_LOG_MAX_OFFSET;
  encoder->width = width;
  encoder->height = height;
  encoder->pix_fmt = AV_PIX_FMT_YUV420P;
  encoder->time_base = {1, 60};
  encoder->gop_size = encoding.keyPictureInterval;
  encoder->bit_rate = encoding.bitRate;
  av_opt_set(encoder->priv_data, "preset", "ultrafast", 0);
  // Turns off lookahead and reordering, so each picture yields its packet at once; the loop below
  // relies on that. Options must be set before the codec is opened.
  av_opt_set(encoder->priv_data, "tune", "zerolatency", 0);
  av_opt_set(encoder->priv_data, "x264-params", encoding.x264Options, 0);
  EXPECT_EQ(avcodec_open2(encoder.get(), codec, nullptr), 0);
  std::vector<std::shared_ptr<AVPacketPtr>> packets;
  for (int number = first; number <= last; ++number) {
    AVFramePtr picture = numberedPicture(width, height, number);
    picture->pts = number;
    EXPECT_EQ(avcodec_send_frame(encoder.get(), picture.get()), 0);
    packets.push_back(std::make_shared<AVPacketPtr>(AVPacketPtr::make()));
    // Exactly one packet is taken for each picture, so packets[i] holds picture first + i.
    EXPECT_EQ(avcodec_receive_packet(encoder.get(), packets.back()->get()), 0);
  }
  return packets;
}

// The same as bytes.
inline std::vector<std::string> encode(int width, int height, int first, int last, const Encoding& encoding = {}) {
  std::vector<std::string> pictures;
  for (const auto& packet : encodePackets(width, height, first, last, encoding)) {
    // The size is given because the data contains zero bytes.
    pictures.emplace_back(reinterpret_cast<char*>((*packet)->data), (*packet)->size);
  }
  return pictures;
}

// The number that a whole picture shows; -1 when it is torn or missing.
template <typename IsWhite>
int readNumber(int width, int height, IsWhite isWhite) {
  // Three rows are read and must agree, which exposes a picture mixed from two. At 64 by 48 the
  // samples lie in the middle of the bars, at x = 4, 12 ... 60, and at y = 8, 24 and 40, away from
  // edges that compression blurs.
  int numbers[3] = {};
  for (int line = 0; line < 3; ++line) {
    for (int bit = 0; bit < 8; ++bit) {
      int white = isWhite(width * (2 * bit + 1) / 16, height * (2 * line + 1) / 6);
      if (white < 0) return -1;
      numbers[line] = numbers[line] * 2 + white;
    }
  }
  return numbers[0] == numbers[1] && numbers[1] == numbers[2] ? numbers[0] : -1;
}
inline int numberIn(const AVFrame& picture) {
  return readNumber(picture.width, picture.height,
                    [&](int x, int y) { return picture.data[0][y * picture.linesize[0] + x] > 125; });
}

// What a fetchFrame(pixels, width, height) draws.
template <typename Fetch>
int fetchNumber(Fetch fetch, int width = 64, int height = 48) {
  // Starts as zeros, so a pixel that the fetch didn't draw has alpha 0 and counts as missing
  // below.
  std::vector<uint8_t> pixels(size_t{4} * width * height);
  fetch(pixels.data(), width, height);
  return readNumber(width, height, [&](int x, int y) {
    const uint8_t* pixel = &pixels[4 * (size_t(y) * width + x)];
    return pixel[3] == 255 ? pixel[0] > 125 : -1;
  });
}

// Tries for a minute.
template <typename Condition>
bool soon(Condition condition) {
  auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
  // The condition is tried at least once, and its side effects remain after success.
  do {
    if (condition()) return true;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  } while (std::chrono::steady_clock::now() < end);
  return false;
}

}  // namespace video_test
