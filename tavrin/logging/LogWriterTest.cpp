/*
 * Checks the writers where a process or thread is missing what it would usually rely on: a fork's
 * child without the parent's other threads, a system that refuses a new thread, a buffer that is
 * always full, a reader who comes late. A child reports through its exit status, and an alarm
 * turns one that hangs into a failure. Forks go through AtFork, except where a test is about a
 * child whose handlers didn't run.
 */
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdlib>
#include <memory>
#include <optional>
#include <string>
#include <system_error>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tavrin/detail/AtFork.h"
#include "tavrin/logging/AsyncFileWriter.h"
#include "tavrin/logging/CustomLogFormatter.h"
#include "tavrin/logging/ImmediateFileWriter.h"
#include "tavrin/logging/LogRecord.h"
#include "tavrin/logging/LoggerDB.h"
#include "tavrin/logging/StandardLogHandler.h"

namespace tavrin {
namespace {

// Runs `inChild` in a fork's child, which a signal ends when it hangs. Returns how it ended.
template <typename InChild>
int statusOfChild(InChild inChild) {
  pid_t child = detail::AtFork::runFork([] { return ::fork(); });
  if (child == 0) {
    ::alarm(10);
    // May leave by itself with another status; returning from it means success.
    inChild();
    ::_exit(0);
  }
  // Stays -1 when there is nothing to wait for. 0 means that the child left with 0, as death by a
  // signal gives another value.
  int status = -1;
  ::waitpid(child, &status, 0);
  return status;
}

// Has always more to write than it may keep.
class EndlessWriter : public AsyncLogWriter {
 public:
  // One character: a single "more" already puts the buffer over the limit, and droppable text is
  // refused from then on.
  EndlessWriter() { setBufferLimit(1); }
  ~EndlessWriter() override { cleanup(); }
  bool isTerminal() const override { return false; }
  void writeBatch(std::vector<std::string>& batch, size_t) override {
    for (auto& text : batch) written += text == "this\n";
    // Called on the writer's own thread. It leaves the next batch behind before this one is
    // finished, so the buffer doesn't run empty while `endless` holds.
    if (endless) write(std::string("more"), 0);
  }
  std::atomic<bool> endless{true};
  std::atomic<int> written{0};
};

TEST(AsyncLogWriter, AForksChildBeginsWithAnEmptyBuffer) {
  EndlessWriter writer;
  writer.write(std::string("more"), 0);
  EXPECT_EQ(statusOfChild([&] {
              writer.endless = false;
              // May be dropped, so it only arrives if the child's buffer doesn't still hold the
              // parent's "more".
              writer.write(std::string("this\n"), 0);
              writer.flush();
              ::_exit(writer.written == 1 ? 0 : 1);
            }),
            0);
  // Otherwise the destructor's cleanup() would face text that keeps growing.
  writer.endless = false;
}

TEST(StandardLogHandler, RecordsThatAreWaitedForAreNotDropped) {
  LoggerDB db;
  auto writer = std::make_shared<EndlessWriter>();
  StandardLogHandler handler({}, std::make_shared<CustomLogFormatter>("", false), writer, LogLevel::ERR);
  writer->write(std::string("more"), 0);
  for (int i = 0; i < 20; ++i) handler.handle(LogRecord(&db.category(""), LogLevel::ERR, "x", 1, "f", "this"), nullptr);
  // Nothing is flushed before this, so each handle() must have returned only with its line
  // written.
  EXPECT_EQ(writer->written, 20);
  writer->endless = false;
}

TEST(AsyncLogWriter, AForksChildDoesNotWaitForThreadsThatAreNotThere) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "The sanitizer's allocator may be locked in a child when other threads used it";
#endif
  auto writer = std::make_unique<AsyncFileWriter>(TextRange("/dev/null"));
  std::atomic<bool> done{false};
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    // They keep the writer's locks and waits busy, so that a fork is likely to catch one in the
    // middle, in a state that no thread in the child would ever resolve.
    threads.emplace_back([&] {
      while (!done) writer->flush();
    });
  }
  for (int i = 0; i < 20; ++i) {
    EXPECT_EQ(statusOfChild([&] {
                writer->flush();
                // Ends the child's copy only; the parent's writer goes on for the next round.
                writer.reset();
              }),
              0);
  }
  done = true;
  for (auto& thread : threads) thread.join();
}

