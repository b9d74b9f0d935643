/*
 * Measures message traffic over a loopback connection: a one-way stream against Boost.Asio, and
 * round trips against libevent's bufferevent. A message is its length in four big-endian bytes and
 * then that many bytes, as messageOf builds it; the receiving sides put whole messages together
 * again from what the socket delivers. In the stream a second thread sends until its write fails,
 * so the receiver has to close its end before that thread can be joined. The round trips keep both
 * ends on one loop, which turns until the answer has set a flag.
 */
#include <array>
#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include <event2/buffer.h>
#include <event2/bufferevent.h>
#include <event2/event.h>
#include <boost/asio.hpp>

#include "bench/Comparison.h"
#include "bench/LoopbackConnection.h"
#include "tavrin/io/Cursor.h"
#include "tavrin/io/IOBufQueue.h"
#include "tavrin/io/async/AsyncSocket.h"

namespace bench {
namespace {

using boost::asio::ip::tcp;
using tavrin::AsyncSocket;
using tavrin::EventBase;
using tavrin::IOBuf;

// Gives each message to a function, without its four bytes of length.
class MessageReader : public tavrin::AsyncReader::ReadCallback {
 public:
  explicit MessageReader(std::function<void(std::unique_ptr<IOBuf>)> handle) : handle_(std::move(handle)) {}

  void getReadBuffer(void** buffer, size_t* length) override {
    std::tie(*buffer, *length) = queue_.preallocate(4096, 65536);
  }
  // A read may end in the middle of a message, or bring several. With 250 bytes queued and
  // messages of 4 + 96, two are handed on and 50 bytes wait for the next read.
  void onDataRead(size_t length) noexcept override {
    queue_.postallocate(length);
    while (queue_.chainLength() >= 4) {
      // Only looks at the length: it's still in the queue if the message is incomplete, and is
      // read again next time.
      const uint32_t size = tavrin::io::Cursor(queue_.front()).readBE<uint32_t>();
      if (queue_.chainLength() < 4 + size) break;
      queue_.trimStart(4);
      handle_(queue_.split(size));
    }
  }
  void readEOF() noexcept override {}
  void readErr(const tavrin::AsyncSocketException&) noexcept override {}

 private:
  tavrin::IOBufQueue queue_{tavrin::IOBufQueue::cacheChainLength()};
  std::function<void(std::unique_ptr<IOBuf>)> handle_;
};

// The length doesn't count itself: messageOf(96) gives 100 bytes that begin with 00 00 00 60 in
// hex.
std::string messageOf(size_t size) {
  std::string message(4 + size, 'x');
  const uint32_t prefix = htonl(static_cast<uint32_t>(size));
  std::memcpy(message.data(), &prefix, sizeof prefix);
  return message;
}

constexpr size_t kMessageSize = 16384;
constexpr int kMessages = 1000;

// One thread sends message after message, this one takes them a thousand at a time.

class MessageSender : public tavrin::AsyncWriter::WriteCallback {
 public:
  explicit MessageSender(AsyncSocket& socket) : socket_(socket) {}
  // As many as the system takes, then one more each time the last one is through.
  void writeSuccess() noexcept override { sent_ = true; }
  void writeErr(size_t, const tavrin::AsyncSocketException&) noexcept override { failed_ = true; }
  void run(EventBase& base) {
    while (!failed_) {
      // Cleared before the write, in case writeSuccess is called inside it; clearing it afterwards
      // would lose that and leave the loop waiting.
      sent_ = false;
      socket_.write(this, message_.data(), message_.size());
      while (!sent_ && !failed_) base.runLoopOnce();
    }
  }

