/*
 * Tracks requests through stubs that sit in two intrusive lists at once, one for their state and
 * one for kept payloads. Registering links a stub as active; finishing copies what is needed from
 * the request and moves the stub to a bounded list of finished ones. A stub points back to its
 * registry while its payload is counted there, so whichever of the two dies first has to undo that
 * link. Arrivals are counted in a ring of buckets that is brought up to date on access.
 */
#include "sorvel/server/RequestsRegistry.h"

#include <algorithm>
#include <mutex>
#include <set>

#include <fmt/format.h>

#include "sorvel/PluggableFunctions.h"
#include "tavrin/logging/Log.h"

namespace sorvel {

namespace pluggable {
// Initialized at compile time, so it can be used from other files' static initializers.
constinit decltype(getCurrentServerTick) getCurrentServerTick("getCurrentServerTick");
}  // namespace pluggable

namespace {

constexpr int kReserveBits = 12;  // of a root id, for its registry

// Ids of living registries: small ones, which are used again.
class RegistryIdPool {
 public:
  static RegistryIdPool& shared() {
    // Never deleted, so registries destroyed late in the process's exit can still give back their
    // ids.
    static auto* pool = new RegistryIdPool;
    return *pool;
  }

  uint32_t take() {
    std::lock_guard lock(mutex_);
    // Ids below next_ are either in use or in free_; the smallest free one goes first.
    if (!free_.empty()) return free_.extract(free_.begin()).value();
    const uint32_t id = next_++;
    TAVRIN_CHECK_LT(id, 1ull << kReserveBits);
    return id;
  }
  void giveBack(uint32_t id) {
    std::lock_guard lock(mutex_);
    free_.insert(id);
    // Takes free ids off the top. With next_ at 3 and 1 free, giving back 2 lowers next_ to 2 and
    // then, as 1 is now the highest, to 1.
    while (!free_.empty() && *free_.rbegin() + 1 >= next_) {
      --next_;
      free_.erase(std::prev(free_.end()));
    }
  }

