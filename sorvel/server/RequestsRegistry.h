#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "sorvel/server/TConnectionContext.h"
#include "sorvel/transport/rocket/Types.h"
#include "tavrin/SocketAddress.h"
#include "tavrin/detail/IntrusiveList.h"

// What a server knows about its requests, for people who ask what it is doing.
namespace sorvel {

class RequestsRegistry;

// A request that is being served.
class ActiveRequest {
 public:
  virtual ~ActiveRequest() = default;
  virtual std::string& getMethodName() = 0;
  virtual const tavrin::SocketAddress& getPeerAddress() const = 0;
  virtual const server::TConnectionContext& getConnectionContext() const = 0;
};

namespace detail {
struct PayloadListTag;
struct StateListTag;
}  // namespace detail

// A registry's note about one request. It looks at the request while that is served, and keeps copies afterwards. Lives
// as long as somebody counts a reference; made with one.
class RequestStub final : public tavrin::detail::ListHook<detail::PayloadListTag>,
                          public tavrin::detail::ListHook<detail::StateListTag> {
 public:
  // The request must live until moveToFinished(), and as long as the stub where the registry keeps no finished ones.
  // `heldWhileActive` is let go then.
  RequestStub(ActiveRequest& request, rocket::Payload payload, bool isCounted,
              std::shared_ptr<void> heldWhileActive = nullptr)
      : request_(&request),
        heldWhileActive_(std::move(heldWhileActive)),
        payload_(std::move(payload)),
        isCounted_(isCounted) {}

  void incRef() { ++references_; }
  void decRef() {
    if (--references_ == 0) delete this;
  }

  const std::string& getMethodName() const { return request_ ? request_->getMethodName() : methodName_; }
  const tavrin::SocketAddress& getPeerAddress() const { return request_ ? request_->getPeerAddress() : peerAddress_; }
  tavrin::SocketAddress getLocalAddress() const;
  // Empty once it had to make room.
  const rocket::Payload& getPayload() const { return payload_; }
  std::chrono::steady_clock::time_point getFinishTime() const { return finishTime_; }

 private:
  friend class RequestsRegistry;
  ~RequestStub();
  void prepareAsFinished();

  ActiveRequest* request_;  // null once finished
  std::shared_ptr<void> heldWhileActive_;
  rocket::Payload payload_;
  RequestsRegistry* registry_ = nullptr;  // while that counts the payload
  int64_t references_ = 1;
  const bool isCounted_;

  std::string methodName_;
  tavrin::SocketAddress peerAddress_, localAddress_;
  std::chrono::steady_clock::time_point finishTime_;
};

// Requests by the ticks of the server's clock in which they came.
class RecentRequestBuckets {
 public:
  static constexpr size_t kBuckets = 512;
  struct Bucket {
    int32_t arrivals = 0;
    int32_t active = 0;
    int32_t overloaded = 0;
    friend bool operator==(const Bucket&, const Bucket&) = default;
  };

  void increment();
  void decrement();
  void incrementOverload() { ++current().overloaded; }
  uint64_t activeCount() const { return activeCount_; }

  // The current bucket first.
  std::array<Bucket, kBuckets> snapshot();
  // Overloaded and arrived requests in the buckets before the current one.
  std::pair<int64_t, int64_t> sumRecent(size_t buckets);

 private:
  Bucket& current();

  uint64_t lastTick_ = 0;
  std::array<Bucket, kBuckets> buckets_{};
  uint64_t activeCount_ = 0;
};

// A server's requests: those being served, the last finished ones, and payloads as far as there is room. For one thread
// at a time; stubs may outlive it.
class RequestsRegistry {
 public:
  using Stubs = tavrin::detail::IntrusiveList<RequestStub, detail::StateListTag>;

  // Limits in bytes. More than 4096 registries at a time end the process.
  RequestsRegistry(uint64_t payloadLimitPerRequest, uint64_t payloadLimit, uint16_t finishedLimit);
  RequestsRegistry(const RequestsRegistry&) = delete;
  RequestsRegistry& operator=(const RequestsRegistry&) = delete;
  ~RequestsRegistry();

  void registerStub(RequestStub& stub);
  // When its request is done, and still there.
  void moveToFinished(RequestStub& stub);

  Stubs& activeStubs() { return active_; }
  Stubs& finishedStubs() { return finished_; }  // the oldest first
  RecentRequestBuckets& recentRequests() { return recentRequests_; }

  // Unique in the process.
  uint64_t makeRootId();
  static bool isRegistryRootId(uint64_t id) { return id & 1; }
  static std::string formatRequestId(uint64_t id);

 private:
  friend class RequestStub;
  void keepPayload(RequestStub& stub);
  void dropPayload(RequestStub& stub);
  void dropOldestFinished();

  const uint32_t id_;
  uint64_t nextLocalId_ = 0;
  const uint64_t payloadLimitPerRequest_;
  const uint64_t payloadLimit_;
  uint64_t payloadBytes_ = 0;
  Stubs active_, finished_;
  tavrin::detail::IntrusiveList<RequestStub, detail::PayloadListTag> withPayload_;  // the oldest first
  uint32_t finishedCount_ = 0;
  const uint16_t finishedLimit_;
  RecentRequestBuckets recentRequests_;
};

}  // namespace sorvel
