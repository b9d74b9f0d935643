#include "tavrin/io/async/AsyncSocket.h"

#include <array>
#include <cerrno>
#include <cstring>
#include <functional>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <linux/net_tstamp.h>
#include <netinet/tcp.h>

#include "tavrin/File.h"
#include "tavrin/io/async/EventBaseBackend.h"
#include "tavrin/io/async/ShutdownSocketSet.h"

extern constinit thread_local int allocationsLeft;  // RequestTest.cpp has it, and the program's one operator new

namespace tavrin {

namespace {

using namespace std::chrono_literals;

// All callbacks of one socket. They write down what they hear; `onEvent` may act on the socket from inside.
struct Recorder : AsyncSocket::ConnectCallback, AsyncReader::ReadCallback {
  struct Write : AsyncWriter::WriteCallback {
    Write(Recorder& recorder, int number) : recorder(recorder), number(number) {}
    void writeBegun() noexcept override { recorder.event(fmt::format("begun{}", number)); }
    void writeSuccess() noexcept override { recorder.event(fmt::format("sent{}", number)); }
    void writeErr(size_t bytesWritten, const AsyncSocketException& exception) noexcept override {
      recorder.writtenAtError = bytesWritten;
      recorder.failed(fmt::format("lost{}", number), exception);
    }
    Recorder& recorder;
    int number;
  };

  void connectSuccess() noexcept override { event("connected"); }
  void connectErr(const AsyncSocketException& exception) noexcept override { failed("unconnected", exception); }
  void preConnect(NetworkSocket) override { event("preConnect"); }
  void getReadBuffer(void** buffer, size_t* length) override {
    if (throwing) throw std::runtime_error("no memory");
    if (onBuffer) onBuffer();
    *buffer = this->buffer.data();
    *length = std::min(bufferSize, this->buffer.size());
  }
  void onDataRead(size_t length) noexcept override {
    received.append(buffer.data(), length);
    event(fmt::format("read{}", length));
  }
  void readEOF() noexcept override { event("eof"); }
  void readErr(const AsyncSocketException& exception) noexcept override { failed("readErr", exception); }

  void failed(std::string name, const AsyncSocketException& exception) {
    lastError = exception.what();
    event(name);
  }
  void event(std::string name) {
    trace += trace.empty() ? name : " " + name;
    if (onEvent) onEvent(name);
  }

  std::function<void(const std::string&)> onEvent;
  std::function<void()> onBuffer;
  std::string trace;
  std::string received;
  std::string lastError;
  size_t writtenAtError = 0;
  std::array<char, 4096> buffer;
  size_t bufferSize = 4096;
  bool throwing = false;
  std::array<Write, 3> writes{Write(*this, 0), Write(*this, 1), Write(*this, 2)};
};

// Counts the calls, fails one of them, sends at most `sendLimit` bytes a call and, when asked, says every other time
// that a send would block.
struct ScriptedCalls : netops::Dispatcher {
  bool fails() {
    if (++calls != failingCall) return false;
    errno = error;
    return true;
  }
  NetworkSocket socket(int family, int type, int protocol) override {
    if (fails()) return NetworkSocket();
    ++open;
    return Dispatcher::socket(family, type, protocol);
  }
  int close(NetworkSocket socket) override {
    --open;
    return Dispatcher::close(socket);
  }
  int connect(NetworkSocket socket, const sockaddr* address, socklen_t length) override {
    return fails() ? -1 : Dispatcher::connect(socket, address, length);
  }
  int getsockname(NetworkSocket socket, sockaddr* address, socklen_t* length) override {
    return fails() ? -1 : Dispatcher::getsockname(socket, address, length);
  }
  int getsockopt(NetworkSocket socket, int level, int option, void* value, socklen_t* length) override {
    return fails() ? -1 : Dispatcher::getsockopt(socket, level, option, value, length);
  }
  int setsockopt(NetworkSocket socket, int level, int option, const void* value, socklen_t length) override {
    return fails() ? -1 : Dispatcher::setsockopt(socket, level, option, value, length);
  }
  int bind(NetworkSocket socket, const sockaddr* address, socklen_t length) override {
    return fails() ? -1 : Dispatcher::bind(socket, address, length);
  }
  ssize_t recv(NetworkSocket socket, void* buffer, size_t length, int flags) override {
    if (std::exchange(readsNothing, false)) {
      errno = EAGAIN;
      return -1;
    }
    return fails() ? -1 : Dispatcher::recv(socket, buffer, length, flags);
  }
  ssize_t sendmsg(NetworkSocket socket, const msghdr* message, int flags) override {
    sendFlags = flags;
    if (fails()) return -1;
    if (blocksBetween && ++sends % 2 == 0) {
      errno = EAGAIN;
      return -1;
    }
    msghdr part = *message;
    iovec vectors[16];
    EXPECT_LE(part.msg_iovlen, 16u);
    size_t room = sendLimit;
    size_t count = 0;
    for (; count < part.msg_iovlen && room > 0; ++count) {
      vectors[count] = part.msg_iov[count];
      vectors[count].iov_len = std::min(vectors[count].iov_len, room);
      room -= vectors[count].iov_len;
    }
    part.msg_iov = vectors;
    part.msg_iovlen = count;
    return Dispatcher::sendmsg(socket, &part, flags);
  }

  int failingCall = 0;
  int error = ECONNRESET;
  int calls = 0;
  int sends = 0;
  int open = 0;
  int sendFlags = 0;
  size_t sendLimit = SIZE_MAX;
  bool blocksBetween = false;
  bool readsNothing = false;  // the next time
};

// Accepts one connection on a port of this host and sends back what it reads, on the test's own loop.
class EchoServer : EventHandler, AsyncReader::ReadCallback, AsyncWriter::WriteCallback {
 public:
  // The options hold for the accepted connection too.
  explicit EchoServer(EventBase* base, const SocketOptionMap& options = emptySocketOptionMap())
      : EventHandler(base), base_(base) {
    listener_ = netops::socket(AF_INET, SOCK_STREAM, 0);
    EXPECT_EQ(applySocketOptions(listener_, options, SocketOptionKey::ApplyPos::PRE_BIND), 0);
    sockaddr_in any{};
    any.sin_family = AF_INET;
    any.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(netops::bind(listener_, reinterpret_cast<sockaddr*>(&any), sizeof(any)), 0);
    EXPECT_EQ(netops::listen(listener_, 8), 0);
    address.setFromLocalOfSocket(listener_);
    changeHandlerFD(listener_);
    registerInternalHandler(READ);
  }
  ~EchoServer() override {
    unregisterHandler();
    netops::close(listener_);
  }

  SocketAddress address;
  AsyncSocket::UniquePtr socket;

 private:
  void handlerReady(uint16_t) noexcept override {
    const NetworkSocket accepted = netops::accept(listener_, nullptr, nullptr);
    if (!accepted.valid()) return;
    socket = AsyncSocket::newSocket(base_, accepted);
    socket->setReadCallback(this);
  }
  void getReadBuffer(void** buffer, size_t* length) override {
    *buffer = buffer_.data();
    *length = buffer_.size();
  }
  void onDataRead(size_t length) noexcept override {
    socket->writeChain(this, IOBuf::copyBuffer(buffer_.data(), length));
  }
  void readEOF() noexcept override { socket->close(); }
  void readErr(const AsyncSocketException&) noexcept override {}
  void writeSuccess() noexcept override {}
  void writeErr(size_t, const AsyncSocketException&) noexcept override {}

