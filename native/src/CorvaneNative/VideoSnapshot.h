#pragma once

#include <cstdint>
#include <memory>
#include <vector>

class AVPacketPtr;

// The last seconds of a video, kept to look at: shows the picture of any time in them. It decodes on a thread of its
// own.
class VideoSnapshot {
 public:
  using Packets = std::vector<std::shared_ptr<AVPacketPtr>>;

  // Null when there is no decoder. The packets are in decoding order, the key packet comes before them.
  static std::unique_ptr<VideoSnapshot> create(std::shared_ptr<AVPacketPtr> keyPacket, Packets window);
  VideoSnapshot(const VideoSnapshot&) = delete;
  VideoSnapshot& operator=(const VideoSnapshot&) = delete;
  // Joins the thread.
  ~VideoSnapshot();

  // On the device's clock, in nanoseconds.
  void setTargetTime(int64_t time);
  // Draws the target's picture, once it is decoded, into width * height RGBA pixels; else leaves them as they are.
  void fetchFrame(uint8_t* pixels, uint16_t width, uint16_t height);

 private:
  struct State;
  explicit VideoSnapshot(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};
