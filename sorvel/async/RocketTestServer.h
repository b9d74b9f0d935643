/*
 * Plays the server's end of a rocket connection inside a test's own event loop. connect() makes
 * both sockets; parser_ turns incoming bytes into frames for handleFrame(), which gives requests
 * to onRequest and notes other traffic in log, lastError and setup for the test to compare.
 * Answers leave through send(), on which answer() and refuse() build. These three need a
 * connection, so connect() has to come first, and nothing is received unless the event base runs.
 */
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "sorvel/metadata/Record-inl.h"
#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/transport/rocket/framing/Frames.h"
#include "sorvel/transport/rocket/framing/Parser.h"
#include "sorvel/transport/rocket/payload/PayloadSerializer.h"
#include "tavrin/io/Cursor.h"
#include "tavrin/io/async/AsyncSocket.h"
#include "tavrin/logging/Log.h"

namespace sorvel::rocket {

// For tests: a server that takes one connection, over a loopback socket and on the client's event base, and leaves the
// answers to the test.
class TestServer final : public tavrin::DelayedDestruction {
 public:
  struct Request {
    StreamId id = 0;
    FrameType type{};
    RequestRpcMetadata metadata;
    std::string data;
  };

  explicit TestServer(tavrin::EventBase& base) : base_(base), listener_(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    // The port in address is still 0 here, so the kernel picks a free one and getsockname() below
    // finds out which. Tests running side by side thus don't compete for a port.
    TAVRIN_CHECK(bind(listener_, reinterpret_cast<sockaddr*>(&address), size) == 0 && listen(listener_, 1) == 0);
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
  }
  // Members die in reverse order, parser_ before socket_, so the socket has to let go of the
  // parser here first.
  ~TestServer() override {
    disconnect();
    ::close(listener_);
  }

  // Called on the event base, from within handleFrame(). While it is empty, requests are still
  // unpacked but then dropped.
  std::function<void(Request&&)> onRequest;
  std::string lastError;       // the data of the last ERROR frame
  RequestSetupMetadata setup;  // as received
  std::string log;             // what else arrived: "CANCEL 1 ITEM 3 text COMPLETE 3 "

  // The client's end, still connecting.
  tavrin::AsyncSocket::UniquePtr connect() {
    auto client = tavrin::AsyncSocket::newSocket(&base_, "127.0.0.1", port_);
    disconnect();
    // Blocks until the client's connection is in the queue. This works on a single thread because
    // the kernel finishes the handshake for a listening socket by itself.
    socket_ = tavrin::AsyncSocket::newSocket(&base_, tavrin::NetworkSocket(accept(listener_, nullptr, nullptr)));
    socket_->setNoDelay(true);  // small answers in a row arrive at once
    socket_->setReadCallback(&parser_);
    return client;
  }
  // Does nothing without a connection, so it may be called repeatedly. The read callback goes
  // first, so that closing doesn't call back into the parser.
  void disconnect() {
    if (!socket_) return;
    socket_->setReadCallback(nullptr);
    socket_->closeNow();
    socket_.reset();
  }

  template <typename Frame>
  void send(Frame&& frame) {
    socket_->writeChain(nullptr, std::forward<Frame>(frame).serialize());
  }
  // The default flags make this one frame a whole answer: data and end together. Pass kNext alone
  // to leave a stream open for more elements.
  void answer(StreamId id, const ResponseRpcMetadata& metadata, std::string_view data,
              Flags flags = Flags(Flags::kNext | Flags::kComplete)) {
    send(PayloadFrame(
        id, Payload::makeFromMetadataAndData(PayloadSerializer::packRecord(metadata), tavrin::IOBuf::copyBuffer(data)),
        flags));
  }
  // Refuses a request.
  void refuse(StreamId id, ErrorCode code, const ResponseRpcError& reason) {
    send(ErrorFrame(id, RocketException(code, PayloadSerializer::packRecord(reason))));
  }

  // The parser's.
  void handleFrame(std::unique_ptr<tavrin::IOBuf> frame) {
    // The cursor only peeks at the header. The buffer stays whole, because the frame classes below
    // parse it again from its start.
    tavrin::io::Cursor cursor(frame.get());
    StreamId id = readStreamId(cursor);
    switch (FrameType type = readFrameTypeAndFlags(cursor).first; type) {
      case FrameType::SETUP:
        // Behind the protocol's key.
        PayloadSerializer::unpackRecord(setup, *dropFront(SetupFrame(std::move(frame)).payload.takeBuffer(), 4));
        break;
      case FrameType::REQUEST_RESPONSE:
      case FrameType::REQUEST_FNF:
        received(id, type, RequestResponseFrame(std::move(frame)).payload);
        break;
      // Both of these carry an initial request count before the payload, which the two kinds above
      // lack, hence the different frame class.
      case FrameType::REQUEST_STREAM:
      case FrameType::REQUEST_CHANNEL:
        received(id, type, RequestStreamFrame(std::move(frame)).payload);
        break;
      case FrameType::CANCEL:
        log += "CANCEL " + std::to_string(id) + " ";
        break;
      case FrameType::ERROR: {
        ErrorFrame error(std::move(frame));
        log += "ERROR " + std::to_string(id) + " " + std::string(errorCodeName(error.errorCode)) + " ";
        lastError = error.payload.buffer()->toString();
        break;
      }
      case FrameType::PAYLOAD: {
        PayloadFrame item(std::move(frame));
        auto payload = PayloadSerializer::current()->unpackStreamPayload(std::move(item.payload), false);
        // One frame can leave two entries: a last element "text" on stream 3 with both flags set
        // gives "ITEM 3 text COMPLETE 3 ".
        if (item.flags.next()) log += "ITEM " + std::to_string(id) + " " + payload->payload->toString() + " ";
        if (item.flags.complete()) log += "COMPLETE " + std::to_string(id) + " ";
        break;
      }
      case FrameType::METADATA_PUSH: {
        ClientPushMetadata push;
        PayloadSerializer::unpackRecord(push, *MetadataPushFrame(std::move(frame)).metadata);
        // Pushes of another type leave no entry in log.
        if (auto* end = push.getIf<ClientPushMetadata::Type::interactionTerminate>()) {
          log += "TERMINATE " + std::to_string(end->interactionId) + " ";
        }
        break;
      }
      default:
        break;
    }
  }
  void close(tavrin::exception_wrapper) { disconnect(); }

 private:
  void received(StreamId id, FrameType type, Payload&& payload) {
    Request request{id, type, {}, {}};
    // Has to be read before takeBuffer() empties the payload. The buffer holds metadata and then
    // data: with 10 bytes of metadata in a buffer of 14, dropFront() leaves the 4 bytes of data.
    size_t metadataSize = payload.metadataSize();
    auto data = std::move(payload).takeBuffer();
    PayloadSerializer::unpackRecord(request.metadata, *data);
    request.data = dropFront(std::move(data), metadataSize)->toString();
    if (onRequest) onRequest(std::move(request));
  }

  tavrin::EventBase& base_;
  const int listener_;
  uint16_t port_ = 0;
  tavrin::AsyncSocket::UniquePtr socket_;
  Parser<TestServer> parser_{*this};
};

}  // namespace sorvel::rocket