// Where handlers of AtFork didn't run. A FATAL line flushes there too, and exit() ends the writers; a leak checker then
// finds nothing lost.
TEST(AsyncLogWriterDeathTest, WithoutTheThreadAForksChildWritesItself) {
  auto run = [] {
    // In an optional, because std::exit() doesn't destroy local variables and the child has to end
    // its writer first.
    std::optional<AsyncFileWriter> writer(File(STDERR_FILENO, false));
    writer->write(std::string("parent\n"), 0);
    writer->flush();
    // Not through AtFork, so the writer isn't told that its thread is missing in the child.
    if (::fork() == 0) {
      ::alarm(10);
      writer->write(std::string("child\n"), 0);
      writer->flush();
      writer.reset();
      std::exit(0);
    }
    int status = -1;
    ::wait(&status);
    std::exit(status == 0 ? 0 : 1);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "parent\nchild\n");
}

TEST(AsyncLogWriter, WithoutAThreadThereIsNone) {
  pthread_attr_t usual, huge;
  ::pthread_getattr_default_np(&usual);
  ::pthread_attr_init(&huge);
  ::pthread_attr_setstacksize(&huge, size_t(1) << 50);
  ASSERT_EQ(::pthread_setattr_default_np(&huge), 0);
  // Storage of its own, so that the address is still known after the constructor has thrown. A
  // registration left there would make the next fork call an object that never came to be.
  alignas(AsyncFileWriter) std::byte place[sizeof(AsyncFileWriter)];
  EXPECT_THROW(new (place) AsyncFileWriter(TextRange("/dev/null")), std::system_error);
  ::pthread_setattr_default_np(&usual);
  EXPECT_FALSE(detail::AtFork::contains(place));
}

TEST(ImmediateFileWriter, AForksChildDoesNotWaitForThreadsThatAreNotThere) {
  int ends[2];
  ASSERT_EQ(::pipe2(ends, O_NONBLOCK), 0);
  File reading(ends[0], true);
  ImmediateFileWriter writer(File(ends[1], true));
  std::thread thread([&] { writer.write(std::string(100'000, '.') + "\n", 0); });
  // Goes on when the pipe is full. The thread is then in the middle of its write, with 34465 of
  // its 100001 bytes to go.
  for (int waiting = 0; waiting < 65536; ::ioctl(ends[0], FIONREAD, &waiting)) std::this_thread::yield();
  EXPECT_EQ(statusOfChild([&] {
              char buffer[4096];
              // The pipe is shared with the parent, so this also makes the room that the parent's
              // thread needs to finish before the join below.
              while (::read(ends[0], buffer, sizeof(buffer)) > 0) {
              }
              writer.write(std::string("child\n"), 0);
            }),
            0);
  thread.join();
}

TEST(LoggerDB, LastWordsWaitForTheReader) {
  int ends[2];
  ASSERT_EQ(::pipe2(ends, O_NONBLOCK), 0);
  File reading(ends[0], true), writing(ends[1], true);
  std::string text(65536, '.');
  // Fills the pipe to the last byte, so the last words don't fit before the reader has taken
  // something.
  ASSERT_EQ(::write(ends[1], text.data(), text.size()), text.size());
  std::thread reader([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(::read(ends[0], text.data(), text.size()), text.size());
  });
  const int standardError = ::dup(STDERR_FILENO);
  ::dup2(ends[1], STDERR_FILENO);
  LoggerDB::writeLastWords("x.cpp", 1, "over");
  ::dup2(standardError, STDERR_FILENO);
  ::close(standardError);
  reader.join();
  // A read from the empty pipe gives -1, which as a size would be enormous; so it becomes 0 and
  // the comparison fails plainly.
  text.resize(std::max<ssize_t>(::read(ends[0], text.data(), text.size()), 0));
  EXPECT_EQ(text, "FATAL:x.cpp:1: over\n");
}

}  // namespace
}  // namespace tavrin
