#pragma once

#include <cstdint>
#include <memory>
#include <type_traits>

#include "sorvel/async/MethodMetadata.h"
#include "sorvel/async/RequestCallback.h"
#include "sorvel/async/RpcOptions.h"
#include "sorvel/async/StreamCallbacks.h"
#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/transport/THeader.h"
#include "tavrin/Function.h"
#include "tavrin/io/async/DelayedDestruction.h"

namespace tavrin {
class EventBase;
}

namespace sorvel {

class CloseCallback {
 public:
  virtual ~CloseCallback() = default;
  virtual void channelClosed() = 0;
};

// What generated clients send their calls through. Loop thread of its event base only, except where it says any thread.
class RequestChannel : public virtual tavrin::DelayedDestruction {
 public:
  using FrameworkMetadata = std::unique_ptr<tavrin::IOBuf>;
  template <RequestKind Kind>
  using CallbackOf = std::conditional_t<
      Kind == RequestKind::SINGLE_REQUEST_STREAMING_RESPONSE, StreamClientCallbackHolder,
      std::conditional_t<Kind == RequestKind::SINK, SinkClientCallbackHolder, RequestClientCallbackHolder>>;

  RequestChannel();

  // Every call completes its callback exactly once, also when it could not be sent. A channel that doesn't know a kind
  // of request fails it.
  virtual void sendRequestResponse(const RpcOptions& options, MethodMetadata&& method, SerializedRequest&& request,
                                   std::shared_ptr<transport::THeader> header, RequestClientCallbackHolder callback,
                                   FrameworkMetadata metadata);
  virtual void sendRequestNoResponse(const RpcOptions& options, MethodMetadata&& method, SerializedRequest&& request,
                                     std::shared_ptr<transport::THeader> header, RequestClientCallbackHolder callback,
                                     FrameworkMetadata metadata);
  virtual void sendRequestStream(const RpcOptions& options, MethodMetadata&& method, SerializedRequest&& request,
                                 std::shared_ptr<transport::THeader> header, StreamClientCallbackHolder callback,
                                 FrameworkMetadata metadata);
  virtual void sendRequestSink(const RpcOptions& options, MethodMetadata&& method, SerializedRequest&& request,
                               std::shared_ptr<transport::THeader> header, SinkClientCallbackHolder callback,
                               FrameworkMetadata metadata);

  // A send that any thread may make. Not on the channel's loop thread, it is made there soon, with a copy of the
  // options; the channel lives until then. Every callback completes, also when the loop ends first.
  template <RequestKind Kind>
  static void sendRequestOnLoop(const std::shared_ptr<RequestChannel>& channel, const RpcOptions& options,
                                MethodMetadata&& method, SerializedRequest&& request,
                                std::shared_ptr<transport::THeader> header, CallbackOf<Kind> callback,
                                FrameworkMetadata metadata);

  // Both for any thread. Whether this one may use the channel right now: it runs the channel's event base, or there is
  // none, maybe no longer; by default also while nobody runs the base.
  virtual bool isOnLoop() const;
  // Runs a function on the event base soon; at once when there is none. A base that is gone drops the function.
  // Channels that may outlive their base override both; they may run the function earlier, while they close.
  virtual void addToLoop(tavrin::Function<void()> function);

  // Told once, when the connection is gone. Null takes it back.
  virtual void setCloseCallback(CloseCallback* callback) = 0;
  // Null while the channel is on no loop.
  virtual tavrin::EventBase* getEventBase() const = 0;
  virtual uint16_t getProtocolId() = 0;

  // A channel that knows no interactions ends the process.
  virtual void terminateInteraction(InteractionId id);
  // Both for any thread.
  virtual InteractionId createInteraction(ViewOrOwnedString name);
  virtual InteractionId registerInteraction(ViewOrOwnedString name, int64_t id);

  // One request in so many carries a checksum; 0: none.
  int64_t getChecksumSamplingRate() const { return checksumSamplingRate_; }
  void setChecksumSamplingRate(int64_t rate) { checksumSamplingRate_ = rate; }

 protected:
  ~RequestChannel() override = default;
  static InteractionId createInteractionId(int64_t id) { return InteractionId(id); }
  static void releaseInteractionId(InteractionId&& id) { id.release(); }

 private:
  int64_t checksumSamplingRate_;
};

}  // namespace sorvel
