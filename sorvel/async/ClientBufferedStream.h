#pragma once

#include <cstdint>
#include <memory>
#include <type_traits>
#include <utility>

#include "sorvel/async/ClientStreamBridge.h"
#include "tavrin/Executor.h"
#include "tavrin/Try.h"
#include "tavrin/fibers/FiberManager.h"
#include "tavrin/futures/Future.h"
#include "tavrin/logging/Log.h"

namespace sorvel {

// A running subscription to a stream. Must be detached or joined before it goes; otherwise the process ends.
class StreamSubscription {
 public:
  StreamSubscription(StreamSubscription&&) noexcept = default;
  ~StreamSubscription();

  // Any thread. No element is handed over after the one that may be under way. The element callback is destroyed on
  // this thread or on the executor's, so its destructor must not take a lock that is held here.
  void cancel() { bridge_->cancel(); }
  // Leaves the stream to itself.
  void detach() && { bridge_.reset(); }
  // Waits for the stream's end.
  void join() &&;

 private:
  template <typename>
  friend class ClientBufferedStream;
  StreamSubscription(std::shared_ptr<detail::ClientStreamBridge> bridge, tavrin::SemiFuture<tavrin::Unit> ended)
      : bridge_(std::move(bridge)), ended_(std::move(ended)) {}

  std::shared_ptr<detail::ClientStreamBridge> bridge_;
  tavrin::SemiFuture<tavrin::Unit> ended_;
};

namespace detail {

// Hands a stream's elements over on an executor, one after another, and keeps the server supplied with credits. It owns
// itself: while it waits through the bridge, otherwise through a task on the executor. When it goes, the stream is
// cancelled if it still runs.
class StreamContinuation : public ClientStreamConsumer {
 public:
  ~StreamContinuation() override;
  static void start(std::unique_ptr<StreamContinuation> continuation) { schedule(std::move(continuation)); }

 protected:
  StreamContinuation(tavrin::Executor::KeepAlive executor, std::shared_ptr<ClientStreamBridge> bridge,
                     tavrin::Promise<tavrin::Unit> ended, int32_t chunkBufferSize);

 private:
  // Decodes the first message and drops it before the element is handed over. False: the element was an error, or
  // became one.
  virtual bool deliverFirst(ClientStreamBridge::ClientMessages& messages) = 0;
  virtual void deliverEnd() = 0;
  virtual void warnOfHeaders() = 0;

  static void schedule(std::unique_ptr<StreamContinuation> continuation);
  static void processPayloads(std::unique_ptr<StreamContinuation> self);
  void consume() override { schedule(std::unique_ptr<StreamContinuation>(this)); }
  void canceled() override { delete this; }
  void countElement();

  tavrin::Executor::KeepAlive executor_;
  std::shared_ptr<ClientStreamBridge> bridge_;
  tavrin::Promise<tavrin::Unit> ended_;
  int32_t chunkBufferSize_;
  int32_t outstanding_;        // credits that the server still holds
  uint64_t payloadBytes_ = 0;  // since the last grant
};

}  // namespace detail

// The elements of a stream that a call returned. Destroyed without a subscription, it cancels the stream.
template <typename T>
class ClientBufferedStream {
 public:
  // Makes an element of a payload, and the exception to show of an exception. Must not throw.
  using Decode = tavrin::Try<T> (*)(tavrin::Try<StreamPayload>&&);
  using Subscription = StreamSubscription;

  ClientBufferedStream() = default;
  ClientBufferedStream(ClientStreamPtr bridge, Decode decode, const BufferOptions& options)
      : streamBridge_(std::move(bridge)), decode_(decode), bufferOptions_(options) {}

  explicit operator bool() const { return streamBridge_ != nullptr; }

  // The callback gets each element as a Try<T> on the executor, in order; an exception or an empty Try is the last one.
  // It must not throw: the stream is cancelled then, and on an event base the process ends.
  template <typename Callback>
  Subscription subscribe(tavrin::Executor::KeepAlive executor, Callback&& callback) && {
    TAVRIN_CHECK_EQ(bufferOptions_.memSize, 0) << "MemoryBufferSize only supported by AsyncGenerator subscription";
    if (bufferOptions_.chunkSize == 0) {
      // The request itself gave the server no credit.
      streamBridge_->requestN(1);
      bufferOptions_.chunkSize = 1;
    }
    std::shared_ptr<detail::ClientStreamBridge> bridge(std::move(streamBridge_));
    tavrin::Promise<tavrin::Unit> ended;
    auto end = ended.getSemiFuture();
    detail::StreamContinuation::start(std::make_unique<Continuation<std::decay_t<Callback>>>(
        std::move(executor), bridge, std::move(ended), bufferOptions_.chunkSize, decode_,
        std::forward<Callback>(callback)));
    // Last: once there is a subscription, nothing may throw.
    return Subscription(std::move(bridge), std::move(end));
  }

 private:
  template <typename Callback>
  class Continuation final : public detail::StreamContinuation {
   public:
    template <typename C>
    Continuation(tavrin::Executor::KeepAlive executor, std::shared_ptr<detail::ClientStreamBridge> bridge,
                 tavrin::Promise<tavrin::Unit> ended, int32_t chunkBufferSize, Decode decode, C&& callback)
        : StreamContinuation(std::move(executor), std::move(bridge), std::move(ended), chunkBufferSize),
          decode_(decode),
          callback_(std::forward<C>(callback)) {}

   private:
    bool deliverFirst(detail::ClientStreamBridge::ClientMessages& messages) override {
      // The server decides how deeply its records are nested: too deeply for a fiber's stack.
      tavrin::Try<T> element = tavrin::fibers::runInMainContext([&] { return decode_(std::move(messages.front())); });
      messages.popFront();
      bool failed = element.hasException();
      callback_(std::move(element));
      return !failed;
    }
    void deliverEnd() override { callback_(tavrin::Try<T>()); }
    void warnOfHeaders() override { ClientBufferedStream::warnOfHeaders(); }

    Decode decode_;
    Callback callback_;
  };

  // Once a second for each type of element.
  static void warnOfHeaders() { TAVRIN_LOG_EVERY_SECONDS(WARNING, 1) << "Dropping unhandled stream header frame"; }

  ClientStreamPtr streamBridge_;
  Decode decode_ = nullptr;
  BufferOptions bufferOptions_;
};

}  // namespace sorvel
