/*
 * Runs many callbacks on one underlying timeout. Scheduling stamps a callback with its expiration,
 * files it in a bucket and, if needed, arms the timeout for the tick that must be looked at next.
 * When that fires, the due buckets are gathered in one list, their callbacks run one by one, and
 * the timeout is armed again. The cursor nextTick_ ties this together: filing measures distances
 * from it, and collecting moves it past the present.
 */
#include "tavrin/io/async/HHWheelTimer.h"

#include <algorithm>
#include <array>
#include <bit>
#include <limits>
#include <stdexcept>

#include "tavrin/Exceptions.h"
#include "tavrin/logging/Log.h"
#include "tavrin/portability/Clock.h"

// Time is counted in ticks since the wheel was made. A timer due within 256 ticks lies in the first wheel, in the
// bucket of its tick; later ones lie in a wheel whose buckets each span 256, 65,536 or 16,777,216 ticks. When the count
// reaches the start of such a span, its bucket is filed again and so comes down towards the first wheel.

namespace tavrin {

namespace {

using TimePoint = std::chrono::steady_clock::time_point;
using std::chrono::nanoseconds;

constexpr unsigned kWheelBits = 8;
constexpr unsigned kBuckets = 1 << kWheelBits;
constexpr unsigned kWheelCount = 4;
constexpr uint64_t kFarthest = std::numeric_limits<uint32_t>::max();
// A hundred years are about 3.15e18 nanoseconds, which fits a signed 64-bit count (9.22e18) and
// leaves room to add the present time.
constexpr std::chrono::hours kLongestDelay{24 * 365 * 100};

// Tick 70,000 has bucket 112 in wheel 0, 17 in wheel 1 and 1 in wheel 2.
unsigned bucketOf(uint64_t tick, unsigned wheel) { return (tick >> (kWheelBits * wheel)) % kBuckets; }

uint64_t nanosecondsOf(std::chrono::milliseconds duration) { return nanoseconds(duration).count(); }

std::chrono::milliseconds checkedInterval(std::chrono::milliseconds interval) {
  if (interval.count() <= 0) throw std::invalid_argument("HHWheelTimer: the tick interval must be positive");
  return interval;
}

}  // namespace

struct HHWheelTimer::Wheels {
  using List = detail::IntrusiveList<Callback, HHWheelTimerBase>;

  std::array<std::array<List, kBuckets>, kWheelCount> buckets;
  std::array<uint64_t, kBuckets / 64> busy{};  // the first wheel's buckets that hold callbacks
  List due;                                    // taken out to run

  void setBusy(unsigned bucket) { busy[bucket / 64] |= uint64_t{1} << bucket % 64; }
  void clearBusy(unsigned bucket) { busy[bucket / 64] &= ~(uint64_t{1} << bucket % 64); }
  // The first busy bucket from the given one on, or kBuckets.
  unsigned nextBusy(unsigned bucket) const {
    // The shift masks out buckets before the given one in its own word; later words are taken
    // whole. From bucket 70, the search skips the low 6 bits of word 1.
    uint64_t word = busy[bucket / 64] & (~uint64_t{0} << bucket % 64);
    for (unsigned index = bucket / 64;; word = busy[index]) {
      if (word != 0) return index * 64 + std::countr_zero(word);
      if (++index == busy.size()) return kBuckets;
    }
  }
};

namespace {

// A function that a wheel owns until it ran.
class Wrapper : public HHWheelTimer::Callback {
 public:
  explicit Wrapper(Function<void()> function) : function_(std::move(function)) {}

  void timeoutExpired() noexcept override {
    try {
      function_();
    } catch (...) {
      TAVRIN_LOG(ERROR) << "HHWheelTimerBase timeout callback threw unhandled "
                        << describeException(std::current_exception());
    }
    // The wheel unfiled this callback before calling it, so no list refers to it any more.
    delete this;
  }

 private:
  void timeoutDropped() noexcept override { delete this; }

