/*
 * Drives RequestContextQueue with random steps and compares what waiters hear with a simple model.
 * Each step first writes down in expected_ which requests must end and how, then calls the queue,
 * whose waiters record the real outcome in heard_ during that call. The model keeps its own lists
 * of scheduled and writing ids and works out frame ends from the bytes of the batch. At the end
 * the connection is closed and no request may be left. A second test checks the index with many
 * stream ids.
 */
#include "sorvel/transport/rocket/client/RequestContextQueue.h"

#include <deque>
#include <map>
#include <random>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "sorvel/Exceptions.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel::rocket {
namespace {

using transport::TTransportException;

// Reduces an error to a short label that the model can predict.
std::string outcomeOf(const tavrin::exception_wrapper& error) {
  auto* exception = error.get<TTransportException>();
  // The server's error frames arrive as RocketException, which is no TTransportException.
  if (!exception) return "error frame";
  switch (exception->getType()) {
    case TTransportException::TIMED_OUT:
      return "timed out";
    case TTransportException::NOT_OPEN:
      // Unsent requests and failed writes share the type NOT_OPEN, so only the text tells them
      // apart.
      return std::string_view(exception->what()).starts_with("Dropping unsent request. Connection closed after: ")
                 ? "dropped"
                 : "not written";
    default:
      return "closed";
  }
}

// The queue against lists of what should be where: whatever happens to a request, its waiter hears of it once, at the
// right moment and with the right outcome.
class QueueModel {
 public:
  explicit QueueModel(unsigned seed) : random_(seed) {}

  void run() {
    // A failed ASSERT in a step leaves only that step's function, so the loop has to look for
    // failures itself.
    for (int step = 0; step < 400 && !testing::Test::HasFailure(); ++step) {
      expected_.clear();
      heard_.clear();
      switch (random_() % 8) {
        case 0:
        case 1:
          schedule();
          break;
        case 2:
          takeBatch();
          break;
        case 3:
          answer();
          break;
        case 4:
          timeOut();
          break;
        // Three of eight steps end a write and only one takes a batch, so writes don't pile up.
        default:
          if (!writing_.empty()) endWrite();
      }
      // The maps must match exactly: a waiter that stays silent shows as much as one that wakes
      // too early.
      ASSERT_EQ(heard_, expected_) << "step " << step;
    }
    close();
  }

 private:
  // Owned by requests_ and destroyed in heard(), that is, while the queue is still completing its
  // context.
  struct Request : tavrin::fibers::Baton::Waiter, WriteSuccessCallback {
    Request(QueueModel& model, StreamId id, bool answered, Payload payload)
        : model(model),
          id(id),
          answered(answered),
          timer(tavrin::HHWheelTimer::newTimer(&model.base_, std::chrono::milliseconds(10))),
          context(answered ? RequestContext(model.queue_, RequestResponseFrame(id, std::move(payload)), nullptr, this)
                           : RequestContext(model.queue_, RequestFnfFrame(id, std::move(payload)), nullptr, this)) {}
    void wake() override { model.heard(*this); }
    void onWriteSuccess() noexcept override { ++writes; }

    QueueModel& model;
    const StreamId id;
    // Whether the request is of the kind that gets an answer, not whether one has come.
    const bool answered;
    bool partial = false;
    bool inFailedBatch = false;
    int writes = 0;
    // Bytes of its batch up to the end of its frame, set when the batch is taken.
    size_t end = 0;
    tavrin::HHWheelTimer::UniquePtr timer;
    RequestContext context;
  };
  using Batch = std::vector<StreamId>;

  void schedule() {
    // Ids stay odd and start at 3, since nextId_ begins at 1 and is raised first.
    StreamId id = nextId_ += 2;
    Payload payload = Payload::makeFromData(tavrin::IOBuf::copyBuffer(std::string(random_() % 2000, 'x')));
    if (random_() % 10 == 0) payload.fds = tavrin::SocketFds({std::make_shared<tavrin::File>()});
    // Has to be read before the payload is moved into the request.
    bool cut = !payload.fds.empty();
    bool answered = random_() % 3 != 0;
    auto& request = requests_[id] = std::make_unique<Request>(*this, id, answered, std::move(payload));
    request->context.registerWaiter(*request);
    queue_.scheduleRequest(request->context);
    // An hour never passes here; timeOut() ends the wait instead. Setting it after scheduling is
    // early enough, because the timer starts when the batch is taken.
    request->context.setResponseTimeout(*request->timer, std::chrono::hours(1));
    scheduled_.push_back({id, cut});
  }

