/*
 * Drives handlers on a socket pair through non-blocking passes of a real event loop. A test
 * registers an interest, polls, and compares the events that the handler noted. The cases cover
 * one-shot and persistent interest, a change of descriptor and base, destruction from within a
 * callback, and internal handlers.
 */
#include "tavrin/io/async/EventHandler.h"

#include <vector>

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include "tavrin/File.h"
#include "tavrin/io/async/EventBase.h"

namespace tavrin {
namespace {

struct Handler : EventHandler {
  using EventHandler::EventHandler;
  void handlerReady(uint16_t events) noexcept override {
    seen.push_back(events);
    // The exchange empties the member first and leaves the function in a temporary, which outlives
    // the call even when the call destroys the handler.
    if (onReady) std::exchange(onReady, nullptr)();  // it may destroy this object
  }
  std::vector<uint16_t> seen;
  Function<void()> onReady;
};

struct EventHandlerTest : testing::Test {
  EventHandlerTest() {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends), 0);
    near = File(ends[0]);
    far = File(ends[1]);
  }
  void poll() { base.runLoopOnce(EVLOOP_NONBLOCK); }

  EventBase base;
  File near, far;
};

TEST_F(EventHandlerTest, TellsReadinessAsLongAsItIsRegistered) {
  using Seen = std::vector<uint16_t>;
  Handler handler(&base, NetworkSocket(near.fd()));
  EXPECT_TRUE(handler.registerHandler(EventHandler::READ_WRITE));
  poll();
  // Nothing was sent yet, so the socket is writable but not readable.
  EXPECT_EQ(handler.seen, Seen{EventHandler::WRITE});
  EXPECT_FALSE(handler.isHandlerRegistered());

  handler.seen.clear();
  EXPECT_EQ(write(far.fd(), "x", 1), 1);
  EXPECT_TRUE(handler.registerHandler(EventHandler::READ | EventHandler::PERSIST));
  // The second registration replaces the first, so a pass still reports one event. The byte is
  // never read, which keeps READ coming in both polls.
  EXPECT_TRUE(handler.registerHandler(EventHandler::READ | EventHandler::PERSIST));
  poll();
  poll();
  EXPECT_EQ(handler.seen, (Seen{EventHandler::READ, EventHandler::READ}));
  handler.unregisterHandler();
  handler.unregisterHandler();
  poll();
  EXPECT_EQ(handler.seen.size(), 2u);
}

TEST_F(EventHandlerTest, MovesToAnotherDescriptorAndBase) {
  EventBase other;
  Handler handler;
  EXPECT_FALSE(handler.registerHandler(EventHandler::WRITE)) << "without an event base";
  handler.initHandler(&base, NetworkSocket(12345));
  EXPECT_FALSE(handler.registerHandler(EventHandler::WRITE)) << "not a descriptor";
  EXPECT_FALSE(handler.isHandlerRegistered());
  handler.changeHandlerFD(NetworkSocket(near.fd()));
  EXPECT_TRUE(handler.registerHandler(EventHandler::WRITE));
  handler.unregisterHandler();
  handler.detachEventBase();
  handler.attachEventBase(&other);
  EXPECT_TRUE(handler.registerHandler(EventHandler::WRITE));
  poll();
  EXPECT_TRUE(handler.seen.empty());
  other.runLoopOnce(EVLOOP_NONBLOCK);
  EXPECT_EQ(handler.seen.size(), 1u);
}

TEST_F(EventHandlerTest, MayDestroyItselfAndOthers) {
  auto a = std::make_unique<Handler>(&base, NetworkSocket(near.fd()));
  auto b = std::make_unique<Handler>(&base, NetworkSocket(far.fd()));
  int calls = 0;
  for (Handler* handler : {a.get(), b.get()}) {
    handler->registerHandler(EventHandler::WRITE | EventHandler::PERSIST);
    // Both sockets are writable in the same pass. Whichever handler runs first destroys both, so
    // the other's event must be gone before its turn.
    handler->onReady = [&] {
      ++calls;
      a.reset();
      b.reset();
    };
  }
  poll();
  EXPECT_EQ(calls, 1);
}

TEST_F(EventHandlerTest, AnInternalOneDoesntHoldTheLoop) {
  Handler handler(&base, NetworkSocket(near.fd()));
  EXPECT_TRUE(handler.registerHandler(EventHandler::READ | EventHandler::PERSIST));
  EXPECT_TRUE(handler.registerInternalHandler(EventHandler::READ | EventHandler::PERSIST));
  // The internal registration replaced the ordinary one, so the loop returns although the handler
  // is still registered.
  EXPECT_TRUE(base.runLoop());
}

}  // namespace
}  // namespace tavrin
