/*
 * Tests a RequestsRegistry from outside: the root ids it hands out, the finished stubs and
 * payloads it keeps within its limits, and its counts per tick. Fake requests are wrapped in
 * reference-counted stubs, registered and moved to the finished ones, and then the registry's
 * lists are read. Time comes from the global `tick`, so a test that changes it sets it back to 0.
 */
#include "sorvel/server/RequestsRegistry.h"

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "sorvel/PluggableFunctions.h"

namespace sorvel {
namespace {

uint64_t tick = 0;
// Installed before the tests run, as namespace-level initialisers come first. The result is kept
// because the tick counts mean nothing with another clock.
const bool tickIsOurs = pluggable::getCurrentServerTick.install([] { return tick; });

struct Connection : server::TConnectionContext {
  const tavrin::SocketAddress* getLocalAddress() const override { return &local; }
  tavrin::SocketAddress local{"127.0.0.1", 6};
};
struct Request : ActiveRequest {
  explicit Request(std::string name) : name(std::move(name)) {}
  std::string& getMethodName() override { return name; }
  const tavrin::SocketAddress& getPeerAddress() const override { return peer; }
  const server::TConnectionContext& getConnectionContext() const override { return connection; }
  std::string name;
  tavrin::SocketAddress peer{"1.2.3.4", 5};
  Connection connection;
};

// Gives up the test's own reference rather than deleting, since the registry may go on holding a
// finished stub.
struct DropReference {
  void operator()(RequestStub* stub) const { stub->decRef(); }
};
using StubPtr = std::unique_ptr<RequestStub, DropReference>;
StubPtr makeStub(Request& request, size_t payloadSize = 0, bool isCounted = false) {
  auto payload = rocket::Payload::makeFromData(tavrin::IOBuf::copyBuffer(std::string(payloadSize, 'x')));
  return StubPtr(new RequestStub(request, std::move(payload), isCounted));
}
std::string namesOf(RequestsRegistry::Stubs& stubs) {
  std::string names;
  for (const RequestStub& stub : stubs) names += stub.getMethodName();
  return names;
}

TEST(RequestsRegistry, IdsAreUsedAgain) {
  auto make = [] { return std::make_unique<RequestsRegistry>(0, 0, 0); };
  std::vector<std::unique_ptr<RequestsRegistry>> registries;
  for (int i = 0; i < 4; ++i) registries.push_back(make());
  // The registry's own id sits in the top 12 bits, which leaves room for 4096 registries at a
  // time.
  auto idOf = [](auto& registry) { return registry->makeRootId() >> 52; };
  EXPECT_EQ(registries[0]->makeRootId(), 1u);
  EXPECT_EQ(registries[0]->makeRootId(), 3u);
  // Emptied first: plain assignment would build the new registry while the old one still held id
  // 1.
  registries[1] = nullptr;
  registries[1] = make();
  EXPECT_EQ(idOf(registries[1]), 1u);
  registries[2] = nullptr;
  registries[3] = nullptr;
  registries[2] = make();
  registries[3] = make();
  EXPECT_EQ(idOf(registries[2]), 2u);
  EXPECT_EQ(idOf(registries[3]), 3u);
  EXPECT_TRUE(RequestsRegistry::isRegistryRootId(registries[3]->makeRootId()));
  EXPECT_EQ(RequestsRegistry::formatRequestId(1), "0000000000000001");

  while (registries.size() < 4096) registries.push_back(make());
  // Id 4095 fills the top 12 bits as 0xFFF. The next registry would need 4096, and dies.
  EXPECT_EQ(registries.back()->makeRootId(), 0xFFF0000000000001);
  EXPECT_DEATH(make(), "id < 1ull << kReserveBits .4096 vs. 4096");
}

TEST(RequestsRegistry, KeepsTheLastFinishedRequests) {
  std::optional<RequestsRegistry> registry(std::in_place, 10, 100, 3);
  std::deque<Request> requests;
  for (const char* name : {"a", "b", "c", "d", "e"}) {
    requests.emplace_back(name);
    StubPtr stub = makeStub(requests.back());
    registry->registerStub(*stub);
    EXPECT_EQ(namesOf(registry->activeStubs()), name);
    registry->moveToFinished(*stub);
    // The request goes while its stub lives on, so the names and addresses checked below must come
    // from the stub's own copies.
    requests.pop_back();
  }
  EXPECT_EQ(namesOf(registry->activeStubs()), "");
  // Five finished against a limit of 3, so the oldest, a and b, are dropped.
  EXPECT_EQ(namesOf(registry->finishedStubs()), "cde");
  EXPECT_EQ(registry->finishedStubs().front().getPeerAddress(), tavrin::SocketAddress("1.2.3.4", 5));
  EXPECT_EQ(registry->finishedStubs().front().getLocalAddress(), tavrin::SocketAddress("127.0.0.1", 6));
}

TEST(RequestsRegistry, TheLargestLimitIsOneToo) {
  RequestsRegistry registry(0, 0, 65535);
  Request request("a");
  // Goes 5 past the limit. 65535 is the largest 16-bit value, so a count that wrapped would show
  // here.
  for (int i = 0; i < 65540; ++i) {
    StubPtr stub = makeStub(request);
    registry.registerStub(*stub);
    registry.moveToFinished(*stub);
  }
  EXPECT_EQ(registry.finishedStubs().size(), 65535u);
}

TEST(RequestsRegistry, KeepsPayloadsWhileThereIsRoom) {
  std::optional<RequestsRegistry> registry(std::in_place, 10, 25, 3);
  Request request("a");
  std::vector<StubPtr> stubs;
  auto sizes = [&] {
    std::vector<size_t> result;
    for (const StubPtr& stub : stubs) result.push_back(stub->getPayload().dataSize());
    return result;
  };
  for (size_t size : {10, 11, 8, 7}) {
    stubs.push_back(makeStub(request, size));
    registry->registerStub(*stubs.back());
  }
  // 11 is over the limit of 10 for one payload and is dropped at once. The others add up to 25,
  // which just fits.
  EXPECT_EQ(sizes(), (std::vector<size_t>{10, 0, 8, 7}));
  stubs.push_back(makeStub(request, 1));
  registry->registerStub(*stubs.back());
  // One more byte would make 26, so the oldest payload goes and 16 bytes remain.
  EXPECT_EQ(sizes(), (std::vector<size_t>{0, 0, 8, 7, 1}));
  stubs.pop_back();
  // The registry goes while stubs are still active; they must keep their payloads.
  registry.reset();
  EXPECT_EQ(sizes(), (std::vector<size_t>{0, 0, 8, 7}));
}

TEST(RequestsRegistry, CountsRequestsByTicks) {
  ASSERT_TRUE(tickIsOurs);
  using Bucket = RecentRequestBuckets::Bucket;
  tick = 0;
  RequestsRegistry registry(0, 0, 0);
  RecentRequestBuckets& recent = registry.recentRequests();
  Request request("a");
  StubPtr counted = makeStub(request, 0, true), other = makeStub(request);
  registry.registerStub(*counted);
  registry.registerStub(*other);
  recent.incrementOverload();
  EXPECT_EQ(recent.snapshot()[0], (Bucket{1, 1, 1}));
  // A span of 1 leaves out the tick that is still running.
  EXPECT_EQ(recent.sumRecent(1), std::pair(int64_t{0}, int64_t{0}));
  EXPECT_EQ(recent.sumRecent(600), std::pair(int64_t{1}, int64_t{1}));

  tick = 2;
  EXPECT_EQ(recent.snapshot()[0], (Bucket{0, 1, 0}));
  // The index is the age in ticks, so tick 0 is now in bucket 2. The active count, in the middle,
  // carries on into later ticks.
  EXPECT_EQ(recent.snapshot()[2], (Bucket{1, 1, 1}));
  EXPECT_EQ(recent.sumRecent(1), std::pair(int64_t{0}, int64_t{0}));
  EXPECT_EQ(recent.sumRecent(2), std::pair(int64_t{1}, int64_t{1}));
  tick = 1002;
  for (const Bucket& bucket : recent.snapshot()) EXPECT_EQ(bucket, (Bucket{0, 1, 0}));
  registry.moveToFinished(*counted);
  registry.moveToFinished(*other);
  EXPECT_EQ(recent.activeCount(), 0u);
  // Already at zero: it must stay there rather than wrap.
  recent.decrement();
  EXPECT_EQ(recent.activeCount(), 0u);
  tick = 0;
}

}  // namespace
}  // namespace sorvel
