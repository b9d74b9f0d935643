/*
 * Streams and sinks of a client are driven by frames, timeouts and failures, and what consumers
 * hear and which frames leave are compared as lines of text. A test opens its consumers, whose ids
 * follow as 1, 3, 5 in the order of opening, discards the lines of that phase with sent() and
 * takeHeard(), then lets something happen and compares. One test crosses events with consumers'
 * reactions and checks just that everybody ends; a table pins down the exact lines for single
 * frames; the others cover extension frames, credits, chunk timeouts and the endings of sinks.
 */
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "sorvel/transport/rocket/client/RocketClientTestBase.h"
#include "sorvel/transport/rocket/framing/FrameSerializer.h"

namespace sorvel::rocket {
namespace {

using Lines = std::vector<std::string>;
using namespace std::chrono_literals;

struct RocketClientStreamTest : RocketClientTestBase {
  // As a server packs it.
  static Payload packed(StreamPayload& payload) {
    return PayloadSerializer::current()->pack(std::move(payload), false, nullptr);
  }
  // The text travels as the element's data while the metadata marks it as an exception, so
  // consumers hear "error element" and not a value.
  static Payload exceptionElement(std::string_view text) {
    StreamPayload payload = element(text);
    payload.metadata.payloadMetadata.ensure().emplace<PayloadMetadata::Type::exceptionMetadata>();
    return packed(payload);
  }
  // Its metadata is no record.
  static Payload undecodable() { return Payload::makeCombined(tavrin::IOBuf::copyBuffer("\xff\xff"), 2); }
  // Promises one file descriptor, though the test sends none along.
  static Payload announcesFiles() {
    StreamPayload payload = element("");
    payload.metadata.fdMetadata.ensure().numFds = 1;
    return packed(payload);
  }
  // Every timer that runs.
  void expireTimers() { base.timer().cancelAllTimeouts(); }
};

// ---- Whatever arrives and whatever a consumer does about it: everybody hears one ending, and nobody is touched after
// his.

TEST_F(RocketClientStreamTest, ConsumersMayEndAnythingInAnyCall) {
  struct Event {
    const char* name;
    std::function<void(StreamId)> happen;
  };
  auto frame = [this](auto makeFrame) { return [=, this](StreamId id) { receive(makeFrame(id)); }; };
  // Takes a function and not a payload, because a frame uses its payload up and an event is
  // replayed 54 times: 2 first-response states, 3 targets and 9 actions.
  auto payload = [&](auto makePayload, Flags flags) {
    return frame([=](StreamId id) { return PayloadFrame(id, makePayload(), flags); });
  };
  auto text = [] { return data("x"); };
  const std::vector<Event> events = {
      {"element", payload(text, kNext)},
      {"last element", payload(text, kLast)},
      {"completion", payload(text, kComplete)},
      {"neither", payload(text, Flags())},
      {"exception", payload([] { return exceptionElement("x"); }, kLast)},
      {"undecodable", payload(&undecodable, kNext)},
      {"files", payload(&announcesFiles, kNext)},
      {"error", frame([](StreamId id) { return ErrorFrame(id, RocketException(ErrorCode::REJECTED, "no")); })},
      {"credits", frame([](StreamId id) { return RequestNFrame(id, 3); })},
      {"cancel", frame([](StreamId id) { return CancelFrame(id); })},
      {"foreign", frame([](StreamId id) { return RequestFnfFrame(id, Payload()); })},
      {"timeout", [this](StreamId) { expireTimers(); }},
      {"server closes", frame([](StreamId) { return ErrorFrame(0, RocketException(ErrorCode::CONNECTION_CLOSE)); })},
      {"end", [this](StreamId) { transport->closeNow(); }},
      {"lost write",
       [this](StreamId) {
         // With writes held back, turn() hands the grant to the transport and endWrite(0) then
         // fails it. Stream 1 is used whatever the target; that works even after its end, because
         // sendRequestN() doesn't look the stream up.
         transport->writesAtOnce = false;
         client->sendRequestN(1, 1);
         turn();
         transport->endWrite(0);
       }},
  };

  // Declared outside the loops since the actions capture them by reference. The emplace() calls of
  // a round replace the consumers of the one before, whose client is gone by then.
  std::optional<Stream> first, second;
  std::optional<Sink> producer;
  const std::vector<std::pair<const char*, std::function<void()>>> actions = {
      {"nothing", [] {}},
      {"cancel", [&] { first->cancel(); }},
      {"cancel the other", [&] { second->cancel(); }},
      {"fail the sink", [&] { producer->fail(tavrin::exception_wrapper(std::runtime_error("bad"))); }},
      {"cancel all",
       [&] {
         first->cancel();
         second->cancel();
         producer->fail(tavrin::exception_wrapper(RocketException(ErrorCode::CANCELED)));
       }},
      {"go on",
       [&] {
         // The pointers are checked because the action may run while a consumer has no server to
         // talk to, as in rounds without a first response.
         if (first->server) first->server->onStreamRequestN(1);
         if (producer->server) producer->server->onSinkNext(element("e"));
         if (client) call("more");
       }},
      {"close", [&] { client->close(tavrin::exception_wrapper(std::runtime_error("enough"))); }},
      {"close now", [&] { client->closeNow(transport::TTransportException("enough")); }},
      {"destroy", [&] { client.reset(); }},
  };

  // This makes 810 rounds: 2 states, 3 targets, 15 events and 9 actions. The targets are the ids
  // in opening order: first is 1, second is 3 and the sink is 5. The call takes 7 and is no
  // target.
  for (bool firstResponseCame : {true, false}) {
    for (StreamId target : {1, 3, 5}) {
      for (const Event& event : events) {
        for (auto& [actionName, action] : actions) {
          SCOPED_TRACE(
              fmt::format("{} on {}, first response {}, then {}", event.name, target, firstResponseCame, actionName));
          connect();
          first.emplace(*this, "first");
          second.emplace(*this, "second");
          producer.emplace(*this, "sink");
          // The third argument is the chunk timeout, so this stream gets the callback class with a
          // timer and the next one, with 0s, the plain class. The hours can't run out by
          // themselves; the timeout event forces them.
          stream(*first, 1, 1h, 1h);
          stream(*second, 5, 0s, 1h);
          sink(*producer);
          call("call", 1h);
          turn();
          if (firstResponseCame) {
            for (StreamId id : {1, 3, 5}) answer(id, "", kNext);
          }
          takeHeard();

          // Set once the first responses are through, so that the action reacts to the event under
          // test and not to the preparations.
          onNextEvent = action;
          event.happen(target);
          turn();
          onNextEvent = nullptr;
          // Ends whatever event and action left open. After the destroy action there is no client
          // to close.
          if (client) client->closeNow(transport::TTransportException("over"));
          client.reset();
          // A destroyed client still waits for its call.
          expireTimers();
          turn();
          EXPECT_TRUE(first->ended && second->ended && producer->ended);
          // The call has to hear exactly one line as well. Calls that "go on" makes are named
          // "more" and don't match the prefix.
          EXPECT_EQ(std::count_if(heard.begin(), heard.end(), [](auto& line) { return line.starts_with("call: "); }),
                    1);
          // Stops at the first bad round, whose trace names the combination, instead of repeating
          // the failure through hundreds of others.
          if (HasFailure()) return;
        }
      }
    }
  }
}

// ---- What each frame means

TEST_F(RocketClientStreamTest, FramesReachStreamAndSinkAsWhatTheyAre) {
  using Frames = std::function<void()>;
  // Entries of heard are prefixes: a line matches if it starts with the entry, and a trailing *
  // merely marks the cut. An empty sent means that no frame may leave, except where closed is set:
  // frames are not looked at then, and sent has to stay empty.
  struct Case {
    Frames frames;
    Lines heard;
    Lines sent;
    std::string closed;  // the reason; empty: still open
  };
  auto violation = [](std::string problem) {
    return fmt::format("transport 17 'Streaming contract violation: {}. Closing the connection.'", problem);
  };
  // An empty text builds the exception without a message. The difference shows after the first
  // response, where consumers hear REJECTED '' for it but "error encoded no" for a text.
  auto reject = [this](StreamId id, std::string_view data) {
    receive(ErrorFrame(
        id, data.empty() ? RocketException(ErrorCode::REJECTED) : RocketException(ErrorCode::REJECTED, data)));
  };

  // Stream 1 and sink 3, before their first responses.
  const std::vector<Case> beforeFirstResponse = {
      {[&] { answer(1, "f", kNext); }, {"stream: first f"}, {}, ""},
      {[&] { answer(1, "f"); }, {"stream: first f", "stream: complete"}, {}, ""},
      {[&] { answer(3, "f"); }, {"sink: first f", "sink: final null"}, {}, ""},
      {[&] {
         // Fragments join into one payload: a, b and c give abc. The kComplete on the first
         // fragment doesn't end the stream, as the last one carries kNext alone, so no "complete"
         // is heard.
         answer(1, "a", Flags(Flags::kFollows | Flags::kComplete));
         answer(1, "b", Flags(Flags::kFollows));
         answer(1, "c", kNext);
       },
       {"stream: first abc"},
       {},
       ""},
      {[&] { reject(1, "no"); }, {"stream: first error REJECTED 'no'"}, {"CANCEL 1"}, ""},
      {[&] { reject(3, ""); }, {"sink: first error REJECTED ''"}, {"ERROR 3 CANCELED "}, ""},
      {[&] { receive(PayloadFrame(1, undecodable(), kNext)); }, {"stream: first error *"}, {"CANCEL 1"}, ""},
      {[&] { answer(1, "f", kComplete); },
       {"stream: first error transport 17 'Received payload frame but missing initial response'"},
       {},
       violation("Received payload frame but missing initial response")},
      {[&] { receive(RequestNFrame(3, 1)); },
       {"sink: first error transport 17 'Received RequestN frame but missing initial response'"},
       {},
       violation("Received RequestN frame but missing initial response")},
      {[&] { receive(CancelFrame(1)); },
       {"stream: first error transport 17 'Received Cancel frame but missing initial response'"},
       {},
       violation("Received Cancel frame but missing initial response")},
      {[&] { expireTimers(); }, {"stream: first error transport 3 *"}, {"CANCEL 1"}, ""},
  };
  // Before the first response a refused stream was still answered with CANCEL; from here on the
  // server's error ends it without a frame, while an element that can't be decoded still leads to
  // CANCEL. The foreign frame closes the connection yet leaves heard empty, since the lines are
  // compared before the loop has turned. Frames for id 7, which nobody holds, and negative credits
  // are dropped without harm to the connection.
  const std::vector<Case> afterwards = {
      {[&] { answer(1, "a", kNext); }, {"stream: next a"}, {}, ""},
      {[&] { answer(1, "a"); }, {"stream: next a", "stream: complete"}, {}, ""},
      {[&] { answer(1, "", kComplete); }, {"stream: complete"}, {}, ""},
      {[&] { receive(PayloadFrame(1, exceptionElement("e"), kLast)); }, {"stream: error element e"}, {}, ""},
      {[&] { receive(PayloadFrame(1, undecodable(), kNext)); }, {"stream: error *"}, {"CANCEL 1"}, ""},
      {[&] { reject(1, "no"); }, {"stream: error encoded no"}, {}, ""},
      {[&] { reject(1, ""); }, {"stream: error REJECTED ''"}, {}, ""},
      {[&] { answer(1, "", Flags()); },
       {"stream: error transport 17 'Received stream payload frame with both next and complete flags not set'"},
       {},
       violation("Received stream payload frame with both next and complete flags not set")},
      {[&] { receive(RequestNFrame(1, 1)); },
       {"stream: error transport 17 'Received RequestN frame for stream'"},
       {},
       violation("Received RequestN frame for stream")},
      {[&] { receive(CancelFrame(3)); },
       {"sink: error transport 17 'Received Cancel frame'"},
       {},
       violation("Received Cancel frame")},
      {[&] { receive(RequestFnfFrame(1, Payload())); },
       {},
       {},
       "transport 15 'Client attempting to handle unhandleable frame type: 5'"},
      {[&] { answer(7, "nobody's"); }, {}, {}, ""},

      {[&] { receive(RequestNFrame(3, 4)); }, {"sink: credits 4"}, {}, ""},
      {[&] { receive(RequestNFrame(3, -4)); }, {}, {}, ""},
      {[&] { answer(3, "z"); }, {"sink: final z"}, {}, ""},
      {[&] { receive(PayloadFrame(3, exceptionElement("e"), kLast)); }, {"sink: error element e"}, {}, ""},
      {[&] { reject(3, "no"); }, {"sink: error encoded no"}, {}, ""},
      {[&] { answer(3, "z", kNext); },
       {"sink: error transport 17 'Received sink payload frame with next flag set but complete flag not set'"},
       {},
       violation("Received sink payload frame with next flag set but complete flag not set")},
      {[&] { answer(3, "z", kComplete); },
       {"sink: error transport 17 'Received sink payload frame with complete flag set but next flag not set'"},
       {},
       violation("Received sink payload frame with complete flag set but next flag not set")},
  };

  for (bool first : {true, false}) {
    for (const Case& now : first ? beforeFirstResponse : afterwards) {
      SCOPED_TRACE(testing::PrintToString(now.heard));
      connect();
      Stream& consumer = newStream("stream");
      Sink& producer = newSink("sink");
      stream(consumer, 1, 0s, 1h);
      sink(producer);
      // Both show n2: one credit asked for and one that startStreamRequest() adds for the first
      // response. For the sink the 1 is fixed in sendRequestSink().
      EXPECT_EQ(sent(), (Lines{"SETUP", "STREAM 1 n2 stream", "STREAM 3 n2 sink"}));
      if (!first) {
        answer(1, "", kNext);
        answer(3, "", kNext);
      }
      takeHeard();

      now.frames();
      Lines all = takeHeard();
      ASSERT_EQ(all.size(), now.heard.size()) << testing::PrintToString(all);
      for (size_t i = 0; i < all.size(); ++i) {
        const std::string& expected = now.heard[i];
        EXPECT_THAT(all[i], expected.ends_with('*') ? testing::StartsWith(expected.substr(0, expected.size() - 1))
                                                    : testing::StartsWith(expected));
      }
      EXPECT_EQ(client->closeReason() ? textOf(client->closeReason()) : "", now.closed);
      Lines frames = now.closed.empty() ? sent() : Lines();
      EXPECT_EQ(frames, now.sent);
      client->closeNow(transport::TTransportException("over"));
    }
  }
}

TEST_F(RocketClientStreamTest, ExtensionFramesAreDroppedOnlyWhenTheyMayBe) {
  Stream& consumer = newStream("stream");
  stream(consumer);
  turn();
  answer(1, "", kNext);
  auto extension = [](Flags flags) {
    FrameSerializer frame;
    ExtFrame(1, data("?"), flags, 9).writeInto(frame);
    return std::move(frame).move();
  };
  // The two frames differ in kIgnore alone. With it the connection stays open; without it
  // closeReason() is set at once, and the consumer has ended by the end of the next turn.
  transport->deliver(extension(Flags(Flags::kIgnore)));
  EXPECT_FALSE(client->closeReason());
  transport->deliver(extension(Flags()));
  EXPECT_EQ(textOf(client->closeReason()),
            "transport 9 'Received unhandleable ext frame type (0) without ignore flag'");
  turn();
  EXPECT_TRUE(consumer.ended);
}

TEST_F(RocketClientStreamTest, NewerServersSendRpcErrorsOnStreams) {
  ServerPushMetadata push;
  // Version 8 in the setup response changes how stream errors are heard: the same REJECTED frame
  // reads "error rpc no" here and "error encoded no" in the table above.
  push.emplace<ServerPushMetadata::Type::setupResponse>().version = 8;
  Stream& consumer = newStream("stream");
  stream(consumer);
  turn();
  // The local push hides the helper of the same name, hence this->.
  this->push(push);
  answer(1, "", kNext);
  receive(ErrorFrame(1, RocketException(ErrorCode::REJECTED, "no")));
  EXPECT_EQ(heard.back(), "stream: error rpc no");
}

// ---- Credits and what consumers send

TEST_F(RocketClientStreamTest, CreditsTravelWithTheirLimits) {
  Stream& greedy = newStream("greedy");
  Stream& modest = newStream("modest");
  Stream& wrong = newStream("wrong");
  stream(greedy, INT32_MAX);
  stream(modest, 0);
  // A negative count is refused in startStreamRequest() before a frame exists, so its error is
  // heard at once and two streams are sent, not three.
  stream(wrong, -1);
  EXPECT_EQ(sent(), (Lines{"SETUP", "STREAM 1 n2147483647 greedy", "STREAM 3 n1 modest"}));
  EXPECT_EQ(takeHeard(),
            (Lines{"wrong: first error std::logic_error: RequestStreamFrame's initialRequestN MUST be > 0"}));
  answer(3, "", kNext);
  // 2 to the power of 33 doesn't fit the frame's 32-bit count, and cutting it would leave 0; it
  // goes out as 2147483647. Asking for 0 succeeds without a frame.
  EXPECT_TRUE(modest.server->onStreamRequestN(uint64_t{1} << 33));
  EXPECT_TRUE(modest.server->onStreamRequestN(0));
  modest.cancel();
  EXPECT_EQ(sent(), (Lines{"REQUEST_N 3 2147483647", "CANCEL 3"}));
  EXPECT_FALSE(client->streamExists(3));
  // Elements may be under way when a stream is cancelled. This one finds no stream and has to be
  // dropped.
  answer(3, "late", kNext);
}

TEST_F(RocketClientStreamTest, ChunkTimeoutRunsWhileTheServerOwesElements) {
  Stream& consumer = newStream("stream");
  // Two elements are owed after the first response. The first to come leaves one owed and the
  // timer running, the second leaves none and stops it. The surplus element and a request for 0
  // change nothing; asking for 5 starts the timer again.
  stream(consumer, 2, 1500ms);
  EXPECT_EQ(base.timer().count(), 0u);
  turn();
  answer(1, "", kNext);
  EXPECT_EQ(base.timer().count(), 1u);
  answer(1, "", kNext);
  EXPECT_EQ(base.timer().count(), 1u);
  answer(1, "", kNext);
  EXPECT_EQ(base.timer().count(), 0u);
  answer(1, "more than asked for", kNext);
  EXPECT_EQ(base.timer().count(), 0u);
  consumer.server->onStreamRequestN(0);
  EXPECT_EQ(base.timer().count(), 0u);
  consumer.server->onStreamRequestN(5);
  EXPECT_EQ(base.timer().count(), 1u);
  // Forces the timeout without waiting 1500 ms. In the frames below, n3 is the 2 asked for plus
  // the first response, and the request for 0 has left no trace.
  expireTimers();
  EXPECT_EQ(heard.back(), "stream: error transport 3 'stream chunk timeout after 1500 ms.'");
  EXPECT_EQ(sent(), (Lines{"SETUP", "STREAM 1 n3 stream", "REQUEST_N 1 5", "CANCEL 1"}));
}

TEST_F(RocketClientStreamTest, SinksSendElementsAndOneEnding) {
  CompressionConfig compression;
  compression.codecConfig.ensure().emplace<CodecConfig::Type::zstdConfig>();
  Sink& plain = newSink("plain");
  Sink& failing = newSink("failing");
  Sink& raising = newSink("raising");
  sink(plain, compression);
  sink(failing);
  sink(raising);
  sent();
  for (StreamId id : {1, 3, 5}) answer(id, "", kNext);

  const std::string large(1000, 'x');
  EXPECT_TRUE(plain.server->onSinkNext(element(large)));
  turn();
  // written holds the raw bytes, so 1000 equal characters in fewer than 100 bytes prove that the
  // element was compressed, while sent() shows it unpacked.
  EXPECT_LT(transport->written.totalChainLength(), 100u);
  EXPECT_EQ(sent(), (Lines{"PAYLOAD 1 120 " + large}));
  EXPECT_TRUE(plain.server->onSinkComplete());
  takeHeard();
  // Credits that arrive after the sink's completion are not passed on; the final payload is the
  // one thing it still hears.
  receive(RequestNFrame(1, 1));
  answer(1, "end");
  EXPECT_EQ(takeHeard(), (Lines{"plain: final end"}));

  failing.fail(tavrin::exception_wrapper(std::runtime_error("bad")));
  const tavrin::exception_wrapper shared(sorvel::detail::EncodedStreamError(element("e")));
  raising.fail(shared);
  // The wrapper is const and may be shared with others, so fail() has to copy the element into its
  // frame and leave the original readable.
  EXPECT_EQ(textOf(shared), "element e");
  EXPECT_EQ(sent(), (Lines{"PAYLOAD 1 140 ", "ERROR 3 APPLICATION_ERROR std::runtime_error: bad", "PAYLOAD 5 160 e"}));
  EXPECT_EQ(client->operationsInFlight(), 0u);
}

// What can't be packed ends the sink alone.
TEST_F(RocketClientStreamTest, UnpackableElementsEndTheirSink) {
  Sink& producer = newSink("sink");
  sink(producer);
  sent();
  answer(1, "", kNext);
  StreamPayload payload = element("x");
  // Makes pack() throw inside sendPayload(), which finds the sink by its id, fails it and returns
  // false, and that comes back from onSinkNext().
  payload.metadata.compression = CompressionAlgorithm::LZ4;
  EXPECT_FALSE(producer.server->onSinkNext(std::move(payload)));
  EXPECT_TRUE(producer.ended);
  EXPECT_EQ(sent(), (Lines{"ERROR 1 CANCELED "}));
  EXPECT_FALSE(client->closeReason());
}

}  // namespace
}  // namespace sorvel::rocket
