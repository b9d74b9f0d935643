#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

#include "sorvel/async/ClientChannel.h"
#include "sorvel/transport/rocket/client/RocketClient.h"
#include "tavrin/Try.h"
#include "tavrin/io/async/AsyncTransport.h"

namespace sorvel {

// The channel behind a generated client: one rocket connection over one transport. Loop thread only.
// Calls that are under way, and streams that have no first response yet, keep a released channel alive until they end.
// closeNow() ends them at once, and those that still wait for the loop; called by a failing call's callback, it may
// leave others that fail with it to end later. A closed channel never opens again.
class RocketClientChannel final : public ClientChannel, private rocket::RocketClient {
 public:
  using Ptr = std::unique_ptr<RocketClientChannel, Destructor>;

  // The transport is connected or connecting, and stays on its event base.
  static Ptr newChannel(tavrin::AsyncTransport::UniquePtr transport, RequestSetupMetadata setup = {});
  // For owners on any thread: once the last one lets go, the channel is destroyed on its event base's thread, or there
  // when the base is gone.
  static std::shared_ptr<RocketClientChannel> share(Ptr channel);

  void sendRequestResponse(const RpcOptions& options, MethodMetadata&& method, SerializedRequest&& request,
                           std::shared_ptr<transport::THeader> header, RequestClientCallbackHolder callback,
                           FrameworkMetadata metadata) override;
  void sendRequestNoResponse(const RpcOptions& options, MethodMetadata&& method, SerializedRequest&& request,
                             std::shared_ptr<transport::THeader> header, RequestClientCallbackHolder callback,
                             FrameworkMetadata metadata) override;
  void sendRequestStream(const RpcOptions& options, MethodMetadata&& method, SerializedRequest&& request,
                         std::shared_ptr<transport::THeader> header, StreamClientCallbackHolder callback,
                         FrameworkMetadata metadata) override;
  void sendRequestSink(const RpcOptions& options, MethodMetadata&& method, SerializedRequest&& request,
                       std::shared_ptr<transport::THeader> header, SinkClientCallbackHolder callback,
                       FrameworkMetadata metadata) override;

  void setCloseCallback(CloseCallback* callback) override;
  tavrin::EventBase* getEventBase() const override { return eventBase(); }
  bool isOnLoop() const override;
  void addToLoop(tavrin::Function<void()> function) override;
  uint16_t getProtocolId() override { return kCompactProtocol; }

  InteractionId registerInteraction(ViewOrOwnedString name, int64_t id) override;
  void terminateInteraction(InteractionId id) override;

  tavrin::AsyncTransport* getTransport() override { return RocketClient::transport(); }
  bool good() override { return connectionState() == ConnectionState::CONNECTED; }
  SaturationStatus getSaturationStatus() override;

  // While no other thread uses the channel.
  void attachEventBase(tavrin::EventBase* base) override;
  void detachEventBase() override;
  bool isDetachable() override;
  void setOnDetachable(tavrin::Function<void()> callback) override;
  void unsetOnDetachable() override { setDetachableNotice(nullptr); }

  uint32_t getTimeout() override { return static_cast<uint32_t>(timeout_.count()); }
  void setTimeout(uint32_t milliseconds) override;
  void closeNow() override;
  CLIENT_TYPE getClientType() override { return SORVEL_ROCKET_CLIENT_TYPE; }

 private:
  class EventBaseLink;
  class WaitingFunctions;
  class SingleRequestSingleResponseCallback;
  class SingleRequestNoResponseCallback;

  RocketClientChannel(tavrin::EventBase& base, tavrin::AsyncTransport::UniquePtr transport,
                      const RequestSetupMetadata& setup);
  ~RocketClientChannel() override;

  // What keeps a request from being sent now; empty when nothing does.
  tavrin::exception_wrapper refusal() const;
  std::chrono::milliseconds timeoutOf(const RpcOptions& options) const;
  // The payload of a request, or why it can't be sent. Changes nothing in a closed channel: once the event base is
  // gone, several threads may call at once.
  tavrin::Try<rocket::Payload> pack(RequestKind kind, const RpcOptions& options, std::string_view methodName,
                                    SerializedRequest&& request, transport::THeader& header,
                                    FrameworkMetadata metadata);
  // Whether the interaction was still to be created.
  bool takeInteractionToCreate(int64_t id);

  std::shared_ptr<EventBaseLink> loop_;  // null while detached
  const std::shared_ptr<WaitingFunctions> waiting_;
  std::chrono::milliseconds timeout_{60000};
  // Interactions that no request has named yet, with their names: the first one that does creates them. The mutex
  // guards the map; entries stay until the loop thread erases them.
  std::mutex interactionsMutex_;
  std::unordered_map<int64_t, std::string> interactionsToCreate_;
};

}  // namespace sorvel