  Function<void()> function_;
};

}  // namespace

HHWheelTimer::Callback::~Callback() { cancelTimeout(); }

void HHWheelTimer::Callback::cancelTimeout() {
  if (!wheel_) return;
  // Taken before unfile(), which sets wheel_ to null.
  HHWheelTimerBase& wheel = *wheel_;
  wheel.unfile(*this);
  wheel.stopWhenIdle();
}

std::chrono::milliseconds HHWheelTimer::Callback::timeRemaining() const {
  if (!wheel_) return {};
  return std::max(std::chrono::ceil<std::chrono::milliseconds>(expiration_ - steadyNow()),
                  std::chrono::milliseconds::zero());
}

// The interval is checked while interval_ is set, ahead of the division for reciprocal_, which
// zero would break. The reciprocal is rounded up, so a product with it is never too low.
HHWheelTimer::HHWheelTimerBase(TimeoutManager* manager, Duration interval, TimeoutKind kind, Duration defaultTimeout)
    : AsyncTimeout(manager, kind),
      interval_(checkedInterval(interval)),
      defaultTimeout_(defaultTimeout),
      reciprocal_(std::numeric_limits<uint64_t>::max() / nanosecondsOf(interval) + 1),
      startTime_(steadyNow()),
      wheels_(std::make_unique<Wheels>()) {}

HHWheelTimer::UniquePtr HHWheelTimer::newTimer(TimeoutManager* manager, Duration interval, TimeoutKind kind,
                                               Duration defaultTimeout) {
  return UniquePtr(new HHWheelTimerBase(manager, interval, kind, defaultTimeout));
}

HHWheelTimer::~HHWheelTimerBase() {
  // Destroying a dropped function may schedule another, so this repeats until a pass finds
  // nothing.
  while (dropAllTimeouts() > 0) {
  }
}

void HHWheelTimer::destroy() {
  cancelAllTimeouts();
  DelayedDestruction::destroy();
}

// Needs a time not before startTime_. With 10 ms ticks, 25 ms give 2.
uint64_t HHWheelTimer::ticksSinceStart(TimePoint time) const {
  const uint64_t elapsed = nanoseconds(time - startTime_).count();
  // The product is exact or one too high.
  const uint64_t ticks = static_cast<uint64_t>((static_cast<unsigned __int128>(elapsed) * reciprocal_) >> 64);
  return ticks - (ticks * nanosecondsOf(interval_) > elapsed);
}

// Rounded up: a tick is done once its time has come, so that no callback runs early.
uint64_t HHWheelTimer::dueTick(const Callback& callback) const {
  // With 10 ms ticks, a callback due at 25 ms gets tick 3, and one due at exactly 20 ms gets tick
  // 2. The subtraction stays at or after the start because an expiration lies at least 1 ns after
  // the time of scheduling.
  return ticksSinceStart(callback.expiration_ - nanoseconds(1)) + 1;
}

void HHWheelTimer::scheduleTimeout(Callback* callback, Duration delay) {
  if (callback->wheel_ == this) {
    // Unlike cancelTimeout(), this leaves the own timer armed even if the wheel is empty for a
    // moment, so moving a callback to a later time needs no new arming.
    unfile(*callback);
  } else {
    callback->cancelTimeout();
  }
  const TimePoint now = steadyNow();
  const bool idle = !running_ && !AsyncTimeout::isScheduled();
  // An idle wheel holds no callbacks, so the ticks that passed meanwhile can be skipped.
  if (idle) nextTick_ = ticksSinceStart(now) + 1;

  callback->requestContext_ = RequestContext::saveCurrent();
  callback->expiration_ =
      now + std::max<nanoseconds>(std::clamp<Duration>(delay, Duration::zero(), kLongestDelay), nanoseconds(1));
  callback->wheel_ = this;
  ++count_;
  const uint64_t wakeUp = file(*callback);
  // During a run, timeoutExpired() arms at its end. Otherwise only an earlier tick needs arming;
  // waking too early finds nothing due and arms again.
  if (!running_ && (idle || wakeUp < armedTick_)) armFor(wakeUp, now);
}

void HHWheelTimer::scheduleTimeoutFn(Function<void()> function, Duration delay) {
  scheduleTimeout(new Wrapper(std::move(function)), delay);
}

// Answers the tick at which the callback must be looked at next.
uint64_t HHWheelTimer::file(Callback& callback) {
  // Ticks before nextTick_ are done, so an overdue callback goes into the next one to be
  // collected.
  const uint64_t due = std::max(dueTick(callback), nextTick_);
  const uint64_t distance = due - nextTick_;
  if (distance < kBuckets) {
    callback.bucket_ = static_cast<int>(bucketOf(due, 0));
    wheels_->buckets[0][callback.bucket_].push_back(callback);
    wheels_->setBusy(callback.bucket_);
    return due;
  }
  callback.bucket_ = -1;
  // Picks the lowest wheel that spans the distance: 70,000 >> 16 is 1 and 70,000 >> 24 is 0, so
  // that distance goes to wheel 2.
  unsigned wheel = 1;
  while (wheel < kWheelCount - 1 && distance >> (kWheelBits * (wheel + 1)) != 0) ++wheel;
  // A callback farther off than the wheels reach waits in the farthest bucket. Its expiration is
  // kept, so it is filed by its real distance when it comes down.
  const uint64_t filed = nextTick_ + std::min(distance, kFarthest);
  wheels_->buckets[wheel][bucketOf(filed, wheel)].push_back(callback);
  // The start of the next span of 256, where outer buckets come down: 512 for nextTick_ 300.
  return (nextTick_ | (kBuckets - 1)) + 1;
}

void HHWheelTimer::unfile(Callback& callback) {
  callback.unlink();
  // A callback already taken out to run or to be cancelled keeps its bucket number, while new ones
  // may lie in that bucket. So the bit is cleared only when the bucket is empty.
  if (callback.bucket_ >= 0 && wheels_->buckets[0][callback.bucket_].empty()) wheels_->clearBusy(callback.bucket_);
  callback.wheel_ = nullptr;
  --count_;
}

void HHWheelTimer::stopWhenIdle() {
  if (count_ == 0) AsyncTimeout::cancelTimeout();
}

void HHWheelTimer::armFor(uint64_t tick, TimePoint now) {
  armedTick_ = tick;
  // Measured from the start and not from the last firing, so that rounding errors don't add up.
  const nanoseconds wait = startTime_ + static_cast<int64_t>(tick) * nanoseconds(interval_) - now;
  AsyncTimeout::scheduleTimeout(std::max(std::chrono::ceil<Duration>(wait), Duration::zero()), nullptr);
}

void HHWheelTimer::timeoutExpired() noexcept {
  DestroyGuard guard(this);
  running_ = true;
  collectDue(ticksSinceStart(steadyNow()));
  while (!wheels_->due.empty()) {
    Callback& callback = wheels_->due.front();
    // Unfiled before the call, so that the callback may schedule or destroy itself. The list's
    // front is read anew each time because a callback may remove others.
    unfile(callback);
    RequestContextScope scope(callback.requestContext_);
    callback.timeoutExpired();
  }
  running_ = false;
  if (count_ == 0) return;
  // At the start of a span, its bucket must come down first.
  const unsigned bucket = bucketOf(nextTick_, 0);
  // With nextTick_ 261 and bucket 9 busy, this arms for 265; with no busy bucket left, for 512.
  armFor(bucket == 0 ? nextTick_ : nextTick_ - bucket + wheels_->nextBusy(bucket), steadyNow());
}

void HHWheelTimer::collectDue(uint64_t now) {
  while (nextTick_ <= now) {
    const unsigned bucket = bucketOf(nextTick_, 0);
    if (bucket == 0) cascade();
    const unsigned busy = wheels_->nextBusy(bucket);
    // Jumps over empty buckets to the next busy one or to the end of the span, but not beyond now
    // + 1. At the end of a span the loop goes round again, so that cascade() can fill the first
    // wheel.
    nextTick_ = std::min(nextTick_ - bucket + busy, now + 1);
    if (busy == kBuckets || nextTick_ > now) continue;
    wheels_->due.splice(wheels_->buckets[0][busy]);
    wheels_->clearBusy(busy);
    ++nextTick_;
  }
}

void HHWheelTimer::cascade() {
  for (unsigned wheel = 1; wheel < kWheelCount; ++wheel) {
    const unsigned bucket = bucketOf(nextTick_, wheel);
    Wheels::List callbacks(std::move(wheels_->buckets[wheel][bucket]));
    while (Callback* callback = callbacks.pop_front()) file(*callback);
    // A wheel's next outer neighbour moves on only when this one has come round to bucket 0. At
    // tick 65,536, wheel 1 is at bucket 0 and wheel 2 at bucket 1, where it stops.
    if (bucket != 0) break;
  }
}

HHWheelTimer::Wheels::List HHWheelTimer::takeAll() {
  Wheels::List all;
  for (auto& wheel : wheels_->buckets) {
    for (Wheels::List& bucket : wheel) all.splice(bucket);
  }
  // A callback may end all timeouts in the middle of a run; those waiting in the due list belong
  // to them too.
  all.splice(wheels_->due);
  wheels_->busy = {};
  return all;
}

template <typename Tell>
size_t HHWheelTimer::endAll(Tell tell) {
  if (count_ == 0) return 0;
  DestroyGuard guard(this);
  // Callbacks may cancel others of this list, and schedule new ones in the wheel.
  Wheels::List pending = takeAll();
  size_t ended = 0;
  for (; !pending.empty(); ++ended) {
    Callback& callback = pending.front();
    // Unfiled first, because being told may delete the callback.
    unfile(callback);
    tell(callback);
  }
  stopWhenIdle();
  return ended;
}

size_t HHWheelTimer::cancelAllTimeouts() {
  return endAll([](Callback& callback) {
    RequestContextScope scope(callback.requestContext_);
    callback.timeoutCancelled();
  });
}

size_t HHWheelTimer::dropAllTimeouts() {
  return endAll([](Callback& callback) { callback.timeoutDropped(); });
}

}  // namespace tavrin
