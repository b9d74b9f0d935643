#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "sorvel/EventHandlerBase.h"
#include "sorvel/async/ContextStack.h"
#include "sorvel/async/RequestChannel.h"

namespace sorvel {

// Base of every generated client: its channel, and who watches its calls.
class GeneratedAsyncClient : public TClientBase {
 public:
  using Interceptors = ContextStack::Interceptors;
  // Without a list of its own, a client takes the interceptors given to runtime::init().
  using InterceptorOption = std::optional<Interceptors>;

  explicit GeneratedAsyncClient(std::shared_ptr<RequestChannel> channel, InterceptorOption interceptors = std::nullopt,
                                bool shouldAddGlobalHandlers = true);

  virtual std::string_view getServiceName() const = 0;

  RequestChannel* getChannel() const { return channel_.get(); }
  const std::shared_ptr<RequestChannel>& getChannelShared() const { return channel_; }
  // Null when there are none.
  const Interceptors& getInterceptors() const { return interceptors_; }

 protected:
  std::shared_ptr<RequestChannel> channel_;
  Interceptors interceptors_;
};

// A client of one interaction, which it terminates in the end.
class InteractionHandle : public GeneratedAsyncClient {
 public:
  // Begins an interaction. A channel that has none ends the process.
  InteractionHandle(std::shared_ptr<RequestChannel> channel, std::string_view name, Interceptors interceptors);
  // Takes over one that began already.
  InteractionHandle(std::shared_ptr<RequestChannel> channel, InteractionId&& id, Interceptors interceptors);
  InteractionHandle(InteractionHandle&&) = default;
  InteractionHandle& operator=(InteractionHandle&& other) noexcept;
  ~InteractionHandle() override { terminate(); }

  // Any thread. The second call does nothing.
  void terminate();
  // Makes a call part of the interaction.
  void setInteraction(RpcOptions& options) const { options.setInteractionId(interactionId_); }
  const InteractionId& getInteractionId() const { return interactionId_; }

 private:
  class Termination;

  InteractionId interactionId_;
};

}  // namespace sorvel
