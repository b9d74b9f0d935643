/*
 * Makes calls over a connection to a test server and checks that a waiting fiber leaves its thread
 * to others and still gets its answer or failure. call() sends and waits, the server's callback
 * stores the request and lets the test decide when to answer, and textOf() turns the outcome into
 * the string compared. Server, channel and the fixture's fibers share one event base, which run()
 * turns until no fiber has work left.
 */
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "sorvel/Exceptions.h"
#include "sorvel/async/CallCompletion.h"
#include "sorvel/async/RocketClientChannel.h"
#include "sorvel/async/RocketTestServer.h"
#include "tavrin/fibers/EventBaseLoopDriver.h"
#include "tavrin/fibers/FiberManager.h"
#include "tavrin/fibers/ManualLoopDriver.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel {
namespace {

using rocket::TestServer;
using std::chrono::milliseconds;

// Fibers call over a real connection, which lives on the same thread.
struct FiberCallsTest : testing::Test {
  FiberCallsTest() {
    server.onRequest = [this](TestServer::Request&& request) {
      // Stored before the test's hook runs, so the hook finds the newest request at
      // requests.back().
      requests.push_back(std::move(request));
      if (onRequest) onRequest();
    };
  }
  // Closes the channel while the server and the event base, destroyed after this body, still
  // exist.
  ~FiberCallsTest() override { channel->closeNow(); }

  // What the call delivered, or how it failed.
  template <RequestKind kind = RequestKind::SINGLE_REQUEST_SINGLE_RESPONSE>
  std::string call(const RpcOptions& options = {}) {
    // Both live on the caller's stack and the channel gets a pointer to the callback, so this
    // frame must stay until the call is over.
    ClientReceiveState state;
    ClientBatonCallback callback(state);
    callback.sendAndWait(&base, [&] {
      RequestChannel::sendRequestOnLoop<kind>(
          channel, options, MethodMetadata({"method", 0, "", 0, ""}), SerializedRequest{tavrin::IOBuf::copyBuffer("?")},
          std::make_shared<transport::THeader>(), RequestClientCallbackHolder(&callback), nullptr);
    });
    return textOf(state);
  }
  void answer(const TestServer::Request& request, std::string_view data) {
    ResponseRpcMetadata metadata;
    metadata.payloadMetadata.ensure().emplace<PayloadMetadata::Type::responseMetadata>();
    server.answer(request.id, metadata, data);
  }
  // Until all fibers are done.
  void run() {
    // The loop is polled without blocking so that the 60 second limit is looked at between passes,
    // and a stuck fiber fails the test instead of hanging it.
    for (auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60); fibers.hasPendingWork();) {
      ASSERT_LT(std::chrono::steady_clock::now(), end);
      base.runLoopOnce(EVLOOP_NONBLOCK);
    }
  }

  static std::string textOf(const ClientReceiveState& state) {
    if (state.isException()) return state.exception().describe().toStdString();
    return state.hasResponseBuffer() ? state.responseBuffer()->toString() : "written";
  }

  // Declared first and so destroyed last, as the server, the channel and the fibers depend on it.
  tavrin::EventBase base;
  TestServer server{base};
  std::vector<TestServer::Request> requests;
  std::function<void()> onRequest;
  std::shared_ptr<RocketClientChannel> channel =
      RocketClientChannel::share(RocketClientChannel::newChannel(server.connect()));
  tavrin::fibers::FiberManager fibers{std::make_shared<tavrin::fibers::EventBaseLoopDriver>(base)};
};

// The first call doesn't hold up the second, whose answer comes first.
TEST_F(FiberCallsTest, CallsOfOneThreadOverlap) {
  onRequest = [&] {
    // Holds back the first answer until both requests are in. A first call that blocked the thread
    // would keep the second from being sent.
    if (requests.size() < 2) return;
    answer(requests[1], "second");
    answer(requests[0], "first");
  };
  std::vector<std::string> heard;
  for (int i = 0; i < 2; ++i) fibers.add([&] { heard.push_back(call()); });
  run();
  EXPECT_EQ(heard, (std::vector<std::string>{"second", "first"}));
}

TEST_F(FiberCallsTest, RequestWithoutResponseWaitsForItsWrite) {
  std::string heard;
  fibers.add([&] { heard = call<RequestKind::SINGLE_REQUEST_NO_RESPONSE>(); });
  run();
  EXPECT_EQ(heard, "written");
}

TEST_F(FiberCallsTest, FailuresReachTheFiber) {
  std::string late, lost;
  fibers.add([&] {
    // No hook is set yet, so nobody answers and the 20 milliseconds run out. The disconnect is
    // hooked up afterwards and hits the second call.
    late = call(RpcOptions().setTimeout(milliseconds(20)));
    onRequest = [&] { server.disconnect(); };
    lost = call();
  });
  run();
  EXPECT_NE(late.find("Timed out"), std::string::npos) << late;
  EXPECT_NE(lost.find("Channel got EOF"), std::string::npos) << lost;
}

// Whoever drives the loop, or nobody: the call completes, unless the caller would hold up its own answer.
TEST_F(FiberCallsTest, WhereverTheCallerRuns) {
  onRequest = [&] { answer(requests.back(), "heard"); };
  auto driver = std::make_shared<tavrin::fibers::ManualLoopDriver>();
  tavrin::fibers::FiberManager ownFibers(driver);
  std::string heard;
  auto callOnFiber = [&] {
    heard.clear();
    ownFibers.add([&] { heard = call(); });
    while (heard.empty()) driver->run();
    return heard;
  };
  // Nobody runs the loop yet, so the waiting call has to turn it itself.
  EXPECT_EQ(call(), "heard");
  EXPECT_EQ(callOnFiber(), "heard");
  std::thread loop([&] { base.loopForever(); });
  base.spinUntilRunning();
  EXPECT_EQ(call(), "heard");
  EXPECT_EQ(callOnFiber(), "heard");
  // On the loop's own thread and outside a fiber, waiting would stop the loop that has to bring
  // the answer.
  base.runInLoopThreadAndWait([&] { EXPECT_THROW(call(), std::logic_error); });
  base.terminateLoopSoon();
  loop.join();
}

// Reading over them takes more stack than a fiber has.
TEST_F(FiberCallsTest, DeeplyNestedRecordsInAnAnswer) {
  constexpr char kFieldWithStruct = '\x1c';
  onRequest = [&] {
    // Sent as a frame of its own, since answer() builds proper metadata. Each of the 4096 bytes
    // opens a struct inside the last and none is closed, so reading has to run out of input, not
    // out of stack.
    server.send(rocket::PayloadFrame(
        requests.back().id,
        rocket::Payload::makeFromMetadataAndData(tavrin::IOBuf::copyBuffer(std::string(4096, kFieldWithStruct)),
                                                 tavrin::IOBuf::copyBuffer("")),
        rocket::Flags(rocket::Flags::kNext | rocket::Flags::kComplete)));
  };
  std::string heard;
  fibers.add([&] { heard = call(); });
  run();
  EXPECT_EQ(heard, "std::out_of_range: underflow");
}

}  // namespace
}  // namespace sorvel
