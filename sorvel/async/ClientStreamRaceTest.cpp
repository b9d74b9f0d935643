/*
 * Races the delivery of streams against cancellation, detachment and destruction, 100000 times in
 * batches of 50. A Server sends numbered elements from the transport's event base, Handover passes
 * the client's end to the test thread, and that thread subscribes a Consumer on one of two event
 * bases or destroys the stream unused. The callbacks check the order and the silence after the
 * end; the counts of servers, consumers and payloads, which must fall to zero after the last
 * batch, show whether anything was left alive.
 */
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <random>
#include <stdexcept>
#include <thread>

#include "sorvel/async/ClientBufferedStream.h"
#include "tavrin/io/async/EventBase.h"
#include "tavrin/io/async/ScopedEventBaseThread.h"

namespace sorvel {
namespace {

using Element = tavrin::Try<int>;

// Counts what lives, so that the test can see that nothing is left over.
template <typename Tag>
class Counted {
 public:
  Counted() { ++alive; }
  // Declaring the copy constructor suppresses the implicit move, so objects made by moving are
  // counted here too.
  Counted(const Counted&) { ++alive; }
  ~Counted() { --alive; }
  static inline std::atomic<int> alive{0};
};

std::atomic<int> payloadsAlive{0};

std::unique_ptr<tavrin::IOBuf> makePayload(int number) {
  ++payloadsAlive;
  // The number is the buffer's own memory and goes with it, so an element dropped undecoded is
  // counted down as well.
  auto* value = new int(number);
  return tavrin::IOBuf::adoptBuffer(value, sizeof(int), 0, sizeof(int), [](void* buffer, void*) {
    delete static_cast<int*>(buffer);
    --payloadsAlive;
  });
}

// Takes a value or an exception; an empty Try has no payload to read.
Element decode(tavrin::Try<StreamPayload>&& payload) {
  if (payload.hasException()) return Element(payload.exception());
  return Element(*reinterpret_cast<const int*>(payload->payload->data()));
}

enum class Ending { Complete, Error, Never };

// A server's side of one stream, on the event base. Sends what it has credits for, a few elements at a time, then ends
// the stream.
class Server final : public StreamServerCallback, Counted<Server> {
 public:
  using Counted<Server>::alive;

  Server(tavrin::EventBase& base, StreamClientCallback* client, uint32_t seed, int32_t credits, Ending ending)
      : base_(base), client_(client), random_(seed), credits_(credits), elements_(random_() % 12), ending_(ending) {}

  void start() {
    client_->onFirstResponse({}, &base_, this);
    schedule();
  }

 private:
  bool onStreamRequestN(uint64_t n) override {
    EXPECT_FALSE(ended_) << "credits after the end";
    EXPECT_GT(n, 0u);
    credits_ += static_cast<int64_t>(n);
    schedule();
    return true;
  }
  void onStreamCancel() override {
    // Deletion is left to send(), so that the object outlives the bridge's call into it.
    EXPECT_FALSE(ended_) << "cancelled after the end";
    ended_ = true;
    schedule();
  }
  bool sendHeaders(HeadersPayload&&) override { return true; }
  void resetClientCallback(StreamClientCallback&) override {}

  void schedule() {
    // At most one run is queued at a time, on which the deletion in send() relies.
    if (std::exchange(scheduled_, true)) return;
    base_.runInLoopThread([this] {
      scheduled_ = false;
      send();
    });
  }
  void send() {
    // With a burst of 3, 2 credits and 5 elements left, two elements go out and the rest wait for
    // onStreamRequestN().
    for (uint32_t burst = random_() % 4 + 1; burst > 0 && !ended_ && credits_ > 0 && sent_ < elements_; --burst) {
      --credits_;
      client_->onStreamNext(StreamPayload(makePayload(sent_++), {}));
    }
    // The end costs no credit, so a server with nothing left to send ends even at 0.
    if (!ended_ && sent_ == elements_ && ending_ != Ending::Never) {
      ended_ = true;
      ending_ == Ending::Complete ? client_->onStreamComplete()
                                  : client_->onStreamError(tavrin::makeExceptionWrapper<std::runtime_error>("error"));
    }
    if (ended_) {
      // A run that is still queued holds this object, so that run does the deleting instead.
      if (!scheduled_) delete this;
    } else if (credits_ > 0 && sent_ < elements_) {
      schedule();
    }
  }

