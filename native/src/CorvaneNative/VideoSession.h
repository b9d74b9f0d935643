#pragma once

#include <cstdint>
#include <memory>

#include "CorvaneNative/VideoConfig.h"
#include "CorvaneNative/VideoSnapshot.h"

namespace tavrin {
class EventBase;
}
namespace sorvel {
template <typename Service>
class Client;
}
namespace CorvaneRpc {
class CorvaneService;
}

// Mirrors the device's screen: subscribes to its video and keeps the newest picture and the last seconds at hand.
class VideoSession {
 public:
  // Event base's thread, as the client. Null when the codecs refuse the configuration; throws when the request can't be
  // written.
  static std::unique_ptr<VideoSession> create(tavrin::EventBase& base,
                                              sorvel::Client<CorvaneRpc::CorvaneService>& client,
                                              const VideoConfig& config);
  VideoSession(const VideoSession&) = delete;
  VideoSession& operator=(const VideoSession&) = delete;
  // Any thread. Tells the device to stop, and waits for the picture in work.
  ~VideoSession();

  // Any thread. No new picture will come, for whatever reason; the last one stays.
  bool ended() const;

  // JavaScript thread.

  // Draws the newest picture, if there is one, into width * height RGBA pixels, scaled to fit and centred. What it
  // doesn't cover stays as it is.
  void fetchFrame(uint8_t* pixels, uint16_t width, uint16_t height);
  // Null while there is nothing to show.
  std::unique_ptr<VideoSnapshot> createSnapshot();

 private:
  struct State;
  explicit VideoSession(std::shared_ptr<State> state);
  std::shared_ptr<State> state_;
};
