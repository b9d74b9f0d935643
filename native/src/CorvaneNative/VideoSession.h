#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "CorvaneNative/DeviceStream.h"
#include "CorvaneNative/VideoConfig.h"
#include "CorvaneNative/VideoMirror.h"
#include "CorvaneNative/VideoSnapshot.h"
#include "CorvaneRpc/CorvaneServiceClient.h"

// Mirrors the device's screen: subscribes to its video and keeps the newest picture and the last seconds at hand. Event
// base's thread, but for the functions marked otherwise.
class VideoSession {
 public:
  using Client = sorvel::Client<CorvaneRpc::CorvaneService>;
  using VideoStream = DeviceStream<CorvaneRpc::VideoPacket>;

  // Null when the codecs refuse the configuration; throws when the request can't be written.
  static std::unique_ptr<VideoSession> create(tavrin::EventBase& base, Client& client, const VideoConfig& config,
                                              VideoStream::EndReport reportEnd);
  VideoSession(const VideoSession&) = delete;
  VideoSession& operator=(const VideoSession&) = delete;

  // No new picture comes. The last one stays, and so does what was recorded.
  bool ended() const { return stream_->ended() || mirror_->failed(); }
  // Goes on with a new stream after the last one ended. False when no picture would come of it; throws as create().
  bool resume(Client& client);

  // JavaScript thread.

  // Draws the newest picture, if there is one, into width * height RGBA pixels, scaled to fit and centred. What it
  // doesn't cover stays as it is.
  void fetchFrame(uint8_t* pixels, uint16_t width, uint16_t height) { mirror_->fetchFrame(pixels, width, height); }
  // Null while there is nothing to show.
  std::unique_ptr<VideoSnapshot> createSnapshot() { return mirror_->createSnapshot(); }

 private:
  VideoSession(tavrin::EventBase& base, const VideoConfig& config, VideoStream::EndReport reportEnd);

  tavrin::EventBase& base_;
  const VideoConfig config_;
  const VideoStream::EndReport reportEnd_;
  const std::unique_ptr<VideoMirror> mirror_;  // null when the codecs refuse the configuration
  std::optional<VideoStream> stream_;
};
