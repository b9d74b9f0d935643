#include "CorvaneNative/VideoSession.h"

struct VideoSession::State {};
VideoSession::VideoSession(std::shared_ptr<State> state) : state_(std::move(state)) {}
VideoSession::~VideoSession() = default;
std::unique_ptr<VideoSession> VideoSession::create(tavrin::EventBase&, sorvel::Client<CorvaneRpc::CorvaneService>&,
                                                   const VideoConfig&) {
  return nullptr;
}
bool VideoSession::ended() const { return false; }
void VideoSession::fetchFrame(uint8_t*, uint16_t, uint16_t) {}
std::unique_ptr<VideoSnapshot> VideoSession::createSnapshot() { return nullptr; }
