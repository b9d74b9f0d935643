/*
 * Tests the descriptor owner, its whole-file locks, the atomic replacement of a file and the
 * vectored calls against the real file system. The fixture gives each of its tests a fresh folder
 * with one target path, so that a test can also count what is left beside the target. Failures are
 * provoked for real, by a limit on file size, by paths that can't work and by killing a child that
 * writes.
 */
#include "tavrin/File.h"

#include <cerrno>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <system_error>

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tavrin/FileWriting.h"
#include "tavrin/portability/FileSystem.h"

namespace tavrin {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;
using testing::ThrowsMessage;

class FileTest : public testing::Test {
 protected:
  FileTest() {
    // mkdtemp() writes the chosen name over the X's, so the pattern has to be a string that can be
    // changed.
    std::string pattern = testing::TempDir() + "files-XXXXXX";
    folder = portability::mkdtemp(pattern.data());
    target = folder / "target";
  }
  ~FileTest() override { std::filesystem::remove_all(folder); }

  // A target that can't be opened reads as empty, so an expected "" does not prove that the file
  // exists.
  std::string contents() const {
    std::ifstream file(target);
    return std::string(std::istreambuf_iterator<char>(file), {});
  }
  size_t fileCount() const {
    return std::distance(std::filesystem::directory_iterator(folder), std::filesystem::directory_iterator());
  }

