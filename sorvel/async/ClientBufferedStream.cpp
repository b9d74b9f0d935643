/*
 * Passes a stream's elements on in order and grants the server new credits. The continuation moves
 * between waiting in the bridge and running as an executor task, and whoever holds it owns it.
 * Destroying it cancels a stream still running and fulfils the future that join() waits on.
 */
#include "sorvel/async/ClientBufferedStream.h"

namespace sorvel {

namespace {
constexpr uint64_t kBytesBetweenGrants = 16384;
}

StreamSubscription::~StreamSubscription() {
  if (bridge_) TAVRIN_LOG(FATAL) << "Subscription has to be joined/detached";
}

void StreamSubscription::join() && {
  // Cleared before the wait, because the destructor ends the process if a bridge is still held,
  // even when get() throws.
  bridge_.reset();
  std::move(ended_).get();
}

namespace detail {

StreamContinuation::StreamContinuation(tavrin::Executor::KeepAlive executor, std::shared_ptr<ClientStreamBridge> bridge,
                                       tavrin::Promise<tavrin::Unit> ended, int32_t chunkBufferSize)
    : executor_(std::move(executor)),
      bridge_(std::move(bridge)),
      ended_(std::move(ended)),
      chunkBufferSize_(chunkBufferSize),
      outstanding_(chunkBufferSize) {}

StreamContinuation::~StreamContinuation() {
  if (!bridge_->isCanceled()) bridge_->cancel();
  // The derived part, and the callback with it, is already destroyed here, so join() returns only
  // after that.
  ended_.setValue();
}

void StreamContinuation::schedule(std::unique_ptr<StreamContinuation> continuation) {
  // The task may be done, and the continuation gone, before add() returns.
  tavrin::Executor::KeepAlive executor = continuation->executor_;
  executor->add([self = std::move(continuation)]() mutable { processPayloads(std::move(self)); });
}

void StreamContinuation::processPayloads(std::unique_ptr<StreamContinuation> self) {
  ClientStreamBridge& bridge = *self->bridge_;
  ClientStreamBridge::ClientMessages messages;
  while (!bridge.isCanceled()) {
    if (messages.empty()) {
      // Once it waits, another thread may resume or delete it.
      StreamContinuation* waiting = self.release();
      // True: the bridge holds the raw pointer until consume() or canceled() takes it back. False:
      // messages are ready and ownership returns here.
      if (bridge.wait(waiting)) return;
      self.reset(waiting);
      messages = bridge.getMessages();
      continue;
    }

    const tavrin::Try<StreamPayload>& message = messages.front();
    if (message.hasValue()) {
      if (!message->payload) {
        self->warnOfHeaders();
        messages.popFront();
        continue;
      }
      // Must come before deliverFirst(), which drops the message.
      self->payloadBytes_ += message->payload->totalChainLength();
      bridge.taken(*message);
    } else if (!message.hasException()) {
      return self->deliverEnd();
    }
    if (!self->deliverFirst(messages)) return;
    self->countElement();
  }
}

void StreamContinuation::countElement() {
  --outstanding_;
  // With a buffer of 100, the 50th element leaves 50 credits and triggers a grant of 50; 16384
  // payload bytes trigger one sooner.
  if (outstanding_ > chunkBufferSize_ / 2 && payloadBytes_ < kBytesBetweenGrants) return;
  bridge_->requestN(chunkBufferSize_ - outstanding_);
  outstanding_ = chunkBufferSize_;
  payloadBytes_ = 0;
}

}  // namespace detail
}  // namespace sorvel
