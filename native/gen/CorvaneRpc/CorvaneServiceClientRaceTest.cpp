#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "CorvaneRpc/CorvaneServiceClient.h"
#include "CorvaneRpc/FakeChannel.h"
#include "tavrin/io/async/ScopedEventBaseThread.h"

namespace sorvel {
namespace {

TEST(ClientRaceTest, AnyThreadMayCallAndDropWhatItGets) {
  constexpr int kThreads = 4, kRounds = 200;
  StreamServer server;
  tavrin::ScopedEventBaseThread loop;
  auto channel = FakeChannel::create(loop.getEventBase(), server);
  channel->answersLater = true;
  {
    Client<CorvaneRpc::CorvaneService> client(channel);
    std::vector<std::thread> threads;
    for (int t = 0; t < kThreads; ++t) {
      threads.emplace_back([&] {
        for (int i = 0; i < kRounds; ++i) {
          // The options are gone before the loop sends the request.
          auto answered = client.semifutureHeartbeat(RpcOptions().setWriteHeader("round", std::to_string(i)));
          auto dropped = client.semifutureHeartbeat();
          EXPECT_TRUE(client.semifutureSubscribeToTrace("a").get());
          std::move(answered).get();
        }
      });
    }
    for (std::thread& thread : threads) thread.join();
  }

  loop.getEventBase()->runInLoopThreadAndWait([&] {
    EXPECT_EQ(channel->requests.size(), size_t{3 * kThreads * kRounds});
    int withHeaders = 0;
    for (const auto& request : channel->requests) withHeaders += request.headers.contains("round");
    EXPECT_EQ(withHeaders, kThreads * kRounds);
  });
}

}  // namespace
}  // namespace sorvel