  void takeBatch() {
    auto batch = queue_.takeScheduledBatch();
    ASSERT_EQ(batch.frames == nullptr, scheduled_.empty());
    if (!batch.frames) return;
    Batch taken;
    bool cut = false;
    // The same rule as in the queue: take frames up to and including the first one with files.
    while (!scheduled_.empty() && !cut) {
      cut = scheduled_.front().second;
      taken.push_back(scheduled_.front().first);
      scheduled_.pop_front();
    }
    EXPECT_EQ(batch.fds.empty(), !cut);
    // The ends of the frames follow from their lengths.
    tavrin::io::Cursor cursor(batch.frames.get());
    for (StreamId id : taken) {
      // The size is read first, which moves the cursor past the length field; skipping that size
      // then leads to the end of the frame.
      cursor.skip(readFrameOrMetadataSize(cursor));
      requests_[id]->end = cursor.position();
    }
    EXPECT_TRUE(cursor.isAtEnd());
    writing_.push_back({std::move(taken), cursor.position()});
  }

  // Anything may be answered; frames that are not sent the client refuses itself.
  void answer() {
    Request* request = any();
    if (!request || !request->answered || isScheduled(request->id)) return;
    ASSERT_EQ(queue_.findResponseContext(request->id), &request->context);
    if (!request->partial && random_() % 4 == 0) {
      // Written down before the call, which runs the waiter and destroys the request.
      expected_[request->id] = "error frame";
      return request->context.setErrorFromFrame(ErrorFrame(request->id, RocketException(ErrorCode::REJECTED)));
    }
    bool follows = random_() % 2;
    // Each fragment has one byte of data, so an answer in two fragments has size 2.
    if (!follows) expected_[request->id] = request->partial ? "answer of 2" : "answer of 1";
    // No third fragment is sent: after a partial answer only the final one is let through.
    if (follows && request->partial) return;
    request->partial = true;
    request->context.addResponsePayload(PayloadFrame(request->id, Payload::makeFromData(tavrin::IOBuf::copyBuffer("1")),
                                                     Flags(Flags::kNext).with(Flags::kFollows, follows)));
  }

  void timeOut() {
    Request* request = any();
    if (!request || !request->answered || isScheduled(request->id)) return;
    expected_[request->id] = "timed out";
    // The timer is taken out of the request first, because the waiter destroys the request while
    // the timer is still at work. Cancelling all timeouts makes the pending one report as expired.
    auto timer = std::move(request->timer);
    timer->cancelAllTimeouts();
  }

  void endWrite() {
    auto [batch, size] = writing_.front();
    writing_.pop_front();
    // Half of the writes succeed. The others stop short of the full size, possibly after 0 bytes.
    size_t written = random_() % 2 ? size : random_() % size;
    for (StreamId id : batch) {
      auto found = requests_.find(id);
      // Answered or timed out while the batch was being written.
      if (found == requests_.end()) continue;
      found->second->inFailedBatch = written < size;
      // A frame of which even the last byte is missing counts as not written, whether it expects
      // an answer or not.
      if (found->second->end > written) {
        expected_[id] = "not written";
      } else if (!found->second->answered) {
        // After a failure the end of the connection decides.
        if (written == size) expected_[id] = "written";
      }
    }
    if (written == size) {
      queue_.completeSentBatch();
    } else {
      queue_.failSentBatch(written, {tavrin::AsyncSocketException::NETWORK_ERROR, "cut"});
    }
  }