  EventBase* base_;
  NetworkSocket listener_;
  std::array<char, 65536> buffer_;
};

struct AsyncSocketTest : testing::Test {
  // Adopts one end of a pair; the test holds the other.
  AsyncSocket::UniquePtr makeConnected() {
    NetworkSocket pair[2];
    EXPECT_EQ(netops::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, pair), 0);
    peer = File(pair[1].fd);
    auto socket = AsyncSocket::newSocket(&base, pair[0]);
    socket->setNetopsDispatcher(calls);
    return socket;
  }
  std::string readAtPeer(size_t size) {
    std::string text(size, '\0');
    const ssize_t count = ::read(peer.fd(), text.data(), size);
    text.resize(count > 0 ? static_cast<size_t>(count) : 0);
    return text;
  }
  // Until a callback came.
  void loopOnceFor(const Recorder& recorder) {
    const std::string before = recorder.trace;
    for (int i = 0; i < 10 && recorder.trace == before; ++i) base.runLoopOnce();
  }
  // The system takes nothing more from now on.
  void fillTowardsPeer(const AsyncSocket& socket) {
    const std::string block(65536, 'x');
    while (netops::send(socket.getNetworkSocket(), block.data(), block.size(), MSG_DONTWAIT) > 0) {
    }
  }

  EventBase base;
  File peer;
  std::shared_ptr<ScriptedCalls> calls = std::make_shared<ScriptedCalls>();
  Recorder recorder;
};

}  // namespace

// --- Whatever fails and whatever a callback does: every party is told once, in order, and no descriptor stays open.

TEST_F(AsyncSocketTest, EveryCallMayFailAndEveryCallbackMayEndTheSocket) {
  enum Act { Nothing, Close, CloseNow, Reset, Destroy };
  EchoServer* server = nullptr;

  auto run = [&](int failingCall, Act act, int actingEvent) {
    SCOPED_TRACE(fmt::format("failing call {}, act {} in event {}", failingCall, int(act), actingEvent));
    EchoServer echo(&base);
    server = &echo;
    calls = std::make_shared<ScriptedCalls>();
    calls->failingCall = failingCall;
    calls->sendLimit = 1500;
    calls->blocksBetween = true;
    auto client = AsyncSocket::newSocket(&base);
    client->setNetopsDispatcher(calls);

    Recorder heard;
    int events = 0;
    heard.onEvent = [&](const std::string&) {
      if (++events == actingEvent) {
        if (act == Close) client->close();
        if (act == CloseNow) client->closeNow();
        if (act == Reset) client->closeWithReset();
        if (act == Destroy) client.reset();
      }
      if (client && heard.received.size() == 4030) client->close();
    };
    int writes = 0;
    bool reads = false;
    client->connect(&heard, server->address, 1000, emptySocketOptionMap(), SocketAddress("127.0.0.1", 0));
    if (client) {
      reads = true;
      client->setReadCallback(&heard);
    }
    for (size_t size : {10u, 4000u, 20u}) {
      if (!client) break;
      auto chain = IOBuf::copyBuffer(std::string(size / 2, 'a'));
      chain->appendChainAtTail(IOBuf::create(5));
      chain->appendChainAtTail(IOBuf::copyBuffer(std::string(size / 2, 'b')));
      client->writeChain(&heard.writes[writes++], std::move(chain));
    }
    bool hung = false;
    base.tryRunAfterDelay(
        [&] {
          hung = true;
          client.reset();
          server->socket.reset();
        },
        5000, TimeoutKind::INTERNAL);
    base.runLoop();
    base.clearCobTimeouts();
    EXPECT_FALSE(hung);
    if (client) {
      EXPECT_EQ(client->getAppBytesBuffered() + client->getRetainedBufferBytes(), 0u);
    }
    client.reset();
    EXPECT_EQ(calls->open, 0);

    auto count = [&](const std::string& name) {
      int found = 0;
      for (size_t at = 0; (at = heard.trace.find(name, at)) != std::string::npos; ++at) ++found;
      return found;
    };
    // "unconnected" holds "connected".
    EXPECT_EQ(count("connected"), 1);
    EXPECT_EQ(count("eof") + count("readErr"), reads ? 1 : 0);
    size_t last = 0;
    for (int i = 0; i < writes; ++i) {
      EXPECT_EQ(count(fmt::format("sent{}", i)) + count(fmt::format("lost{}", i)), 1);
      EXPECT_LE(count(fmt::format("begun{}", i)), 1);
      const size_t told =
          std::min(heard.trace.find(fmt::format("sent{}", i)), heard.trace.find(fmt::format("lost{}", i)));
      EXPECT_GE(told, last);
      last = told;
    }
    if (testing::Test::HasFailure()) ADD_FAILURE() << heard.trace;
    return std::pair(calls->calls, events);
  };

  const auto [callCount, eventCount] = run(0, Nothing, 0);
  EXPECT_GE(callCount, 12);
  EXPECT_GE(eventCount, 10);
  for (int failingCall = 0; failingCall <= callCount && !HasFailure(); ++failingCall) {
    run(failingCall, Nothing, 0);
    for (Act act : {Close, CloseNow, Reset, Destroy}) {
      for (int event = 1; event <= eventCount && !HasFailure(); ++event) run(failingCall, act, event);
    }
  }
}

// --- A real connection

TEST_F(AsyncSocketTest, EchoesFiftyMegabytesInOrder) {
  static constexpr size_t kTotal = 50 << 20;
  static constexpr size_t kPeriod = (1 << 20) - 3;
  std::mt19937_64 random(1);
  std::string pattern(2 * kPeriod, '\0');
  for (size_t i = 0; i < kPeriod; ++i) pattern[i] = pattern[i + kPeriod] = static_cast<char>(random());

  struct Client : AsyncReader::ReadCallback, AsyncWriter::WriteCallback {
    Client(AsyncSocket& socket, const std::string& pattern, std::mt19937_64& random)
        : socket(socket), pattern(pattern), random(random) {}
    void writeNext() {
      if (written == kTotal) return;
      const size_t size = std::min<size_t>(kTotal - written, random() % 2 ? random() % 200 : random() % 300000);
      auto chain = IOBuf::makeWrapped(pattern.data() + written % kPeriod, size / 2);
      chain->appendChainAtTail(IOBuf::makeWrapped(pattern.data() + written % kPeriod + size / 2, size - size / 2));
      written += size;
      socket.writeChain(this, std::move(chain));
    }
    void writeSuccess() noexcept override {
      socket.getEventBase()->queueLoopFunction([this] { writeNext(); });
    }
    void writeErr(size_t, const AsyncSocketException& exception) noexcept override {
      ADD_FAILURE() << exception.what();
    }
    void getReadBuffer(void** place, size_t* length) override {
      *place = buffer.data();
      *length = buffer.size();
    }
    void onDataRead(size_t length) noexcept override {
      for (size_t done = 0; done < length;) {
        const size_t at = (read + done) % kPeriod;
        const size_t size = std::min(length - done, kPeriod);
        equal = equal && std::memcmp(buffer.data() + done, pattern.data() + at, size) == 0;
        done += size;
      }
      read += length;
      if (read == kTotal) socket.close();
    }
    void readEOF() noexcept override {}
    void readErr(const AsyncSocketException& exception) noexcept override { ADD_FAILURE() << exception.what(); }

    AsyncSocket& socket;
    const std::string& pattern;
    std::mt19937_64& random;
    std::vector<char> buffer = std::vector<char>(100000);
    size_t written = 0;
    size_t read = 0;
    bool equal = true;
  };

  // Small buffers need small segments: one that doesn't fit the receiver's buffer is sent only after a pause of 200 ms.
  constexpr auto kPreBind = SocketOptionKey::ApplyPos::PRE_BIND;
  const SocketOptionMap small{{{IPPROTO_TCP, TCP_MAXSEG, kPreBind}, 1000},
                              {{SOL_SOCKET, SO_SNDBUF, kPreBind}, 8192},
                              {{SOL_SOCKET, SO_RCVBUF, kPreBind}, 8192}};
  EchoServer server(&base, small);
  auto socket = AsyncSocket::newSocket(&base);
  socket->connect(nullptr, server.address, 0, small);
  Client client(*socket, pattern, random);
  socket->setReadCallback(&client);
  for (int i = 0; i < 4; ++i) client.writeNext();
  base.runLoop();
  EXPECT_EQ(client.read, kTotal);
  EXPECT_TRUE(client.equal);
  EXPECT_EQ(socket->getAppBytesWritten(), kTotal);
  EXPECT_EQ(socket->getAppBytesReceived(), kTotal);
  EXPECT_EQ(socket->getRetainedBufferBytes(), 0u);
}

