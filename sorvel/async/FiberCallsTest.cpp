#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "sorvel/Exceptions.h"
#include "sorvel/async/CallCompletion.h"
#include "sorvel/async/RocketClientChannel.h"
#include "sorvel/async/RocketTestServer.h"
#include "tavrin/fibers/EventBaseLoopDriver.h"
#include "tavrin/fibers/FiberManager.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel {
namespace {

using rocket::TestServer;
using std::chrono::milliseconds;

// Fibers call over a real connection, which lives on the same thread.
struct FiberCallsTest : testing::Test {
  FiberCallsTest() {
    server.onRequest = [this](TestServer::Request&& request) {
      requests.push_back(std::move(request));
      if (onRequest) onRequest();
    };
  }
  ~FiberCallsTest() override { channel->closeNow(); }

  // What the call delivered, or how it failed.
  std::string call(const RpcOptions& options = {}) {
    ClientReceiveState state;
    ClientBatonCallback callback(state);
    channel->sendRequestResponse(options, MethodMetadata({"method", 0, "", 0, ""}),
                                 SerializedRequest{tavrin::IOBuf::copyBuffer("?")}, makeHeader(),
                                 RequestClientCallbackHolder(&callback), nullptr);
    callback.wait(&base);
    return textOf(state);
  }
  std::string callWithoutResponse() {
    ClientReceiveState state;
    ClientBatonCallback callback(state);
    channel->sendRequestNoResponse({}, MethodMetadata({"method", 0, "", 0, ""}),
                                   SerializedRequest{tavrin::IOBuf::copyBuffer("?")}, makeHeader(),
                                   RequestClientCallbackHolder(&callback), nullptr);
    callback.wait(&base);
    return textOf(state);
  }
  void answer(const TestServer::Request& request, std::string_view data) {
    ResponseRpcMetadata metadata;
    metadata.payloadMetadata.ensure().emplace<PayloadMetadata::Type::responseMetadata>();
    server.answer(request.id, metadata, data);
  }
  // Until all fibers are done.
  void run() {
    for (auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60); fibers.hasPendingWork();) {
      ASSERT_LT(std::chrono::steady_clock::now(), end);
      base.runLoopOnce(EVLOOP_NONBLOCK);
    }
  }

  static std::shared_ptr<transport::THeader> makeHeader() { return std::make_shared<transport::THeader>(); }
  static std::string textOf(const ClientReceiveState& state) {
    if (state.isException()) return state.exception().describe().toStdString();
    return state.hasResponseBuffer() ? state.responseBuffer()->toString() : "written";
  }

  tavrin::EventBase base;
  TestServer server{base};
  std::vector<TestServer::Request> requests;
  std::function<void()> onRequest;
  RocketClientChannel::Ptr channel = RocketClientChannel::newChannel(server.connect());
  tavrin::fibers::FiberManager fibers{std::make_shared<tavrin::fibers::EventBaseLoopDriver>(base)};
};

// The first call doesn't hold up the second, whose answer comes first.
TEST_F(FiberCallsTest, CallsOfOneThreadOverlap) {
  onRequest = [&] {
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
  fibers.add([&] { heard = callWithoutResponse(); });
  run();
  EXPECT_EQ(heard, "written");
}

TEST_F(FiberCallsTest, FailuresReachTheFiber) {
  std::string late, lost;
  fibers.add([&] {
    late = call(RpcOptions().setTimeout(milliseconds(20)));
    onRequest = [&] { server.disconnect(); };
    lost = call();
  });
  run();
  EXPECT_NE(late.find("TTransportException"), std::string::npos) << late;
  EXPECT_NE(lost.find("TTransportException"), std::string::npos) << lost;
}

}  // namespace
}  // namespace sorvel