 private:
  AsyncSocket& socket_;
  const std::string message_ = messageOf(kMessageSize);
  bool sent_ = false;
  bool failed_ = false;
};

void streamThroughAsyncSocket(State& state) {
  LoopbackConnection connection;
  // The descriptor is released on this thread, before the new one starts. The thread is declared
  // ahead of base and socket, so its join comes after closeNow() has made its write fail.
  std::jthread sender([fd = connection.release(0)] {
    EventBase base;
    auto socket = AsyncSocket::newSocket(&base, tavrin::NetworkSocket(fd));
    MessageSender(*socket).run(base);
  });
  EventBase base;
  auto socket = AsyncSocket::newSocket(&base, tavrin::NetworkSocket(connection.release(1)));
  // Goes below zero when a read brings more than the batch needs: after -3, the next pass waits
  // for 997 messages.
  int left = 0;
  MessageReader reader([&](std::unique_ptr<IOBuf> message) {
    benchmark::DoNotOptimize(message->data());
    if (--left == 0) base.terminateLoopSoon();
  });
  socket->setReadCallback(&reader);
  for (auto _ : state) {
    left += kMessages;  // some may have come early
    base.loopForever();
  }
  state.SetItemsProcessed(state.iterations() * kMessages);
  socket->setReadCallback(nullptr);
  socket->closeNow();
}

void streamThroughAsio(State& state) {
  LoopbackConnection connection;
  std::jthread sender([fd = connection.release(0)] {
    boost::asio::io_context context(1);
    tcp::socket socket(context, tcp::v4(), fd);
    const std::string message = messageOf(kMessageSize);
    // The lambda calls itself through this variable, which has to outlive the handlers. It does,
    // as run() returns only when no write is left, after the first error.
    std::function<void()> sendNext = [&] {
      boost::asio::async_write(socket, boost::asio::buffer(message), [&](boost::system::error_code error, size_t) {
        if (!error) sendNext();
      });
    };
    sendNext();
    context.run();
  });
  boost::asio::io_context context(1);
  tcp::socket socket(context, tcp::v4(), connection.release(1));
  int left = 0;
  uint32_t prefix = 0;
  std::function<void()> readNext = [&] {
    boost::asio::async_read(
        socket, boost::asio::buffer(&prefix, sizeof prefix), [&](boost::system::error_code, size_t) {
          auto message = std::make_unique<std::vector<char>>(ntohl(prefix));
          // Taken before the pointer moves into the handler. The vector itself stays where it is
          // on the heap, so the buffer remains valid.
          const auto place = boost::asio::buffer(*message);
          boost::asio::async_read(socket, place, [&, message = std::move(message)](boost::system::error_code, size_t) {
            benchmark::DoNotOptimize(message->data());
            if (--left == 0) context.stop();
            // The next read is started even after stop(), so that the following run() has work to
            // wait for.
            readNext();
          });
        });
  };
  readNext();
  for (auto _ : state) {
    left += kMessages;  // some may have come early
    context.run();
    context.restart();
  }
  state.SetItemsProcessed(state.iterations() * kMessages);
  socket.close();
}

// Request and answer of 100 bytes, both ends on this thread.

void roundTripsOfAsyncSocket(State& state) {
  LoopbackConnection connection;
  EventBase base;
  auto client = AsyncSocket::newSocket(&base, tavrin::NetworkSocket(connection.release(0)));
  auto server = AsyncSocket::newSocket(&base, tavrin::NetworkSocket(connection.release(1)));
  const std::string message = messageOf(96);
  bool answered = false;
  MessageReader answer([&](std::unique_ptr<IOBuf>) { server->write(nullptr, message.data(), message.size()); });
  MessageReader finish([&](std::unique_ptr<IOBuf>) { answered = true; });
  server->setReadCallback(&answer);
  client->setReadCallback(&finish);
  for (auto _ : state) {
    answered = false;
    client->write(nullptr, message.data(), message.size());
    while (!answered) base.runLoopOnce();
  }
  // The readers are declared after the sockets and so are destroyed first; the sockets must not
  // refer to them any more.
  client->setReadCallback(nullptr);
  server->setReadCallback(nullptr);
}

void roundTripsOfBufferevent(State& state) {
  LoopbackConnection connection;
  const std::unique_ptr<event_base, decltype(&event_base_free)> base(event_base_new(), &event_base_free);
  const std::string message = messageOf(96);
  struct End {
    std::unique_ptr<bufferevent, decltype(&bufferevent_free)> socket;
    std::function<void()> handle;
  };
  auto makeEnd = [&](int side, std::function<void()> handle) {
    return End{{bufferevent_socket_new(base.get(), connection.release(side), BEV_OPT_CLOSE_ON_FREE), &bufferevent_free},
               std::move(handle)};
  };
  bool answered = false;
  End server = makeEnd(1, [&] { bufferevent_write(server.socket.get(), message.data(), message.size()); });
  End client = makeEnd(0, [&] { answered = true; });
  for (End* end : {&client, &server}) {
    auto read = [](bufferevent* socket, void* self) {
      evbuffer* input = bufferevent_get_input(socket);
      uint32_t prefix = 0;
      // evbuffer_copyout leaves the bytes in place and returns fewer than four when no whole
      // length is there yet.
      while (evbuffer_copyout(input, &prefix, sizeof prefix) == sizeof prefix &&
             evbuffer_get_length(input) >= 4 + ntohl(prefix)) {
        // Has to hold a message together with its length, here 100 bytes.
        std::array<char, 4096> data;
        evbuffer_remove(input, data.data(), 4 + ntohl(prefix));
        static_cast<End*>(self)->handle();
      }
    };
    bufferevent_setcb(end->socket.get(), read, nullptr, nullptr, end);
    bufferevent_enable(end->socket.get(), EV_READ);
  }
  for (auto _ : state) {
    answered = false;
    bufferevent_write(client.socket.get(), message.data(), message.size());
    while (!answered) event_base_loop(base.get(), EVLOOP_ONCE);
  }
}

const Comparisons rows = {
    {"stream of 16 KB messages over loopback", "Boost.Asio", 1, 1, streamThroughAsyncSocket, streamThroughAsio},
    {"request and answer of 100 bytes", "libevent bufferevent", 1, 0, roundTripsOfAsyncSocket, roundTripsOfBufferevent},
};

}  // namespace
}  // namespace bench
