/*
 * Measures video work in three ways: scaling a picture, decoding and recording a stream, and the
 * delay until a new picture can be fetched, each against figures from plain FFmpeg calls. stream()
 * holds the test video as access units; sendPicture cuts one into records for our decoder and
 * mirror, while PlainDecoder takes it whole. In the recording benchmarks a semaphore bounds the
 * pictures between the decoding and the encoding thread. The freshness ones feed pictures at the
 * video's own pace and report the median time as a rate.
 */
#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <semaphore>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include <unistd.h>

#include "CorvaneNative/VideoMirror.h"
#include "bench/Comparison.h"
#include "bench/HandOver.h"

extern "C" {
#include <libavutil/opt.h>
}

namespace {

using namespace std::chrono_literals;
using bench::State;
using Clock = std::chrono::steady_clock;

constexpr int kWidth = 1920;
constexpr int kHeight = 1080;
constexpr VideoConfig kConfig{kWidth, kHeight, 8'000'000, 5s};

// Multiplies before it divides, so rounding doesn't add up: picture 1 is at 16,666,666 ns and
// picture 60 at precisely 1,000,000,000.
constexpr int64_t timeOf(size_t picture) { return static_cast<int64_t>(picture) * 1'000'000'000 / 60; }

// Two seconds of a moving picture, an H.264 access unit each. Made once a machine.
const std::vector<std::string>& stream() {
  static const std::vector<std::string> pictures = [] {
    const auto file = std::filesystem::temp_directory_path() / "corvane-bench-1080p.h264";
    if (!exists(file)) {
      // Written under a name of this process and renamed when complete, so that another one never
      // finds half a video.
      const std::string draft = file.string() + "." + std::to_string(getpid());
      const std::string command =
          "ffmpeg -loglevel error -f lavfi -i testsrc2=size=1920x1080:rate=60:duration=2 -pix_fmt yuv420p -c:v libx264 "
          "-preset fast -b:v 8M -bf 0 -g 60 -x264-params aud=1:slices=1:sliced-threads=0 -f h264 '" +
          draft + "'";
      if (std::system(command.c_str()) != 0) throw std::runtime_error("ffmpeg can't make the test video");
      std::filesystem::rename(draft, file);
    }
    std::ifstream in(file, std::ios::binary);
    const std::string all(std::istreambuf_iterator<char>(in), {});
    // The length is given because the literal begins with zero bytes, at which it would otherwise
    // end. x264 puts this delimiter before each access unit because of aud=1.
    const std::string delimiter("\0\0\0\1\x09", 5);
    std::vector<std::string> units;
    for (size_t at = 0; at < all.size();) {
      // From at + 1, or the search would find the unit's own delimiter again. For the last unit
      // find returns npos, which min turns into the end of the file.
      const size_t end = std::min(all.find(delimiter, at + 1), all.size());
      units.push_back(all.substr(at, end - at));
      at = end;
    }
    return units;
  }();
  return pictures;
}

// Has each record that the device would send for a picture taken.
template <typename Take>
void sendPicture(size_t picture, Take&& take) {
  const std::string& unit = stream()[picture];
  for (size_t at = 0; at < unit.size(); at += VideoDecoder::kFullRecord) {
    take(timeOf(picture), unit.substr(at, VideoDecoder::kFullRecord));
  }
}

// Decodes one access unit, without a parser.
class PlainDecoder {
 public:
  // Pictures must come in order from the first, since later ones are predicted from earlier ones.
  // Each packet has to give its picture at once: a decoder that asks for more input counts as
  // failed.
  AVFramePtr decode(size_t picture) {
    const std::string& unit = stream()[picture];
    packet_->data = reinterpret_cast<uint8_t*>(const_cast<char*>(unit.data()));
    packet_->size = static_cast<int>(unit.size());
    packet_->pts = timeOf(picture);
    AVFramePtr frame = AVFramePtr::make();
    if (avcodec_send_packet(context_.get(), packet_.get()) || avcodec_receive_frame(context_.get(), frame.get())) {
      throw std::runtime_error("the test video can't be decoded");
    }
    return frame;
  }

 private:
  AVCodecContextPtr context_ = openH264Decoder();
  AVPacketPtr packet_ = AVPacketPtr::make();
};

// Drawing

constexpr int kShownWidth = 540;
// Half of 1080x2400 in each direction, so the letterboxed picture fills the area without bars and
// both sides scale to the same size.
constexpr int kShownHeight = 1200;

// The scaler draws a picture anew only when it isn't the last one.
std::vector<AVFramePtr> phonePictures() {
  std::vector<AVFramePtr> pictures;
  for (int number = 0; number < 4; ++number) {
    AVFramePtr picture = AVFramePtr::make();
    picture->width = 1080;
    picture->height = 2400;
    picture->format = AV_PIX_FMT_YUV420P;
    if (av_frame_get_buffer(picture.get(), 0)) throw std::bad_alloc();
    for (int plane = 0; plane < 3; ++plane) {
      const int size = picture->linesize[plane] * (plane ? 1200 : 2400);
      // The values run from 16 to 215, and number shifts them, so the four pictures differ in
      // every byte.
      for (int i = 0; i < size; ++i) picture->data[plane][i] = static_cast<uint8_t>(16 + (i * 7 + number) % 200);
    }
    pictures.push_back(std::move(picture));
  }
  return pictures;
}

void drawWithOurs(State& state) {
  const auto pictures = phonePictures();
  std::vector<uint8_t> pixels(size_t{kShownWidth} * kShownHeight * 4);
  VideoScaler scaler;
  size_t next = 0;
  // Prepares the scaler, as the alternative's is before it counts.
  pictures[next++].renderLetterboxed(scaler, pixels.data(), kShownWidth, kShownHeight);
  for (auto _ : state) {
    // Starts with the second picture, because the first was drawn above and would not be drawn
    // anew.
    pictures[next++ % pictures.size()].renderLetterboxed(scaler, pixels.data(), kShownWidth, kShownHeight);
    benchmark::ClobberMemory();
  }
}

void drawWithSwscale(State& state) {
  const auto pictures = phonePictures();
  std::vector<uint8_t> pixels(size_t{kShownWidth} * kShownHeight * 4 + 64);
  const SwsContextPtr context(sws_getContext(1080, 2400, AV_PIX_FMT_YUV420P, kShownWidth, kShownHeight, AV_PIX_FMT_RGBA,
                                             SWS_BICUBIC, nullptr, nullptr, nullptr));
  size_t next = 0;
  for (auto _ : state) {
    const AVFramePtr& picture = pictures[next++ % pictures.size()];
    uint8_t* const to[] = {pixels.data()};
    const int row[] = {kShownWidth * 4};
    sws_scale(context.get(), picture->data, picture->linesize, 0, 2400, to, row);
    benchmark::ClobberMemory();
  }
}

// Recording: decoding on one thread, encoding on another, each picture of the stream

// The recorder leaves pictures out when it gets too many at once. This holds the decoder up before that.
class Pace {
 public:
  static constexpr int kAhead = 8;
  // The same picture, counted until its last owner lets it go.
  AVFramePtr count(AVFramePtr picture) {
    free_.acquire();
    AVFramePtr counted = picture.share();
    // The shared frame gives up its own buffer references but keeps the data pointers. The picture
    // in Owner keeps the pixels alive until the new buffer's last reference goes and release() is
    // called.
    for (AVBufferRef*& buffer : counted->buf) av_buffer_unref(&buffer);
    auto* owner = new Owner{std::move(picture), free_};
    counted->buf[0] = av_buffer_create(counted->data[0], 1, release, owner, AV_BUFFER_FLAG_READONLY);
    return counted;
  }
  void waitForAll() {
    for (int i = 0; i < kAhead; ++i) free_.acquire();
  }

 private:
  using Semaphore = std::counting_semaphore<kAhead>;
  struct Owner {
    AVFramePtr picture;
    Semaphore& free;
  };
  static void release(void* opaque, uint8_t*) {
    auto* owner = static_cast<Owner*>(opaque);
    // Saved first, as the owner is gone after delete. The slot is freed last: waitForAll() may
    // then return and the Pace be destroyed.
    Semaphore& free = owner->free;
    delete owner;
    free.release();
  }

  Semaphore free_{kAhead};
};

void recordWithOurs(State& state) {
  for (auto _ : state) {
    Pace pace;
    auto recorder = VideoRecorder::create(kConfig);
    auto decoder = VideoDecoder::create([&](AVFramePtr picture) { recorder->add(pace.count(std::move(picture))); });
    for (size_t i = 0; i < stream().size(); ++i) {
      sendPicture(i, [&](int64_t time, const std::string& record) { decoder->decode(time, record); });
    }
    // All kAhead slots can be taken only when no picture is held any more, so the iteration
    // doesn't end with pictures still waiting for the recorder.
    pace.waitForAll();
  }
  state.SetItemsProcessed(state.iterations() * stream().size());
}

AVCodecContextPtr openEncoder() {
  const AVCodec* codec = avcodec_find_encoder(AV_CODEC_ID_H264);
  AVCodecContextPtr encoder(avcodec_alloc_context3(codec));
  av_opt_set(encoder->priv_data, "preset", "fast", 0);
  // Makes the encoder give a packet for each frame without looking ahead; recordWithFfmpeg asks
  // for just one after each frame and aborts when the numbers differ.
  av_opt_set(encoder->priv_data, "tune", "zerolatency", 0);
  encoder->log_level_offset = AV_LOG_MAX_OFFSET;
  encoder->bit_rate = kConfig.bitRate;
  encoder->width = kWidth;
  encoder->height = kHeight;
  encoder->pix_fmt = AV_PIX_FMT_YUV420P;
  encoder->gop_size = 60;
  encoder->max_b_frames = 0;
  // Nanoseconds, the unit of the times from timeOf().
  encoder->time_base = {1, 1'000'000'000};
  encoder->framerate = {60, 1};
  // hardware_concurrency() may return 0, and a single core gives 1 / 2 = 0; both become one
  // thread.
  encoder->thread_count = std::max(1, static_cast<int>(std::thread::hardware_concurrency() / 2));
  if (avcodec_open2(encoder.get(), codec, nullptr)) throw std::runtime_error("the encoder can't be opened");
  return encoder;
}

void recordWithFfmpeg(State& state) {
  for (auto _ : state) {
    std::counting_semaphore<Pace::kAhead> free{Pace::kAhead};
    bench::MutexQueue<AVFramePtr> decoded;
    std::jthread encoding([&] {
      const AVCodecContextPtr encoder = openEncoder();
      std::vector<AVPacketPtr> packets;
      for (size_t i = 0; i < stream().size(); ++i) {
        AVFramePtr picture = decoded.pop();
        // The decoder leaves the type that the picture had in the stream here, and the encoder
        // would take it as an order. NONE lets it choose.
        picture->pict_type = AV_PICTURE_TYPE_NONE;
        AVPacketPtr packet = AVPacketPtr::make();
        avcodec_send_frame(encoder.get(), picture.get());
        if (avcodec_receive_packet(encoder.get(), packet.get()) == 0) packets.push_back(std::move(packet));
        free.release();
      }
      if (packets.size() != stream().size()) std::abort();
    });
    PlainDecoder decoder;
    for (size_t i = 0; i < stream().size(); ++i) {
      free.acquire();
      decoded.push(decoder.decode(i));
    }
  }
  state.SetItemsProcessed(state.iterations() * stream().size());
}

// Freshness

// The median of the times that the job returns for the pictures, which come at the device's 60 a second.
template <typename Job>
Clock::duration medianOfPictures(Job&& job) {
  std::vector<Clock::duration> times;
  const auto start = Clock::now();
  for (size_t i = 0; i < stream().size(); ++i) {
    // Counts from the start, not from the last picture, so that the time a job takes doesn't push
    // back the whole schedule.
    std::this_thread::sleep_until(start + std::chrono::nanoseconds(timeOf(i)));
    times.push_back(job(i));
  }
  // Only the middle has to be in place: of 120 times it's index 60, the upper of the two middle
  // ones.
  std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
  return times[times.size() / 2];
}

void report(State& state, Clock::duration time) {
  // A median of 4 ms is reported as 250 a second.
  state.counters["items_per_second"] = 1 / std::chrono::duration<double>(time).count();
}

// From a picture's first record to the fetch that draws it, while the pictures before it are recorded.
void showWithOurs(State& state) {
  for (auto _ : state) {
    auto mirror = VideoMirror::create(kConfig);
    // before equals pixels at first, so the first fetch that changes anything counts as the
    // picture's. The clock is read ahead of each fetch, so drawing isn't counted; after a second
    // without a change the wait ends.
    std::vector<uint8_t> pixels(64 * 36 * 4), before = pixels;
    report(state, medianOfPictures([&](size_t picture) {
             const auto arrival = Clock::now();
             sendPicture(picture, [&](int64_t time, std::string record) { mirror->add(time, std::move(record)); });
             Clock::time_point fetch;
             do {
               fetch = Clock::now();
               mirror->fetchFrame(pixels.data(), 64, 36);
             } while (pixels == before && fetch < arrival + 1s);
             before = pixels;
             return fetch - arrival;
           }));
  }
}

void showWithFfmpeg(State& state) {
  for (auto _ : state) {
    PlainDecoder decoder;
    const auto decoding = medianOfPictures([&](size_t picture) {
      const auto begin = Clock::now();
      decoder.decode(picture);
      return Clock::now() - begin;
    });
    // For example, 5 ms of decoding gives 5 * 6 / 5 + 2 = 8 ms.
    report(state, decoding * 6 / 5 + 2ms);
  }
}

const bench::Comparisons rows = {
    {"draw a 1080x2400 picture into 540x1200", "sws_scale", 1 / 1.15, 0, drawWithOurs, drawWithSwscale},
    {"decode and record a 1080p picture (< 16.7 ms)", "FFmpeg, also on two threads", 0.95, 1, recordWithOurs,
     recordWithFfmpeg},
    {"1080p picture from arrival to fetch", "1.2 x FFmpeg's decoding + 2 ms", 1, 1, showWithOurs, showWithFfmpeg},
};

}  // namespace