// --- Connecting

TEST_F(AsyncSocketTest, ConnectsSendsWhatWaitedAndKnowsItsAddresses) {
  EchoServer server(&base);
  auto socket = AsyncSocket::newSocket(&base);
  EXPECT_FALSE(socket->good());
  EXPECT_EQ(socket->setNoDelay(true), EINVAL);
  socket->connect(&recorder, server.address);
  EXPECT_TRUE(socket->connecting());
  int noDelay = 0;
  socklen_t length = sizeof(noDelay);
  EXPECT_EQ(socket->getSockOpt(IPPROTO_TCP, TCP_NODELAY, &noDelay, &length), 0);
  EXPECT_NE(noDelay, 0);
  socket->setReadCallback(&recorder);
  socket->write(&recorder.writes[0], "hello", 5);
  recorder.onEvent = [&](const std::string& event) {
    if (event == "read5") socket->shutdownWrite();
  };
  base.runLoop();
  EXPECT_EQ(recorder.trace, "preConnect connected begun0 sent0 read5 eof");
  EXPECT_EQ(recorder.received, "hello");
  SocketAddress local, peer;
  socket->getLocalAddress(&local);
  socket->getPeerAddress(&peer);
  EXPECT_EQ(peer, server.address);
  EXPECT_NE(local.getPort(), peer.getPort());
  const auto connectTime = socket->getConnectTime();
  socket->closeNow();
  EXPECT_EQ(socket->getConnectTime(), connectTime);
  EXPECT_TRUE(socket->isClosedByPeer());
}

TEST_F(AsyncSocketTest, ConnectFailures) {
  auto server = std::make_unique<EchoServer>(&base);
  const SocketAddress free = server->address;
  server.reset();

  struct Case {
    const char* name;
    std::function<void(AsyncSocket&)> connect;
    const char* trace;
    const char* error;
  };
  const Case cases[] = {
      {"refused", [&](AsyncSocket& socket) { socket.connect(&recorder, free); }, "preConnect unconnected",
       "AsyncSocketException: connect failed, type = Socket not open, errno = 111 (Connection refused)"},
      // Bound to the port it connects to, a socket reaches itself.
      {"itself", [&](AsyncSocket& socket) { socket.connect(&recorder, free, 0, emptySocketOptionMap(), free); },
       "preConnect unconnected",
       "AsyncSocketException: connect failed, type = Socket not open, errno = 111 (Connection refused)"},
      {"itself by any address",
       [&](AsyncSocket& socket) {
         socket.connect(&recorder, SocketAddress("0.0.0.0", free.getPort()), 0, emptySocketOptionMap(), free);
       },
       "preConnect unconnected",
       "AsyncSocketException: connect failed, type = Socket not open, errno = 111 (Connection refused)"},
      {"no address", [&](AsyncSocket& socket) { socket.connect(&recorder, SocketAddress()); }, "unconnected",
       "failed to create socket (peer=<uninitialized address>), type = Internal error, errno = "},
      {"bad option",
       [&](AsyncSocket& socket) {
         socket.connect(&recorder, free, 0, {{{SOL_SOCKET, SO_RCVTIMEO}, std::string("x")}});
       },
       "unconnected", "failed to set socket option (peer="},
      {"foreign address",
       [&](AsyncSocket& socket) {
         socket.connect(&recorder, free, 0, emptySocketOptionMap(), SocketAddress("192.0.2.1", 0));
       },
       "unconnected", "failed to bind to async socket: 192.0.2.1:0, type = Socket not open"},
      {"twice",
       [&](AsyncSocket& socket) {
         socket.connect(nullptr, free);
         socket.connect(&recorder, free);
       },
       "unconnected", "connect() called with socket in invalid state, type = Socket already open"},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    recorder.trace.clear();
    auto socket = AsyncSocket::newSocket(&base);
    test.connect(*socket);
    base.runLoop();
    EXPECT_EQ(recorder.trace, test.trace);
    EXPECT_NE(recorder.lastError.find(test.error), std::string::npos) << recorder.lastError;
    EXPECT_TRUE(socket->error());
    EXPECT_FALSE(socket->getNetworkSocket().valid());
  }
}

// A connection that neither comes nor fails: a descriptor that is never writable.
struct StuckCalls : netops::Dispatcher {
  NetworkSocket socket(int, int, int) override {
    NetworkSocket pair[2];
    netops::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, pair);
    const std::string block(65536, 'x');
    while (netops::send(pair[0], block.data(), block.size(), 0) > 0) {
    }
    other = File(pair[1].fd);
    return pair[0];
  }
  int connect(NetworkSocket, const sockaddr*, socklen_t) override {
    errno = EINPROGRESS;
    return -1;
  }
  File other;
};

TEST_F(AsyncSocketTest, EndsWhileConnecting) {
  struct Case {
    const char* name;
    std::function<void(AsyncSocket&)> act;
    const char* trace;
    const char* error;
  };
  const Case cases[] = {
      {"time-out", [](AsyncSocket&) {}, "preConnect unconnected lost0 lost1 readErr",
       "connect timed out after 5ms, type = Timed out"},
      {"closeNow", [](AsyncSocket& socket) { socket.closeNow(); }, "preConnect unconnected lost0 lost1 eof",
       "socket closed locally, type = End of file"},
      {"cancelConnect", [](AsyncSocket& socket) { socket.cancelConnect(); }, "preConnect lost0 lost1 eof",
       "socket closed locally, type = End of file"},
      {"shutdownWriteNow", [](AsyncSocket& socket) { socket.shutdownWriteNow(); },
       "preConnect lost0 lost1 unconnected readErr", "connect timed out after 5ms, type = Timed out"},
      {"close", [](AsyncSocket& socket) { socket.close(); }, "preConnect eof unconnected lost0 lost1",
       "connect timed out after 5ms, type = Timed out"},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    recorder.trace.clear();
    auto socket = AsyncSocket::newSocket(&base);
    socket->setNetopsDispatcher(std::make_shared<StuckCalls>());
    socket->connect(&recorder, SocketAddress("127.0.0.1", 1), 5);
    socket->setReadCallback(&recorder);
    socket->write(&recorder.writes[0], "a", 1);
    socket->write(&recorder.writes[1], "b", 1);
    test.act(*socket);
    base.runLoop();
    EXPECT_EQ(recorder.trace, test.trace);
    EXPECT_NE(recorder.lastError.find(test.error), std::string::npos) << recorder.lastError;
    EXPECT_EQ(socket->getAppBytesBuffered(), 0u);
  }
}

TEST_F(AsyncSocketTest, FastOpenConnectsWithTheFirstWrite) {
  EchoServer server(&base);
  auto socket = AsyncSocket::newSocket(&base);
  socket->enableTfo();
  socket->connect(&recorder, server.address);
  socket->setReadCallback(&recorder);
  EXPECT_EQ(recorder.trace, "preConnect connected");
  socket->write(&recorder.writes[0], "hello", 5);
  EXPECT_TRUE(socket->connecting());
  recorder.onEvent = [&](const std::string& event) {
    if (event == "read5") socket->close();
  };
  base.runLoop();
  EXPECT_EQ(recorder.trace, "preConnect connected begun0 sent0 read5 eof");
}

