/*
 * Tests who owns the files at each step, how the sequence number travels with them, and a socket
 * that sends data together with files. Ownership is observed from outside, by asking the system
 * whether a descriptor is still open or by the use count of a shared file.
 */
#include "tavrin/io/async/fdsock/SocketFds.h"

#include <limits>

#include <gtest/gtest.h>

#include "tavrin/io/async/fdsock/AsyncFdSocket.h"
#include "tavrin/portability/Descriptors.h"

namespace tavrin {
namespace {

bool isOpen(int fd) { return portability::fcntl(fd, F_GETFD) != -1; }

File openNull() { return File(portability::open("/dev/null", O_RDWR | O_CLOEXEC)); }

TEST(SocketFds, ReceivedFilesBelongToTheBundle) {
  const File kept = openNull();
  // A bare number with no owner yet, so that each call of receive() can hand it to a new File.
  const int owned = openNull().release();
  auto receive = [&] {
    SocketFds::Received files;
    files.push_back(File(owned));
    // With false the File only borrows the descriptor, which stays open when the bundle goes.
    files.push_back(File(kept.fd(), false));
    return SocketFds(std::move(files));
  };
  SocketFds fds = receive();
  EXPECT_EQ(fds.size(), 2u);
  EXPECT_TRUE(fds.cloneToSend().empty());
  SocketFds::Received files = fds.releaseReceived();
  EXPECT_TRUE(fds.empty());
  // Gives the descriptor up again. Otherwise this vector would still own it while the next bundle
  // does too, and it would be closed twice.
  files[0].release();

  fds = receive();
  EXPECT_TRUE(isOpen(owned));
  // The files are of the wrong kind, so they are dropped within the call: the owned one is closed,
  // the borrowed one isn't.
  EXPECT_EQ(fds.releaseToSendAndSeqNum(), std::nullopt);
  EXPECT_TRUE(fds.empty());
  EXPECT_FALSE(isOpen(owned));
  EXPECT_TRUE(isOpen(kept.fd()));
}

TEST(SocketFds, FilesToSendAreSharedWithTheirNumber) {
  auto file = std::make_shared<File>(openNull());
  SocketFds fds(SocketFds::ToSend{file});
  EXPECT_EQ(fds.sequenceNumber(), -1);
  fds.setSequenceNumber(5);
  // The clone is a temporary, yet what it releases stays valid, since the pointers and the number
  // are moved out of it.
  auto released = fds.cloneToSend().releaseToSendAndSeqNum();
  ASSERT_TRUE(released);
  EXPECT_EQ(released->first, SocketFds::ToSend{file});
  EXPECT_EQ(released->second, 5);
  fds.setSequenceNumber(-2);
  EXPECT_EQ(fds.sequenceNumber(), -1);

  // An empty list counts as no files at all, so it gives the same state as the default
  // constructor.
  EXPECT_TRUE(SocketFds(SocketFds::ToSend()).empty());
  SocketFds none;
  none.setSequenceNumber(5);
  EXPECT_EQ(none.sequenceNumber(), -1);
  EXPECT_TRUE(none.cloneToSend().empty());
  EXPECT_EQ(none.releaseToSendAndSeqNum(), std::nullopt);
}

TEST(SocketFds, SequenceNumbersWrapAround) {
  constexpr int64_t kLargest = std::numeric_limits<int64_t>::max();
  EXPECT_EQ(SocketFds::addSequenceNumbers(2, 3), 5);
  EXPECT_EQ(SocketFds::addSequenceNumbers(kLargest, 1), 0);
  EXPECT_EQ(SocketFds::addSequenceNumbers(kLargest, kLargest), kLargest - 1);
  EXPECT_EQ(SocketFds::addSequenceNumbers(5, -1), -1);
}

TEST(SocketFdsDeathTest, FilesToSendWereNotReceived) {
  // A list with one null pointer still has size 1, so there is a bundle and the check fails on its
  // kind, not on its absence.
  EXPECT_DEATH(SocketFds(SocketFds::ToSend{nullptr}).releaseReceived(), "Must be non NULL");
}

TEST(AsyncFdSocket, SendsTheDataAndLetsTheFilesGo) {
  EventBase base;
  int ends[2];
  ASSERT_EQ(portability::pipe(ends), 0);
  const File peer(ends[1]);
  // It takes the place of a plain socket.
  auto socket = AsyncFdSocket::newSocket(AsyncSocket::newSocket(&base, NetworkSocket(ends[0])));
  auto file = std::make_shared<File>(openNull());
  SocketFds fds(SocketFds::ToSend{file});
  EXPECT_EQ(socket->injectSeqNumIntoFdsToSend(&fds), -1);
  socket->writeChainAndFds(nullptr, IOBuf::copyBuffer("hello"), std::move(fds));
  // Only the local pointer is left: the socket keeps no share of the file once the write is done.
  EXPECT_EQ(file.use_count(), 1);
  char received[8];
  EXPECT_EQ(portability::read(peer.fd(), received, sizeof(received)), 5);
  EXPECT_TRUE(socket->takeNextReceivedFds().empty());

  auto* const params = socket->getSendMsgParamsCB();
  socket->setSendMsgParamCB(nullptr);
  // Passing null leaves the callback in place that was there before.
  EXPECT_EQ(socket->getSendMsgParamsCB(), params);
}

}  // namespace
}  // namespace tavrin
