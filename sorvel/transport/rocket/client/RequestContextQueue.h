#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <utility>
#include <vector>

#include "sorvel/transport/rocket/Types.h"
#include "sorvel/transport/rocket/framing/FrameSerializer.h"
#include "sorvel/transport/rocket/framing/Frames.h"
#include "tavrin/Expected.h"
#include "tavrin/Try.h"
#include "tavrin/detail/IntrusiveList.h"
#include "tavrin/fibers/Baton.h"
#include "tavrin/io/async/AsyncSocketException.h"
#include "tavrin/io/async/HHWheelTimer.h"

namespace sorvel::rocket {

class RequestContextQueue;

// Told when its request's frame has been written. It may close the client, but not end the request.
class WriteSuccessCallback {
 public:
  virtual ~WriteSuccessCallback() = default;
  virtual void onWriteSuccess() noexcept = 0;
};

// One frame on its way out and, for a request-response, its answer on the way back. It belongs to whoever waits for it,
// who keeps it until it is done: written, answered or failed. That happens once, and the waiter may destroy it then.
class RequestContext final : public tavrin::detail::ListHook<RequestContext>, private tavrin::HHWheelTimer::Callback {
 public:
  enum class State : uint8_t { CREATED = 1, QUEUED, WRITING, WRITTEN, DONE };
  using WriteResult = tavrin::Expected<tavrin::Unit, tavrin::exception_wrapper>;

  // `setup`, if any, goes out in front of the frame.
  template <typename Frame>
  RequestContext(RequestContextQueue& queue, Frame&& frame, std::unique_ptr<SetupFrame> setup = nullptr,
                 WriteSuccessCallback* callback = nullptr)
      : queue_(queue), streamId_(frame.streamId), frameType_(frame.frameType()), writeSuccessCallback_(callback) {
    if constexpr (requires { frame.payload.fds; }) fds_ = std::move(frame.payload.fds);
    if (!setup) {
      bytes_ = std::move(frame).serialize();
      return;
    }
    FrameSerializer serializer;
    std::move(*setup).writeInto(serializer);
    std::move(frame).writeInto(serializer);
    bytes_ = std::move(serializer).move();
  }

  State state() const { return state_; }
  // Before the frame is taken for writing. The time runs from then on; 0: no limit.
  void setResponseTimeout(tavrin::HHWheelTimer& timer, std::chrono::milliseconds timeout) {
    timer_ = &timer;
    responseTimeout_ = timeout;
  }

  // Waiting: through a waiter, or on a fiber, which is suspended.
  void registerWaiter(tavrin::fibers::Baton::Waiter& waiter) { baton_.registerWaiter(waiter); }
  WriteResult waitForWriteToComplete();
  tavrin::Try<Payload> waitForResponse();
  // Once it is done. The response is moved out.
  WriteResult waitForWriteToCompleteResult() const;
  tavrin::Try<Payload> getResponse();

  // The answer; it may come in fragments.
  bool hasPartialResponse() const { return response_.hasValue(); }
  size_t partialResponseSize() const { return response_.hasValue() ? response_->metadataAndDataSize() : 0; }
  void addResponsePayload(PayloadFrame&& frame);
  void setErrorFromFrame(ErrorFrame&& frame);

 private:
  friend class RequestContextQueue;

  bool awaitsResponse() const { return frameType_ == FrameType::REQUEST_RESPONSE; }
  void timeoutExpired() noexcept override;
  void answered();
  void fail(const tavrin::exception_wrapper& error);
  // The context may be gone afterwards.
  void complete();
  void notifyWriteSuccess() {
    if (writeSuccessCallback_) writeSuccessCallback_->onWriteSuccess();
  }

  RequestContextQueue& queue_;
  std::unique_ptr<tavrin::IOBuf> bytes_;
  tavrin::SocketFds fds_;
  size_t endInBatch_ = 0;  // bytes of its batch up to its own last one
  const StreamId streamId_;
  const FrameType frameType_;
  State state_ = State::CREATED;
  RequestContext* nextInBucket_ = nullptr;
  tavrin::fibers::Baton baton_;
  std::chrono::milliseconds responseTimeout_{0};
  tavrin::HHWheelTimer* timer_ = nullptr;
  tavrin::Try<Payload> response_;
  WriteSuccessCallback* const writeSuccessCallback_;
};

// Every frame that a connection has scheduled, is writing or awaits the answer of. Frames leave in batches, one socket
// write each, whose outcomes come back in the same order. Completing a context runs its waiter at once, which may
// schedule frames, end other requests or close the connection.
class RequestContextQueue {
 public:
  struct Batch {
    std::unique_ptr<tavrin::IOBuf> frames;  // null when there were none
    tavrin::SocketFds fds;                  // those of the last frame; it ends the batch
  };

  RequestContextQueue();

  void scheduleRequest(RequestContext& context);
  Batch takeScheduledBatch();
  // The outcome of the oldest batch. Calling them without one ends the process.
  void completeSentBatch();
  void failSentBatch(size_t bytesWritten, const tavrin::AsyncSocketException& exception);

  // Of a request that waits for its answer.
  RequestContext* findResponseContext(StreamId streamId) const;

  void failScheduledRequests(const tavrin::exception_wrapper& reason);
  // Only requests, and what was to follow them; frames of running streams stay scheduled.
  void failUnsentRequests(const tavrin::exception_wrapper& reason);
  // For the end of the connection: what a batch still in flight leaves written fails with the same reason.
  void failWrittenRequests(const tavrin::exception_wrapper& reason);

 private:
  friend class RequestContext;
  using List = tavrin::detail::IntrusiveList<RequestContext, RequestContext>;

  static void failUnsent(List& contexts, const tavrin::exception_wrapper& reason);
  List takeOldestBatch();
  void keepWritten(RequestContext& context);
  // Where the context is linked, or would be.
  RequestContext** placeInIndex(StreamId streamId);
  void addToIndex(RequestContext& context);

  List scheduled_;
  std::deque<List> writing_;
  List written_;
  tavrin::exception_wrapper closeReason_;
  std::vector<RequestContext*> index_;  // buckets of those awaiting an answer, by stream id
  size_t indexSize_ = 0;
};

}  // namespace sorvel::rocket
