#include "CorvaneNative/NativeContext.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using testing::ElementsAre;

TEST(NativeContextTest, HandsOutEachLogLineOnceUnlessTheCallbackThrows) {
  const int environment = 0;
  ASSERT_TRUE(NativeContext::create(&environment, "adb", "service"));
  NativeContext& context = *NativeContext::instance(&environment);
  std::vector<std::string> lines;
  auto collect = [&](const std::string& line) { lines.push_back(line); };
  for (const char* line : {"a", "b", "c"}) context.pushInfoLog(line);
  context.pushErrorLog("error");

  EXPECT_THROW(context.processLogInfo([&](const std::string& line) {
    collect(line);
    context.pushInfoLog("after " + line);
    if (line == "b") throw 1;
  }),
               int);
  EXPECT_THAT(std::exchange(lines, {}), ElementsAre("a", "b"));
  context.processLogInfo(collect);
  EXPECT_THAT(std::exchange(lines, {}), ElementsAre("b", "c", "after a", "after b"));
  context.processLogInfo(collect);
  EXPECT_THAT(lines, ElementsAre());

  for (int i = 0; i <= 1000; ++i) context.pushErrorLog(std::to_string(i));
  context.processLogError(collect);
  EXPECT_EQ(lines.size(), 1000u);
  EXPECT_EQ(lines.back(), "1000");
  NativeContext::destroy(&environment);
}

TEST(NativeContextTest, BelongsToOneEnvironment) {
  const int owner = 0, other = 0;
  ASSERT_TRUE(NativeContext::create(&owner, "adb", "service"));
  EXPECT_FALSE(NativeContext::create(&other, "adb", "service"));
  EXPECT_EQ(NativeContext::instance(&other), nullptr);
  NativeContext::destroy(&other);
  EXPECT_NE(NativeContext::instance(&owner), nullptr);
  NativeContext::destroy(&owner);
  EXPECT_FALSE(NativeContext::exists());
  EXPECT_TRUE(NativeContext::create(&other, "adb", "service"));
  NativeContext::destroy(&other);
}

}  // namespace
