#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "CorvaneRpc/Records.h"
#include "sorvel/async/ClientBufferedStream.h"
#include "sorvel/async/GeneratedAsyncClient.h"
#include "sorvel/async/RequestCallback.h"
#include "sorvel/async/RpcOptions.h"
#include "tavrin/ExceptionWrapper.h"
#include "tavrin/Function.h"
#include "tavrin/Unit.h"
#include "tavrin/futures/Future.h"

namespace CorvaneRpc {
class CorvaneService;
}

namespace sorvel {

template <typename Service>
class Client;

// Calls the service on the device. Each call comes in several forms, which any thread may use unless they say
// otherwise. Without options, a call has the default ones.
//   heartbeat()            the callback is completed on the channel's loop thread, or inside a call that fails at once;
//                          that call throws, too, when the request can't be written. The callback may be null
//   semifutureHeartbeat()  the future gives the result, or what went wrong; it runs nothing until it has an executor
//   syncHeartbeat()        waits, and drives the channel's event base meanwhile if nobody else does. The thread that
//                          does may only call on a fiber. Several threads may only call so while somebody runs the
//                          loop throughout: else one waits for ever, or the process ends. The options receive the
//                          response's headers.
//   recvHeartbeat()        reads the result out of what a callback received
// All but the last throw when the request can't be written; nothing is sent then.
//
// While nobody runs the channel's event base, a call waits for somebody who does, for the base's end, or for a
// closeNow() that follows. Until it has ended, what its callback refers to must live, and the channel must stay on that
// base.
template <>
class Client<CorvaneRpc::CorvaneService> : public GeneratedAsyncClient {
 public:
  using Callback = std::unique_ptr<RequestCallback>;
  using TraceStream = ClientBufferedStream<std::string>;  // chunks of a Perfetto trace
  using VideoStream = ClientBufferedStream<CorvaneRpc::VideoPacket>;

  using GeneratedAsyncClient::GeneratedAsyncClient;
  std::string_view getServiceName() const override { return "CorvaneService"; }

  // Does nothing but show that the service lives.
  virtual void heartbeat(tavrin::Function<void(ClientReceiveState&&)> reply);
  virtual void heartbeat(const RpcOptions& options, Callback callback);
  virtual void heartbeat(Callback callback);
  virtual void syncHeartbeat(RpcOptions& options);
  virtual void syncHeartbeat();
  // Its functions run where it completes: on the channel's loop thread.
  virtual tavrin::Future<tavrin::Unit> futureHeartbeat(const RpcOptions& options);
  virtual tavrin::Future<tavrin::Unit> futureHeartbeat();
  virtual tavrin::SemiFuture<tavrin::Unit> semifutureHeartbeat(const RpcOptions& options);
  virtual tavrin::SemiFuture<tavrin::Unit> semifutureHeartbeat();
  virtual void recvHeartbeat(ClientReceiveState& state);
  virtual tavrin::exception_wrapper recvWrappedHeartbeat(ClientReceiveState& state);

  // Records a trace with this configuration, as Perfetto encodes it.
  virtual void subscribeToTrace(const RpcOptions& options, Callback callback, const std::string& traceConfig);
  virtual void subscribeToTrace(Callback callback, const std::string& traceConfig);
  virtual TraceStream syncSubscribeToTrace(RpcOptions& options, const std::string& traceConfig);
  virtual TraceStream syncSubscribeToTrace(const std::string& traceConfig);
  virtual tavrin::SemiFuture<TraceStream> semifutureSubscribeToTrace(const RpcOptions& options,
                                                                     const std::string& traceConfig);
  virtual tavrin::SemiFuture<TraceStream> semifutureSubscribeToTrace(const std::string& traceConfig);
  virtual TraceStream recvSubscribeToTrace(ClientReceiveState& state);
  virtual tavrin::exception_wrapper recvWrappedSubscribeToTrace(TraceStream& stream, ClientReceiveState& state);

  // Records the screen, in the size asked for and at so many bits a second.
  virtual void subscribeToVideo(const RpcOptions& options, Callback callback, int16_t width, int16_t height,
                                int32_t bitRate);
  virtual void subscribeToVideo(Callback callback, int16_t width, int16_t height, int32_t bitRate);
  virtual VideoStream syncSubscribeToVideo(RpcOptions& options, int16_t width, int16_t height, int32_t bitRate);
  virtual VideoStream syncSubscribeToVideo(int16_t width, int16_t height, int32_t bitRate);
  virtual tavrin::SemiFuture<VideoStream> semifutureSubscribeToVideo(const RpcOptions& options, int16_t width,
                                                                     int16_t height, int32_t bitRate);
  virtual tavrin::SemiFuture<VideoStream> semifutureSubscribeToVideo(int16_t width, int16_t height, int32_t bitRate);
  virtual VideoStream recvSubscribeToVideo(ClientReceiveState& state);
  virtual tavrin::exception_wrapper recvWrappedSubscribeToVideo(VideoStream& stream, ClientReceiveState& state);
};

}  // namespace sorvel
