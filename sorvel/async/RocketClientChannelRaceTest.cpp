/*
 * Lets several threads use and release one RocketClientChannel while its event base runs, ends or
 * is already gone, and expects every call to fail exactly once. Nobody answers, so a call ends
 * through onResponseError, which raises a shared atomic count. The first test races two owners
 * against the end of the loop thread; the second destroys the base, then closes the channel from
 * four threads. Latches let the threads start together, and counts are checked after the threads
 * are joined.
 */
#include <atomic>
#include <latch>
#include <optional>
#include <thread>

#include <gtest/gtest.h>

#include "sorvel/async/GeneratedAsyncClient.h"
#include "sorvel/async/RocketClientChannel.h"
#include "sorvel/transport/rocket/client/TestTransport.h"
#include "tavrin/io/async/ScopedEventBaseThread.h"

namespace sorvel {
namespace {

struct Closed : CloseCallback {
  void channelClosed() override {
    thread = std::this_thread::get_id();
    ++count;
  }
  std::thread::id thread;
  // A plain int will do: the callback is expected on the loop thread, and the test reads it after
  // that thread has ended.
  int count = 0;
};

// Owns itself: whichever callback comes deletes it, so it must be on the heap and must not be
// touched afterwards.
struct Call final : RequestClientCallback {
  explicit Call(std::atomic<int>& failures) : failures(failures) {}
  void onResponse(ClientReceiveState&&) noexcept override { delete this; }
  void onResponseError(tavrin::exception_wrapper) noexcept override {
    ++failures;
    delete this;
  }
  std::atomic<int>& failures;
};

struct Conversation : InteractionHandle {
  using InteractionHandle::InteractionHandle;
  std::string_view getServiceName() const override { return "Service"; }
};

void call(const std::shared_ptr<RequestChannel>& channel, const Conversation& conversation,
          std::atomic<int>& failures) {
  RpcOptions options;
  conversation.setInteraction(options);
  RequestChannel::sendRequestOnLoop<RequestKind::SINGLE_REQUEST_SINGLE_RESPONSE>(
      channel, options, MethodMetadata({"method", 0, "", 0, ""}), {tavrin::IOBuf::copyBuffer("x")},
      std::make_shared<transport::THeader>(), RequestClientCallbackHolder(new Call(failures)), nullptr);
}

// Two threads call through a channel and let it go, before its event base ends or meanwhile. Nobody answers.
TEST(RocketClientChannelRace, AnyThreadMayCallAndLetGoAtAnyTime) {
  for (int round = 0; round < 150; ++round) {
    std::optional<tavrin::ScopedEventBaseThread> loop(std::in_place);
    tavrin::EventBase* base = loop->getEventBase();
    Closed closed;
    std::thread::id loopThread;
    std::shared_ptr<RocketClientChannel> channel;
    base->runInLoopThreadAndWait([&] {
      loopThread = std::this_thread::get_id();
      channel = RocketClientChannel::share(
          RocketClientChannel::newChannel(tavrin::AsyncTransport::UniquePtr(new rocket::TestTransport(base))));
      channel->setCloseCallback(&closed);
    });

    std::atomic<int> failures = 0;
    // Round 3 makes no calls, round 4 calls before the latch, round 5 after it. Together with the
    // parity check below, six rounds cover every mix.
    const bool calls = round % 3 != 0, callsLate = round % 3 == 2;
    std::latch ready(2);
    auto own = [&](std::shared_ptr<RequestChannel> owned) {
      if (callsLate) ready.arrive_and_wait();
      if (calls) call(owned, Conversation(owned, "name", nullptr), failures);
      if (!callsLate) ready.arrive_and_wait();
    };
    // The second thread takes over the test's own reference, so from here on only the threads hold
    // the channel for the test.
    std::thread first(own, channel), second(own, std::move(channel));
    ready.wait();
    // Odd rounds end the loop while the threads may still be calling or letting go; in even rounds
    // it outlives them.
    if (round % 2) loop.reset();
    first.join();
    second.join();
    loop.reset();

    ASSERT_EQ(closed.count, 1);
    ASSERT_EQ(closed.thread, loopThread);
    ASSERT_EQ(failures, calls ? 2 : 0);
  }
}

TEST(RocketClientChannelRace, AnyThreadMayCloseWhenTheLoopIsGone) {
  for (int round = 0; round < 10; ++round) {
    std::atomic<int> failures = 0;
    std::shared_ptr<RocketClientChannel> channel;
    std::vector<Conversation> conversations[4];
    {
      tavrin::EventBase base;
      channel = RocketClientChannel::share(
          RocketClientChannel::newChannel(tavrin::AsyncTransport::UniquePtr(new rocket::TestTransport(&base))));
      for (int i = 0; i < 1000; ++i) {
        call(channel, conversations[i % 4].emplace_back(channel, "name", nullptr), failures);
      }
      while (base.notificationQueueSize() > 0) base.runLoopOnce(EVLOOP_NONBLOCK);
    }
    std::latch ready(4);
    std::vector<std::jthread> threads;
    for (auto& mine : conversations) {
      threads.emplace_back([&] {
        ready.arrive_and_wait();
        // Each thread empties a vector of its own, 250 conversations, so the threads share only
        // the channel.
        for (; !mine.empty(); mine.pop_back()) channel->closeNow();
      });
    }
    // Destroying a jthread joins it, so the count is final afterwards.
    threads.clear();
    ASSERT_EQ(failures, 1000);
  }
}

}  // namespace
}  // namespace sorvel
