/*
 * Exercises the defaults of RequestChannel with small channels that implement no send, record what
 * they get, or throw. A Call supplies options and callbacks and collects the outcomes as text, one
 * entry per completion. Event bases are run by hand, so a test can look at the state between
 * queueing a send and making it. The last tests follow interactions from their creation to their
 * single termination.
 */
#include "sorvel/async/RequestChannel.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "sorvel/async/ClientStreamBridge.h"
#include "sorvel/async/GeneratedAsyncClient.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel {
namespace {

using testing::ElementsAre;

// Implements none of the sends.
class BareChannel : public RequestChannel {
 public:
  explicit BareChannel(tavrin::EventBase* base = nullptr) : base_(base) {}
  void setCloseCallback(CloseCallback*) override {}
  tavrin::EventBase* getEventBase() const override { return base_; }
  uint16_t getProtocolId() override { return kCompactProtocol; }
  template <typename Channel>
  static std::shared_ptr<Channel> make(tavrin::EventBase* base = nullptr) {
    // The deleter is the Destructor of DelayedDestruction in place of a plain delete, which rules
    // out make_shared.
    return std::shared_ptr<Channel>(new Channel(base), Destructor());
  }

 private:
  tavrin::EventBase* base_;
};

class ReferenceChannel : public BareChannel {
 public:
  using BareChannel::BareChannel;
  void sendRequestResponse(const RpcOptions& options, MethodMetadata&&, SerializedRequest&&,
                           std::shared_ptr<transport::THeader>, RequestClientCallbackHolder callback,
                           FrameworkMetadata) override {
    // Kept for comparing addresses only: for a queued send the options die with the task, which is
    // why the headers are copied beside it.
    seen = &options;
    headers = options.peekWriteHeaders();
    if (callback) callback.release()->onResponse(ClientReceiveState());
  }
  InteractionId registerInteraction(ViewOrOwnedString name, int64_t id) override {
    steps.push_back("begin " + name.str());
    return createInteractionId(id);
  }
  void terminateInteraction(InteractionId id) override {
    steps.push_back("end " + std::to_string(id.value()));
    // An id that is destroyed while it still holds its number ends the process, as the last test
    // shows, so it must be released here, after its value was read.
    releaseInteractionId(std::move(id));
  }
  const RpcOptions* seen = nullptr;
  StringMap headers;
  std::vector<std::string> steps;
};

// Throws while it still owns the callback holders, so only their destruction can complete the
// callbacks.
class ThrowingChannel : public BareChannel {
 public:
  using BareChannel::BareChannel;
  void sendRequestResponse(const RpcOptions&, MethodMetadata&&, SerializedRequest&&,
                           std::shared_ptr<transport::THeader>, RequestClientCallbackHolder,
                           FrameworkMetadata) override {
    throw std::runtime_error("no");
  }
  void sendRequestStream(const RpcOptions&, MethodMetadata&&, SerializedRequest&&, std::shared_ptr<transport::THeader>,
                         StreamClientCallbackHolder, FrameworkMetadata) override {
    throw std::runtime_error("no");
  }
};

// Writes to a vector outside itself, since it is deleted on completion. A callback completed twice
// would not pass for one entry.
class CountingCallback : public RequestClientCallback {
 public:
  explicit CountingCallback(std::vector<std::string>& outcomes) : outcomes_(outcomes) {}
  void onResponse(ClientReceiveState&&) noexcept override { complete("response"); }
  void onResponseError(tavrin::exception_wrapper error) noexcept override { complete(std::string(error.describe())); }

 private:
  void complete(std::string outcome) {
    outcomes_.push_back(std::move(outcome));
    delete this;
  }
  std::vector<std::string>& outcomes_;
};

// Callbacks refer to outcomes, so a Call must live until its queued sends have run.
struct Call {
  MethodMetadata::Data method{"method", 0, "Service", 0, ""};
  RpcOptions options;
  std::vector<std::string> outcomes;

