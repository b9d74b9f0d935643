/*
 * Runs a client over an in-memory connection and turns both sides of the talk into short strings
 * to compare. Requests start with call(), stream() and sink(); what their callbacks hear goes
 * through hear() into heard, which takeHeard() empties. Frames that the client writes gather in
 * the transport until sent() takes them and describe() makes one line of each. The test plays the
 * server with receive(), answer() and push(), which hand bytes to the connection's reader. SetUp()
 * connects first, since these helpers need a client and its transport.
 */
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "sorvel/async/StreamErrors.h"
#include "sorvel/metadata/Record-inl.h"
#include "sorvel/transport/rocket/client/RocketClient.h"
#include "sorvel/transport/rocket/client/TestTransport.h"
#include "sorvel/transport/rocket/framing/Frames.h"

namespace sorvel::rocket {

// A missing buffer gives "null" and an empty one gives an empty string, so a test can tell them
// apart.
inline std::string textOf(const tavrin::IOBuf* data) { return data ? data->toString() : "null"; }
// The first type that matches decides the prefix, so the kind of error shows as well as its text.
// With the bytes "x", an EncodedError gives "encoded x" and an EncodedStreamError gives "element
// x".
inline std::string textOf(const tavrin::exception_wrapper& error) {
  if (auto* exception = error.get<RocketException>()) {
    return fmt::format("{} '{}'", errorCodeName(exception->getErrorCode()), textOf(exception->getErrorData()));
  }
  if (auto* exception = error.get<transport::TTransportException>()) {
    return fmt::format("transport {} '{}'", static_cast<int>(exception->getType()), exception->what());
  }
  if (auto* exception = error.get<sorvel::detail::EncodedError>()) return "encoded " + textOf(exception->encoded.get());
  if (auto* exception = error.get<sorvel::detail::EncodedStreamRpcError>())
    return "rpc " + textOf(exception->encoded.get());
  if (auto* exception = error.get<sorvel::detail::EncodedStreamError>()) {
    return "element " + textOf(exception->encoded->payload.get());
  }
  return std::string(std::string_view(error.describe()));
}

// A client on a connection whose other end is the test. Everything that callers hear stands in one list.
struct RocketClientTestBase : testing::Test {
  // The using declarations make these members public here, whatever access the base gives them;
  // constructors alone keep their own.
  struct Client : RocketClient {
    using RocketClient::addInteraction;
    using RocketClient::closeReason;
    using RocketClient::hasCustomCompressor;
    using RocketClient::isConnectionDetachable;
    using RocketClient::operationsInFlight;
    using RocketClient::RocketClient;
    using RocketClient::serverSupportsZstd;
    using RocketClient::setDetachableNotice;
    using RocketClient::setTeardownNotice;
  };
  using ClientPtr = std::unique_ptr<Client, tavrin::DelayedDestruction::Destructor>;

  // Serves requests with and without a response. onWriteSuccess() stays silent, so a call that
  // awaits a response adds nothing to heard when it is merely written.
  struct Call : RocketClient::RequestResponseCallback, RocketClient::RequestFnfCallback {
    Call(RocketClientTestBase& test, std::string name) : test(test), name(std::move(name)) {}
    void onWriteSuccess() noexcept override {}
    void onResponsePayload(tavrin::AsyncTransport*, tavrin::Try<Payload>&& response) noexcept override {
      test.hear(name, response.hasValue() ? textOf(response->buffer()) : textOf(response.exception()));
    }
    void onWrite(RocketClient::WriteResult result) noexcept override {
      test.hear(name, result.hasValue() ? "written" : textOf(result.error()));
    }
    RocketClientTestBase& test;
    std::string name;
  };

  // Fails the test when it hears anything after its end.
  template <typename Server>
  struct Consumer {
    Consumer(RocketClientTestBase& test, std::string name) : test(test), name(std::move(name)) {}
    void tell(std::string what) {
      // EXPECT_FALSE does not stop the test, so the late event still gets into the list.
      EXPECT_FALSE(ended) << name << ": " << what;
      test.hear(name, std::move(what));
    }
    void end(std::string what) {
      // Cleared before hear(), which may run onNextEvent: a cancel() or fail() from there finds no
      // server and does nothing.
      server = nullptr;
      EXPECT_FALSE(std::exchange(ended, true)) << name << ": " << what;
      test.hear(name, std::move(what));
    }

    RocketClientTestBase& test;
    std::string name;
    Server* server = nullptr;
    bool ended = false;
  };