TEST_F(AsyncSocketTest, ConnectsToAUnixPathAtOnce) {
  const std::string path = fmt::format("{}/socket-{}", testing::TempDir(), ::getpid());
  SocketAddress address;
  address.setFromUnixPath(path);
  sockaddr_storage storage;
  const socklen_t length = address.fillSockaddrStorage(&storage);
  const File listener(netops::socket(AF_UNIX, SOCK_STREAM, 0).fd);
  ASSERT_EQ(::bind(listener.fd(), reinterpret_cast<sockaddr*>(&storage), length), 0);
  ASSERT_EQ(::listen(listener.fd(), 1), 0);

  // What is set up before the connection starts with it.
  auto socket = AsyncSocket::newSocket(&base);
  recorder.onEvent = [&](const std::string& event) {
    if (event != "preConnect") return;
    socket->setReadCallback(&recorder);
    socket->write(&recorder.writes[0], "hello", 5);
  };
  socket->connect(&recorder, address);
  EXPECT_EQ(recorder.trace, "preConnect connected begun0 sent0");
  const File accepted(::accept(listener.fd(), nullptr, nullptr));
  ASSERT_EQ(::write(accepted.fd(), "back", 4), 4);
  loopOnceFor(recorder);
  EXPECT_EQ(recorder.received, "back");
  ::unlink(path.c_str());
}

// --- Writing

TEST_F(AsyncSocketTest, QueuesWhatTheSystemDoesNotTake) {
  auto socket = makeConnected();
  // All taken at once: no request, nothing kept. More vectors than one send holds still go out at once.
  auto chain = IOBuf::copyBuffer("0");
  for (int i = 1; i < 100; ++i) chain->appendChainAtTail(IOBuf::copyBuffer(std::to_string(i % 10)));
  socket->writeChain(&recorder.writes[0], std::move(chain));
  EXPECT_EQ(recorder.trace, "begun0 sent0");
  EXPECT_EQ(calls->calls, 7);
  EXPECT_EQ(calls->sendFlags, MSG_DONTWAIT);
  EXPECT_EQ(readAtPeer(200).substr(88), "890123456789");

  recorder.trace.clear();
  calls->sendLimit = 6;
  socket->setSendTimeout(60000);
  auto parts = IOBuf::copyBuffer("abcd");
  parts->appendChainAtTail(IOBuf::create(100));
  parts->appendChainAtTail(IOBuf::copyBuffer("efghijkl"));
  const size_t kept = parts->prev()->capacity();
  socket->writeChain(&recorder.writes[0], std::move(parts));
  socket->write(&recorder.writes[1], "mn", 2);
  EXPECT_EQ(recorder.trace, "begun0");
  EXPECT_EQ(socket->getAppBytesBuffered(), 8u);
  EXPECT_LE(socket->getRetainedBufferBytes(), kept + 200);
  while (socket->getAppBytesBuffered() > 0) base.runLoopOnce();
  EXPECT_EQ(recorder.trace, "begun0 sent0 begun1 sent1");
  EXPECT_EQ(readAtPeer(100), "abcdefghijklmn");
  EXPECT_EQ(socket->getRetainedBufferBytes(), 0u);
  EXPECT_TRUE(socket->isDetachable());  // no time-out is left that would end the idle socket
}

