/*
 * Puts the log writers under conditions where timing matters: several threads, slow or absent
 * readers, failing files and forks. Pipes that don't block stand for readers, as they can be
 * filled to the last byte and emptied when a test wants it. Most tests arrange that a wrong wait
 * hangs and that lost or mixed text shows in what is read back. Warning handlers are plain
 * functions without captures, so what they fill is static, and each test that sets one takes it
 * away again.
 */
#include <atomic>
#include <chrono>
#include <fstream>
#include <iterator>
#include <optional>
#include <set>
#include <sstream>
#include <thread>

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tavrin/detail/AtFork.h"
#include "tavrin/logging/AsyncFileWriter.h"
#include "tavrin/logging/FileWriterBuilder.h"
#include "tavrin/logging/ImmediateFileWriter.h"
#include "tavrin/logging/LoggerDB.h"
#include "tavrin/system/ThreadName.h"

namespace tavrin {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;

class TemporaryFile {
 public:
  TemporaryFile() { ::close(::mkstemp(path_)); }
  ~TemporaryFile() { ::unlink(path_); }
  const char* path() const { return path_; }
  std::string content() const {
    std::ifstream file(path_);
    return {std::istreambuf_iterator<char>(file), {}};
  }

 private:
  // mkstemp() writes the chosen name over the X's, so the array must be writable. The 15
  // characters and their end take 16 of the 20 bytes.
  char path_[20] = "/tmp/log_XXXXXX";
};

// Owns both ends, which is why writers get them as a File that doesn't close. Neither end blocks:
// a full pipe refuses a write at once, and an empty one a read.
struct Pipe {
  Pipe() { EXPECT_EQ(::pipe2(ends, O_NONBLOCK), 0); }
  ~Pipe() {
    ::close(ends[0]);
    ::close(ends[1]);
  }
  // Reads until `end` comes, waiting for it.
  std::string readUntil(std::string_view end) {
    std::string text;
    char buffer[4096];
    while (text.find(end) == std::string::npos) {
      ssize_t count = ::read(ends[0], buffer, sizeof(buffer));
      // What came after `end` in the same read is returned too.
      if (count > 0) text.append(buffer, count);
      if (count < 0) std::this_thread::sleep_for(1ms);
    }
    return text;
  }
  int ends[2];
};

TEST(AsyncFileWriter, AFlushWaitsForAllThatWasWritten) {
  TemporaryFile file;
  AsyncFileWriter writer{TextRange(file.path())};
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&, thread] {
      // The threads' ranges don't overlap: thread 3 writes 750 to 999. Together they make 1000
      // different numbers, so a missing or torn line makes the set smaller.
      for (int i = 0; i < 250; ++i) writer.write(std::to_string(thread * 250 + i) + "\n", 0);
      writer.flush();
    });
  }
  for (auto& thread : threads) thread.join();
  // Read before the last flush below, so the threads' own flushes must have brought everything
  // out.
  std::istringstream lines(file.content());
  std::set<int> numbers{std::istream_iterator<int>(lines), {}};
  EXPECT_EQ(numbers.size(), 1000);
  writer.flush();
}

// Holds its first batch back until told to go on.
class StoppedWriter : public AsyncLogWriter {
 public:
  // Here and not in a base class, because the writer's thread calls writeBatch() and uses the
  // members below, which are gone once this destructor is through.
  ~StoppedWriter() override { cleanup(); }
  bool isTerminal() const override { return false; }
  void writeBatch(std::vector<std::string>& batch, size_t discarded) override {
    threadName = *getCurrentThreadName();
    arrived.test_and_set();
    arrived.notify_all();
    // Only the first batch is held back. The flag stays set, so later ones pass.
    goOn.wait(false);
    for (auto& text : batch) written += text;
    // Ends each batch with its count of dropped texts, as in "first-0 ".
    written += "-" + std::to_string(discarded) + " ";
  }
  std::atomic_flag arrived, goOn;
  std::string written, threadName;
};

