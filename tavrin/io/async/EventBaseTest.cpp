#include "tavrin/io/async/EventBase.h"

#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tavrin/io/async/ScopedEventBaseThread.h"

namespace tavrin {
namespace {

using namespace std::chrono_literals;

TEST(EventBase, Smoke) {
  EventBase base;
  int n = 0;
  base.runInLoopThread([&] { ++n; });
  base.runLoopOnce();
  EXPECT_EQ(n, 1);
  for (int i = 0; i < 25; ++i) base.runInLoopThread([&] { ++n; });
  EXPECT_TRUE(base.runLoop());
  EXPECT_EQ(n, 26);
  base.scheduleAt([&] { ++n; }, base.currentTime() + 30ms);
  EXPECT_TRUE(base.runLoop());
  EXPECT_EQ(n, 27);
}

TEST(ScopedEventBaseThread, Smoke) {
  ScopedEventBaseThread thread("Native");
  int n = 0;
  for (int i = 0; i < 100; ++i) thread.getEventBase()->runInLoopThreadAndWait([&] { ++n; });
  EXPECT_EQ(n, 100);
}

}  // namespace
}  // namespace tavrin
