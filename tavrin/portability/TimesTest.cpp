/*
 * Checks that calendar conversions undo each other, where parsing stops, and how clocks move
 * during a sleep. Only the UTC text is fixed; the local checks compare calls with each other and
 * so hold in any time zone.
 */
#include "tavrin/portability/Times.h"

#include <cstring>

#include <gtest/gtest.h>

namespace tavrin::portability {
namespace {

TEST(Times, CalendarTimesGoThereAndBack) {
  const time_t time = 1'704'190'800;
  tm utc, local;
  // 24 characters, the newline and the closing zero.
  char text[26];
  ASSERT_EQ(gmtime_r(&time, &utc), &utc);
  EXPECT_STREQ(asctime_r(&utc, text), "Tue Jan  2 10:20:00 2024\n");
  EXPECT_EQ(timegm(&utc), time);
  ASSERT_EQ(localtime_r(&time, &local), &local);
  EXPECT_EQ(timelocal(&local), time);
  char localText[26];
  EXPECT_STREQ(ctime_r(&time, localText), asctime_r(&local, text));
}

TEST(Times, StrptimeTellsWhereItStopped) {
  const struct {
    const char* text;
    const char* format;
    const char* rest;
  } cases[] = {{"2024-01-02 10:20", "%Y-%m-%d", " 10:20"}, {"2024-01-02", "%Y-%m-%d", ""}, {"soon", "%Y", nullptr}};
  for (const auto& test : cases) {
    tm parsed{};
    // Two null pointers count as equal here, which the failing case needs.
    EXPECT_STREQ(strptime(test.text, test.format, &parsed), test.rest);
    // Years count from 1900, so 2024 is 124.
    EXPECT_EQ(parsed.tm_year, test.rest ? 124 : 0);
  }
}

TEST(Times, ClocksRunForwardAndAThreadsOnlyWhileItWorks) {
  timespec before, after, workedBefore, workedAfter, resolution;
  EXPECT_EQ(clock_getres(CLOCK_MONOTONIC, &resolution), 0);
  EXPECT_EQ(clock_gettime(99, &before), -1);
  ASSERT_EQ(clock_gettime(CLOCK_MONOTONIC, &before), 0);
  ASSERT_EQ(clock_gettime(CLOCK_THREAD_CPUTIME_ID, &workedBefore), 0);
  const timespec pause{0, 20'000'000};
  EXPECT_EQ(nanosleep(&pause, nullptr), 0);
  ASSERT_EQ(clock_gettime(CLOCK_THREAD_CPUTIME_ID, &workedAfter), 0);
  ASSERT_EQ(clock_gettime(CLOCK_MONOTONIC, &after), 0);
  auto between = [](const timespec& from, const timespec& to) {
    // From 1 s 900'000'000 ns to 2 s 100'000'000 ns is 1'000'000'000 + 100'000'000 - 900'000'000 =
    // 200'000'000.
    return (to.tv_sec - from.tv_sec) * 1'000'000'000 + to.tv_nsec - from.tv_nsec;
  };
  EXPECT_GE(between(before, after), pause.tv_nsec);
  EXPECT_LT(between(workedBefore, workedAfter), pause.tv_nsec);
}

}  // namespace
}  // namespace tavrin::portability
