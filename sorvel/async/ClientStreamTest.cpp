/*
 * Checks the client's end of a stream by calling the bridge as the transport would and recording
 * what comes out: received for the consumer, grants and cancels for the server. With the inline
 * executor of makeSubscription() elements reach the consumer inside the transport's call, while
 * credits and the consumer's cancel wait in the bridge until the loop runs. A test has to end its
 * stream and run the loop before Stream is destroyed, or the keep-alive check fails.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <vector>

#include "sorvel/async/ClientBufferedStream.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Element = tavrin::Try<std::string>;

constexpr size_t kLarge = size_t{400} << 20;

// "!" can't be decoded.
Element decode(tavrin::Try<StreamPayload>&& payload) {
  if (payload.hasException()) return Element(payload.exception());
  // Compared by length first, because toString() would copy 400 MiB.
  if (payload->payload->length() == kLarge) return Element("large");
  std::string text = payload->payload->toString();
  if (text == "!") return Element(tavrin::makeExceptionWrapper<std::runtime_error>("bad element"));
  return Element(text);
}

// A stream whose transport and consumer share this thread. Elements are handed over at once; credits when the event
// base runs.
struct Stream : StreamServerCallback {
  struct TakeClient : detail::ClientStreamBridge::FirstResponseCallback {
    explicit TakeClient(ClientStreamPtr& to) : client(to) {}
    void onFirstResponse(FirstResponsePayload&&, ClientStreamPtr c) override { client = std::move(c); }
    void onFirstResponseError(tavrin::exception_wrapper) override {}
    ClientStreamPtr& client;
  };

  explicit Stream(int32_t chunkSize) {
    options.chunkSize = chunkSize;
    transport = detail::ClientStreamBridge::create(std::make_unique<TakeClient>(client)).release();
    // Calls TakeClient at once, so client is set when the constructor returns.
    transport->onFirstResponse({}, &base, this);
  }
  ~Stream() override { EXPECT_EQ(base.keepAliveCount(), 0) << "the bridge is still there"; }

  bool onStreamRequestN(uint64_t n) override { return grants.push_back(n), true; }
  void onStreamCancel() override { ++cancels; }
  bool sendHeaders(HeadersPayload&&) override { return true; }
  void resetClientCallback(StreamClientCallback&) override {}

  StreamSubscription makeSubscription() {
    return ClientBufferedStream<std::string>(std::move(client), decode, options)
        .subscribe(tavrin::Executor::KeepAlive(tavrin::InlineExecutor::shared()), [this](Element&& element) {
          received.push_back(element.hasValue()       ? *element
                             : element.hasException() ? std::string(element.exception().describe())
                                                      : "end");
        });
  }
  void subscribe() { makeSubscription().detach(); }
  void next(std::string text) {
    transport->onStreamNext(StreamPayload(tavrin::IOBuf::copyBuffer(text), {}));
    runLoop();
  }
  void complete() {
    transport->onStreamComplete();
    runLoop();
  }
  // Ignores the keep-alive that a live bridge holds, so that the loop returns while the stream is
  // still open.
  void runLoop() { base.runLoopIgnoringKeepAlive(); }

  tavrin::EventBase base;
  BufferOptions options;
  // Not owned: the bridge may be gone once the stream has ended and the client's end is given up.
  StreamClientCallback* transport;
  ClientStreamPtr client;
  std::vector<uint64_t> grants;
  int cancels = 0;
  std::vector<std::string> received;
};

struct CreditCase {
  int32_t chunkSize;
  size_t elementSize;
  int elements;
  std::vector<uint64_t> grants;
};

TEST(ClientBufferedStreamTest, GrantsCreditsForHalfAWindowOrSixteenKilobytes) {
  // With 100 credits half a window is 50: 49 elements grant nothing, 100 grant 50 twice. Bytes can
  // come first: two elements of 7000 make 14000, below 16384, and the third makes 21000, which
  // grants 3. Half of 5 rounds up to 3, so 6 elements grant 3 twice. With a window of 0, one
  // credit is asked for before any element and one after each.
  const CreditCase cases[] = {
      {100, 10, 49, {}}, {100, 10, 100, {50, 50}}, {100, 7000, 2, {}},   {100, 7000, 3, {3}},  {100, 16384, 2, {1, 1}},
      {5, 1, 2, {}},     {5, 1, 6, {3, 3}},        {1, 1, 3, {1, 1, 1}}, {0, 1, 2, {1, 1, 1}},  // the first one at once
  };
  for (const CreditCase& c : cases) {
    SCOPED_TRACE(testing::Message() << c.chunkSize << " credits, elements of " << c.elementSize);
    Stream stream(c.chunkSize);
    stream.subscribe();
    // Lets the first credit of the window of 0 go out alone; otherwise it could be summed with the
    // next one into a grant of 2.
    stream.runLoop();
    for (int i = 0; i < c.elements; ++i) stream.next(std::string(c.elementSize, 'x'));
    EXPECT_EQ(stream.grants, c.grants);
    stream.complete();
  }
}

TEST(ClientBufferedStreamTest, HeadersAreNoElements) {
  // With a window of 1 a counted element would grant a credit at once, so empty grants show that
  // headers cost none. They carry no payload, so decode() must not get them either.
  Stream stream(1);
  stream.subscribe();
  HeadersPayload headers;
  headers.payload.otherMetadata.ensure().emplace("a", "b");
  stream.transport->onStreamHeaders(std::move(headers));
  stream.runLoop();
  EXPECT_THAT(stream.received, IsEmpty());
  EXPECT_THAT(stream.grants, IsEmpty());
  stream.complete();
}

TEST(ClientBufferedStreamTest, NothingFollowsTheEnd) {
  Stream completed(100);
  completed.next("a");  // before anybody listens
  completed.subscribe();
  completed.next("b");
  completed.complete();
  EXPECT_THAT(completed.received, ElementsAre("a", "b", "end"));
  EXPECT_EQ(completed.cancels, 0);

  Stream failed(100);
  failed.subscribe();
  failed.transport->onStreamError(tavrin::makeExceptionWrapper<std::runtime_error>("gone"));
  failed.runLoop();
  EXPECT_THAT(failed.received, ElementsAre("std::runtime_error: gone"));
  EXPECT_EQ(failed.cancels, 0);
}

TEST(ClientBufferedStreamTest, AFailedSubscriptionCancelsTheStream) {
  struct Refusing : tavrin::Executor {
    void add(tavrin::Function<void()>) override { throw std::runtime_error("no threads"); }
  } refusing;
  struct Uncopyable {
    Uncopyable() = default;
    Uncopyable(const Uncopyable&) { throw std::runtime_error("no memory"); }
    void operator()(Element&&) const {}
  };
  auto subscribe = [](Stream& stream, tavrin::Executor& executor, const auto& callback) {
    ClientBufferedStream<std::string>(std::move(stream.client), decode, stream.options)
        .subscribe(tavrin::Executor::KeepAlive(&executor), callback)
        .detach();
  };
  Stream first(100), second(100);
  // The first fails in the executor's add(), the second while the callback is copied. By then
  // client has been moved out of the Stream, so giving up that moved pointer has to cancel the
  // server.
  EXPECT_THROW(subscribe(first, refusing, [](Element&&) {}), std::runtime_error);
  EXPECT_THROW(subscribe(second, tavrin::InlineExecutor::shared(), Uncopyable()), std::runtime_error);
  for (Stream* stream : {&first, &second}) {
    stream->runLoop();
    EXPECT_EQ(stream->cancels, 1);
  }
}

// Otherwise the server would go on sending to nobody.
TEST(ClientBufferedStreamTest, AnElementThatCannotBeDecodedCancelsTheStream) {
  Stream stream(100);
  stream.subscribe();
  stream.next("a");
  stream.next("!");
  EXPECT_THAT(stream.received, ElementsAre("a", "std::runtime_error: bad element"));
  EXPECT_EQ(stream.cancels, 1);
}

// A few bytes become much memory, and what arrives in one pass of the loop is uncompressed before anybody gets it.
TEST(ClientBufferedStreamTest, EndsWhenTooMuchWaitsUncompressed) {
  auto add = [](Stream& stream, CompressionAlgorithm compression) {
    StreamPayload element(tavrin::IOBuf::create(kLarge), {});  // memory that nobody touches
    element.payload->extendData(kLarge);
    element.metadata.compression = compression;
    return stream.transport->onStreamNext(std::move(element));
  };
  Stream stream(100);
  // The waiting count goes to 400 MiB, ignores the element without compression, reaches 800, and
  // the third compressed element is refused at 1200.
  EXPECT_TRUE(add(stream, CompressionAlgorithm::ZSTD));
  EXPECT_TRUE(add(stream, CompressionAlgorithm::NONE));
  EXPECT_TRUE(add(stream, CompressionAlgorithm::ZSTD));
  EXPECT_FALSE(add(stream, CompressionAlgorithm::ZSTD));
  stream.runLoop();
  EXPECT_EQ(stream.cancels, 1);
  // Nobody listened until now; the three accepted elements still come before the error.
  stream.subscribe();
  EXPECT_THAT(stream.received, ElementsAre("large", "large", "large", testing::HasSubstr("uncompressed bytes wait")));

  Stream taken(100);
  taken.subscribe();
  // The inline consumer takes each element inside add(), so the waiting bytes fall back to 0 each
  // time and 1600 MiB in all can pass.
  for (int i = 0; i < 4; ++i) EXPECT_TRUE(add(taken, CompressionAlgorithm::ZSTD));
  taken.complete();
}

TEST(ClientBufferedStreamTest, CancelReachesTheServerOnce) {
  Stream unused(100);
  unused.client.reset();
  unused.runLoop();
  EXPECT_EQ(unused.cancels, 1);

  Stream subscribed(100);
  auto subscription = ClientBufferedStream<std::string>(std::move(subscribed.client), decode, subscribed.options)
                          .subscribe(tavrin::Executor::KeepAlive(&subscribed.base),
                                     [](Element&&) { ADD_FAILURE() << "called after cancel()"; });
  subscribed.transport->onStreamNext(StreamPayload(tavrin::IOBuf::copyBuffer("a"), {}));
  // The element is queued but the loop has not run, so the callback must not see it. The second
  // cancel() must add nothing.
  subscription.cancel();
  subscription.cancel();
  subscribed.runLoop();
  EXPECT_EQ(subscribed.cancels, 1);
  // Comes after the loop has run, because the consumer works on this thread's event base.
  std::move(subscription).join();
}

TEST(ClientStreamBridgeTest, CreditsGoOutAsOneSum) {
  Stream stream(100);
  stream.client->requestN(3);
  stream.client->requestN(4);
  stream.runLoop();
  EXPECT_THAT(stream.grants, ElementsAre(7));
  stream.client->requestN(5);
  // The stream ends before the loop runs, so the 5 credits are dropped, and so is the cancel from
  // reset() below.
  stream.complete();
  EXPECT_THAT(stream.grants, ElementsAre(7));
  stream.client.reset();
  EXPECT_EQ(stream.cancels, 0);
}

TEST(ClientBufferedStreamDeathTest, MisuseEndsTheProcess) {
  Stream stream(100);
  stream.options.memSize = 5;
  EXPECT_DEATH(stream.subscribe(), "bufferOptions_.memSize == 0 .5 vs. 0. MemoryBufferSize only supported by Async");
  stream.options.memSize = 0;
  EXPECT_DEATH(stream.makeSubscription(), "Subscription has to be joined/detached");
  // Each death happened in a child process, so the client is still here and has to be given up.
  stream.client.reset();
  stream.runLoop();
}

}  // namespace
}  // namespace sorvel
