/*
 * Checks the log queues and the ownership by one thread, without ever setting a device. Each test
 * has to destroy its context at the end, or create() would fail in the next one.
 */
#include "CorvaneNative/NativeContext.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using testing::ElementsAre;

TEST(NativeContextTest, HandsOutEachLogLineOnceUnlessTheCallbackThrows) {
  ASSERT_TRUE(NativeContext::create("adb", "service"));
  NativeContext& context = *NativeContext::instance();
  std::vector<std::string> lines;
  auto collect = [&](const std::string& line) { lines.push_back(line); };
  for (const char* line : {"a", "b", "c"}) context.pushInfoLog(line);
  context.pushErrorLog("error");

  EXPECT_THROW(context.processLogInfo([&](const std::string& line) {
    collect(line);
    // Pushing from within the callback would deadlock if the queue's lock were held during the
    // call. These lines wait for the next pass, behind "b" and "c".
    context.pushInfoLog("after " + line);
    if (line == "b") throw 1;
  }),
               int);
  EXPECT_THAT(std::exchange(lines, {}), ElementsAre("a", "b"));
  context.processLogInfo(collect);
  EXPECT_THAT(std::exchange(lines, {}), ElementsAre("b", "c", "after a", "after b"));
  context.processLogInfo(collect);
  EXPECT_THAT(lines, ElementsAre());

  // With "error" still queued, 1002 lines come together, so "error" and "0" are dropped and "1" is
  // the oldest left.
  for (int i = 0; i <= 1000; ++i) context.pushErrorLog(std::to_string(i));
  context.processLogError(collect);
  EXPECT_EQ(lines.size(), 1000u);
  EXPECT_EQ(lines.back(), "1000");
  NativeContext::destroy();
}

TEST(NativeContextTest, BelongsToOneThread) {
  ASSERT_TRUE(NativeContext::create("adb", "service"));
  std::thread([] {
    EXPECT_FALSE(NativeContext::create("adb", "service"));
    EXPECT_EQ(NativeContext::instance(), nullptr);
    NativeContext::destroy();
  }).join();
  EXPECT_NE(NativeContext::instance(), nullptr);
  NativeContext::destroy();
  EXPECT_FALSE(NativeContext::exists());
}

}  // namespace
