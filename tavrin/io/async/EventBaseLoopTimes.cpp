/*
 * Splits each measured pass of a loop into waiting and working time and feeds both to two smoothed
 * averages, one for load and one for the latency check. beginLoop() starts the clock, the first
 * bumpHandlingTime() of a pass marks where waiting ends, and endPass() computes the split, so a
 * bump must come between beginPass() and endPass().
 */
#include "tavrin/io/async/EventBaseLoopTimes.h"

#include <cmath>

#include "tavrin/logging/Log.h"
#include "tavrin/portability/Clock.h"

namespace tavrin {

using std::chrono::duration_cast;
using std::chrono::microseconds;
using std::chrono::milliseconds;

void SmoothLoopTime::setTimeInterval(microseconds interval) {
  expCoeff_ = -1.0 / static_cast<double>(interval.count());
  TAVRIN_VLOG(11) << "expCoeff_ " << expCoeff_ << " " << __PRETTY_FUNCTION__;
}

// Folds what is buffered before adding the new sample, so a long pass is not joined to earlier
// ones. At an interval of 2 s, four passes of 10000 us in total with 2000 us of work give a keep
// of about 0.995 and a mean of 500 us, which lifts a value of 0 to about 2.5.
void SmoothLoopTime::recordSample(microseconds total, microseconds busy) {
  if (bufferedTime_ + total > milliseconds(10) && bufferedCount_ > 0) {
    const double keep = std::exp(static_cast<double>(bufferedTime_.count()) * expCoeff_);
    const double mean = static_cast<double>(bufferedBusy_.count()) / static_cast<double>(bufferedCount_);
    value_ = keep * value_ + (1 - keep) * mean;
    bufferedTime_ = bufferedBusy_ = microseconds(0);
    bufferedCount_ = 0;
  }
  bufferedTime_ += total;
  bufferedBusy_ += busy;
  ++bufferedCount_;
}

double SmoothLoopTime::current() const {
  const double part = static_cast<double>(bufferedTime_.count()) * -expCoeff_;
  return value_ * (1 - part) + part * static_cast<double>(bufferedBusy_.count());
}

void EventBaseLoopTimes::beginLoop() {
  if (measure_) loopMark_ = idleStart_ = steadyNow();
}

void EventBaseLoopTimes::bumpHandlingTime() {
  if (!measure_) return;
  TAVRIN_VLOG(11) << "EventBase " << base_ << " " << __PRETTY_FUNCTION__ << " (loop) latest " << latestPass_ << " next "
                  << nextPass_;
  // Later bumps in the same pass stop here, so startWork_ keeps the time of the first.
  if (!nothingHandledYet()) return;
  latestPass_ = nextPass_;
  startWork_ = steadyNow();
  TAVRIN_VLOG(11) << "EventBase " << base_ << " (loop) startWork_ " << startWork_.time_since_epoch().count();
}

bool EventBaseLoopTimes::nothingHandledYet() const {
  TAVRIN_VLOG(11) << "latest " << latestPass_ << " next " << nextPass_;
  return latestPass_ != nextPass_;
}

void EventBaseLoopTimes::endPass(size_t notificationQueueSize) {
  if (!measure_) {
    TAVRIN_VLOG(11) << "EventBase " << base_ << " did not timeout";
    return;
  }
  const TimePoint now = steadyNow();
  const auto busy = duration_cast<microseconds>(now - startWork_);
  const auto idle = duration_cast<microseconds>(startWork_ - idleStart_);
  const auto total = busy + idle;
  average_.recordSample(total, busy);
  latency_.recordSample(total, busy);
  if (observer_ && ++observerCount_ >= observer_->sampleRate()) {
    observerCount_ = 0;
    observer_->loopSample(busy, idle);
  }
  TAVRIN_VLOG(11) << "EventBase " << base_ << " did not timeout  loop time guess: " << total.count()
                  << " idle time: " << idle.count() << " busy time: " << busy.count()
                  << " avgLoopTime: " << average_.current() << " maxLatencyLoopTime: " << latency_.current()
                  << " maxLatency_: " << maxLatency_.count() << "us notificationQueueSize: " << notificationQueueSize
                  << " nothingHandledYet(): " << nothingHandledYet();
  if (maxLatency_.count() > 0 && latencyCallback_) checkLatency(busy);
  // This time was taken before the observer and the latency callback ran, so their cost counts as
  // waiting in the next pass.
  idleStart_ = now;
  if (TAVRIN_VLOG_IS_ON(11)) {
    TAVRIN_VLOG(11) << "EventBase " << base_ << " loop time: " << duration_cast<milliseconds>(now - loopMark_).count();
    loopMark_ = now;
  }
}

void EventBaseLoopTimes::checkLatency(microseconds busy) {
  if (!dampenLatency_) {
    if (busy > maxLatency_) latencyCallback_();
    return;
  }
  if (latency_.current() <= static_cast<double>(maxLatency_.count())) return;
  latencyCallback_();
  // Touches only latency_, so the reported load stays undistorted. With a limit of 1000 us, a
  // value of 1050 falls to 945, while 2000 falls to 1800 and soon calls again.
  latency_.dampen();
}

void EventBaseLoopTimes::setLoadAvgMsec(milliseconds interval) {
  // Zero would make the decay coefficient infinite, and a negative interval would let old values
  // grow.
  if (interval.count() <= 0) {
    TAVRIN_LOG(ERROR) << "non-positive arg to setLoadAvgMsec()";
    return;
  }
  average_.setTimeInterval(interval);
  latency_.setTimeInterval(interval);
}

// Samples already buffered stay and are later folded into the new value.
void EventBaseLoopTimes::reset(double value) {
  average_.setValue(value);
  latency_.setValue(value);
}

void EventBaseLoopTimes::setMaxLatency(microseconds limit, Function<void()> callback, bool dampen) {
  maxLatency_ = limit;
  latencyCallback_ = std::move(callback);
  dampenLatency_ = dampen;
}

}  // namespace tavrin