TEST(AsyncLogWriter, DropsWhatComesTooFast) {
  static size_t observed;
  observed = 0;
  AsyncLogWriter::setDiscardObserver([](size_t count) { observed += count; });
  StoppedWriter writer;
  writer.setBufferLimit(10);
  writer.write(std::string("first"), 0);
  // Now "first" has left the buffer and its batch is held. Otherwise it could share the buffer
  // with the next text and change what is dropped.
  writer.arrived.wait(false);
  // Its 21 characters pass the limit of 10 but are taken, as the buffer was empty. Then it is over
  // the limit, so "dropped" goes and only the flag saves " kept".
  writer.write(std::string("longer than the limit"), 0);
  writer.write(std::string("dropped"), 0);
  writer.write(std::string(" kept"), LogWriter::kNeverDiscard);
  writer.goOn.test_and_set();
  writer.goOn.notify_all();
  writer.flush();
  // The destructor calls it once more, so a second call must do no harm.
  writer.cleanup();
  AsyncLogWriter::setDiscardObserver(nullptr);
  EXPECT_THAT(writer.written, ::testing::StartsWith("first-0 longer than the limit kept-1 "));
  EXPECT_EQ(writer.threadName, "log_writer");
  EXPECT_EQ(observed, 1);
}

TEST(AsyncFileWriter, WaitsForAReaderWhoPauses) {
  Pipe pipe;
  std::string expected;
  {
    AsyncFileWriter writer(File(pipe.ends[1], false));
    for (int i = 0; i < 100; ++i) {
      // About 500,000 bytes in all, far more than a pipe holds, so the writer meets a full pipe
      // long before the reader wakes up.
      std::string line = std::to_string(i) + std::string(5000, '.') + "\n";
      expected += line;
      writer.write(std::move(line), 0);
    }
    std::thread reader([&] {
      std::this_thread::sleep_for(50ms);
      EXPECT_EQ(pipe.readUntil("99" + std::string(5000, '.') + "\n"), expected);
    });
    // Joined while the writer still lives: the text has to arrive without the help of its
    // destructor.
    reader.join();
  }
}