  std::filesystem::path folder;
  std::filesystem::path target;
};

TEST_F(FileTest, OwnsADescriptor) {
  File file(target.native(), O_CREAT | O_RDWR);
  const int fd = file.fd();
  File copy = file.dup();
  EXPECT_NE(copy.fd(), fd);
  EXPECT_TRUE(::fcntl(file.dupCloseOnExec().fd(), F_GETFD) & FD_CLOEXEC);

  File moved = std::move(file);
  EXPECT_FALSE(file);
  // Assigning must close the descriptor that moved held so far, which is the number kept in fd.
  moved = std::move(copy);
  EXPECT_EQ(::fcntl(fd, F_GETFD), -1);  // closed for the other one
  { File(moved.fd(), false); }
  // Succeeds because the temporary above did not own the descriptor and left it open. The second
  // call finds an empty File and does nothing.
  moved.close();
  moved.close();
  EXPECT_FALSE(File().dup());

  File closedElsewhere(File::temporary().release());
  ::close(closedElsewhere.fd());
  EXPECT_THAT([&] { closedElsewhere.close(); }, ThrowsMessage<std::system_error>(StartsWith("close() failed")));
  // Emptied in spite of the error; otherwise the destructor would close the same number again,
  // which may by then belong to another file.
  EXPECT_FALSE(closedElsewhere);

  EXPECT_THAT(
      [&] { File(target.native() + "/none", 0, 0); },
      ThrowsMessage<std::system_error>(AllOf(StartsWith("open(\"" + target.native()), HasSubstr(", 0, 00) failed"))));
}

// Without the folder, which the processes that die would leave behind.
TEST(FileDeathTest, RefusesWhatIsNoDescriptor) {
  EXPECT_DEATH(File(-2, false), "fd must be -1 or non-negative");
  EXPECT_DEATH(File(-1, true), "cannot own -1");
}

TEST_F(FileTest, Locks) {
  File one(target.native(), O_CREAT | O_RDWR);
  // Opened a second time, not duplicated: flock() locks belong to the open file, so a dup() of one
  // would share its lock.
  File other(target.native(), O_RDWR);
  one.lock();
  EXPECT_FALSE(other.try_lock());
  EXPECT_FALSE(other.try_lock_shared());
  one.unlock();
  one.lock_shared();
  EXPECT_TRUE(other.try_lock_shared());
  EXPECT_FALSE(one.try_lock());
  EXPECT_THAT([] { File().try_lock(); }, ThrowsMessage<std::system_error>(StartsWith("flock() failed (try_lock)")));
}

TEST_F(FileTest, ReplacesAFileWhole) {
  writeFileAtomic(target.native(), "old", 0600);
  char text[] = "new";
  iovec pieces[] = {{text, 1}, {nullptr, 0}, {text + 1, 2}};
  writeFileAtomic(target.native(), pieces, 3, 0640, SyncType::WITHOUT_SYNC);
  EXPECT_EQ(contents(), "new");
  EXPECT_EQ(static_cast<int>(std::filesystem::status(target).permissions()), 0640);
  writeFileAtomic(target.native(), "", {});
  EXPECT_EQ(contents(), "");
  EXPECT_EQ(static_cast<int>(std::filesystem::status(target).permissions()), 0644);
  EXPECT_EQ(fileCount(), 1u);
}

TEST_F(FileTest, FailuresLeaveTheTargetAlone) {
  writeFileAtomic(target.native(), "old");

  // As when the disk is full: a part is written, then no more.
  rlimit limit;
  ::getrlimit(RLIMIT_FSIZE, &limit);
  // The signal for passing the limit ends a process by default; ignored, it lets write() fail with
  // EFBIG.
  auto oldHandler = std::signal(SIGXFSZ, SIG_IGN);
  // Only the soft limit drops, as an unprivileged process could not raise the hard one again.
  const rlimit small = {100, limit.rlim_max};
  ::setrlimit(RLIMIT_FSIZE, &small);
  const int error = writeFileAtomicNoThrow(target.native(), std::string(1000, 'x'));
  ::setrlimit(RLIMIT_FSIZE, &limit);
  std::signal(SIGXFSZ, oldHandler);
  EXPECT_EQ(error, EFBIG);

  EXPECT_EQ(writeFileAtomicNoThrow(target.native(), "x", WriteFileAtomicOptions().setTemporaryDirectory("/tmp")),
            EINVAL);
  EXPECT_EQ(writeFileAtomicNoThrow(folder.native(), "x"), EISDIR);
  EXPECT_EQ(writeFileAtomicNoThrow(target.native(), nullptr, -1, 0600), EINVAL);
  EXPECT_THAT([&] { writeFileAtomic(target.native() + "/none", "x"); },
              ThrowsMessage<std::system_error>(StartsWith("writeFileAtomic() failed to update " + target.native())));
  EXPECT_EQ(contents(), "old");
  EXPECT_EQ(fileCount(), 1u);
  EXPECT_FALSE(std::filesystem::exists(folder.native() + ".XXXXXX"));
}

TEST_F(FileTest, AKilledWriterLeavesAWholeFile) {
  // Length and letter both differ, so a mixed or shortened file equals neither version.
  const std::string versions[] = {std::string(100000, 'a'), std::string(50000, 'b')};
  writeFileAtomic(target.native(), versions[0]);
  // The wait before the kill grows from 0 to 3900 microseconds, which hits different moments of a
  // replacement.
  for (int round = 0; round < 40; ++round) {
    const pid_t child = ::fork();
    if (child == 0) {
      while (true) {
        for (const std::string& version : versions) {
          writeFileAtomic(target.native(), version, 0600, SyncType::WITHOUT_SYNC);
        }
      }
    }
    ::usleep(100 * round);
    ::kill(child, SIGKILL);
    ::waitpid(child, nullptr, 0);
    const std::string found = contents();
    ASSERT_TRUE(found == versions[0] || found == versions[1]) << found.size();
  }
}

TEST_F(FileTest, VectoredCallsTakeSixteenBuffers) {
  File file = File::temporary();
  char text[] = "abcdef";
  iovec buffers[17] = {{text, 4}, {text, 0}, {text + 4, 2}};
  // 4 + 0 + 2 bytes go to offset 100, while the file position stays at 0.
  EXPECT_EQ(portability::pwritev(file.fd(), buffers, 3, 100), 6);
  EXPECT_EQ(::lseek(file.fd(), 0, SEEK_CUR), 0);
  EXPECT_EQ(portability::readv(file.fd(), buffers, 0), 0);
  EXPECT_EQ(portability::readv(file.fd(), buffers, 17), -1);
  EXPECT_EQ(errno, EINVAL);
}

}  // namespace
}  // namespace tavrin
