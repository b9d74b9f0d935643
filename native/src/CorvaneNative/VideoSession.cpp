#include "CorvaneNative/VideoSession.h"

#include <optional>
#include <utility>

#include "CorvaneNative/VideoMirror.h"
#include "CorvaneRpc/CorvaneServiceClient.h"
#include "tavrin/io/async/EventBase.h"
#include "tavrin/logging/Log.h"

using VideoStream = sorvel::Client<CorvaneRpc::CorvaneService>::VideoStream;

// The stream's callbacks find it only while the session or another of them holds it.
struct VideoSession::State {
  ~State() {
    if (!subscription) return;
    subscription->cancel();
    std::move(*subscription).detach();
  }
  template <typename T>
  void end(const tavrin::Try<T>& last) {
    TAVRIN_LOG_EVERY_SECONDS(WARNING, 10)
        << "The device's video ended: " << (last.hasException() ? last.exception().describe() : "no more pictures");
    mirror->end();
  }

  std::unique_ptr<VideoMirror> mirror;
  std::optional<VideoStream::Subscription> subscription;  // set once, on the event base
};

VideoSession::VideoSession(std::shared_ptr<State> state) : state_(std::move(state)) {}
VideoSession::~VideoSession() = default;

std::unique_ptr<VideoSession> VideoSession::create(tavrin::EventBase& base,
                                                   sorvel::Client<CorvaneRpc::CorvaneService>& client,
                                                   const VideoConfig& config) {
  auto state = std::make_shared<State>();
  state->mirror = VideoMirror::create(config);
  if (!state->mirror) return nullptr;

  auto receive = [weak = std::weak_ptr(state)](tavrin::Try<CorvaneRpc::VideoPacket>&& packet) {
    auto state = weak.lock();
    if (!state) return;
    if (!packet.hasValue()) return state->end(packet);
    state->mirror->add(packet->getTimestampInNanoseconds(), packet->data ? std::move(*packet->data) : std::string());
  };
  auto subscribe = [weak = std::weak_ptr(state), &base, receive](tavrin::Try<VideoStream>&& stream) {
    // A stream that nobody subscribes to is cancelled.
    auto state = weak.lock();
    if (!state) return;
    if (!stream.hasValue()) return state->end(stream);
    state->subscription.emplace(std::move(*stream).subscribe(tavrin::Executor::KeepAlive(&base), receive));
  };
  client
      .semifutureSubscribeToVideo(static_cast<int16_t>(config.width), static_cast<int16_t>(config.height),
                                  static_cast<int32_t>(config.bitRate))
      .defer(std::move(subscribe))
      .via(&base);
  return std::unique_ptr<VideoSession>(new VideoSession(std::move(state)));
}

bool VideoSession::ended() const { return state_->mirror->ended(); }
void VideoSession::fetchFrame(uint8_t* pixels, uint16_t width, uint16_t height) {
  state_->mirror->fetchFrame(pixels, width, height);
}
std::unique_ptr<VideoSnapshot> VideoSession::createSnapshot() { return state_->mirror->createSnapshot(); }
