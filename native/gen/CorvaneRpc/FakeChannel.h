#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "sorvel/Envelope.h"
#include "sorvel/async/RequestChannel.h"
#include "tavrin/io/async/EventBase.h"

// For tests of generated clients: a channel without a connection.
namespace sorvel {

// The device's side of one stream.
struct StreamServer : StreamServerCallback {
  bool onStreamRequestN(uint64_t) override { return true; }
  void onStreamCancel() override { ++cancels; }
  bool sendHeaders(HeadersPayload&&) override { return true; }
  void resetClientCallback(StreamClientCallback&) override {}
  int cancels = 0;
};

// Keeps what it is asked to send, and answers every call in one way.
class FakeChannel : public RequestChannel {
 public:
  struct Request {
    std::string method;
    std::string bytes;
    StringMap headers;
    std::optional<int32_t> checksum;
  };
  // Nothing in place of a body: a response without a buffer.
  struct Answer {
    MessageType type = MessageType::REPLY;
    std::optional<std::string> body = std::string(1, '\0');
    tavrin::exception_wrapper error;
  };

  // The server must live longer than the base, which runs what ends the streams.
  static std::shared_ptr<FakeChannel> create(tavrin::EventBase* base, StreamServer& server) {
    return {new FakeChannel(base, server), tavrin::DelayedDestruction::Destructor()};
  }

  void sendRequestResponse(const RpcOptions& options, MethodMetadata&& method, SerializedRequest&& request,
                           std::shared_ptr<transport::THeader> header, RequestClientCallbackHolder callback,
                           FrameworkMetadata) override {
    keep(options, method, request, *header);
    if (drops) return;
    if (answer.error) return callback.release()->onResponseError(answer.error);
    auto responseHeader = std::make_unique<transport::THeader>();
    responseHeader->putReadHeader("load", "7");
    ClientReceiveState state(protocol, answer.type, body(), std::move(responseHeader), nullptr);
    if (!answersLater) return callback.release()->onResponse(std::move(state));
    base->runInLoopThread([callback = std::move(callback), state = std::move(state)]() mutable {
      callback.release()->onResponse(std::move(state));
    });
  }
  void sendRequestStream(const RpcOptions& options, MethodMetadata&& method, SerializedRequest&& request,
                         std::shared_ptr<transport::THeader> header, StreamClientCallbackHolder holder,
                         FrameworkMetadata) override {
    keep(options, method, request, *header);
    StreamClientCallback* callback = holder.release();
    if (answer.error) return callback->onFirstResponseError(answer.error);
    FirstResponsePayload response;
    if (answer.body) response.payload = makeLegacyResponse(protocol, "", body(), 0, answer.type);
    callback->onFirstResponse(std::move(response), base, &server);
    stream = callback;
  }

  void setCloseCallback(CloseCallback*) override {}
  tavrin::EventBase* getEventBase() const override { return base; }
  uint16_t getProtocolId() override { return protocol; }

  uint16_t protocol = kCompactProtocol;
  tavrin::EventBase* const base;
  bool answersLater = false;  // in a later pass of the loop
  bool drops = false;
  Answer answer;
  std::vector<Request> requests;
  StreamServer& server;
  StreamClientCallback* stream = nullptr;

 private:
  FakeChannel(tavrin::EventBase* b, StreamServer& s) : base(b), server(s) {}

  void keep(const RpcOptions& options, const MethodMetadata& method, const SerializedRequest& request,
            const transport::THeader& header) {
    EXPECT_EQ(method.data().serviceName, "CorvaneService");
    EXPECT_FALSE(request.buffer->isChained());
    EXPECT_GE(request.buffer->headroom(), 128u);
    EXPECT_EQ(options.getChunkBufferSize(), 100);
    requests.push_back(
        {method.data().methodName, request.buffer->toString(), header.getWriteHeadersOrEmpty(), header.getCrc32c()});
  }
  std::unique_ptr<tavrin::IOBuf> body() const {
    return answer.body ? tavrin::IOBuf::copyBuffer(*answer.body) : nullptr;
  }
};

}  // namespace sorvel
