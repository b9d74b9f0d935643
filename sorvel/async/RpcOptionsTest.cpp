/*
 * Pins down the edges of the options: durations out of range, headers that can be taken once, and
 * buffering setters that end the process on bad input.
 */
#include "sorvel/async/RpcOptions.h"

#include <gtest/gtest.h>

namespace sorvel {
namespace {

using std::chrono::milliseconds;

TEST(RpcOptionsTest, ClampsDurations) {
  RpcOptions options;
  EXPECT_EQ(options.setTimeout(milliseconds(-5)).getTimeout().count(), 0);
  EXPECT_EQ(options.setChunkTimeout(milliseconds(5000000000)).getChunkTimeout().count(), 4294967295);
  EXPECT_EQ(options.setQueueTimeout(milliseconds(7)).getQueueTimeout().count(), 7);
}

TEST(RpcOptionsTest, GivesItsWriteHeadersAwayOnce) {
  RpcOptions options;
  options.setWriteHeader("a", "1").setWriteHeader("a", "2");
  // Copied before the headers are taken, to show that the copy keeps its own.
  RpcOptions copy = options;
  EXPECT_EQ(options.getWriteHeaders(), (StringMap{{"a", "2"}}));
  EXPECT_TRUE(options.getWriteHeaders().empty());
  EXPECT_EQ(copy.peekWriteHeaders().size(), 1u);
}

TEST(RpcOptionsDeathTest, ASecondKindOfBufferingEndsTheProcess) {
  RpcOptions options;
  // Passes because 100 is also the default. Afterwards the chunk size is the initial number of
  // chunks, 2.
  options.setChunkBufferSize(100).setMemoryBufferSize(4096, 2, 8);
  EXPECT_EQ(options.getChunkBufferSize(), 2);
  EXPECT_EQ(options.getBufferOptions().memSize, 4096u);
  // The pattern is a regular expression; the dot before 4096 stands for an opening parenthesis.
  EXPECT_DEATH(options.setChunkBufferSize(3), "bufferOptions_.memSize == 0 .4096 vs. 0. Only one of");
  EXPECT_DEATH(RpcOptions().setChunkBufferSize(50).setMemoryBufferSize(1, 1, 1), "bufferOptions_.chunkSize == 100");
  EXPECT_DEATH(RpcOptions().setMemoryBufferSize(0, 1, 2), "targetBytes > 0");
  EXPECT_DEATH(RpcOptions().setMemoryBufferSize(1024, 3, 2), "initialChunks <= maxChunks");
}

}  // namespace
}  // namespace sorvel