 private:
  std::mutex mutex_;  // guards both
  std::set<uint32_t> free_;
  uint32_t next_ = 0;
};

tavrin::SocketAddress localAddressOf(const ActiveRequest& request) {
  const tavrin::SocketAddress* address = request.getConnectionContext().getLocalAddress();
  return address ? *address : tavrin::SocketAddress();
}

}  // namespace

// ---- RequestStub

RequestStub::~RequestStub() {
  if (registry_) registry_->dropPayload(*this);
}

tavrin::SocketAddress RequestStub::getLocalAddress() const {
  return request_ ? localAddressOf(*request_) : localAddress_;
}

// Copies come first, since the getters look at the request until its pointer is null. The method
// name is moved out, so the request loses it. What was held is released last.
void RequestStub::prepareAsFinished() {
  finishTime_ = std::chrono::steady_clock::now();
  methodName_ = std::move(request_->getMethodName());
  peerAddress_ = request_->getPeerAddress();
  localAddress_ = localAddressOf(*request_);
  request_ = nullptr;
  heldWhileActive_.reset();
}

// ---- RecentRequestBuckets

RecentRequestBuckets::Bucket& RecentRequestBuckets::current() {
  const uint64_t tick = pluggable::getCurrentServerTick();
  if (tick > lastTick_) {
    // After a long pause one round of the ring is enough: from tick 5 to 1000 it resets 512
    // buckets, not 995.
    const uint64_t passed = std::min<uint64_t>(tick - lastTick_, kBuckets);
    for (uint64_t i = 1; i <= passed; ++i) {
      // Nothing came or ended in the ticks passed over, so their active count is the present one.
      buckets_[(lastTick_ + i) % kBuckets] = {0, static_cast<int32_t>(activeCount_), 0};
    }
    lastTick_ = tick;
  }
  return buckets_[lastTick_ % kBuckets];
}

void RecentRequestBuckets::increment() {
  Bucket& bucket = current();
  ++bucket.arrivals;
  bucket.active = static_cast<int32_t>(++activeCount_);
}

void RecentRequestBuckets::decrement() {
  // The count is unsigned and would wrap around below zero.
  if (activeCount_ == 0) return;
  Bucket& bucket = current();
  bucket.active = static_cast<int32_t>(--activeCount_);
}

std::array<RecentRequestBuckets::Bucket, RecentRequestBuckets::kBuckets> RecentRequestBuckets::snapshot() {
  current();
  std::array<Bucket, kBuckets> result;
  // Walks back from the current bucket; adding kBuckets keeps the index from going below zero. At
  // tick 3, five steps back is bucket 510.
  for (size_t i = 0; i < kBuckets; ++i) result[i] = buckets_[(lastTick_ + kBuckets - i) % kBuckets];
  return result;
}

std::pair<int64_t, int64_t> RecentRequestBuckets::sumRecent(size_t buckets) {
  current();
  std::pair<int64_t, int64_t> sum{0, 0};
  for (size_t i = 1; i <= std::min(buckets, kBuckets); ++i) {
    const Bucket& bucket = buckets_[(lastTick_ + kBuckets - i) % kBuckets];
    sum.first += bucket.overloaded;
    sum.second += bucket.arrivals;
  }
  return sum;
}

// ---- RequestsRegistry

RequestsRegistry::RequestsRegistry(uint64_t payloadLimitPerRequest, uint64_t payloadLimit, uint16_t finishedLimit)
    : id_(RegistryIdPool::shared().take()),
      payloadLimitPerRequest_(payloadLimitPerRequest),
      payloadLimit_(payloadLimit),
      finishedLimit_(finishedLimit) {}

// Finished stubs go first, because dropping the last reference runs a destructor that still calls
// into this registry. For stubs that live on, the back pointer is cleared so that theirs won't.
RequestsRegistry::~RequestsRegistry() {
  while (!finished_.empty()) dropOldestFinished();
  RegistryIdPool::shared().giveBack(id_);
  // Others still hold these.
  while (RequestStub* stub = withPayload_.pop_front()) stub->registry_ = nullptr;
}

// Takes no reference: while a stub is active, its holder must keep it alive.
void RequestsRegistry::registerStub(RequestStub& stub) {
  if (stub.isCounted_) recentRequests_.increment();
  active_.push_back(stub);
  keepPayload(stub);
}

void RequestsRegistry::keepPayload(RequestStub& stub) {
  // A payload that is too big is given up alone. Otherwise the oldest make room: with a limit of
  // 100, 60 and 30 kept and 40 added, the 60 goes and 70 remain.
  if (stub.payload_.dataSize() > payloadLimitPerRequest_) {
    stub.payload_ = rocket::Payload();
    return;
  }
  stub.registry_ = this;
  withPayload_.push_back(stub);
  payloadBytes_ += stub.payload_.dataSize();
  while (payloadBytes_ > payloadLimit_) dropPayload(withPayload_.front());
}

void RequestsRegistry::dropPayload(RequestStub& stub) {
  // The size must be read before the payload is replaced below.
  payloadBytes_ -= stub.payload_.dataSize();
  // The cast picks one of the stub's two hooks; its place among active or finished stubs stays.
  static_cast<tavrin::detail::ListHook<detail::PayloadListTag>&>(stub).unlink();
  stub.registry_ = nullptr;
  stub.payload_ = rocket::Payload();
}

void RequestsRegistry::moveToFinished(RequestStub& stub) {
  if (stub.isCounted_) recentRequests_.decrement();
  // The stub then stays in the active list and goes on looking at its request.
  if (finishedLimit_ == 0) return;
  static_cast<tavrin::detail::ListHook<detail::StateListTag>&>(stub).unlink();
  // The finished list's own reference, given back when the stub is dropped as the oldest.
  stub.incRef();
  stub.prepareAsFinished();
  finished_.push_back(stub);
  if (++finishedCount_ > finishedLimit_) dropOldestFinished();
}

void RequestsRegistry::dropOldestFinished() {
  --finishedCount_;
  finished_.pop_front()->decRef();
}

uint64_t RequestsRegistry::makeRootId() {
  // The registry's id fills the top 12 bits and the lowest bit marks a registry's id. Shifting
  // left by 13 and back by 12 puts the counter between them and cuts off what would run into the
  // registry's bits. Registry 2 with counter 3 gives 0020000000000007 in hex.
  return uint64_t{id_} << (64 - kReserveBits) | nextLocalId_++ << (kReserveBits + 1) >> kReserveBits | 1;
}

std::string RequestsRegistry::formatRequestId(uint64_t id) { return fmt::format("{:016x}", id); }

}  // namespace sorvel
