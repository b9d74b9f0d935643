/*
 * Tests the socket functions on a real pair, then the retrying helpers, first with scripted
 * results and then through a pipe.
 */
#include "tavrin/net/NetOps.h"

#include <cerrno>
#include <cstring>

#include <gtest/gtest.h>

#include "tavrin/net/RetryingSocketCalls.h"

namespace tavrin {

TEST(NetOps, SocketsAreClosedOnExecAndAGonePeerRaisesNoSignal) {
  NetworkSocket pair[2];
  ASSERT_EQ(netops::defaultDispatcher()->socketpair(AF_UNIX, SOCK_STREAM, 0, pair), 0);
  EXPECT_EQ(::fcntl(pair[0].fd, F_GETFD), FD_CLOEXEC);
  EXPECT_TRUE(netops::isSocket(pair[0].fd));
  // With its peer closed, the other end has nobody to send to.
  ASSERT_EQ(netops::close(pair[1]), 0);

  char byte = 0;
  iovec vector{&byte, 1};
  msghdr message{};
  message.msg_iov = &vector;
  message.msg_iovlen = 1;
  // A SIGPIPE would by default end the whole test process here, not just fail the check.
  EXPECT_EQ(netops::send(pair[0], &byte, 1, 0), -1);
  EXPECT_EQ(errno, EPIPE);
  EXPECT_EQ(netops::sendmsg(pair[0], &message, 0), -1);
  EXPECT_EQ(errno, EPIPE);
  netops::close(pair[0]);
}

TEST(RetryingCalls, GoOnAfterSignalsAndPartialTransfers) {
  int calls = 0;
  const ssize_t result = detail::retryInterrupted([&]() -> ssize_t {
    errno = EINTR;
    // The first two calls fail with EINTR and the third answers 7. errno is still EINTR then, so
    // the helper must look at the result first.
    return ++calls < 3 ? -1 : 7;
  });
  EXPECT_EQ(result, 7);
  EXPECT_EQ(calls, 3);
  // An interrupted close counts as done: on Linux the descriptor is already free, and closing
  // again could hit another thread's file.
  errno = EINTR;
  EXPECT_EQ(detail::closedDespiteInterrupt(-1), 0);

  // At most 3 bytes a call, over empty vectors, with the position moving along.
  char a[4], b[4];
  iovec vectors[] = {{nullptr, 0}, {a, 4}, {nullptr, 0}, {b, 4}};
  const char source[] = "0123456789";
  // Starts at offset 1, so the digit at position 0 is never copied. At 3 bytes a call, no vector
  // of 4 is filled at once.
  const ssize_t total = detail::transferAll(vectors, 4, 1, [&](void* data, size_t size, off_t offset) {
    const size_t moved = std::min<size_t>(size, 3);
    std::memcpy(data, source + offset, moved);
    return static_cast<ssize_t>(moved);
  });
  EXPECT_EQ(total, 8);
  EXPECT_EQ(std::string(a, 4) + std::string(b, 4), "12345678");

  int fds[2];
  ASSERT_EQ(::pipe(fds), 0);
  EXPECT_EQ(writeAllRetrying(fds[1], "12345", 5), 5);
  // The writing end must be closed before the read below, which wants 8 bytes, gets 5 and would
  // otherwise wait for more.
  ASSERT_EQ(closeRetrying(fds[1]), 0);
  char read[8];
  EXPECT_EQ(readAllRetrying(fds[0], read, sizeof(read)), 5);  // the end of the file
  closeRetrying(fds[0]);
}

}  // namespace tavrin
