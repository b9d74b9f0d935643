#include "CorvaneNative/VideoSnapshot.h"

#include <algorithm>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

#include "CorvaneNative/VideoDecoder.h"
#include "CorvaneNative/VideoScaler.h"
#include "tavrin/system/ThreadName.h"

struct VideoSnapshot::State {
  void run(const std::stop_token& stop);
  AVFramePtr decodeUpTo(int64_t time, const std::stop_token& stop);
  bool decode(const AVPacket* packet);
  bool interrupted(const std::stop_token& stop) {
    std::lock_guard lock(mutex);
    return stop.stop_requested() || target;
  }

  std::shared_ptr<AVPacketPtr> keyPacket;
  Packets packets;

  // The thread's.
  AVCodecContextPtr decoder;
  AVFramePtr picture;  // the decoder's last
  size_t next = 0;     // the packet that the decoder can go on with; 0: it starts anew

  VideoScaler scaler;  // the thread that fetches

  std::mutex mutex;  // guards what follows
  std::condition_variable_any wake;
  std::optional<int64_t> target;  // not yet looked at
  AVFramePtr shown;               // null while there is none for the last target

  std::jthread thread;
};

VideoSnapshot::VideoSnapshot(std::unique_ptr<State> state) : state_(std::move(state)) {}
VideoSnapshot::~VideoSnapshot() = default;

std::unique_ptr<VideoSnapshot> VideoSnapshot::create(std::shared_ptr<AVPacketPtr> keyPacket, Packets window) {
  auto state = std::make_unique<State>();
  state->decoder = openH264Decoder();
  if (!state->decoder) return nullptr;
  state->keyPacket = std::move(keyPacket);
  state->packets = std::move(window);
  state->thread = std::jthread([self = state.get()](const std::stop_token& stop) { self->run(stop); });
  return std::unique_ptr<VideoSnapshot>(new VideoSnapshot(std::move(state)));
}

void VideoSnapshot::setTargetTime(int64_t time) {
  AVFramePtr former;
  {
    std::lock_guard lock(state_->mutex);
    state_->target = time;
    std::swap(state_->shown, former);
  }
  state_->wake.notify_one();
}

void VideoSnapshot::fetchFrame(uint8_t* pixels, uint16_t width, uint16_t height) {
  AVFramePtr picture;
  {
    std::lock_guard lock(state_->mutex);
    if (!state_->shown) return;
    picture = state_->shown.share();
  }
  picture.renderLetterboxed(state_->scaler, pixels, width, height);
}

void VideoSnapshot::State::run(const std::stop_token& stop) {
  tavrin::setCurrentThreadName("snapshot");
  for (;;) {
    int64_t time;
    {
      std::unique_lock lock(mutex);
      wake.wait(lock, stop, [&] { return target.has_value(); });
      if (stop.stop_requested()) return;
      time = *target;
      target.reset();
    }
    try {
      AVFramePtr found = decodeUpTo(time, stop);
      std::lock_guard lock(mutex);
      if (!target) shown = std::move(found);
    } catch (const std::exception&) {
      // Out of memory: nothing is shown until another time is asked for.
      next = 0;
    }
  }
}

// The last picture at or before the time. Null when there is none, or when it is no longer wanted.
AVFramePtr VideoSnapshot::State::decodeUpTo(int64_t time, const std::stop_token& stop) {
  auto isLater = [](int64_t t, const std::shared_ptr<AVPacketPtr>& packet) { return t < (*packet)->pts; };
  size_t end = std::upper_bound(packets.begin(), packets.end(), time, isLater) - packets.begin();
  size_t start = end;
  while (start > 0 && !((*packets[start - 1])->flags & AV_PKT_FLAG_KEY)) --start;
  if (start-- == 0) return nullptr;

  // The decoder goes on from where it is when that is on the way.
  if (next <= start || next > end) {
    avcodec_flush_buffers(decoder.get());
    picture.reset();
    // Other key packets may lack the headers that it brings.
    if (next == 0 && packets[start] != keyPacket && !decode(keyPacket->get())) return nullptr;
    next = start;
  }
  while (next < end) {
    if (interrupted(stop)) return nullptr;
    if (!decode(packets[next]->get())) {
      next = 0;
      return nullptr;
    }
    ++next;
  }
  if (!picture || picture->pts != (*packets[end - 1])->pts) {
    // The decoder holds it back. Once asked for everything, it must start anew.
    bool drained = decode(nullptr);
    next = 0;
    if (!drained || !picture) return nullptr;
  }
  return picture.share();
}

// Null: everything that the decoder holds back.
bool VideoSnapshot::State::decode(const AVPacket* packet) {
  int result = avcodec_send_packet(decoder.get(), packet);
  while (result >= 0) {
    AVFramePtr frame = AVFramePtr::make();
    result = avcodec_receive_frame(decoder.get(), frame.get());
    if (result >= 0) picture = std::move(frame);
  }
  return result == AVERROR(EAGAIN) || result == AVERROR_EOF;
}
