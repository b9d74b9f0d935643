#include "sorvel/async/GeneratedAsyncClient.h"

#include "sorvel/RuntimeInit.h"

namespace sorvel {

GeneratedAsyncClient::GeneratedAsyncClient(std::shared_ptr<RequestChannel> channel, InterceptorOption interceptors,
                                           bool shouldAddGlobalHandlers)
    : TClientBase(shouldAddGlobalHandlers),
      channel_(std::move(channel)),
      interceptors_(interceptors ? std::move(*interceptors) : runtime::getClientInterceptors()) {}

InteractionHandle::InteractionHandle(std::shared_ptr<RequestChannel> channel, std::string_view name,
                                     Interceptors interceptors)
    : GeneratedAsyncClient(std::move(channel), std::move(interceptors)),
      interactionId_(channel_->createInteraction(std::string(name))) {}

InteractionHandle::InteractionHandle(std::shared_ptr<RequestChannel> channel, InteractionId&& id,
                                     Interceptors interceptors)
    : GeneratedAsyncClient(std::move(channel), std::move(interceptors)), interactionId_(std::move(id)) {}

InteractionHandle& InteractionHandle::operator=(InteractionHandle&& other) noexcept {
  if (this != &other) {
    terminate();
    GeneratedAsyncClient::operator=(std::move(other));
    interactionId_ = std::move(other.interactionId_);
  }
  return *this;
}

// Ends an interaction on its channel's loop. A loop that drops the task gives the id up.
class InteractionHandle::Termination {
 public:
  Termination(std::shared_ptr<RequestChannel> channel, InteractionId&& id)
      : channel_(std::move(channel)), id_(std::move(id)) {}
  Termination(Termination&&) noexcept = default;
  ~Termination() { id_.release(); }
  void operator()() { channel_->terminateInteraction(std::move(id_)); }

 private:
  std::shared_ptr<RequestChannel> channel_;
  InteractionId id_;
};

void InteractionHandle::terminate() {
  if (!channel_ || !interactionId_) return;
  channel_->addToLoop(Termination(channel_, std::move(interactionId_)));
}

}  // namespace sorvel
