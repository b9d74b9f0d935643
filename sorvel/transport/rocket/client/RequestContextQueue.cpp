/*
 * Moves request contexts through intrusive lists: scheduled_, then one list in writing_ for each
 * batch handed out, then written_ while something is still awaited. Request-responses are also in
 * a hash index by stream id, through which arriving frames find them. Every ending goes through
 * RequestContext::complete(), which takes the context out of its list and the index before it
 * wakes the waiter. Since that waiter may change the lists, the loops that end contexts pop the
 * front anew each time and keep no position.
 */
#include "sorvel/transport/rocket/client/RequestContextQueue.h"

#include <unordered_set>

#include <fmt/format.h>

#include "sorvel/Exceptions.h"
#include "tavrin/fibers/FiberManager.h"
#include "tavrin/io/IOBufQueue.h"
#include "tavrin/logging/Log.h"

namespace sorvel::rocket {

using sorvel::transport::TTransportException;
using tavrin::exception_wrapper;

namespace {

// Stream ids are odd: neighbours get neighbouring buckets.
size_t bucketOf(StreamId streamId, size_t buckets) { return streamId / 2 & (buckets - 1); }
// Must be a power of two, because bucketOf() masks with buckets - 1; growth keeps that by
// doubling. Ids 1 and 257 share bucket 0 of 128 and part at 256 buckets, where 257 / 2 = 128 is a
// bucket of its own.
constexpr size_t kFirstBuckets = 128;

bool startsRequest(FrameType type) {
  return type == FrameType::REQUEST_RESPONSE || type == FrameType::REQUEST_FNF || type == FrameType::REQUEST_STREAM ||
         type == FrameType::REQUEST_CHANNEL;
}

}  // namespace

// ---- RequestContext

RequestContext::WriteResult RequestContext::waitForWriteToComplete() {
  baton_.wait();
  return waitForWriteToCompleteResult();
}

RequestContext::WriteResult RequestContext::waitForWriteToCompleteResult() const {
  TAVRIN_CHECK(state_ == State::DONE) << fmt::format("Returned from Baton::wait() with unexpected state {} in {}",
                                                     static_cast<int>(state_), "waitForWriteToCompleteResult");
  // A frame that gets no answer leaves response_ empty when it was written, so only an exception
  // counts as failure here.
  if (response_.hasException()) return tavrin::makeUnexpected(response_.exception());
  return tavrin::Unit();
}

tavrin::Try<Payload> RequestContext::waitForResponse() {
  TAVRIN_CHECK(tavrin::fibers::onFiber());
  baton_.wait();
  return getResponse();
}

tavrin::Try<Payload> RequestContext::getResponse() {
  TAVRIN_CHECK(state_ == State::DONE) << fmt::format("Returned from Baton::wait() with unexpected state {} in {}",
                                                     static_cast<int>(state_), "getResponse");
  return std::move(response_);
}

// The first fragment becomes the response and later ones are appended to it. The context is done
// with the first frame that lacks the follows flag.
void RequestContext::addResponsePayload(PayloadFrame&& frame) {
  if (response_.hasValue()) {
    response_->append(std::move(frame.payload));
  } else {
    response_.emplace(std::move(frame.payload));
  }
  if (!frame.flags.follows()) answered();
}

void RequestContext::setErrorFromFrame(ErrorFrame&& frame) {
  response_.emplaceException(
      exception_wrapper(RocketException(frame.errorCode, std::move(frame.payload).takeBuffer())));
  answered();
}

// Completing also takes the context out of the batch that is still being written, so
// completeSentBatch() won't notify it a second time.
void RequestContext::answered() {
  // The answer proves the write, whose own outcome comes later.
  if (state_ == State::WRITING) notifyWriteSuccess();
  complete();
}

// May come while the frame is still being written, since the time runs from takeScheduledBatch().
// Fragments received so far are replaced by the error.
void RequestContext::timeoutExpired() noexcept {
  fail(exception_wrapper(TTransportException(TTransportException::TIMED_OUT, "")));
}

void RequestContext::fail(const exception_wrapper& error) {
  response_.emplaceException(error);
  complete();
}

void RequestContext::complete() {
  if (awaitsResponse()) {
    RequestContext** place = queue_.placeInIndex(streamId_);
    // Another context can hold the place if two were scheduled with the same id: addToIndex()
    // links only the first, and the second must not remove it.
    if (*place == this) {
      *place = nextInBucket_;
      --queue_.indexSize_;
    }
  }
  ListHook<RequestContext>::unlink();
  cancelTimeout();
  // The results can be read only in DONE, so this comes before the signal. The signal comes last
  // because the waiter may destroy the context.
  state_ = State::DONE;
  baton_.signal();
}

// ---- RequestContextQueue

RequestContextQueue::RequestContextQueue() : index_(kFirstBuckets) {}

void RequestContextQueue::scheduleRequest(RequestContext& context) {
  context.state_ = RequestContext::State::QUEUED;
  scheduled_.push_back(context);
  if (context.awaitsResponse()) addToIndex(context);
}

RequestContextQueue::Batch RequestContextQueue::takeScheduledBatch() {
  Batch batch;
  // No entry may be added to writing_ for an empty batch: each entry is matched with the outcome
  // of one socket write.
  if (scheduled_.empty()) return batch;
  List& writing = writing_.emplace_back();
  tavrin::IOBufQueue frames(tavrin::IOBufQueue::cacheChainLength());
  // A frame with files ends the batch. Of A, B with files and C, the first call takes A and B, and
  // C waits for the next.
  while (batch.fds.empty()) {
    RequestContext* context = scheduled_.pop_front();
    if (!context) break;
    context->state_ = RequestContext::State::WRITING;
    writing.push_back(*context);
    if (context->awaitsResponse() && context->responseTimeout_.count() > 0) {
      context->timer_->scheduleTimeout(context, context->responseTimeout_);
    }
    // Small frames are copied together: the socket sends fewer pieces.
    frames.append(std::move(context->bytes_), true);
    // With frames of 30 and 50 bytes the ends are 30 and 80, which failSentBatch() compares with
    // the bytes that got out.
    context->endInBatch_ = frames.chainLength();
    batch.fds = std::move(context->fds_);
  }
  batch.frames = frames.move();
  return batch;
}

RequestContextQueue::List RequestContextQueue::takeOldestBatch() {
  TAVRIN_CHECK(!writing_.empty()) << "empty queue";
  List batch = std::move(writing_.front());
  writing_.pop_front();
  return batch;
}

// A waiter may close the connection in the middle of the batch: the rest keeps its own outcome.
void RequestContextQueue::completeSentBatch() {
  List batch = takeOldestBatch();
  // Contexts that were answered or timed out during the write have left the list already.
  while (RequestContext* context = batch.pop_front()) {
    // From here on an answer no longer reports the write by itself, as it would in WRITING.
    context->state_ = RequestContext::State::WRITTEN;
    context->notifyWriteSuccess();
    if (context->awaitsResponse()) {
      keepWritten(*context);
    } else {
      context->complete();
    }
  }
}

void RequestContextQueue::failSentBatch(size_t bytesWritten, const tavrin::AsyncSocketException& exception) {
  exception_wrapper error(TTransportException(TTransportException::NOT_OPEN,
                                              fmt::format("Failed to write to remote endpoint. Wrote {} bytes. "
                                                          "AsyncSocketException: {}",
                                                          bytesWritten, exception.what())));
  List batch = takeOldestBatch();
  while (RequestContext* context = batch.pop_front()) {
    context->state_ = RequestContext::State::WRITTEN;
    // With ends 30 and 80 and 30 bytes written, the first frame counts as written and the second
    // fails. Written ones stay until an answer or the end of the connection, even those that
    // expect no answer.
    if (context->endInBatch_ > bytesWritten) {
      context->fail(error);
    } else {
      keepWritten(*context);
    }
  }
}

void RequestContextQueue::keepWritten(RequestContext& context) {
  // After failWrittenRequests() nobody empties written_ again, so a late context must fail here or
  // its waiter would never wake.
  if (closeReason_) {
    context.fail(closeReason_);
  } else {
    written_.push_back(context);
  }
}

void RequestContextQueue::failUnsent(List& contexts, const exception_wrapper& reason) {
  if (contexts.empty()) return;
  exception_wrapper error(TTransportException(
      TTransportException::NOT_OPEN,
      fmt::format("Dropping unsent request. Connection closed after: {}", std::string_view(reason.describe()))));
  while (RequestContext* context = contexts.pop_front()) context->fail(error);
}

// Works on scheduled_ itself, so whatever a waiter schedules meanwhile is dropped too.
void RequestContextQueue::failScheduledRequests(const exception_wrapper& reason) { failUnsent(scheduled_, reason); }

void RequestContextQueue::failUnsentRequests(const exception_wrapper& reason) {
  std::unordered_set<StreamId> unknownToServer;
  List all = std::move(scheduled_);
  List unsent;
  while (RequestContext* context = all.pop_front()) {
    // The order of the list matters: a request marks its stream, and later frames of that stream
    // go with it. Of REQUEST_N for 5, REQUEST_STREAM for 7 and CANCEL for 7, only the first stays
    // scheduled.
    if (startsRequest(context->frameType_)) unknownToServer.insert(context->streamId_);
    (unknownToServer.contains(context->streamId_) ? unsent : scheduled_).push_back(*context);
  }
  // Waiters run only now, when scheduled_ has its remaining frames back in their old order.
  failUnsent(unsent, reason);
}

void RequestContextQueue::failWrittenRequests(const exception_wrapper& reason) {
  // Set before any waiter runs, for keepWritten() to use on batches whose outcome is still to
  // come.
  closeReason_ = reason;
  while (RequestContext* context = written_.pop_front()) context->fail(reason);
}

// Returns the pointer that refers to the context, either the bucket itself or the nextInBucket_
// before it, so that callers can link and unlink through it. For an unknown id it is the null at
// the end of the chain.
RequestContext** RequestContextQueue::placeInIndex(StreamId streamId) {
  RequestContext** place = &index_[bucketOf(streamId, index_.size())];
  while (*place && (*place)->streamId_ != streamId) place = &(*place)->nextInBucket_;
  return place;
}

RequestContext* RequestContextQueue::findResponseContext(StreamId streamId) const {
  return *const_cast<RequestContextQueue*>(this)->placeInIndex(streamId);
}

void RequestContextQueue::addToIndex(RequestContext& context) {
  // Checked before adding: 128 buckets are doubled when 129 contexts are already linked.
  if (indexSize_ > index_.size()) {
    std::vector<RequestContext*> old(index_.size() * 2);
    old.swap(index_);
    for (RequestContext* moved : old) {
      while (moved) {
        // The moved context becomes the end of its new chain, so its old link must go first.
        RequestContext* next = std::exchange(moved->nextInBucket_, nullptr);
        *placeInIndex(moved->streamId_) = moved;
        moved = next;
      }
    }
  }
  // Looked up after the growth, which replaces the buckets that such a pointer leads into.
  RequestContext** place = placeInIndex(context.streamId_);
  if (*place) return;
  *place = &context;
  ++indexSize_;
}

}  // namespace sorvel::rocket