  // A single header, by which a test can tell that these options arrived.
  Call() { options.setWriteHeader("a", "b"); }
  RequestClientCallbackHolder callback() { return RequestClientCallbackHolder(new CountingCallback(outcomes)); }
  void sendOnLoop(const std::shared_ptr<RequestChannel>& channel) {
    RequestChannel::sendRequestOnLoop<RequestKind::SINGLE_REQUEST_SINGLE_RESPONSE>(
        channel, options, MethodMetadata(&method), SerializedRequest(), nullptr, callback(), nullptr);
  }
  void streamOnLoop(const std::shared_ptr<RequestChannel>& channel) {
    RequestChannel::sendRequestOnLoop<RequestKind::SINGLE_REQUEST_STREAMING_RESPONSE>(
        channel, options, MethodMetadata(&method), SerializedRequest(), nullptr,
        detail::ClientStreamBridge::create(callback(), BufferOptions()), nullptr);
  }
};

// The channel has no base, so both sends fail before they return and no loop has to run.
TEST(RequestChannelTest, AKindThatIsNotImplementedFails) {
  auto channel = BareChannel::make<BareChannel>();
  Call call;
  call.sendOnLoop(channel);
  call.streamOnLoop(channel);
  const char* error = "std::logic_error: This channel doesn't support this kind of request";
  EXPECT_THAT(call.outcomes, ElementsAre(error, error));
}

TEST(RequestChannelTest, SendsOnItsLoopWithACopyOfTheOptions) {
  tavrin::EventBase base;
  // By default a base that nobody runs counts as the current thread's, and the send below would be
  // made at once instead of queued.
  base.enableStrictLoopThread();
  auto channel = BareChannel::make<ReferenceChannel>(&base);
  Call call;
  call.sendOnLoop(channel);
  // Replaces the options while the task waits. Had the task kept a reference, the header count
  // after the loop would be 0, not 1.
  call.options = RpcOptions();
  EXPECT_FALSE(channel->seen);
  // One reference is the test's, the other the task's.
  EXPECT_EQ(channel.use_count(), 2) << "nothing keeps the channel for the task";
  base.runLoop();
  EXPECT_EQ(channel->headers.size(), 1u);

  base.runInLoopThread([&] {
    call.sendOnLoop(channel);
    // Already on the loop, the send is finished when sendOnLoop() returns, and the channel saw the
    // caller's own object.
    EXPECT_EQ(channel->seen, &call.options) << "the options were copied";
  });
  base.runLoop();
  EXPECT_THAT(call.outcomes, ElementsAre("response", "response"));
}

TEST(RequestChannelTest, ASendThatThrowsCompletesItsCallbackOnce) {
  tavrin::EventBase base;
  base.enableStrictLoopThread();
  auto channel = BareChannel::make<ThrowingChannel>(&base);
  Call call;
  call.sendOnLoop(channel);
  call.streamOnLoop(channel);
  base.runLoop();
  // The text comes from the holder's deleter; the "no" that was thrown only reaches the log, and
  // runLoop() returns normally.
  const char* error = "std::logic_error: Request callback detached";
  EXPECT_THAT(call.outcomes, ElementsAre(error, error));
}

TEST(InteractionHandleTest, TerminatesItsInteractionOnce) {
  auto channel = BareChannel::make<ReferenceChannel>();
  struct Handle : InteractionHandle {
    using InteractionHandle::InteractionHandle;
    std::string_view getServiceName() const override { return "Service"; }
  };
  int64_t id;
  // Ids come from a counter of the whole process, so they are compared relative to the first. If A
  // got 5, B has 6 and C has 7. The lambda holds id by reference because it is set only later.
  auto end = [&id](int later) { return "end " + std::to_string(id + later); };
  {
    Handle first(channel, "A", nullptr);
    Handle second(channel, "B", nullptr);
    id = first.getInteractionId().value();
    RpcOptions options;
    second.setInteraction(options);
    EXPECT_EQ(options.getInteractionId(), id + 1);
    // Ends A, which first held until now, and hands B over. The emptied second must then add
    // nothing when the scope closes, so B ends once.
    first = std::move(second);
    EXPECT_THAT(channel->steps, ElementsAre("begin A", "begin B", end(0)));
  }
  EXPECT_THAT(channel->steps, ElementsAre("begin A", "begin B", end(0), end(1)));

  tavrin::EventBase base;
  base.enableStrictLoopThread();
  auto onLoop = BareChannel::make<ReferenceChannel>(&base);
  // The temporary is destroyed right after terminate() and must not end C again. Creation needs no
  // loop, so "begin C" is there at once while the end waits in the queue.
  Handle(onLoop, "C", nullptr).terminate();
  EXPECT_THAT(onLoop->steps, ElementsAre("begin C"));
  base.runLoop();
  EXPECT_THAT(onLoop->steps, ElementsAre("begin C", end(2)));
}

TEST(InteractionDeathTest, AChannelWithoutInteractionsEndsTheProcess) {
  auto channel = BareChannel::make<BareChannel>();
  EXPECT_DEATH(channel->createInteraction(std::string("A")), "This channel doesn't support interactions");
  auto other = BareChannel::make<ReferenceChannel>();
  // Here the creation succeeds, but the returned id is dropped without being terminated, and its
  // destructor stops the process.
  EXPECT_DEATH(other->createInteraction(std::string("A")), "id_ == 0 .* Interactions must always be terminated");
}

}  // namespace
}  // namespace sorvel