// Each writeSuccess() writes the next piece, and the peer takes all of them at once.
TEST_F(AsyncSocketTest, AWriterMayGoOnForEver) {
  struct KeepsUp : netops::Dispatcher {
    ssize_t sendmsg(NetworkSocket, const msghdr* message, int) override {
      return static_cast<ssize_t>(message->msg_iov->iov_len);
    }
  };
  struct Writer : AsyncWriter::WriteCallback {
    void writeSuccess() noexcept override {
      if (++sent < 100'000) socket->write(this, "a", 1);
    }
    void writeErr(size_t, const AsyncSocketException& exception) noexcept override { FAIL() << exception.what(); }
    AsyncSocket* socket;
    int sent = 0;
  } writer;
  auto socket = makeConnected();
  socket->setNetopsDispatcher(std::make_shared<KeepsUp>());
  writer.socket = socket.get();
  socket->write(&writer, "a", 1);
  EXPECT_LT(writer.sent, 1000) << "the loop doesn't get its turn";
  base.runLoop();
  EXPECT_EQ(writer.sent, 100'000);
}

TEST_F(AsyncSocketTest, NothingFollowsHalfAWriteWhenMemoryRunsOut) {
  struct Writer : AsyncWriter::WriteCallback {
    void writeSuccess() noexcept override { ADD_FAILURE(); }
    void writeErr(size_t bytesWritten, const AsyncSocketException&) noexcept override {
      allocationsLeft = -1;
      written = bytesWritten;
    }
    size_t written = 0;
  } writer;
  auto socket = makeConnected();
  socket->setCloseOnFailedWrite(false);
  calls->sendLimit = 3;
  allocationsLeft = 0;
  socket->write(&writer, "hello", 5);
  EXPECT_EQ(allocationsLeft, -1);
  EXPECT_EQ(writer.written, 3u);
  EXPECT_TRUE(socket->error());
}

TEST_F(AsyncSocketTest, WriteInsideWriteBegunGoesFirstAndWhole) {
  auto socket = makeConnected();
  calls->sendLimit = 2;
  recorder.onEvent = [&](const std::string& event) {
    if (event == "begun0") socket->write(&recorder.writes[1], "first", 5);
  };
  socket->write(&recorder.writes[0], "second", 6);
  while (socket->getAppBytesBuffered() > 0) base.runLoopOnce();
  EXPECT_EQ(readAtPeer(100), "firstsecond");
  EXPECT_EQ(recorder.trace, "begun0 begun1 sent1 sent0");
}

// Whatever a writeSuccess() writes goes out on the loop that it chose, before or after its choice.
TEST_F(AsyncSocketTest, AWriterMayMoveTheSocket) {
  for (bool writesFirst : {true, false}) {
    EventBase other;
    auto socket = makeConnected();
    recorder.trace.clear();
    recorder.onEvent = [&](const std::string& event) {
      if (event != "sent0") return;
      if (writesFirst) socket->write(&recorder.writes[1], "b", 1);
      socket->detachEventBase();
      socket->attachEventBase(&other);
      if (!writesFirst) socket->write(&recorder.writes[1], "b", 1);
    };
    socket->write(&recorder.writes[0], "a", 1);
    EXPECT_EQ(recorder.trace, writesFirst ? "begun0 sent0" : "begun0 sent0 begun1 sent1");
    other.runLoop();
    EXPECT_EQ(recorder.trace, "begun0 sent0 begun1 sent1");
  }
}

TEST_F(AsyncSocketTest, ClosesAfterTheQueuedWrites) {
  auto socket = makeConnected();
  socket->setReadCallback(&recorder);
  calls->sendLimit = 3;
  socket->write(&recorder.writes[0], "hello", 5);
  socket->close();
  EXPECT_EQ(recorder.trace, "begun0 eof");
  EXPECT_TRUE(socket->getNetworkSocket().valid());
  socket->write(&recorder.writes[1], "late", 4);
  // Writing after the end of writing fails the socket, and with it what was queued.
  EXPECT_EQ(recorder.trace, "begun0 eof lost1 lost0");
  EXPECT_EQ(recorder.writtenAtError, 3u);

  recorder.trace.clear();
  socket = makeConnected();
  socket->write(&recorder.writes[0], "hello", 5);
  socket->close();
  base.runLoop();
  EXPECT_EQ(recorder.trace, "begun0 sent0");
  EXPECT_EQ(readAtPeer(10), "hello");
  EXPECT_TRUE(socket->isClosedBySelf());
  EXPECT_FALSE(socket->getNetworkSocket().valid());

  // Only the half that writes.
  socket = makeConnected();
  socket->write(nullptr, "hello", 5);
  socket->shutdownWrite();
  base.runLoop();
  EXPECT_EQ(readAtPeer(10), "hello");
  char byte;
  EXPECT_EQ(::read(peer.fd(), &byte, 1), 0);
  EXPECT_TRUE(socket->getNetworkSocket().valid());
}

TEST_F(AsyncSocketTest, AResetReachesThePeer) {
  EchoServer server(&base);
  auto socket = AsyncSocket::newSocket(&base, server.address);
  while (!server.socket) base.runLoopOnce();
  socket->closeWithReset();
  base.runLoopOnce();
  EXPECT_TRUE(server.socket->error());
}

TEST_F(AsyncSocketTest, SendTimeoutFailsWritesThatWait) {
  auto socket = makeConnected();
  fillTowardsPeer(*socket);
  socket->setSendTimeout(10000);
  socket->write(&recorder.writes[0], "a", 1);
  socket->write(&recorder.writes[1], "b", 1);
  EXPECT_FALSE(socket->isDetachable());
  socket->setSendTimeout(0);
  EXPECT_TRUE(socket->isDetachable());
  socket->setSendTimeout(5);
  base.runLoop();
  EXPECT_EQ(recorder.trace, "begun0 lost0 lost1");
  EXPECT_NE(recorder.lastError.find("write timed out after 5ms, type = Timed out"), std::string::npos);

  // Each progress gives the rest new time. Where both are due, the loop writes before it looks at the time.
  socket = makeConnected();
  recorder.trace.clear();
  socket->setSendTimeout(1);
  calls->sendLimit = 1;
  socket->write(&recorder.writes[0], "slow", 4);
  while (socket->getAppBytesBuffered() > 0) {
    std::this_thread::sleep_for(3ms);
    base.runLoopOnce();
  }
  EXPECT_EQ(recorder.trace, "begun0 sent0");
}

TEST_F(AsyncSocketTest, AFailedWriteMayLeaveTheSocketOpen) {
  auto socket = makeConnected();
  socket->setCloseOnFailedWrite(false);
  calls->failingCall = 1;
  socket->write(&recorder.writes[0], "a", 1);
  socket->write(&recorder.writes[1], "b", 1);
  EXPECT_EQ(recorder.trace, "begun0 lost0 begun1 sent1");
  EXPECT_NE(recorder.lastError.find("writev failed (peer="), std::string::npos);
  EXPECT_TRUE(socket->good());
  EXPECT_EQ(socket->getAppBytesBuffered(), 0u);

  // Also when the write was to connect it: the next one does.
  EchoServer server(&base);
  recorder.trace.clear();
  socket = AsyncSocket::newSocket(&base);
  socket->setNetopsDispatcher(calls);
  socket->setCloseOnFailedWrite(false);
  socket->enableTfo();
  socket->connect(&recorder, server.address);
  calls->failingCall = calls->calls + 1;
  socket->write(&recorder.writes[0], "a", 1);
  socket->write(&recorder.writes[1], "b", 1);
  while (socket->getAppBytesBuffered() > 0) base.runLoopOnce();
  EXPECT_EQ(recorder.trace, "preConnect connected begun0 lost0 begun1 sent1");
}

TEST_F(AsyncSocketTest, GivesBuffersBackBeforeTheLastCallback) {
  struct Owner : AsyncWriter::WriteCallback, AsyncWriter::ReleaseBufferCallback {
    ReleaseBufferCallback* releaseBufferCallback() noexcept override { return this; }
    void releaseBuffer(std::unique_ptr<IOBuf> chain) noexcept override { released += chain->totalChainLength(); }
    void writeSuccess() noexcept override { releasedAtEnd = released; }
    void writeErr(size_t, const AsyncSocketException&) noexcept override { releasedAtEnd = released; }
    size_t released = 0;
    size_t releasedAtEnd = 0;
  };
  auto makeChain = [] {
    auto chain = IOBuf::copyBuffer("abcd");
    chain->appendChainAtTail(IOBuf::copyBuffer("efgh"));
    return chain;
  };
  auto socket = makeConnected();
  Owner atOnce, later, never, rejected;
  socket->writeChain(&atOnce, makeChain());
  EXPECT_EQ(atOnce.releasedAtEnd, 8u);
  calls->sendLimit = 5;
  socket->writeChain(&later, makeChain());
  EXPECT_EQ(later.released, 4u);
  while (socket->getAppBytesBuffered() > 0) base.runLoopOnce();
  EXPECT_EQ(later.releasedAtEnd, 8u);
  socket->writeChain(&never, makeChain());
  socket->closeNow();
  EXPECT_EQ(never.releasedAtEnd, 8u);
  socket->writeChain(&rejected, makeChain());
  EXPECT_EQ(rejected.releasedAtEnd, 8u);
  EXPECT_EQ(socket->getRetainedBufferBytes(), 0u);
}

TEST(SplitIovecRange, KeepsTheBytesOfTheRange) {
  char text[] = "0123456789";
  const iovec source[] = {{text, 3}, {text, 0}, {text + 3, 4}, {text + 7, 3}};
  for (size_t start = 0; start < 10; ++start) {
    for (size_t end = start; end < 10; ++end) {
      iovec part[4];
      std::string found;
      const size_t count = splitIovecRange(start, end, source, 4, part);
      for (size_t i = 0; i < count; ++i) found.append(static_cast<char*>(part[i].iov_base), part[i].iov_len);
      EXPECT_EQ(found, std::string(text).substr(start, end - start + 1));
    }
  }
}

// --- Reading

TEST_F(AsyncSocketTest, ReadsInPiecesAndGivesTheLoopBack) {
  auto socket = makeConnected();
  socket->setReadCallback(&recorder);
  ASSERT_EQ(::write(peer.fd(), std::string(10000, 'a').data(), 10000), 10000);
  loopOnceFor(recorder);
  EXPECT_EQ(recorder.trace, "read4096 read4096 read1808");

  recorder.trace.clear();
  recorder.bufferSize = 1;
  ASSERT_EQ(::write(peer.fd(), std::string(20, 'a').data(), 20), 20);
  loopOnceFor(recorder);
  EXPECT_EQ(recorder.received.size(), 10016u);
  loopOnceFor(recorder);
  EXPECT_EQ(recorder.received.size(), 10020u);
  socket->setReadCallback(nullptr);
  peer = File();
  base.runLoop();  // nothing is waited for
  EXPECT_EQ(recorder.trace.find("eof"), std::string::npos);
}

TEST_F(AsyncSocketTest, ComesBackWhenThereWasNothingToRead) {
  auto socket = makeConnected();
  socket->setReadCallback(&recorder);
  ASSERT_EQ(::write(peer.fd(), "hello", 5), 5);
  calls->readsNothing = true;
  loopOnceFor(recorder);
  EXPECT_EQ(recorder.trace, "read5");
}

TEST_F(AsyncSocketTest, DeliversPreReceivedDataFirst) {
  auto socket = makeConnected();
  auto data = IOBuf::copyBuffer("ab");
  data->appendChainAtTail(IOBuf::copyBuffer("cde"));
  socket->setPreReceivedData(std::move(data));
  socket->setPreReceivedData(IOBuf::copyBuffer(std::string(35, 'x')));
  EXPECT_TRUE(socket->readable());
  recorder.bufferSize = 1;
  socket->shutdownWrite();
  socket->setReadCallback(&recorder);
  EXPECT_EQ(recorder.received.size(), 16u);
  // The socket itself has nothing that would wake the loop.
  base.runLoopOnce(EVLOOP_NONBLOCK);
  EXPECT_EQ(recorder.received.size(), 32u);
  socket->detachEventBase();
  socket->attachEventBase(&base);
  base.runLoopOnce(EVLOOP_NONBLOCK);
  EXPECT_EQ(recorder.received.size(), 40u);
  ASSERT_EQ(::write(peer.fd(), "more", 4), 4);
  while (recorder.received.size() < 44) base.runLoopOnce();
  EXPECT_EQ(recorder.received, "abcde" + std::string(35, 'x') + "more");
  EXPECT_EQ(socket->getAppBytesReceived(), 44u);
}

// Time stamps of what was sent wait in the socket's error queue, and wake the loop as long as they do.
TEST_F(AsyncSocketTest, EmptiesTheErrorQueue) {
  struct Counter : EventBase::CallbackObserver {
    void callbackStarting(const void*, Kind kind) noexcept override { events += kind == HANDLER; }
    void callbackStopped(const void*, Kind) noexcept override {}
    int events = 0;
  } counter;
  EchoServer server(&base);
  auto socket = AsyncSocket::newSocket(&base, server.address);
  socket->setReadCallback(&recorder);
  const int stamps = SOF_TIMESTAMPING_TX_SOFTWARE | SOF_TIMESTAMPING_SOFTWARE;
  ASSERT_EQ(socket->setSockOpt(SOL_SOCKET, SO_TIMESTAMPING, &stamps, sizeof(stamps)), 0);
  socket->write(nullptr, "hello", 5);
  while (recorder.received.size() < 5) base.runLoopOnce();
  base.addCallbackObserver(counter);
  for (int i = 0; i < 100; ++i) base.runLoopOnce(EVLOOP_NONBLOCK);
  EXPECT_LE(counter.events, 2);
}

TEST_F(AsyncSocketTest, ReadFailures) {
  struct IovecReader : Recorder {
    IovecReader() { readMode = ReadMode::ReadIntoIovecs; }
    void getReadIovecs(std::vector<iovec>& vectors) override {
      vectors = {{buffer.data(), 3}, {buffer.data() + 3, 10}};
      vectors.resize(2000, {buffer.data() + 13, 1});  // more than the system takes
    }
  };
  struct Case {
    const char* name;
    std::function<void(Recorder&)> prepare;
    const char* error;
  };
  const Case cases[] = {
      {"empty", [](Recorder& reader) { reader.bufferSize = 0; }, "ReadCallback::getReadBuffer() returned empty buffer"},
      {"throws", [](Recorder& reader) { reader.throwing = true; },
       "ReadCallback::getReadBuffer() threw exception: no memory, type = Invalid arguments"},
      {"reset", [&](Recorder&) { calls->failingCall = 1; },
       "recv() failed (peer=<anonymous unix address>), type = Internal error, errno = 104"},
      {"backend", [](Recorder& reader) { reader.readMode = AsyncReader::ReadCallback::ReadMode::ReadZC; },
       "ReadZC failed"},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    Recorder reader;
    calls = std::make_shared<ScriptedCalls>();
    test.prepare(reader);
    auto socket = makeConnected();
    socket->setReadCallback(&reader);
    ASSERT_EQ(::write(peer.fd(), "a", 1), 1);
    loopOnceFor(reader);
    EXPECT_EQ(reader.trace, "readErr");
    EXPECT_NE(reader.lastError.find(test.error), std::string::npos) << reader.lastError;
    EXPECT_EQ(socket->getReadCallback(), nullptr);
  }

  IovecReader reader;
  auto socket = makeConnected();
  socket->setReadCallback(&reader);
  ASSERT_EQ(::write(peer.fd(), "abcdef", 6), 6);
  peer = File();
  base.runLoop();
  EXPECT_EQ(reader.trace, "read6 eof");
  // Reading is over for good.
  socket->setReadCallback(&recorder);
  EXPECT_EQ(recorder.trace, "readErr");
}

TEST_F(AsyncSocketTest, LetsABackendReceive) {
  struct Backend : EventBaseBackend {
    void receiveAsync(int fd, void* buffer, size_t length, Function<void(int)> completion) override {
      result = static_cast<int>(::read(fd, buffer, length));
      pending = std::move(completion);
    }
    int result = 0;
    Function<void(int)> pending;
  };
  Backend* backend = nullptr;
  EventBase::Settings settings;
  settings.makeBackend = [&] {
    auto made = std::make_unique<Backend>();
    backend = made.get();
    return made;
  };
  EventBase other(std::move(settings));
  auto socket = makeConnected();
  socket->detachEventBase();
  socket->attachEventBase(&other);
  recorder.readMode = AsyncReader::ReadCallback::ReadMode::ReadZC;
  // What is there already comes at once, also without a loop.
  socket->detachEventBase();
  socket->setPreReceivedData(IOBuf::copyBuffer("early"));
  recorder.bufferSize = 5;
  socket->setReadCallback(&recorder);
  socket->attachEventBase(&other);
  ASSERT_EQ(::write(peer.fd(), "hello", 5), 5);
  while (!backend->pending) other.runLoopOnce();
  socket.reset();  // the completion keeps it
  std::exchange(backend->pending, nullptr)(backend->result);
  EXPECT_EQ(recorder.trace, "read5 read5");
}

TEST_F(AsyncSocketTest, MayEndWhileItAsksForABuffer) {
  auto socket = makeConnected();
  recorder.onBuffer = [&] { socket->closeNow(); };
  socket->setReadCallback(&recorder);
  ASSERT_EQ(::write(peer.fd(), "a", 1), 1);
  base.runLoop();
  EXPECT_EQ(recorder.trace, "eof");
  EXPECT_TRUE(socket->isClosedBySelf());

  // Destroyed by the callback of its own destruction.
  AsyncSocket* const last = makeConnected().release();
  last->setReadCallback(&recorder);
  recorder.onEvent = [&](const std::string&) { last->destroy(); };
  last->destroy();
}

// --- Watching

// Both kinds of observers hear what happens, each in its order; `onEvent` may change the list.
template <typename Base>
struct Watcher : Base {
  using Base::Base;
  using Socket = AsyncSocket*;
  void event(const char* name) {
    trace += trace.empty() ? name : std::string(" ") + name;
    if (onEvent) onEvent(name);
  }
  void onClose(Socket) noexcept override { event("close"); }
  void onConnectAttempt(Socket) noexcept override { event("attempt"); }
  void onConnectSuccess(Socket) noexcept override { event("connected"); }
  void onConnectError(Socket, const AsyncSocketException&) noexcept override { event("unconnected"); }
  void onLoopAttached(Socket, EventBase*) noexcept override { event("loop"); }
  void onLoopDetached(Socket, EventBase*) noexcept override { event("noLoop"); }
  void onByteEventsUnavailable(Socket, const AsyncSocketException&) noexcept override { event("noByteEvents"); }
  void onHandleDetached(Socket) noexcept override { event("noHandle"); }
  void onHandleAttached(Socket) noexcept override { event("handle"); }
  std::function<void(std::string)> onEvent;
  std::string trace;
};
struct LifecycleWatcher : Watcher<AsyncSocket::LifecycleObserver> {
  using Watcher::Watcher;
  void onMoved(Socket, Socket) noexcept override { event("moved"); }
  void onObserverAttached(Socket) noexcept override { event("added"); }
  void onObserverDetached(Socket) noexcept override { event("removed"); }
  void onDestroyed(Socket) noexcept override { event("destroyed"); }
};
struct ConnectionWatcher : Watcher<AsyncSocketObserver> {
  void onAttached(Socket) noexcept override { event("added"); }
  void onDetached(Socket) noexcept override { event("removed"); }
  void onObjectDestroyed(Socket) noexcept override { event("destroyed"); }
  void onObjectMoved(Socket, Socket) noexcept override { event("moved"); }
};

TEST_F(AsyncSocketTest, ObserversFollowItsLife) {
  EchoServer server(&base);
  LifecycleWatcher lifecycle({.byteEvents = true}), brief;
  auto connection = std::make_shared<ConnectionWatcher>();
  auto socket = AsyncSocket::newSocket(&base);
  socket->addLifecycleObserver(&brief);
  socket->addLifecycleObserver(&lifecycle);
  EXPECT_TRUE(socket->addObserver(connection));
  EXPECT_FALSE(socket->addObserver(connection.get()));
  brief.onEvent = [&](const std::string& event) {
    if (event == "attempt") socket->removeLifecycleObserver(&brief);
  };
  socket->connect(nullptr, server.address);
  while (!socket->good() || socket->connecting()) base.runLoopOnce();
  socket->detachEventBase();
  socket->attachEventBase(&base);
  auto next = AsyncSocket::newSocket(std::move(socket));
  EXPECT_EQ(next->observerCount(), 1u);
  next->closeNow();
  EXPECT_TRUE(next->removeObserver(connection));
  EXPECT_FALSE(next->removeObserver(connection));

  EXPECT_EQ(brief.trace, "added attempt removed");
  EXPECT_EQ(lifecycle.trace, "added attempt handle connected noByteEvents noLoop loop noHandle moved destroyed");
  EXPECT_EQ(connection->trace, "added attempt handle connected noLoop loop moved close removed");
  EXPECT_EQ(connection.use_count(), 1);

  const SocketAddress nobody("127.0.0.1", 1);
  LifecycleWatcher failed;
  auto refused = AsyncSocket::newSocket(&base);
  refused->addLifecycleObserver(&failed);
  refused->connect(nullptr, nobody);
  refused->connect(nullptr, nobody);
  EXPECT_EQ(failed.trace, "added attempt handle close unconnected");
  refused.reset();

  // Also when the connection only seemed to be there.
  LifecycleWatcher seeming;
  auto early = AsyncSocket::newSocket(&base);
  early->addLifecycleObserver(&seeming);
  early->enableTfo();
  early->connect(nullptr, nobody);
  early->write(nullptr, "a", 1);
  base.runLoop();
  EXPECT_EQ(seeming.trace, "added attempt handle connected close unconnected");
  early.reset();

  // A connection that was there fails in another way.
  LifecycleWatcher broken;
  auto adopted = makeConnected();
  adopted->addLifecycleObserver(&broken);
  calls->failingCall = 1;
  adopted->write(nullptr, "a", 1);
  EXPECT_TRUE(adopted->error());
  EXPECT_EQ(broken.trace, "added close");
  adopted.reset();
}

// An observer splits a write behind certain bytes and marks the parts.
TEST_F(AsyncSocketTest, ObserversShapeWrites) {
  struct Splitter : AsyncSocketLifecycleObserver {
    Splitter() : AsyncSocketLifecycleObserver({.preWrites = true}) {}
    void onPreWrite(AsyncSocket*, const PreWriteState& state, PreWriteRequests& requests) noexcept override {
      trace += fmt::format("{}-{} ", state.startOffset, state.endOffset);
      requests.addFlags(0x100);
      requests.splitAfter(9, 0x400);
      if (state.startOffset <= 3) requests.splitAfter(3, 0x200);
    }
    std::string trace;
  } splitter;
  struct : AsyncSocket::SendMsgParamsCallback {
    int getFlagsImpl(uint32_t flags, int defaults) noexcept override {
      trace += fmt::format("{:x} ", flags);
      return defaults;
    }
    std::string trace;
  } flags;
  auto socket = makeConnected();
  socket->addLifecycleObserver(&splitter);
  socket->setSendMsgParamCB(&flags);
  const iovec parts[] = {{const_cast<char*>("012"), 3}, {const_cast<char*>("3456789ab"), 9}};
  socket->writev(&recorder.writes[0], parts, 2);
  while (socket->getAppBytesBuffered() > 0) base.runLoopOnce();
  EXPECT_EQ(recorder.trace, "begun0 sent0");
  EXPECT_EQ(readAtPeer(100), "0123456789ab");
  EXPECT_EQ(splitter.trace, "0-11 4-11 10-11 ");
  EXPECT_EQ(flags.trace, "301 501 100 ");
}

// A socket that offers what ours doesn't: the test plays the system.
struct AbleSocket : AsyncSocket {
  using AsyncSocket::AsyncSocket;
  bool setZeroCopy(bool enable) override { return zeroCopyEnabled_ = enable; }
  size_t handleErrMessages() noexcept override {
    for (uint32_t id : std::exchange(readBySystem, {})) releaseZeroCopyBuf(id);
    return 0;
  }
  void enableByteEvents() override { byteEvents_.enabled = true; }
  std::vector<uint32_t> readBySystem;
};

struct AbleSocketTest : AsyncSocketTest {
  struct Writer : AsyncWriter::WriteCallback, AsyncWriter::ReleaseBufferCallback {
    void writeSuccess() noexcept override { ++sent; }
    void writeErr(size_t, const AsyncSocketException&) noexcept override { FAIL(); }
    AsyncWriter::ReleaseBufferCallback* releaseBufferCallback() noexcept override { return this; }
    void releaseBuffer(std::unique_ptr<IOBuf>) noexcept override { ++released; }
    int sent = 0;
    int released = 0;
  };

  AbleSocketTest() : plain(makeConnected()), socket(new AbleSocket(plain.get())) {
    socket->setNetopsDispatcher(calls);
    socket->setZeroCopy(true);
  }
  void write(const char* text, uint32_t flags = WriteFlags::ZERO_COPY) {
    socket->writeChain(&writer, IOBuf::copyBuffer(text), flags);
  }

  Writer writer;
  AsyncSocket::UniquePtr plain;
  std::unique_ptr<AbleSocket, AsyncSocket::Destructor> socket;
};

TEST_F(AbleSocketTest, KeepsBuffersThatTheSystemStillReads) {
  write("first");
  EXPECT_EQ(writer.sent, 1);
  EXPECT_EQ(writer.released, 0);
  socket->readBySystem = {0};
  socket->handleErrMessages();
  EXPECT_EQ(writer.released, 1);
  EXPECT_EQ(socket->getRetainedBufferBytes(), 0u);

  socket->setZeroCopyEnablePredicate([](const std::unique_ptr<IOBuf>& chain) { return chain->length() > 5; });
  write("short", WriteFlags::NONE);
  EXPECT_EQ(writer.released, 2);
  write("longer", WriteFlags::NONE);
  EXPECT_EQ(writer.released, 2);

  // In two sends: the system must have read both.
  calls->sendLimit = 4;
  write("in parts");
  base.runLoopOnce();
  EXPECT_EQ(writer.sent, 4);
  EXPECT_EQ(readAtPeer(100), "firstshortlongerin parts");
  socket->readBySystem = {1, 2};
  socket->handleErrMessages();
  EXPECT_EQ(writer.released, 3);
  socket->readBySystem = {3};
  socket->closeNow();
  EXPECT_EQ(writer.released, 4);
}

TEST_F(AbleSocketTest, BuffersThatTheSystemStillReadGoOnWithTheConnection) {
  write("first");
  socket.reset(new AbleSocket(AsyncSocket::UniquePtr(socket.release())));
  EXPECT_EQ(writer.released, 0);
  EXPECT_GT(socket->getRetainedBufferBytes(), 0u);
  socket->readBySystem = {0};
  socket->handleErrMessages();
  EXPECT_EQ(writer.released, 1);
  EXPECT_EQ(socket->getRetainedBufferBytes(), 0u);
}

TEST_F(AbleSocketTest, CopiesForAWhileWhenTheSystemIsShortOfRoom) {
  socket->setZeroCopyReenableThreshold(2);
  calls->calls = 0;
  calls->failingCall = 1;
  calls->error = ENOBUFS;
  for (bool copied : {true, true, false}) {
    const int before = writer.released;
    write("a");
    EXPECT_EQ(writer.released - before, copied);
  }
  EXPECT_EQ(readAtPeer(100), "aaa");
}

TEST_F(AbleSocketTest, FreesWhatIsStillReadSomeTimeAfterClosing) {
  bool freed = false;
  char bytes[] = "hello";
  auto chain = IOBuf::adoptBuffer(
      bytes, 5, 0, 5, [](void*, void* freed) { *static_cast<bool*>(freed) = true; }, &freed);
  socket->setZeroCopyDrainConfig({.wait = 1ms, .lingerSeconds = 1, .setLinger = true});
  socket->writeChain(nullptr, std::move(chain), WriteFlags::ZERO_COPY);
  socket->closeNow();
  EXPECT_FALSE(freed);
  EXPECT_EQ(socket->getRetainedBufferBytes(), 0u);
  base.runLoop();
  EXPECT_TRUE(freed);
}

TEST_F(AbleSocketTest, TellsByteEvents) {
  struct Observer : AsyncSocketLifecycleObserver {
    Observer() : AsyncSocketLifecycleObserver({.byteEvents = true}) {}
    void onByteEventsEnabled(AsyncSocket*) noexcept override { trace += "enabled "; }
    void onByteEvent(AsyncSocket*, const ByteEvent& event) noexcept override {
      trace += fmt::format("{}/{} ", event.offset, event.bytesInSend);
    }
    std::string trace;
  } first, second;
  socket->addLifecycleObserver(&first);
  socket->addLifecycleObserver(&second);
  socket->write(nullptr, "abc", 3);
  socket->write(nullptr, "de", 2, WriteFlags::BYTE_EVENT);
  EXPECT_EQ(first.trace, "4/2 ");
  EXPECT_EQ(second.trace, "enabled 4/2 ");
  socket->removeLifecycleObserver(&first);
  socket->removeLifecycleObserver(&second);
}

// --- Moving

TEST_F(AsyncSocketTest, GoesOnOnAnotherLoop) {
  auto socket = makeConnected();
  socket->setReadCallback(&recorder);
  fillTowardsPeer(*socket);
  socket->write(&recorder.writes[0], "end", 3);
  socket->detachEventBase();
  EXPECT_FALSE(socket->good());
  // What is asked for meanwhile waits for the next loop.
  socket->setReadCallback(nullptr);
  socket->setReadCallback(&recorder);
  socket->write(&recorder.writes[1], "more", 4);

  EventBase other;
  socket->attachEventBase(&other);
  ASSERT_EQ(::write(peer.fd(), "hello", 5), 5);
  base.runLoopOnce(EVLOOP_NONBLOCK);
  EXPECT_EQ(recorder.received, "");
  while (socket->getAppBytesBuffered() > 0) {
    readAtPeer(1 << 20);
    other.runLoopOnce(EVLOOP_NONBLOCK);
  }
  EXPECT_EQ(recorder.received, "hello");
  EXPECT_EQ(recorder.trace, "begun0 sent0 begun1 sent1 read5");
  socket.reset();
}

TEST_F(AsyncSocketTest, MovesWhileConnecting) {
  EchoServer server(&base);
  auto socket = AsyncSocket::newSocket(&base);
  socket->connect(&recorder, server.address);
  socket->detachEventBase();
  socket->attachEventBase(&base);
  // The echo server waits for data, this side for nothing.
  while (!server.socket) base.runLoopOnce();
  server.socket->closeNow();
  base.runLoop();
  EXPECT_EQ(recorder.trace, "preConnect connected");
  EXPECT_TRUE(socket->good());
}

TEST_F(AsyncSocketTest, WritesAndReadsOnTheLoopThatItsConnectCallbackChose) {
  EchoServer server(&base);
  EventBase other;
  auto socket = AsyncSocket::newSocket(&base);
  socket->connect(&recorder, server.address);
  socket->setReadCallback(&recorder);
  socket->write(nullptr, "hello", 5);
  recorder.onEvent = [&](const std::string& event) {
    if (event == "connected") {
      socket->detachEventBase();
      socket->attachEventBase(&other);
    } else {
      socket->closeNow();
    }
  };
  while (!server.socket || socket->connecting()) base.runLoopOnce();
  other.runLoopOnce();
  EXPECT_EQ(socket->getAppBytesBuffered(), 0u);
  base.runLoopOnce();
  other.runLoop();
  EXPECT_EQ(recorder.received, "hello");
}

TEST_F(AsyncSocketTest, HandsItsDescriptorOver) {
  auto socket = makeConnected();
  socket->setReadCallback(&recorder);
  recorder.onEvent = [&](const std::string&) { socket.reset(); };
  auto next = AsyncSocket::newSocket(socket.get());
  EXPECT_EQ(recorder.trace, "eof");
  next->setReadCallback(&recorder);
  ASSERT_EQ(::write(peer.fd(), "hello", 5), 5);
  loopOnceFor(recorder);
  EXPECT_EQ(recorder.received, "hello");

  fillTowardsPeer(*next);
  next->write(&recorder.writes[0], "a", 1);
  const File descriptor(next->detachNetworkSocket().fd);
  EXPECT_EQ(recorder.trace, "eof read5 begun0 lost0 eof");
  EXPECT_TRUE(next->isClosedBySelf());
  EXPECT_TRUE(netops::isSocket(descriptor.fd()));
}

TEST_F(AsyncSocketTest, OthersMayShutItDown) {
  auto set = std::make_shared<ShutdownSocketSet>(1000);
  auto socket = makeConnected();
  socket->setShutdownSocketSet(set);
  socket->setShutdownSocketSet(set);
  socket->setReadCallback(&recorder);
  set->shutdownAll();
  base.runLoop();
  EXPECT_EQ(recorder.trace, "eof");
  const int fd = socket->getNetworkSocket().fd;
  socket->closeNow();
  EXPECT_FALSE(netops::isSocket(fd));
}

TEST_F(AsyncSocketTest, RefusesWhatIsNotOffered) {
  EchoServer server(&base);
  auto socket = AsyncSocket::newSocket(&base, server.address);
  EXPECT_EQ(socket->setQuickAck(true), ENOSYS);
  EXPECT_EQ(socket->getTcpInfo({}).error(), std::errc::invalid_argument);
  EXPECT_FALSE(socket->isFastOpenConfirmed());
  EXPECT_FALSE(socket->setZeroCopy(true));

  struct : AsyncSocket::ErrMessageCallback {
    void errMessage(const cmsghdr&) noexcept override {}
    void errMessageError(const AsyncSocketException&) noexcept override { ++errors; }
    int errors = 0;
  } errorQueue;
  socket->setErrMessageCB(&errorQueue);
  EXPECT_EQ(errorQueue.errors, 1);
  EXPECT_TRUE(socket->error());
}

TEST(AsyncSocketException, TellsTypeAndErrorNumber) {
  using Error = AsyncSocketException;
  EXPECT_STREQ(Error(Error::TIMED_OUT, "late").what(), "AsyncSocketException: late, type = Timed out");
  const Error refused(Error::NOT_OPEN, "no", ECONNREFUSED);
  EXPECT_STREQ(Error(refused).what(),
               "AsyncSocketException: no, type = Socket not open, errno = 111 (Connection refused)");
  for (int type : {-1, 11, 14, 18}) {
    EXPECT_EQ(Error::getExceptionTypeString(Error::Type(type)), "(Invalid exception type)");
  }
}

}  // namespace tavrin
