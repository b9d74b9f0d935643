#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "sorvel/metadata/Record-inl.h"
#include "sorvel/transport/rocket/framing/Frames.h"
#include "sorvel/transport/rocket/framing/Parser.h"
#include "sorvel/transport/rocket/payload/PayloadSerializer.h"
#include "tavrin/io/async/AsyncSocket.h"
#include "tavrin/io/async/EventBase.h"

namespace bench {

// The argument and the answer of calls, and the elements of streams.
struct Message : sorvel::Record<Message> {
  std::string data;
  static constexpr auto fields() { return sorvel::fieldList("Message", sorvel::field<1>("data", &Message::data)); }
};

// Serves one rocket connection until the client closes it: echoes what calls bring, and answers a stream request with
// elements like the one it brings, as many as the client allows.
class RocketServer final : public tavrin::DelayedDestruction, private tavrin::EventBase::LoopCallback {
 public:
  static void run(int connection) {
    tavrin::EventBase base;
    RocketServer server(base, connection);
    base.loopForever();
  }

  // The parser's.
  void handleFrame(std::unique_ptr<tavrin::IOBuf> frame);
  void close(tavrin::exception_wrapper) { base_.terminateLoopSoon(); }

 private:
  RocketServer(tavrin::EventBase& base, int connection)
      : base_(base), socket_(tavrin::AsyncSocket::newSocket(&base, tavrin::NetworkSocket(connection))) {
    socket_->setReadCallback(&parser_);
  }
  ~RocketServer() override { socket_->setReadCallback(nullptr); }

  Message argumentOf(sorvel::rocket::Payload&& request);
  void answer(sorvel::rocket::StreamId id, const Message& message, uint16_t flags);
  void sendElements(uint32_t count);
  void send(std::unique_ptr<tavrin::IOBuf> frame);
  // At the end of the loop's pass, all frames of the pass go out together.
  void invoke() override { socket_->writeChain(nullptr, std::move(out_)); }

  tavrin::EventBase& base_;
  tavrin::AsyncSocket::UniquePtr socket_;
  sorvel::rocket::Parser<RocketServer> parser_{*this};
  std::unique_ptr<tavrin::IOBuf> out_;
  sorvel::rocket::StreamId stream_ = 0;
  Message element_;
};

}  // namespace bench
