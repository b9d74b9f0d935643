/*
 * Checks the formatted texts at the edges of the stack buffer, the layout of the line on standard
 * error, the random sampling and the comparison text.
 */
#include "sorvel/ErrorOutput.h"

#include <cerrno>
#include <cstring>

#include <gtest/gtest.h>

#include "sorvel/Exceptions.h"

namespace sorvel {
namespace {

// A lambda that becomes a plain function pointer can't capture, so it leaves its text here.
std::string written;

TEST(ErrorOutput, TextsOfAnyLengthArriveWhole) {
  const ErrorOutput output([](const char* message) { written = message; });
  // 255 is the longest text that fits the buffer, 256 the shortest that needs memory.
  for (size_t size : {0, 255, 256, 5000}) {
    output.printf("%s", std::string(size, 'x').c_str());
    EXPECT_EQ(written, std::string(size, 'x'));
  }
  // A character that the text's encoding doesn't have.
  output.printf("%lc", 0x110000);
  EXPECT_EQ(written, "");
  output.perror("open: ", ENOENT);
  EXPECT_EQ(written, std::string("open: ") + strerror(ENOENT));
  // The exception puts in the ": " itself; perror() gets it with the message.
  EXPECT_EQ(std::string(TLibraryException("open", ENOENT).what()), std::string("open: ") + strerror(ENOENT));
}

TEST(ErrorOutput, LinesBeginWithTheTime) {
  testing::internal::CaptureStderr();
  ErrorOutput::shared().printf("%d", 5);
  const std::string line = testing::internal::GetCapturedStderr();
  EXPECT_EQ(line.size(), strlen("Sorvel:  5\n") + 24) << line;
  EXPECT_TRUE(line.starts_with("Sorvel: ") && line.ends_with(" 5\n")) << line;
}

TEST(ErrorOutput, SamplesAndComparisons) {
  EXPECT_TRUE(sampleOneIn(1));
  EXPECT_FALSE(sampleOneIn(0) || sampleOneIn(-1));
  int hits = 0;
  for (int i = 0; i < 10000; ++i) hits += sampleOneIn(10);
  // About 1000 hits are expected with a standard deviation of 30, so chance alone practically
  // never fails this.
  EXPECT_TRUE(hits > 700 && hits < 1300) << hits;
  EXPECT_EQ(*detail::describeComparisonFailure(-5, 7, nullptr, "b", "a == b"), "a == b (-5 vs. b)");
}

}  // namespace
}  // namespace sorvel
