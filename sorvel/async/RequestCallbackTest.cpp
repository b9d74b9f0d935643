/*
 * Completes callbacks made by toHolder() in each way a call can end, and builds first responses of
 * a stream from good and bad bytes. The callback writes each step, and its own deletion, into a
 * Log that outlives it, so order and count can be compared after it is gone. Each step also checks
 * that the request context of the sender is current again. Callbacks are completed through
 * release(), or dropped to let the holder's deleter complete them.
 */
#include "sorvel/async/RequestCallback.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <vector>

#include "sorvel/Envelope.h"
#include "sorvel/Exceptions.h"
#include "sorvel/protocol/CompactProtocol.h"

namespace sorvel {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using transport::TTransportException;

struct Log {
  std::vector<std::string> steps;
  bool throws = false;
  std::shared_ptr<tavrin::RequestContext> context;
};

class Callback : public RequestCallback {
 public:
  explicit Callback(Log& log) : log_(log) {}
  ~Callback() override { log_.steps.push_back("deleted"); }
  void requestSent() override { step("sent"); }
  void replyReceived(ClientReceiveState&& state) override { step("reply " + std::to_string(state.protocolId())); }
  void requestError(ClientReceiveState&& state) override { step(std::string(state.exception().describe())); }

 private:
  void step(std::string text) {
    EXPECT_EQ(tavrin::RequestContext::saveCurrent(), log_.context);
    log_.steps.push_back(std::move(text));
    // Thrown after the step was logged. onResponse() is noexcept, so an exception that was not
    // caught inside it would end the test process.
    if (log_.throws) throw std::runtime_error("of the caller");
  }
  Log& log_;
};

// The context scope ends on return, before the callback completes. The steps therefore see
// log.context only if toHolder() captured it and restores it later.
RequestClientCallbackHolder makeHolder(Log& log, bool oneWay = false) {
  log.context = std::make_shared<tavrin::RequestContext>();
  tavrin::RequestContextScope scope(log.context);
  return RequestCallback::toHolder(std::make_unique<Callback>(log), {oneWay, kCompactProtocol, nullptr});
}

TEST(RequestCallbackTest, CompletesOnceAndDeletesItself) {
  Log answered;
  // The state is default constructed and carries kNoProtocol, so the 2 in "reply 2" comes from the
  // protocol in the callback's Context.
  makeHolder(answered).release()->onResponse(ClientReceiveState());
  EXPECT_THAT(answered.steps, ElementsAre("sent", "reply 2", "deleted"));

  Log oneWay;
  makeHolder(oneWay, true).release()->onResponse(ClientReceiveState());
  EXPECT_THAT(oneWay.steps, ElementsAre("sent", "deleted"));

  Log dropped;
  // The error counts as one after sending, so "sent" comes first, unlike with NOT_OPEN below.
  makeHolder(dropped).reset();
  EXPECT_THAT(dropped.steps, ElementsAre("sent", "std::logic_error: Request callback detached", "deleted"));

  // The request never left.
  Log notOpen;
  makeHolder(notOpen).release()->onResponseError(
      tavrin::makeExceptionWrapper<TTransportException>(TTransportException::NOT_OPEN, "closed"));
  EXPECT_THAT(notOpen.steps, ElementsAre(HasSubstr("closed"), "deleted"));

  Log throwing;
  throwing.throws = true;
  // Both steps throw here: a throwing requestSent() must neither skip the reply nor the deletion.
  makeHolder(throwing).release()->onResponse(ClientReceiveState());
  EXPECT_THAT(throwing.steps, ElementsAre("sent", "reply 2", "deleted"));
}

// This callback never went through toHolder(), so its context is unset, and the check must stop it
// before any step runs.
TEST(RequestCallbackDeathTest, NeedsAContext) {
  Log log;
  Callback callback(log);
  EXPECT_DEATH(callback.onResponse(ClientReceiveState()), "Check failed: sorvelContext_ ");
}

ClientReceiveState makeFirstResponse(std::unique_ptr<tavrin::IOBuf> response) {
  return ClientReceiveState(std::move(response), std::make_unique<transport::THeader>(), nullptr, ClientStreamPtr(),
                            BufferOptions());
}

TEST(ClientReceiveStateTest, ReadsTheMessageHeaderOfAStreamsFirstResponse) {
  for (uint16_t protocol : {kCompactProtocol, kBinaryProtocol}) {
    // The empty buffer in front makes the message header begin in the second buffer of the chain.
    auto response = tavrin::IOBuf::create(0);  // skipped
    response->appendChainAtTail(makeLegacyResponse(protocol, "m", tavrin::IOBuf::copyBuffer("record")));
    ClientReceiveState state = makeFirstResponse(std::move(response));
    EXPECT_EQ(state.protocolId(), protocol);
    EXPECT_EQ(state.messageType(), MessageType::REPLY);
    EXPECT_EQ(state.responseBuffer()->toString(), "record");
  }
  // A header with nothing behind it leaves an empty buffer, not a null one; null stays reserved
  // for a response that was null from the start.
  ClientReceiveState headerAlone = makeFirstResponse(makeLegacyResponse(kCompactProtocol, "m", nullptr));
  ASSERT_TRUE(headerAlone.hasResponseBuffer());
  EXPECT_TRUE(headerAlone.responseBuffer()->isChainEmpty());
  EXPECT_FALSE(makeFirstResponse(nullptr).hasResponseBuffer());
}

// One literal is split before "ab" because the hex escape would otherwise take these letters as
// further digits.
TEST(ClientReceiveStateTest, AnUnreadableFirstResponseBecomesAnException) {
  // Empty, of no protocol, of a bad version, and cut short at several places.
  for (std::string_view bytes : {"", "\x81xyz", "\x82\x21\x01", "\x82", "\x82\x22\xff",
                                 "\x82\x22\x01\x05"
                                 "ab",
                                 "\x80\x01"}) {
    SCOPED_TRACE(testing::PrintToString(bytes));
    ClientReceiveState state = makeFirstResponse(tavrin::IOBuf::copyBuffer(bytes));
    // The failure is itself a serialized exception in the response buffer, so the reader below
    // depends on this protocol, whatever the input began with.
    EXPECT_EQ(state.protocolId(), kCompactProtocol);
    EXPECT_EQ(state.messageType(), MessageType::EXCEPTION);
    TApplicationException exception;
    CompactProtocolReader reader(state.responseBuffer().get());
    exception.read(reader);
    EXPECT_EQ(exception.getType(), TApplicationException::PROTOCOL_ERROR);
    EXPECT_EQ(exception.getMessage(), "Invalid message envelope!");
  }
}

}  // namespace
}  // namespace sorvel
