#include "CorvaneNative/VideoRecorder.h"

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <exception>
#include <utility>

extern "C" {
#include <libavutil/opt.h>
#include <libavutil/pixdesc.h>
}

#include "tavrin/system/ThreadName.h"

namespace {

constexpr int kPicturesPerKeyPicture = 60;
constexpr size_t kMaxWaiting = 12;  // pictures of several megabytes each

// FFmpeg doesn't check this, and x264 loses memory each time it refuses.
bool hasWholeChroma(int width, int height, int pixelFormat) {
  const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(static_cast<AVPixelFormat>(pixelFormat));
  return format && !(width & ((1 << format->log2_chroma_w) - 1)) && !(height & ((1 << format->log2_chroma_h) - 1));
}

bool isKey(const std::shared_ptr<AVPacketPtr>& packet) { return (*packet)->flags & AV_PKT_FLAG_KEY; }

}  // namespace

VideoRecorder::VideoRecorder(const VideoConfig& config)
    : bitRate_(config.bitRate), window_(static_cast<uint64_t>(config.window.count()) + 1'000'000'000) {}

std::unique_ptr<VideoRecorder> VideoRecorder::create(const VideoConfig& config) {
  std::unique_ptr<VideoRecorder> recorder(new VideoRecorder(config));
  const AVCodec* codec = avcodec_find_encoder(AV_CODEC_ID_H264);
  if (!codec || !codec->pix_fmts) return nullptr;
  recorder->openEncoder({config.width, config.height, codec->pix_fmts[0]});
  if (!recorder->encoder_) return nullptr;
  // Opened again for the first picture: the encoder's threads take over the priority of the thread that opens it.
  recorder->encoder_.reset();
  recorder->format_ = {};
  recorder->thread_ = std::jthread([self = recorder.get()](const std::stop_token& stop) { self->run(stop); });
  return recorder;
}

void VideoRecorder::openEncoder(Format format) {
  format_ = format;
  const AVCodec* codec = avcodec_find_encoder(AV_CODEC_ID_H264);
  encoder_.reset(avcodec_alloc_context3(codec));
  if (!encoder_) return;
  encoder_->log_level_offset = AV_LOG_MAX_OFFSET;
  av_opt_set(encoder_->priv_data, "preset", "fast", 0);
  // Otherwise packets come out dozens of pictures late.
  av_opt_set(encoder_->priv_data, "tune", "zerolatency", 0);
  encoder_->bit_rate = bitRate_;
  encoder_->width = format.width;
  encoder_->height = format.height;
  encoder_->pix_fmt = static_cast<AVPixelFormat>(format.pixelFormat);
  encoder_->colorspace = format.colours;
  encoder_->gop_size = kPicturesPerKeyPicture;
  encoder_->max_b_frames = 0;
  encoder_->time_base = {1, 1'000'000'000};
  encoder_->framerate = {60, 1};
  encoder_->thread_count = std::max(1, static_cast<int>(std::thread::hardware_concurrency() / 2));
  if (!hasWholeChroma(format.width, format.height, format.pixelFormat) ||
      avcodec_open2(encoder_.get(), codec, nullptr) != 0) {
    encoder_.reset();
  }
}

void VideoRecorder::add(AVFramePtr picture) {
  AVFramePtr leftOut;
  {
    std::lock_guard lock(mutex_);
    if (waiting_.size() == kMaxWaiting) {
      leftOut = std::move(waiting_.back());
      waiting_.pop_back();
    }
    waiting_.push_back(std::move(picture));
  }
  wake_.notify_one();
}

std::unique_ptr<VideoSnapshot> VideoRecorder::createSnapshot() {
  std::shared_ptr<AVPacketPtr> keyPacket;
  VideoSnapshot::Packets packets;
  {
    std::lock_guard lock(mutex_);
    if (!keyPacket_) return nullptr;
    keyPacket = keyPacket_;
    packets.assign(packets_.begin(), packets_.end());
  }
  return VideoSnapshot::create(std::move(keyPacket), std::move(packets));
}

void VideoRecorder::run(const std::stop_token& stop) {
  tavrin::setCurrentThreadName("recorder");  // which the encoder's own threads take over
  // What is shown comes first.
  setpriority(PRIO_PROCESS, gettid(), 10);
  try {
    for (;;) {
      AVFramePtr picture;
      {
        std::unique_lock lock(mutex_);
        if (!wake_.wait(lock, stop, [&] { return !waiting_.empty(); }) || stop.stop_requested()) return;
        picture = std::move(waiting_.front());
        waiting_.pop_front();
      }
      encode(std::move(picture));
    }
  } catch (const std::exception&) {
    // Out of memory. What was recorded stays.
  }
}

void VideoRecorder::encode(AVFramePtr picture) {
  // Nobody could ask for the second of two pictures of the same time.
  if (picture->pts == lastTime_) return;
  Format format{picture->width, picture->height, picture->format, picture->colorspace};
  if (format != format_ || picture->pts < lastTime_) {
    openEncoder(format);
    std::lock_guard lock(mutex_);
    keyPacket_.reset();
    packets_.clear();
  }
  lastTime_ = picture->pts;
  if (!encoder_) return;
  picture->pict_type = AV_PICTURE_TYPE_NONE;  // the encoder's choice
  int result = avcodec_send_frame(encoder_.get(), picture.get());
  while (result >= 0) {
    AVPacketPtr packet = AVPacketPtr::make();
    result = avcodec_receive_packet(encoder_.get(), packet.get());
    if (result >= 0) store(std::move(packet));
  }
  // The next picture gets a new encoder.
  if (result != AVERROR(EAGAIN)) format_ = {};
}

void VideoRecorder::store(AVPacketPtr packet) {
  int64_t newest = packet->pts;
  auto stored = std::make_shared<AVPacketPtr>(std::move(packet));
  std::lock_guard lock(mutex_);
  if (!keyPacket_) keyPacket_ = stored;
  packets_.push_back(std::move(stored));
  // The window's first moment shows the picture before it, which needs everything from its key picture on.
  for (;;) {
    auto second = std::find_if(packets_.begin() + 1, packets_.end(), isKey);
    if (second == packets_.end()) break;
    if (static_cast<uint64_t>(newest) - static_cast<uint64_t>((**second)->pts) < window_) break;
    packets_.erase(packets_.begin(), second);
  }
}
