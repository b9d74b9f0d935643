#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "CorvaneNative/DeviceStream.h"
#include "CorvaneNative/TraceDecoder.h"
#include "CorvaneRpc/CorvaneServiceClient.h"

// Has the device record a trace, and hands out the samples of its counters. Event base's thread, but for the functions
// marked otherwise.
class MetricsSession {
 public:
  using TraceStream = DeviceStream<std::string>;

  // Throws when the request can't be written.
  MetricsSession(tavrin::EventBase& base, sorvel::Client<CorvaneRpc::CorvaneService>& client,
                 const std::string& traceConfig, TraceStream::EndReport reportEnd);
  MetricsSession(const MetricsSession&) = delete;
  MetricsSession& operator=(const MetricsSession&) = delete;

  // No sample will come any more, for whatever reason.
  bool ended() const;
  // Any thread. From now on there are no samples, not even for a processMetrics() that is under way.
  void stop();

  // One thread, the same always. Hands out what waits when it is called; what comes meanwhile is the next call's. The
  // callback may throw, as TraceDecoder tells. Called from it, this does nothing.
  void processMetrics(int32_t spacingMilliseconds, const SampleCallback& callback);

 private:
  void receive(std::string&& chunk);

  const TraceStream::EndReport reportEnd_;
  std::atomic<bool> running_ = true;  // until the session stops

  // The thread that processes.
  TraceDecoder decoder_;
  bool processing_ = false;

  mutable std::mutex mutex_;  // guards what follows
  std::deque<std::string> chunks_;
  size_t queuedBytes_ = 0;

  std::optional<TraceStream> stream_;  // until too much is queued
};
