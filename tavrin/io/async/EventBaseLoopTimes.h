#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "tavrin/Function.h"

namespace tavrin {

// An average that forgets with time. Samples are collected for 10 ms before they are folded in.
class SmoothLoopTime {
 public:
  explicit SmoothLoopTime(std::chrono::microseconds interval) { setTimeInterval(interval); }

  void setTimeInterval(std::chrono::microseconds interval);
  void recordSample(std::chrono::microseconds total, std::chrono::microseconds busy);
  // In microseconds.
  double current() const;
  void setValue(double value) { value_ = value; }
  // Gives a loop that was told of its latency time to recover.
  void dampen() { value_ *= 0.9; }

 private:
  double expCoeff_ = 0;
  double value_ = 0;
  std::chrono::microseconds bufferedTime_{0};
  std::chrono::microseconds bufferedBusy_{0};
  uint64_t bufferedCount_ = 0;
};

// Gets samples of an event base's passes.
class LoopTimeObserver {
 public:
  virtual ~LoopTimeObserver() = default;
  // One pass in so many is told.
  virtual uint32_t sampleRate() const = 0;
  virtual void loopSample(std::chrono::microseconds busy, std::chrono::microseconds idle) = 0;
};

// How long the passes of an event base work and wait. A pass works from its first handler, callback or function on.
class EventBaseLoopTimes {
 public:
  EventBaseLoopTimes(const void* base, bool measure) : base_(base), measure_(measure) {}

  void beginLoop();
  void beginPass() { ++nextPass_; }
  void bumpHandlingTime();
  bool nothingHandledYet() const;
  void endPass(size_t notificationQueueSize);
  uint64_t pass() const { return nextPass_; }

  void setLoadAvgMsec(std::chrono::milliseconds interval);
  void reset(double value);
  double averageBusyTime() const { return average_.current(); }
  // Calls when passes work longer than the limit: on average, or a single one when `dampen` is off. 0, or without a
  // function: never.
  void setMaxLatency(std::chrono::microseconds limit, Function<void()> callback, bool dampen);
  void setObserver(std::shared_ptr<LoopTimeObserver> observer) { observer_ = std::move(observer); }
  const std::shared_ptr<LoopTimeObserver>& observer() const { return observer_; }

 private:
  using TimePoint = std::chrono::steady_clock::time_point;
  void checkLatency(std::chrono::microseconds busy);

  const void* const base_;
  const bool measure_;
  TimePoint loopMark_;
  TimePoint idleStart_;
  TimePoint startWork_;
  uint64_t nextPass_ = static_cast<uint64_t>(-40);  // wraps early, so that everybody copes
  uint64_t latestPass_ = static_cast<uint64_t>(-40);
  SmoothLoopTime average_{std::chrono::seconds(2)};
  SmoothLoopTime latency_{average_};
  std::chrono::microseconds maxLatency_{0};
  bool dampenLatency_ = true;
  Function<void()> latencyCallback_;
  std::shared_ptr<LoopTimeObserver> observer_;
  uint32_t observerCount_ = 0;
};

}  // namespace tavrin