// Threads that log hold a handler while they use it, so any of them may be the last.
TEST(FileWriterBuilder, WhoLetsGoOfAWriterDoesNotWaitButAFlushDoes) {
  Pipe pipe;
  auto writer = FileWriterBuilder().newWriter(File(pipe.ends[1], false));
  for (int i = 0; i < 30; ++i) writer->write(std::string(10'000, '.'), 0);
  writer->write(std::string("end"), 0);
  // Nobody reads yet, and the reader is only started below by this same thread. If letting go
  // waited for the text, the test would hang here.
  writer.reset();

  std::atomic<bool> flushed{false};
  std::thread reader([&] {
    std::this_thread::sleep_for(20ms);
    EXPECT_FALSE(flushed);
    EXPECT_EQ(pipe.readUntil("end").size(), 300'003);
  });
  // This database has no handlers. What it waits for are the writers that were let go of, through
  // flushHandlerWriters().
  LoggerDB().flushHandlers();
  flushed = true;
  reader.join();
}

TEST(ImmediateFileWriter, TellsWhatAnAbsentReaderMissed) {
  static std::atomic<int> warnings;
  LoggerDB::setWarningHandler([](TextRange, int, std::string&& message) {
    EXPECT_THAT(message, HasSubstr(": Resource temporarily unavailable"));
    ++warnings;
  });
  Pipe pipe;
  std::optional<ImmediateFileWriter> writer(std::in_place, File(pipe.ends[1], false));
  // The pipe takes three and a piece of the fourth, and then not a byte more.
  const std::string line = std::string(5 * 4096 - 1, '.') + "\n";
  // Three lines of 20480 bytes and 4096 bytes of the fourth fill the 65536 of the pipe. The
  // fourth, fifth and sixth bring a warning each, and "after" is the fourth message lost. Then the
  // pipe is emptied, so that there is room for the notice.
  auto loseFour = [&] {
    warnings = 0;
    while (warnings < 3) writer->write(TextRange(line), 0);
    writer->write(std::string("after\n"), 0);
    char buffer[4096];
    while (::read(pipe.ends[0], buffer, sizeof(buffer)) > 0) {
    }
  };
  const std::string notice = "4 log messages discarded: logging faster than we can write\n";
  loseFour();
  writer->flush();
  writer->write(std::string("back\n"), 0);
  // The notice begins with a line end, because the piece of the fourth line has none.
  EXPECT_EQ(pipe.readUntil("back\n"), "\n" + notice + "back\n");
  loseFour();
  // Without a flush or another message the destructor has to write the notice.
  writer.reset();
  EXPECT_EQ(pipe.readUntil("write\n"), "\n" + notice);
  LoggerDB::setWarningHandler(nullptr);
}

TEST(AsyncFileWriter, AFailureBecomesAWarning) {
  static std::string warning;
  LoggerDB::setWarningHandler([](TextRange, int, std::string&& message) { warning = std::move(message); });
  {
    // Opening /dev/full works, but each write to it fails for lack of space. The failure thus
    // comes up in the writer's thread, where nobody could catch an exception, and the end of the
    // block waits for it.
    AsyncFileWriter writer{TextRange("/dev/full")};
    writer.write(std::string("x"), 0);
  }
  EXPECT_THROW(AsyncFileWriter{TextRange("/dev/none/x")}, std::system_error);
  LoggerDB::setWarningHandler(nullptr);
  EXPECT_THAT(warning,
              HasSubstr(" in AsyncFileWriter: std::system_error: writeFull() failed: No space left on device"));
}

TEST(AsyncFileWriter, WarningsOfTwoDoNotWaitForEachOther) {
  static AsyncFileWriter* writers[2];
  static std::atomic<int> warnings;
  AsyncFileWriter one{TextRange("/dev/full")}, other{TextRange("/dev/full")};
  writers[0] = &one;
  writers[1] = &other;
  LoggerDB::setWarningHandler([](TextRange, int, std::string&&) {
    // Each warning writes lines that fail again, so without a bound this would never end.
    if (++warnings > 10) return;
    // Each writer's failure leads to a flush of the other. If a writer waited here for one that is
    // waiting for it, neither would go on.
    for (auto* writer : writers) writer->writeAndFlush("x", 0);
  });
  one.writeAndFlush("x", 0);
  while (warnings < 10) std::this_thread::yield();
  LoggerDB::setWarningHandler(nullptr);
  one.flush();
  other.flush();
}

TEST(AsyncFileWriter, GoesOnInBothProcessesAfterAFork) {
  TemporaryFile file;
  AsyncFileWriter writer{TextRange(file.path())};
  writer.write(std::string("before "), 0);
  pid_t child = detail::AtFork::runFork([] { return ::fork(); });
  if (child == 0) {
    writer.write(std::string("child "), 0);
    // _exit() runs no destructors, so nothing else would bring the child's text out.
    writer.flush();
    ::_exit(0);
  }
  ::waitpid(child, nullptr, 0);
  writer.write(std::string("parent "), 0);
  writer.flush();
  // 20 characters. Text that was still in the buffer at the fork must not be written by both
  // processes, which would make it 27.
  EXPECT_EQ(file.content().size(), std::string("before child parent ").size());
}

TEST(AsyncLogWriter, MayEndWhileTheProcessForks) {
  std::atomic<bool> done{false};
  // The result 1 looks like a parent's, so what is registered with AtFork runs again and again
  // without any new process, while writers come and go below.
  std::thread forking([&] {
    while (!done) detail::AtFork::runFork([] { return pid_t(1); });
  });
  for (int i = 0; i < 50; ++i) {
    AsyncFileWriter writer{TextRange("/dev/null")};
    for (int line = 0; line < 100; ++line) writer.write(std::string("line\n"), 0);
  }
  done = true;
  forking.join();
}

// Lines that were begun may have no end, but no line is inside another.
TEST(LogOutput, KeepsLinesApartWhenItsReaderIsSlow) {
  Pipe pipe;
  std::string text;
  std::thread reader([&] { text = pipe.readUntil("end\n"); });
  // Without patience: what the pipe doesn't take at once is given up, often in the middle of a
  // line.
  detail::LogOutput output(File(pipe.ends[1], false), 0ms);
  for (int i = 0; i < 10'000; ++i) {
    std::string line = "<" + std::string(5000, '.') + ">\n";
    iovec message{line.data(), line.size()};
    output.write({&message, 1});
  }
  // Has to get through, or the reader would never stop. The line end in front of "end" closes a
  // line that may have been cut.
  detail::LogOutput patient(File(pipe.ends[1], false), 10s);
  iovec end{const_cast<char*>("\nend\n"), 5};
  patient.write({&end, 1});
  reader.join();
  std::istringstream lines(text);
  int mixed = 0;
  for (std::string line; std::getline(lines, line);) {
    // A piece with dots must have its last "<" at the very beginning. In "<..<..>" it is further
    // on, and a tail such as "..>" has none, so both count as mixed.
    mixed += line.find('.') != std::string::npos && line.rfind('<') != 0;
  }
  EXPECT_EQ(mixed, 0);
}

}  // namespace
}  // namespace tavrin
