#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>

#include "CorvaneNative/AVPointers.h"
#include "CorvaneNative/VideoConfig.h"
#include "CorvaneNative/VideoSnapshot.h"

// Keeps the last seconds of the pictures it gets. It encodes them anew, since the device's own key pictures lie too far
// apart to look at any moment quickly.
class VideoRecorder {
 public:
  // Null when the encoder refuses the configuration.
  static std::unique_ptr<VideoRecorder> create(const VideoConfig& config);

  // One thread at a time; doesn't wait for the encoder. While that can't keep up, pictures are left out, but never the
  // newest. The window starts afresh when the size or format changes or the time goes back.
  void add(AVFramePtr picture);

  // Any thread. Null before the first picture is encoded.
  std::unique_ptr<VideoSnapshot> createSnapshot();

 private:
  struct Format {
    int width = 0;
    int height = 0;
    int pixelFormat = AV_PIX_FMT_NONE;
    AVColorSpace colours = AVCOL_SPC_UNSPECIFIED;
    bool operator==(const Format&) const = default;
  };

  explicit VideoRecorder(const VideoConfig& config);
  void openEncoder(Format format);
  void run(const std::stop_token& stop);
  void encode(AVFramePtr picture);
  void store(AVPacketPtr packet);

  const int64_t bitRate_;
  const uint64_t window_;

  // The thread's.
  AVCodecContextPtr encoder_;  // null when it refuses the format
  Format format_;
  int64_t lastTime_ = INT64_MIN;

  std::mutex mutex_;  // guards what follows
  std::condition_variable_any wake_;
  std::deque<AVFramePtr> waiting_;
  std::shared_ptr<AVPacketPtr> keyPacket_;  // the encoder's first
  std::deque<std::shared_ptr<AVPacketPtr>> packets_;

  std::jthread thread_;
};