  struct Stream : StreamClientCallback, Consumer<StreamServerCallback> {
    using Consumer::Consumer;
    bool onFirstResponse(FirstResponsePayload&& response, tavrin::EventBase*, StreamServerCallback* callback) override {
      // Set before tell(), so that an action run inside it can already cancel().
      server = callback;
      tell("first " + textOf(response.payload.get()));
      // False if cancel() ran inside tell(), as that clears server.
      return server != nullptr;
    }
    void onFirstResponseError(tavrin::exception_wrapper error) override { end("first error " + textOf(error)); }
    bool onStreamNext(StreamPayload&& payload) override {
      tell("next " + textOf(payload.payload.get()));
      return true;
    }
    void onStreamError(tavrin::exception_wrapper error) override { end("error " + textOf(error)); }
    void onStreamComplete() override { end("complete"); }
    bool onStreamHeaders(HeadersPayload&& headers) override {
      // Shows the one header named "key"; without it the text after "headers " is empty.
      tell("headers " + headers.payload.otherMetadata.valueOr({})["key"]);
      return true;
    }
    void resetServerCallback(StreamServerCallback& callback) override { server = &callback; }
    void cancel() {
      if (!server) return;
      // Set before the server hears of it, so an event that arrives during or after the cancel
      // fails the test. The cancel itself adds nothing to heard.
      ended = true;
      std::exchange(server, nullptr)->onStreamCancel();
    }
  };

  struct Sink : SinkClientCallback, Consumer<SinkServerCallback> {
    using Consumer::Consumer;
    bool onFirstResponse(FirstResponsePayload&& response, tavrin::EventBase*, SinkServerCallback* callback) override {
      server = callback;
      tell("first " + textOf(response.payload.get()));
      return server != nullptr;
    }
    void onFirstResponseError(tavrin::exception_wrapper error) override { end("first error " + textOf(error)); }
    void onFinalResponse(StreamPayload&& payload) override { end("final " + textOf(payload.payload.get())); }
    void onFinalResponseError(tavrin::exception_wrapper error) override { end("error " + textOf(error)); }
    bool onSinkRequestN(uint64_t n) override {
      tell(fmt::format("credits {}", n));
      return true;
    }
    void resetServerCallback(SinkServerCallback& callback) override { server = &callback; }
    // Ends the sink from the client's side, under the same rules as Stream::cancel(). Without a
    // server, as after the end, the error is dropped.
    void fail(tavrin::exception_wrapper error) {
      if (!server) return;
      ended = true;
      std::exchange(server, nullptr)->onSinkError(std::move(error));
    }
  };

  void SetUp() override { connect(); }
  void connect(RequestSetupMetadata setup = {}, int32_t keepAlive = 0) {
    // The client owns the transport; this plain pointer is valid only as long as the client keeps
    // it.
    transport = new TestTransport(&base);
    // On a second connect() the new client is built before reset() gives up the old one.
    client.reset(new Client(base, tavrin::AsyncTransport::UniquePtr(transport), std::move(setup), keepAlive, nullptr));
  }

  static Payload data(std::string_view text) { return Payload::makeFromData(tavrin::IOBuf::copyBuffer(text)); }
  static StreamPayload element(std::string_view text) { return {tavrin::IOBuf::copyBuffer(text), {}}; }
  static constexpr Flags kNext{Flags::kNext}, kComplete{Flags::kComplete};
  static constexpr Flags kLast{Flags::kNext | Flags::kComplete};

  // The name is both the request's data and the label of its events: call("a") answered with "b"
  // is heard as "a: b".
  void call(const std::string& name, std::chrono::milliseconds timeout = {}) {
    client->sendRequestResponse(data(name), timeout, std::make_unique<Call>(*this, name));
  }
  void stream(Stream& consumer, int32_t credits = 1, std::chrono::milliseconds chunkTimeout = {},
              std::chrono::milliseconds firstTimeout = {}) {
    // The client gets a plain pointer, so the consumer must outlive its stream. The two timeouts
    // swap places here: stream() takes the chunk timeout first.
    client->sendRequestStream(data(consumer.name), firstTimeout, chunkTimeout, credits, &consumer);
  }

  void sink(Sink& producer, std::optional<CompressionConfig> compression = {}) {
    client->sendRequestSink(data(producer.name), {}, &producer, std::move(compression));
  }

  void hear(const std::string& who, std::string what) {
    heard.push_back(who + ": " + std::move(what));
    // Emptied before it runs, so an event caused by the action does not run it again, and the
    // action may set the next one.
    if (auto act = std::exchange(onNextEvent, nullptr)) act();
  }
  std::vector<std::string> takeHeard() { return std::exchange(heard, {}); }

