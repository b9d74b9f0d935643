/*
 * Runs the file-passing functions against a fake socket with fixed answers, once through a
 * wrapping transport and once without a transport. The fake brings two files numbered 5, gives
 * outgoing ones the number 7 and adds up how many it was asked to send, so each expected count and
 * number can be traced to it.
 */
#include "sorvel/transport/rocket/FdSocket.h"

#include <string>

#include <gtest/gtest.h>

#include "tavrin/io/async/EventBase.h"
#include "tavrin/io/async/fdsock/AsyncFdSocket.h"

namespace sorvel::rocket {
namespace {

using tavrin::SocketFds;

// Brings two files with number 5 each time, and numbers what it sends.
struct FilesSocket : tavrin::AsyncFdSocket {
  using AsyncFdSocket::AsyncFdSocket;
  SocketFds takeNextReceivedFds() override {
    SocketFds fds{SocketFds::Received(2)};
    fds.setSequenceNumber(5);
    return fds;
  }
  // Leaves the set itself untouched; the tests look just at the number that is returned.
  int64_t injectSeqNumIntoFdsToSend(SocketFds*) override { return 7; }
  void writeChainAndFds(WriteCallback*, std::unique_ptr<tavrin::IOBuf>, SocketFds fds, uint32_t) override {
    sent += fds.size();
  }
  size_t sent = 0;
};

// A transport around another one.
struct Wrapper : tavrin::AsyncSocket {
  // The inner transport isn't owned, so it has to outlive the wrapper.
  Wrapper(tavrin::EventBase* base, tavrin::AsyncTransport* inner) : AsyncSocket(base), inner(inner) {}
  tavrin::AsyncTransport* getWrappedTransport() const override { return inner; }
  tavrin::AsyncTransport* inner;
};

// Turns the result into one string to compare: the count of files, or the text of an INVALID
// RocketException. Any other failure shows as "?".
std::string receive(tavrin::AsyncTransport* transport, int32_t count, int64_t number) {
  auto fds = populatePayloadReceivedFds(transport, count, number);
  if (fds.hasValue()) return std::to_string(fds->size()) + " files";
  const auto* exception = fds.exception().get<RocketException>();
  return exception && exception->getErrorCode() == ErrorCode::INVALID ? exception->getErrorData()->toString() : "?";
}

TEST(FdSocket, FilesGoThroughTheSocketThatPassesThem) {
  // The order of declaration matters: the wrapper is destroyed first, then the socket it points
  // to, then the event base that both use.
  tavrin::EventBase base;
  std::unique_ptr<FilesSocket, tavrin::DelayedDestruction::Destructor> files(new FilesSocket(&base));
  std::unique_ptr<Wrapper, tavrin::DelayedDestruction::Destructor> around(new Wrapper(&base, files.get()));
  EXPECT_EQ(receive(around.get(), 2, 5), "2 files");
  // Right number, wrong count. The next line has the right count and the wrong number, so either
  // one alone is enough to be refused.
  EXPECT_EQ(receive(around.get(), 3, 5), "`popReceivedFdsFromSocket` got 2 FDs with seq num 5, but expected 3 / 5");
  EXPECT_EQ(receive(around.get(), 2, -1), "`popReceivedFdsFromSocket` got 2 FDs with seq num 5, but expected 2 / -1");

  SocketFds fds{SocketFds::ToSend(3)};
  // The fields are the number, 7 from the fake, and the count, 3. This must come before the write,
  // which moves the files away.
  EXPECT_EQ(makeFdMetadata(fds, around.get()), (FdMetadata{{}, 7, 3}));
  writeChainWithFds(*around, nullptr, tavrin::IOBuf::copyBuffer("x"), std::move(fds));
  EXPECT_EQ(files->sent, 3u);
}

TEST(FdSocket, OtherTransportsBringNone) {
  // With no files announced neither the missing transport nor the number 5 matters.
  EXPECT_EQ(receive(nullptr, 0, 5), "0 files");
  EXPECT_EQ(receive(nullptr, 1, 5),
            "`populatePayloadReceivedFds` called when the underlying socket was not a `AsyncFdSocket`");
  SocketFds fds{SocketFds::ToSend(2)};
  // Without a file socket the number is -1, but the count of 2 is still announced.
  EXPECT_EQ(makeFdMetadata(fds, nullptr), (FdMetadata{{}, -1, 2}));
}

}  // namespace
}  // namespace sorvel::rocket
