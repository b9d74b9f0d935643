#include "CorvaneNative/MetricsSession.h"

#include <atomic>
#include <deque>
#include <mutex>
#include <utility>

#include "CorvaneRpc/CorvaneServiceClient.h"
#include "tavrin/ScopeGuard.h"
#include "tavrin/io/async/EventBase.h"
#include "tavrin/logging/Log.h"

using TraceStream = sorvel::Client<CorvaneRpc::CorvaneService>::TraceStream;
using SubscriptionPtr = std::unique_ptr<TraceStream::Subscription>;

namespace {

// What may wait for processMetrics(). Beyond it the trace ends, and a new one can begin once the old one's chunks are
// taken: without single chunks, later ones would lack the names that these brought.
constexpr size_t kMaxQueuedBytes = 32 << 20;

void cancel(SubscriptionPtr subscription) {
  if (!subscription) return;
  subscription->cancel();
  std::move(*subscription).detach();
}

}  // namespace

// The stream's callbacks find it only while the session or another of them holds it.
struct MetricsSession::State {
  void subscribe(tavrin::EventBase& base, TraceStream stream, const std::shared_ptr<State>& self);
  void receive(tavrin::Try<std::string>&& chunk);
  void end(const char* reason);

  std::mutex mutex;                  // guards what follows; `running` may be read without it
  std::atomic<bool> running = true;  // until the session stops
  bool receiving = true;             // until the stream ends
  SubscriptionPtr subscription;
  std::deque<std::string> chunks;
  size_t queuedBytes = 0;
};

void MetricsSession::State::subscribe(tavrin::EventBase& base, TraceStream stream, const std::shared_ptr<State>& self) {
  auto receive = [weak = std::weak_ptr(self)](tavrin::Try<std::string>&& chunk) {
    if (auto state = weak.lock()) state->receive(std::move(chunk));
  };
  auto started = std::make_unique<TraceStream::Subscription>(
      std::move(stream).subscribe(tavrin::Executor::KeepAlive(&base), std::move(receive)));
  {
    std::lock_guard lock(mutex);
    if (running) subscription.swap(started);
  }
  cancel(std::move(started));
}

void MetricsSession::State::receive(tavrin::Try<std::string>&& chunk) {
  if (!chunk.hasValue()) {
    return end(chunk.hasException() ? chunk.exception().describe().c_str() : "the device sends no more");
  }
  {
    std::lock_guard lock(mutex);
    if (!running || !receiving) return;
    if (queuedBytes + chunk->size() <= kMaxQueuedBytes) {
      queuedBytes += chunk->size();
      return chunks.push_back(std::move(*chunk));
    }
  }
  end("nobody takes the samples");
}

void MetricsSession::State::end(const char* reason) {
  SubscriptionPtr ended;
  {
    std::lock_guard lock(mutex);
    receiving = false;
    ended.swap(subscription);
  }
  cancel(std::move(ended));
  TAVRIN_LOG_EVERY_SECONDS(WARNING, 10) << "The device's trace ended: " << reason;
}

MetricsSession::MetricsSession(tavrin::EventBase& base, sorvel::Client<CorvaneRpc::CorvaneService>& client,
                               const std::string& traceConfig)
    : state_(std::make_shared<State>()) {
  client.semifutureSubscribeToTrace(traceConfig)
      .defer([weak = std::weak_ptr(state_), &base](tavrin::Try<TraceStream>&& stream) {
        // A stream that nobody subscribes to is cancelled.
        auto state = weak.lock();
        if (!state) return;
        if (!stream.hasValue()) return state->end(stream.exception().describe().c_str());
        state->subscribe(base, std::move(*stream), state);
      })
      .via(&base);
}

MetricsSession::~MetricsSession() { stop(); }

void MetricsSession::stop() {
  SubscriptionPtr ended;
  {
    std::lock_guard lock(state_->mutex);
    state_->running = false;
    state_->chunks.clear();
    ended.swap(state_->subscription);
  }
  cancel(std::move(ended));
}

bool MetricsSession::ended() const {
  std::lock_guard lock(state_->mutex);
  return !state_->running || (!state_->receiving && state_->chunks.empty());
}

void MetricsSession::processMetrics(int32_t spacingMilliseconds, const SampleCallback& callback) {
  if (std::exchange(processing_, true)) return;
  auto done = tavrin::makeGuard([this] { processing_ = false; });
  SampleCallback report = [&](int64_t time, const std::string& track, const std::string& process, double value) {
    if (state_->running) callback(time, track, process, value);
  };
  for (;;) {
    std::string chunk;
    {
      std::lock_guard lock(state_->mutex);
      if (state_->chunks.empty()) return;
      chunk = std::move(state_->chunks.front());
      state_->chunks.pop_front();
      state_->queuedBytes -= chunk.size();
    }
    decoder_.processTraceChunk(chunk, int64_t{1'000'000} * spacingMilliseconds, report);
  }
}