  template <typename Frame>
  void receive(Frame&& frame) {
    transport->deliver(std::forward<Frame>(frame).serialize());
  }
  void answer(StreamId id, std::string_view text, Flags flags = kLast) { receive(PayloadFrame(id, data(text), flags)); }
  template <typename Record>
  void push(const Record& record) {
    receive(MetadataPushFrame(MetadataPushFrame::FromMetadata(), PayloadSerializer::packRecord(record)));
  }

  // Runs what is ready without waiting for timers that are not yet due.
  void turn() { base.runLoopOnce(EVLOOP_NONBLOCK); }
  // What was written since the last time: "TYPE id details".
  std::vector<std::string> sent() {
    // Lets writes that wait for the loop reach the transport first.
    turn();
    std::vector<std::string> frames;
    tavrin::IOBuf written = std::exchange(transport->written, tavrin::IOBuf());
    tavrin::io::Cursor all(&written);
    while (!all.isAtEnd()) {
      std::unique_ptr<tavrin::IOBuf> frame;
      // Takes the length off the front, so the clone starts at the frame's header. Frames are
      // split by these lengths and not by writes: one write with three frames gives three entries.
      size_t size = readFrameOrMetadataSize(all);
      all.clone(frame, size);
      frames.push_back(describe(std::move(frame)));
    }
    return frames;
  }

  static std::string describe(std::unique_ptr<tavrin::IOBuf> frame) {
    tavrin::io::Cursor cursor(frame.get());
    // The header is read before the frame moves into its own class below; the cursor is not used
    // after that.
    StreamId id = readStreamId(cursor);
    auto [type, flags] = readFrameTypeAndFlags(cursor);
    switch (type) {
      case FrameType::SETUP:
        return "SETUP";
      case FrameType::REQUEST_RESPONSE:
      case FrameType::REQUEST_FNF:
        // Both kinds of request carry just a payload after the header, as PAYLOAD does, so
        // PayloadFrame can read them. The text does not tell them apart.
        return fmt::format("REQUEST {} {}", id, textOf(PayloadFrame(std::move(frame)).payload.buffer()));
      case FrameType::REQUEST_STREAM:
      case FrameType::REQUEST_CHANNEL: {
        // Both frames have a first credit count ahead of the payload. With id 1, one credit and
        // the data "s" this gives "STREAM 1 n1 s".
        RequestStreamFrame request(std::move(frame));
        return fmt::format("STREAM {} n{} {}", id, request.initialRequestN, textOf(request.payload.buffer()));
      }
      case FrameType::REQUEST_N:
        return fmt::format("REQUEST_N {} {}", id, RequestNFrame(std::move(frame)).requestN);
      case FrameType::CANCEL:
        return fmt::format("CANCEL {}", id);
      case FrameType::PAYLOAD: {
        // Unpacking separates the metadata, so only the data is shown. The flags are in hex: kLast
        // reads 60, from 20 for next and 40 for complete.
        auto payload =
            PayloadSerializer::current()->unpackStreamPayload(std::move(PayloadFrame(std::move(frame)).payload), false);
        return fmt::format("PAYLOAD {} {:x} {}", id, flags.bits(), textOf(payload->payload.get()));
      }
      case FrameType::ERROR: {
        ErrorFrame error(std::move(frame));
        return fmt::format("ERROR {} {} {}", id, errorCodeName(error.errorCode), textOf(error.payload.buffer()));
      }
      case FrameType::METADATA_PUSH: {
        ClientPushMetadata push;
        PayloadSerializer::unpackRecord(push, *MetadataPushFrame(std::move(frame)).metadata);
        const auto* headers = push.getIf<ClientPushMetadata::Type::streamHeadersPush>();
        if (!headers) return "PUSH";
        // The stream id comes from the record, since the push frame itself belongs to the whole
        // connection.
        return fmt::format("HEADERS {} {}", *headers->streamId,
                           headers->headersPayloadContent->otherMetadata->at("key"));
      }
      case FrameType::KEEPALIVE:
        return "KEEPALIVE";
      case FrameType::EXT:
        break;
    }
    return "?";
  }

  // Consumers that live as long as the client.
  Stream& newStream(std::string name) { return streams.emplace_back(*this, std::move(name)); }
  Sink& newSink(std::string name) { return sinks.emplace_back(*this, std::move(name)); }

  // A deque keeps references to its elements valid when it grows at the end; the client holds
  // pointers to these consumers.
  std::deque<Stream> streams;
  std::deque<Sink> sinks;
  tavrin::EventBase base;
  std::vector<std::string> heard;
  std::function<void()> onNextEvent;  // runs in the next callback
  // Declared after the consumers, base, heard and onNextEvent, so it is destroyed before them and
  // callbacks during its end still find them.
  ClientPtr client;
  TestTransport* transport = nullptr;
};

}  // namespace sorvel::rocket
