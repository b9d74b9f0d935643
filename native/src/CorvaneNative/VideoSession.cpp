/*
 * Connects the device's video stream to the mirror that keeps and draws its pictures. The mirror
 * is made once, before the first subscription, and outlives each stream, so its pictures carry
 * over when the session resumes.
 */
#include "CorvaneNative/VideoSession.h"

#include <string>
#include <utility>

VideoSession::VideoSession(tavrin::EventBase& base, const VideoConfig& config, VideoStream::EndReport reportEnd)
    : base_(base), config_(config), reportEnd_(std::move(reportEnd)), mirror_(VideoMirror::create(config)) {}

std::unique_ptr<VideoSession> VideoSession::create(tavrin::EventBase& base, Client& client, const VideoConfig& config,
                                                   VideoStream::EndReport reportEnd) {
  std::unique_ptr<VideoSession> session(new VideoSession(base, config, std::move(reportEnd)));
  // Without a mirror, no request is sent.
  return session->mirror_ && session->resume(client) ? std::move(session) : nullptr;
}

bool VideoSession::resume(Client& client) {
  if (mirror_->failed()) return false;
  // stream_ is declared after mirror_ and so destroyed first, which keeps this callback's target
  // alive.
  auto show = [this](CorvaneRpc::VideoPacket&& packet) {
    mirror_->add(packet.getTimestampInNanoseconds(), packet.data ? std::move(*packet.data) : std::string());
  };
  stream_.emplace(
      base_,
      client.semifutureSubscribeToVideo(static_cast<int16_t>(config_.width), static_cast<int16_t>(config_.height),
                                        static_cast<int32_t>(config_.bitRate)),
      std::move(show), reportEnd_);
  return true;
}