  void close() {
    expected_.clear();
    heard_.clear();
    closing_ = true;
    for (auto [id, cut] : scheduled_) expected_[id] = "dropped";
    scheduled_.clear();
    tavrin::exception_wrapper reason(TTransportException(TTransportException::END_OF_FILE, "gone"));
    queue_.failScheduledRequests(reason);
    ASSERT_EQ(heard_, expected_);
    // The connection may end before or after the outcomes of its last batches arrive. In the first
    // case those batches must still fail or finish their requests.
    bool failsBefore = random_() % 2;
    if (failsBefore) queue_.failWrittenRequests(reason);
    while (!writing_.empty()) {
      writing_.pop_front();
      queue_.completeSentBatch();
    }
    if (!failsBefore) queue_.failWrittenRequests(reason);
    // Each request leaves the map when its waiter runs, so a remaining one was never told.
    EXPECT_TRUE(requests_.empty());
  }

  void heard(Request& request) {
    std::string outcome;
    if (request.answered) {
      auto response = request.context.getResponse();
      outcome = response.hasValue() ? "answer of " + std::to_string(response->metadataAndDataSize())
                                    : outcomeOf(response.exception());
      // The queue must have forgotten the id before it wakes the waiter.
      EXPECT_EQ(queue_.findResponseContext(request.id), nullptr);
    } else {
      auto written = request.context.waitForWriteToCompleteResult();
      outcome = written.hasValue() ? "written" : outcomeOf(written.error());
    }
    EXPECT_TRUE(heard_.emplace(request.id, outcome).second);
    bool sent = outcome == "written" || outcome.starts_with("answer");
    // A request whose write failed as a batch can still be answered, but is never told of a
    // successful write.
    EXPECT_GE(request.writes, sent && !request.inFailedBatch);
    // An answer during the write reports the write early, and the batch must not report it again.
    EXPECT_LE(request.writes, 1);
    // Destroys the context inside its own wake-up, which shows that the queue no longer touches it
    // afterwards.
    requests_.erase(request.id);
    // Waiters often go on with the next request.
    if (!closing_ && random_() % 3 == 0) schedule();
  }

  Request* any() {
    if (requests_.empty()) return nullptr;
    return std::next(requests_.begin(), random_() % requests_.size())->second.get();
  }
  bool isScheduled(StreamId id) const {
    return std::any_of(scheduled_.begin(), scheduled_.end(), [&](auto& entry) { return entry.first == id; });
  }

  std::mt19937 random_;
  tavrin::EventBase base_;
  RequestContextQueue queue_;
  bool closing_ = false;
  StreamId nextId_ = 1;
  std::deque<std::pair<StreamId, bool>> scheduled_;  // and whether it ends its batch
  std::deque<std::pair<Batch, size_t>> writing_;     // and its bytes
  // Declared after queue_ and base_ and so destroyed before them, as contexts refer to the queue
  // and timers to the base.
  std::map<StreamId, std::unique_ptr<Request>> requests_;
  std::map<StreamId, std::string> expected_;
  std::map<StreamId, std::string> heard_;
};

TEST(RequestContextQueue, EveryWaiterHearsOnceWhateverHappens) {
  for (unsigned seed = 0; seed < 300 && !HasFailure(); ++seed) {
    // The seed alone determines a run, so the one reported here is enough to repeat a failure.
    SCOPED_TRACE(seed);
    QueueModel(seed).run();
  }
}

TEST(RequestContextQueue, FindsAnyOfManyRequests) {
  RequestContextQueue queue;
  // A deque keeps its elements in place as it grows, which contexts linked into the queue need.
  std::deque<RequestContext> contexts;
  // A thousand odd ids, spread by an odd factor, make the index grow from 128 to 1024 buckets in
  // three steps.
  for (StreamId id = 1; id < 2000; id += 2) {
    queue.scheduleRequest(contexts.emplace_back(queue, RequestResponseFrame(id * 7919, Payload())));
  }
  // The odd ids 1, 3 and 1999 belong to positions 0, 1 and 999.
  for (StreamId id = 1; id < 2000; id += 2) EXPECT_EQ(queue.findResponseContext(id * 7919), &contexts[id / 2]);
  queue.failScheduledRequests(tavrin::exception_wrapper(std::runtime_error("end")));
  EXPECT_EQ(queue.findResponseContext(7919), nullptr);
}

}  // namespace
}  // namespace sorvel::rocket
