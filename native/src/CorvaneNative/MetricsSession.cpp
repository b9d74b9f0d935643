#include "CorvaneNative/MetricsSession.h"

#include <utility>

#include "tavrin/ScopeGuard.h"

namespace {

// What may wait for processMetrics(), unless it is a single chunk. Beyond it the trace ends, and a new one can begin
// once the old one's chunks are taken: without single chunks, later ones would lack the names that these brought.
constexpr size_t kMaxQueuedBytes = 32 << 20;

}  // namespace

MetricsSession::MetricsSession(tavrin::EventBase& base, sorvel::Client<CorvaneRpc::CorvaneService>& client,
                               const std::string& traceConfig, TraceStream::EndReport reportEnd)
    : reportEnd_(std::move(reportEnd)) {
  stream_.emplace(
      base, client.semifutureSubscribeToTrace(traceConfig), [this](std::string&& chunk) { receive(std::move(chunk)); },
      reportEnd_);
}

void MetricsSession::receive(std::string&& chunk) {
  {
    std::lock_guard lock(mutex_);
    if (!running_) return;
    if (chunks_.empty() || queuedBytes_ + chunk.size() <= kMaxQueuedBytes) {
      queuedBytes_ += chunk.size();
      return chunks_.push_back(std::move(chunk));
    }
  }
  stream_.reset();
  reportEnd_("nobody takes the samples");
}

bool MetricsSession::ended() const {
  std::lock_guard lock(mutex_);
  return !running_ || ((!stream_ || stream_->ended()) && chunks_.empty());
}

void MetricsSession::stop() {
  std::lock_guard lock(mutex_);
  running_ = false;
  chunks_.clear();
}

void MetricsSession::processMetrics(int32_t spacingMilliseconds, const SampleCallback& callback) {
  if (std::exchange(processing_, true)) return;
  auto done = tavrin::makeGuard([this] { processing_ = false; });
  SampleCallback report = [&](int64_t time, const std::string& track, const std::string& process, double value) {
    if (running_) callback(time, track, process, value);
  };
  auto waiting = [this] {
    std::lock_guard lock(mutex_);
    return chunks_.size();
  };
  for (size_t left = waiting(); left > 0; --left) {
    std::string chunk;
    {
      std::lock_guard lock(mutex_);
      if (chunks_.empty()) return;
      chunk = std::move(chunks_.front());
      chunks_.pop_front();
      queuedBytes_ -= chunk.size();
    }
    decoder_.processTraceChunk(chunk, int64_t{1'000'000} * spacingMilliseconds, report);
  }
}
