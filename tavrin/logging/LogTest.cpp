/*
 * Follows log statements from the macro to a handler: which operands run, which level and category
 * a file gets, how often a limited statement speaks, and how a fatal one ends the process. The
 * fixture hangs a collecting handler on this file's own category in the process's database, and
 * the tests take its texts after each step. That database outlives a test, so what a test changes
 * there has to be put back. Death tests run in a child process and match its standard error.
 */
#include "tavrin/logging/Log.h"

#include <cerrno>
#include <cstdlib>
#include <iostream>
#include <stdexcept>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tavrin/logging/CategoriesLock.h"
#include "tavrin/logging/LoggerDB.h"
#include "tavrin/logging/SiteCounter.h"
#include "tavrin/logging/TestLogHandler.h"

namespace tavrin {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Takes what this file logs.
class LogTest : public ::testing::Test {
 protected:
  LogTest() {
    category.addHandler(handler);
    category.setPropagationThreshold(LogLevel::FATAL);
  }
  ~LogTest() override {
    category.clearHandlers();
    category.setPropagationThreshold(LogLevel::NONE);
    // The next test would meet the level that this one set. With MAX_LEVEL and inheritance the
    // parent's level counts again, the INFO that other tests begin with.
    category.setLevel(LogLevel::MAX_LEVEL, true);
  }

  LogCategory& category = LoggerDB::get().category("tavrin/logging/LogTest.cpp");
  std::shared_ptr<TestLogHandler> handler = std::make_shared<TestLogHandler>();
};

TEST_F(LogTest, StatementsFollowTheirFilesCategory) {
  // Goes up with each operand or condition that is reached: to 1 by the warning alone, to 4 once
  // debugLevel(9) lets all three through, and no further at CRITICAL.
  int evaluated = 0;
  auto logAll = [&] {
    TAVRIN_LOG(WARNING) << "warning " << ++evaluated;
    TAVRIN_VLOG(9) << "verbose " << ++evaluated;
    if (TAVRIN_VLOG_IS_ON(9)) ++evaluated;
  };
  logAll();
  EXPECT_THAT(handler->takeTexts(), ElementsAre("warning 1"));
  category.setLevel(debugLevel(9), false);
  logAll();
  EXPECT_THAT(handler->takeTexts(), ElementsAre("warning 2", "verbose 3"));
  category.setLevel(LogLevel::CRITICAL, false);
  logAll();
  EXPECT_THAT(handler->takeTexts(), IsEmpty());
  EXPECT_EQ(evaluated, 4);
}

TEST_F(LogTest, OneBindingFillsLevelAndCategory) {
  // Static because the category is given the address of the level in it, and keeps it up to date
  // beyond this test.
  static FileLevelAndCategory file;
  EXPECT_EQ(LoggerDB::cachedLevelForFile(file, __FILE__), LogLevel::INFO);
  EXPECT_EQ(file.category, &category);
  category.setLevel(LogLevel::ERR, false);
  // The level is no longer UNINITIALIZED, so this returns what setLevel() put into the cache,
  // without a new binding.
  EXPECT_EQ(LoggerDB::cachedLevelForFile(file, __FILE__), LogLevel::ERR);
  LogRecordBuilder(file, LogLevel::ERR, "x", 1, "f").stream() << "text";
  EXPECT_THAT(handler->takeTexts(), ElementsAre("text"));
}

TEST_F(LogTest, LeavesErrnoAlone) {
  errno = EPIPE;
  // errno is read as an operand here, when the statement has already begun, so its beginning must
  // not change it either.
  TAVRIN_LOG(ERROR) << errno;
  EXPECT_EQ(errno, EPIPE);
  EXPECT_THAT(handler->takeTexts(), ElementsAre(std::to_string(EPIPE)));
}

TEST_F(LogTest, RepeatsOnlyNowAndThen) {
  HeldClock clock;
  auto log = [] { TAVRIN_LOG_EVERY_SECONDS(ERROR, 0.5) << "again"; };
  for (int i = 0; i < 3; ++i) log();
  EXPECT_THAT(handler->takeTexts(), ElementsAre("again"));
  // Exactly the interval: its end already belongs to the next one.
  clock.advance(std::chrono::milliseconds(500));
  log();
  EXPECT_THAT(handler->takeTexts(), ElementsAre("again"));
}

TEST(IntervalLimiter, CountsFromTheFirstEventOfEachInterval) {
  HeldClock clock;
  IntervalLimiter limiter(3, std::chrono::seconds(1));
  auto passed = [&] {
    int count = 0;
    for (int i = 0; i < 5; ++i) count += limiter.check();
    return count;
  };
  EXPECT_EQ(passed(), 3);
  EXPECT_EQ(passed(), 0);
  clock.advance(std::chrono::seconds(1));
  EXPECT_EQ(passed(), 3);
}

int fatalNeedsNoReturn(bool fine) {
  if (fine) return 1;
  // No return follows. That is only right because control never comes back from a FATAL statement.
  TAVRIN_LOG(FATAL) << "no way";
}

TEST(LogDeathTest, FatalStatementsEndTheProcess) {
  EXPECT_DEATH(fatalNeedsNoReturn(false), "^F.* LogTest.cpp:[0-9]+. no way\n$");
  int one = 1;
  TAVRIN_CHECK(one == 1);
  TAVRIN_CHECK_EQ(one, 1) << "fine";
  EXPECT_DEATH(TAVRIN_CHECK(one == 2) << "bad", "Check failed: one == 2 bad\n$");
  // A dot matches any character, so the signs around the two values are left open.
  EXPECT_DEATH(TAVRIN_CHECK_GT(one, 2), "Check failed: one > 2 .1 vs. 2. \n$");
}

// As locks and allocators might.
TEST(LogDeathTest, StatementsInsideTheLoggerDoNotWaitForIt) {
  // Makes busyOnThisThread() true. The first statement is then lost, and the fatal one goes
  // through writeLastWords(), hence the other form of its line.
  detail::BusyScope busy;
  TAVRIN_LOG(ERROR) << "nowhere";
  EXPECT_DEATH(TAVRIN_LOG(FATAL) << "over", "^FATAL:tavrin/logging/LogTest.cpp:[0-9]+: over\n$");
}

// Not only until the handler is let go of: a thread that still logs may keep it beyond the end. What is logged
// at the end reaches the default handler.
TEST(LogDeathTest, TheProcessEndsWhenHandlersHaveFlushed) {
  struct Handler : TestLogHandler {
    void flush() override {
      std::cerr << "flushed\n";
      throw std::runtime_error("and failed");
    }
  };
  struct Factory : LogHandlerFactory {
    // Runs when detachHandlers() destroys the factories, after its locks are released; with them
    // held this line could not be delivered.
    ~Factory() override { TAVRIN_LOG(WARNING) << "gone"; }
    TextRange typeName() const override { return "test"; }
    std::shared_ptr<LogHandler> newHandler(const HandlerConfig::Options&) override { return nullptr; }
  };
  auto run = [] {
    LoggerDB::get().addHandlerFactory(std::make_unique<Factory>(), false);
    LoggerDB::get().category("").addHandler(std::make_shared<Handler>());
    std::exit(0);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "^flushed\nW.* gone\n$");
}

TEST(SiteCounter, CountsForEachThread) {
  int site = 0;
  perThreadSiteCounter(&site) = 1;
  std::thread([&] { EXPECT_EQ(perThreadSiteCounter(&site)++, 0); }).join();
  EXPECT_EQ(perThreadSiteCounter(&site), 1);
}

}  // namespace
}  // namespace tavrin