  tavrin::EventBase& base_;
  StreamClientCallback* client_;
  // Stands before elements_, whose initializer draws from it.
  std::minstd_rand random_;
  int64_t credits_;
  int elements_;
  Ending ending_;
  int sent_ = 0;
  bool ended_ = false;
  bool scheduled_ = false;
};

// Gives the client's end to the thread that waits for it.
struct Handover : detail::ClientStreamBridge::FirstResponseCallback {
  explicit Handover(std::atomic<detail::ClientStreamBridge*>& to) : slot(to) {}
  // Runs on the transport's thread. release() hands the reference over as a raw pointer, which the
  // test thread wraps again.
  void onFirstResponse(FirstResponsePayload&&, ClientStreamPtr client) override { slot = client.release(); }
  void onFirstResponseError(tavrin::exception_wrapper) override { ADD_FAILURE(); }
  std::atomic<detail::ClientStreamBridge*>& slot;
};

// The element callback: the elements come in order, and nothing after the last call.
class Consumer : Counted<Consumer> {
 public:
  using Counted<Consumer>::alive;

  void operator()(Element&& element) {
    EXPECT_FALSE(ended_) << "called after the end";
    if (element.hasValue()) {
      EXPECT_EQ(*element, next_++);
    } else {
      ended_ = true;
    }
  }

 private:
  int next_ = 0;
  bool ended_ = false;
};

void pauseAtMost(uint32_t steps, std::minstd_rand& random) {
  // volatile keeps the compiler from removing the loop.
  for (volatile uint32_t pause = random() % steps; pause > 0;) pause = pause - 1;
}

// Starts some streams at once, so that the loops stay busy, then does something to each from here.
TEST(ClientStreamRaceTest, DeliveryAgainstCancelDetachAndDestruction) {
  constexpr int kRounds = 100000, kAtOnce = 50;
  struct Round {
    std::atomic<detail::ClientStreamBridge*> client{nullptr};
    BufferOptions options;
    bool cancels;
    Server* server;
  };
  tavrin::ScopedEventBaseThread transport, other;
  tavrin::EventBase& base = *transport.getEventBase();
  const int64_t ownKeepAlives = base.keepAliveCount();
  std::minstd_rand random(1);

  for (int started = 0; started < kRounds; started += kAtOnce) {
    std::array<Round, kAtOnce> rounds;
    for (Round& round : rounds) {
      round.options.chunkSize = static_cast<int32_t>(random() % 5);
      round.cancels = random() % 4 != 0;
      // Never is drawn only for rounds that cancel; otherwise the server would wait for ever and
      // the counts would stay above zero.
      auto ending = static_cast<Ending>(random() % (round.cancels ? 3 : 2));
      auto* bridge = detail::ClientStreamBridge::create(std::make_unique<Handover>(round.client)).release();
      // The client counts on chunkSize credits being there from the start; with 0 it has to ask
      // for the first one.
      round.server = new Server(base, bridge, random(), round.options.chunkSize, ending);
    }
    // Captures rounds by reference: the waits below keep the array alive until each start() has
    // filled its slot.
    base.runInLoopThread([&rounds] {
      for (Round& round : rounds) round.server->start();
    });

    for (Round& round : rounds) {
      detail::ClientStreamBridge* client;
      while (!(client = round.client)) std::this_thread::yield();
      ClientBufferedStream<int> stream(ClientStreamPtr(client), decode, round.options);
      pauseAtMost(100, random);
      if (round.cancels && random() % 8 == 0) continue;  // destroys the stream

      auto& executor = random() % 2 ? transport : other;
      auto subscription = std::move(stream).subscribe(tavrin::Executor::KeepAlive(executor.getEventBase()), Consumer());
      pauseAtMost(1000, random);
      if (round.cancels) subscription.cancel();
      // A subscription has to be joined or detached before it is destroyed.
      std::move(subscription).detach();
    }
  }

  for (int i = 0; i < 1000 && (Server::alive || Consumer::alive || payloadsAlive); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(Server::alive, 0);
  EXPECT_EQ(Consumer::alive, 0);
  EXPECT_EQ(payloadsAlive, 0);
  // A bridge whose server side lives holds the event base.
  base.runInLoopThreadAndWait([&] { EXPECT_EQ(base.keepAliveCount(), ownKeepAlives); });
}

}  // namespace
}  // namespace sorvel
