#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "CorvaneNative/TraceDecoder.h"

namespace tavrin {
class EventBase;
}
namespace sorvel {
template <typename Service>
class Client;
}
namespace CorvaneRpc {
class CorvaneService;
}

// Has the device record a trace, and hands out the samples of its counters.
class MetricsSession {
 public:
  // Event base's thread, as the client. Throws when the request can't be written.
  MetricsSession(tavrin::EventBase& base, sorvel::Client<CorvaneRpc::CorvaneService>& client,
                 const std::string& traceConfig);
  MetricsSession(const MetricsSession&) = delete;
  MetricsSession& operator=(const MetricsSession&) = delete;
  // Any thread. Tells the device to stop.
  ~MetricsSession();

  // Any thread. From now on there are no samples, not even for a processMetrics() that is under way.
  void stop();
  // Any thread. No sample will come any more, for whatever reason.
  bool ended() const;

  // One thread, the same always. The callback may throw, as TraceDecoder tells. Called from it, this does nothing: the
  // call under way hands out everything.
  void processMetrics(int32_t spacingMilliseconds, const SampleCallback& callback);

 private:
  struct State;
  std::shared_ptr<State> state_;
  TraceDecoder decoder_;
  bool processing_ = false;
};
