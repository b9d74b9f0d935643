/*
 * Runs thousands of sinks over three threads to see that items, credits, endings and cancellation
 * may cross in any order. The test thread creates each Server and Producer and cancels about half
 * of the producers; the transport thread runs the servers; the other thread makes the items. Both
 * kinds of object count themselves in their constructors, before the transport can start them. A
 * round ends when serversAlive and producersRunning are back at zero, so a sink that never ends
 * shows up as a timeout.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <random>
#include <stdexcept>
#include <thread>
#include <vector>

#include "sorvel/async/ClientSinkBridge.h"
#include "tavrin/io/async/EventBase.h"
#include "tavrin/io/async/ScopedEventBaseThread.h"

namespace sorvel {
namespace {

using detail::ClientSinkBridge;
using Item = tavrin::Try<StreamPayload>;

std::atomic<int> serversAlive{0}, producersRunning{0};

// Takes items on its event base and ends the sink in some way; deletes itself then.
class Server final : SinkServerCallback {
 public:
  Server(tavrin::EventBase& base, SinkClientCallback* client, unsigned seed)
      : base_(base), client_(client), random_(seed), limit_(static_cast<int>(random_() % 8)) {
    ++serversAlive;
  }

  void start() {
    client_->onFirstResponse({}, &base_, this);
    goOn();
  }

 private:
  ~Server() { --serversAlive; }

  bool onSinkNext(StreamPayload&&) override {
    EXPECT_FALSE(ended_ || completed_);
    EXPECT_GE(--credits_, 0) << "more than was granted";
    // With limit_ 3 the third item asks for the end. More items may still arrive before that runs,
    // and finishing_ keeps them from queueing a second end.
    if (++taken_ >= limit_) finishSoon();
    return true;
  }
  void onSinkError(tavrin::exception_wrapper) override { end(); }
  bool onSinkComplete() override {
    completed_ = true;
    finishSoon();
    return true;
  }
  void resetClientCallback(SinkClientCallback&) override {}

  // Grants some credits as long as the sink runs.
  void goOn() {
    // Only the running goOn() queues the next one, so when the deletion starts here no other
    // goOn() is waiting.
    if (ended_) return deleteSoon();
    if (credits_ == 0) {
      // May draw 0, which sends an empty grant; credits_ then stays 0 and the next pass draws
      // again.
      const auto granted = static_cast<int>(random_() % 4);
      credits_ += granted;
      client_->onSinkRequestN(static_cast<uint64_t>(granted));
    }
    base_.queueLoopFunction([this] { goOn(); });
  }
  void finishSoon() {
    if (std::exchange(finishing_, true)) return;
    base_.queueLoopFunction([this] {
      // Cleared even if the sink has ended meanwhile, because deleteSoon() waits for this: the
      // queued function holds the object.
      finishing_ = false;
      if (ended_) return;
      end();
      if (random_() % 2) return client_->onFinalResponse({});
      client_->onFinalResponseError(tavrin::makeExceptionWrapper<std::runtime_error>("no"));
    });
  }
  void end() {
    EXPECT_FALSE(ended_);
    ended_ = true;
  }
  void deleteSoon() {
    if (finishing_) return base_.queueLoopFunction([this] { deleteSoon(); });
    delete this;
  }

  tavrin::EventBase& base_;
  SinkClientCallback* client_;
  // Stands before limit_, whose initializer draws from it.
  std::minstd_rand random_;
  const int limit_;
  int credits_ = 0, taken_ = 0;
  bool completed_ = false, finishing_ = false, ended_ = false;
};

ClientSinkBridge::Items items(int count) {
  for (int i = 0; i < count; ++i) co_yield Item(StreamPayload());
}

// Feeds its sink on another thread than the server's.
struct Producer final : RequestClientCallback {
  Producer(tavrin::EventBase& base, tavrin::CancelToken token, int count)
      : base(base), token(std::move(token)), count(count) {
    ++producersRunning;
  }
  void onResponse(ClientReceiveState&& state) noexcept override {
    // items() keeps its own copy of count and the completion function captures nothing, so the
    // coroutine may outlive this object.
    ClientSinkBridge::sink(state.extractSinkBridge(), items(count))
        .start(tavrin::Executor::KeepAlive(&base), std::move(token), [](tavrin::Try<Item>&&) { --producersRunning; });
    delete this;
  }
  void onResponseError(tavrin::exception_wrapper) noexcept override { ADD_FAILURE(); }
  tavrin::EventBase& base;
  tavrin::CancelToken token;
  int count;
};

TEST(ClientSinkRaceTest, ItemsAgainstCreditsEndingsAndCancellation) {
  constexpr int kRounds = 200, kAtOnce = 50;
  tavrin::ScopedEventBaseThread transport, other;
  tavrin::EventBase& base = *transport.getEventBase();
  const int64_t ownKeepAlives = base.keepAliveCount();
  std::minstd_rand random(1);

  for (int round = 0; round < kRounds; ++round) {
    std::vector<tavrin::CancelSource> sources(kAtOnce);
    std::vector<Server*> servers;
    for (tavrin::CancelSource& source : sources) {
      RequestClientCallbackHolder producer(
          new Producer(*other.getEventBase(), source.token(), static_cast<int>(random() % 8)));
      servers.push_back(new Server(base, ClientSinkBridge::create(std::move(producer)).release(), random()));
    }
    base.runInLoopThread([servers] {
      for (Server* server : servers) server->start();
    });
    for (tavrin::CancelSource& source : sources) {
      if (random() % 2) source.requestCancellation();
    }
    // Both counts matter, as either side can be gone before the other hears of the end. 10000
    // sleeps of 1 ms give a round at least ten seconds.
    for (int i = 0; serversAlive || producersRunning; ++i) {
      ASSERT_LT(i, 10000) << serversAlive << " servers and " << producersRunning << " producers are still there";
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  }
  // A bridge whose server side lives holds the event base.
  base.runInLoopThreadAndWait([&] { EXPECT_EQ(base.keepAliveCount(), ownKeepAlives); });
}

}  // namespace
}  // namespace sorvel
