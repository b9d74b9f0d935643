#include "CorvaneRpc/CorvaneServiceClient.h"

#include "CorvaneRpc/StreamDecoders.h"
#include "sorvel/async/ClientCall.h"

namespace sorvel {

namespace {

struct Heartbeat {
  static constexpr const char* serviceName = "CorvaneService";
  static constexpr const char* name = "heartbeat";
  static constexpr const char* prefixedName = "CorvaneService.heartbeat";
  using Arguments = CorvaneRpc::HeartbeatArgs;
  using Reply = CorvaneRpc::HeartbeatResult;
  using Result = tavrin::Unit;
};

struct SubscribeToTrace {
  static constexpr const char* serviceName = "CorvaneService";
  static constexpr const char* name = "subscribeToTrace";
  static constexpr const char* prefixedName = "CorvaneService.subscribeToTrace";
  using Arguments = CorvaneRpc::SubscribeToTraceArgs;
  using Reply = CorvaneRpc::SubscribeResult;
  using Result = ClientBufferedStream<std::string>;
  template <typename Reader>
  static constexpr auto decode = decodeTraceChunkStreamElement<Reader>;
};

struct SubscribeToVideo {
  static constexpr const char* serviceName = "CorvaneService";
  static constexpr const char* name = "subscribeToVideo";
  static constexpr const char* prefixedName = "CorvaneService.subscribeToVideo";
  using Arguments = CorvaneRpc::SubscribeToVideoArgs;
  using Reply = CorvaneRpc::SubscribeResult;
  using Result = ClientBufferedStream<CorvaneRpc::VideoPacket>;
  template <typename Reader>
  static constexpr auto decode = decodeVideoPacketStreamElement<Reader>;
};

}  // namespace

using CorvaneClient = Client<CorvaneRpc::CorvaneService>;
using detail::callAndWait;
using detail::callForFuture;
using detail::callWithCallback;
using tavrin::exception_wrapper;
using tavrin::Future;
using tavrin::SemiFuture;
using tavrin::Unit;

void CorvaneClient::heartbeat(tavrin::Function<void(ClientReceiveState&&)> reply) {
  heartbeat(std::make_unique<FunctionReplyCallback>(std::move(reply)));
}
void CorvaneClient::heartbeat(const RpcOptions& options, Callback callback) {
  callWithCallback<Heartbeat>(*this, options, std::move(callback));
}
void CorvaneClient::heartbeat(Callback callback) { heartbeat(RpcOptions(), std::move(callback)); }
void CorvaneClient::syncHeartbeat(RpcOptions& options) { callAndWait<Heartbeat>(*this, options); }
void CorvaneClient::syncHeartbeat() {
  RpcOptions options;
  syncHeartbeat(options);
}
Future<Unit> CorvaneClient::futureHeartbeat(const RpcOptions& options) {
  return callForFuture<Heartbeat, FutureCallback>(*this, options).viaInlineExecutor();
}
Future<Unit> CorvaneClient::futureHeartbeat() { return futureHeartbeat(RpcOptions()); }
SemiFuture<Unit> CorvaneClient::semifutureHeartbeat(const RpcOptions& options) {
  return callForFuture<Heartbeat, SemiFutureCallback>(*this, options);
}
SemiFuture<Unit> CorvaneClient::semifutureHeartbeat() { return semifutureHeartbeat(RpcOptions()); }
void CorvaneClient::recvHeartbeat(ClientReceiveState& state) { detail::receiveOrThrow<Heartbeat>(state); }
exception_wrapper CorvaneClient::recvWrappedHeartbeat(ClientReceiveState& state) {
  Unit nothing;
  return detail::receive<Heartbeat>(nothing, state);
}

void CorvaneClient::subscribeToTrace(const RpcOptions& options, Callback callback, const std::string& traceConfig) {
  callWithCallback<SubscribeToTrace>(*this, options, std::move(callback), traceConfig);
}
void CorvaneClient::subscribeToTrace(Callback callback, const std::string& traceConfig) {
  subscribeToTrace(RpcOptions(), std::move(callback), traceConfig);
}
CorvaneClient::TraceStream CorvaneClient::syncSubscribeToTrace(RpcOptions& options, const std::string& traceConfig) {
  return callAndWait<SubscribeToTrace>(*this, options, traceConfig);
}
CorvaneClient::TraceStream CorvaneClient::syncSubscribeToTrace(const std::string& traceConfig) {
  RpcOptions options;
  return syncSubscribeToTrace(options, traceConfig);
}
SemiFuture<CorvaneClient::TraceStream> CorvaneClient::semifutureSubscribeToTrace(const RpcOptions& options,
                                                                                 const std::string& traceConfig) {
  return callForFuture<SubscribeToTrace, SemiFutureCallback>(*this, options, traceConfig);
}
SemiFuture<CorvaneClient::TraceStream> CorvaneClient::semifutureSubscribeToTrace(const std::string& traceConfig) {
  return semifutureSubscribeToTrace(RpcOptions(), traceConfig);
}
CorvaneClient::TraceStream CorvaneClient::recvSubscribeToTrace(ClientReceiveState& state) {
  return detail::receiveOrThrow<SubscribeToTrace>(state);
}
exception_wrapper CorvaneClient::recvWrappedSubscribeToTrace(TraceStream& stream, ClientReceiveState& state) {
  return detail::receive<SubscribeToTrace>(stream, state);
}

void CorvaneClient::subscribeToVideo(const RpcOptions& options, Callback callback, int16_t width, int16_t height,
                                     int32_t bitRate) {
  callWithCallback<SubscribeToVideo>(*this, options, std::move(callback), width, height, bitRate);
}
void CorvaneClient::subscribeToVideo(Callback callback, int16_t width, int16_t height, int32_t bitRate) {
  subscribeToVideo(RpcOptions(), std::move(callback), width, height, bitRate);
}
CorvaneClient::VideoStream CorvaneClient::syncSubscribeToVideo(RpcOptions& options, int16_t width, int16_t height,
                                                               int32_t bitRate) {
  return callAndWait<SubscribeToVideo>(*this, options, width, height, bitRate);
}
CorvaneClient::VideoStream CorvaneClient::syncSubscribeToVideo(int16_t width, int16_t height, int32_t bitRate) {
  RpcOptions options;
  return syncSubscribeToVideo(options, width, height, bitRate);
}
SemiFuture<CorvaneClient::VideoStream> CorvaneClient::semifutureSubscribeToVideo(const RpcOptions& options,
                                                                                 int16_t width, int16_t height,
                                                                                 int32_t bitRate) {
  return callForFuture<SubscribeToVideo, SemiFutureCallback>(*this, options, width, height, bitRate);
}
SemiFuture<CorvaneClient::VideoStream> CorvaneClient::semifutureSubscribeToVideo(int16_t width, int16_t height,
                                                                                 int32_t bitRate) {
  return semifutureSubscribeToVideo(RpcOptions(), width, height, bitRate);
}
CorvaneClient::VideoStream CorvaneClient::recvSubscribeToVideo(ClientReceiveState& state) {
  return detail::receiveOrThrow<SubscribeToVideo>(state);
}
exception_wrapper CorvaneClient::recvWrappedSubscribeToVideo(VideoStream& stream, ClientReceiveState& state) {
  return detail::receive<SubscribeToVideo>(stream, state);
}

}  // namespace sorvel
