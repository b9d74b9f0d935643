/*
 * Runs the descriptor calls against the running system: a two-way pipe, a temporary file and
 * questions about the process. The file test makes its calls while its table of cases is filled,
 * top to bottom, and compares the results afterwards.
 */
#include "tavrin/portability/Descriptors.h"

#include <cerrno>
#include <cstdlib>
#include <string>
#include <thread>

#include <gtest/gtest.h>

#include "tavrin/File.h"

namespace tavrin::portability {
namespace {

TEST(Descriptors, APipeWorksBothWaysAndSaysWhenItWouldBlock) {
  int fds[2];
  ASSERT_EQ(pipe(fds), 0);
  const File ends[] = {File(fds[0]), File(fds[1])};
  char byte = 0;
  // Each end sends a byte to the other and turns non-blocking only then.
  for (int from : {0, 1}) {
    EXPECT_EQ(fcntl(fds[from], F_GETFD), FD_CLOEXEC);
    EXPECT_EQ(write(fds[from], "x", 1), 1);
    EXPECT_EQ(read(fds[1 - from], &byte, 1), 1);
    EXPECT_EQ(fcntl(fds[from], F_SETFL, O_NONBLOCK), 0);
  }
  // Both bytes are taken, so a blocking end would hang here.
  EXPECT_EQ(read(fds[0], &byte, 1), -1);
  EXPECT_EQ(errno, EAGAIN);
  const std::string block(100'000, 'x');
  // Nobody reads the other end, so its buffer fills up. A partial write counts as progress; only
  // -1 ends the loop.
  while (write(fds[0], block.data(), block.size()) > 0) {
  }
  EXPECT_EQ(errno, EAGAIN);
}

TEST(Descriptors, ReadingAndCuttingAFileKeepItsPosition) {
  char path[] = "/tmp/descriptors-XXXXXX";
  const File file(::mkstemp(path));
  const int fd = file.fd();
  ASSERT_EQ(write(fd, "0123456789ab", 12), 12);
  char found[2];
  // Each row builds on those before: pread and pwrite leave the position at 3, and so does cutting
  // the file to 0 bytes. truncate() then makes it 5 bytes long.
  const struct {
    const char* call;
    ssize_t result;
    ssize_t expected;
  } cases[] = {
      {"lseek", lseek(fd, 3, SEEK_SET), 3},
      {"pread", pread(fd, found, 2, 10), 2},
      {"pwrite", pwrite(fd, "c", 1, 12), 1},
      {"ftruncate", ftruncate(fd, 0), 0},
      {"position", lseek(fd, 0, SEEK_CUR), 3},
      {"fsync", fsync(fd), 0},
      {"truncate", truncate(path, 5), 0},
      {"size", lseek(fd, 0, SEEK_END), 5},
      {"lockf", lockf(fd, F_TLOCK, 0), 0},
      {"readlink of what is no link", readlink(path, found, 2), -1},
      {"readlink without room", readlink("/proc/self/exe", found, 0), -1},
  };
  for (const auto& test : cases) EXPECT_EQ(test.result, test.expected) << test.call;
  EXPECT_EQ(std::string(found, 2), "ab");
  ::unlink(path);
}

TEST(Descriptors, TheProcessTellsAboutItself) {
  EXPECT_EQ(static_cast<unsigned>(sysconf(_SC_NPROCESSORS_ONLN)), std::thread::hardware_concurrency());
  EXPECT_GT(sysconf(_SC_PAGESIZE), 0);
  rlimit stack;
  EXPECT_EQ(getrlimit(RLIMIT_STACK, &stack), 0);
  EXPECT_GT(stack.rlim_cur, 0u);
  rusage usage;
  EXPECT_EQ(getrusage(RUSAGE_SELF, &usage), 0);
  EXPECT_GT(usage.ru_maxrss, 0);
}

}  // namespace
}  // namespace tavrin::portability
