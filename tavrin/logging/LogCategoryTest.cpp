/*
 * Checks how category names are normalised, how levels pass down the tree of categories and how
 * records pass up it to the handlers. The tests build a LoggerDB of their own, so levels and
 * handlers set in one do not reach the next. The warning handler is static instead and has to be
 * put back. The last two tests cover a handler that throws and a FATAL record that finds no
 * handler.
 */
#include "tavrin/logging/LogCategory.h"

#include <stdexcept>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tavrin/logging/CategoryName.h"
#include "tavrin/logging/LogRecord.h"
#include "tavrin/logging/LoggerDB.h"
#include "tavrin/logging/TestLogHandler.h"

namespace tavrin {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

TEST(CategoryName, TreatsAllSeparatorsAlike) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"a//b\\c.", "a.b.c", "a.b"}, {".\\x", "x", ""}, {"./\\", "", ""}, {"a.b.", "a.b", "a"}, {"Ab", "Ab", ""}};
  for (auto& [name, canonical, parent] : cases) {
    EXPECT_EQ(CategoryName::canonical(name), canonical);
    // parentOf() may leave the separators as they were: its result is put in canonical form before
    // the comparison.
    EXPECT_EQ(CategoryName::canonical(CategoryName::parentOf(name)), parent);
    EXPECT_EQ(CategoryName::hash(name), CategoryName::hash(canonical));
    EXPECT_EQ(CategoryName::compare(name, canonical), 0);
  }
  EXPECT_EQ(CategoryName::hash("a"), 5381 * 33 + 'a');
  EXPECT_LT(CategoryName::compare("a", "a.b"), 0);
  EXPECT_GT(CategoryName::compare("b", "a.b"), 0);
  // Byte 0xc3 sorts before 'a' (97); compared as unsigned it is 195 and would come after.
  EXPECT_LT(CategoryName::compare("\xc3", "a"), 0);
}

TEST(LogCategory, FollowsItsParentsLevelWhereThatIsLower) {
  LoggerDB db;
  LogCategory &root = db.category(""), &child = db.category("a/b");
  EXPECT_EQ(&child, &db.category("a.b"));
  EXPECT_EQ(child.parent(), db.findCategory("a"));
  EXPECT_EQ(child.parent()->parent(), &root);
  EXPECT_EQ(db.findCategory("x.y"), nullptr);
  EXPECT_EQ(child.effectiveLevel(), LogLevel::INFO);

  std::atomic<LogLevel> cache{};
  EXPECT_EQ(db.bindLevelCache("a/b", cache, nullptr), LogLevel::INFO);
  // The root does not take on inheritance: levelInherits() is false even though `true` is passed.
  // The child's bound cache follows it to WARN.
  root.setLevel(LogLevel::WARN, true);
  EXPECT_FALSE(root.levelInherits());
  EXPECT_EQ(cache.load(), LogLevel::WARN);
  child.setLevel(LogLevel::DEBUG, false);
  root.setLevel(LogLevel::ERR, false);
  EXPECT_EQ(cache.load(), LogLevel::DEBUG);

  child.setLevel(LogLevel::UNINITIALIZED, false);
  EXPECT_EQ(child.level(), LogLevel::NONE);
  // Too high a value is clamped, not masked: 0x90000000 without its top bit would be 0x10000000,
  // yet FATAL is 0x7fffffff.
  child.setLevel(LogLevel{0x90000000}, false);
  EXPECT_EQ(child.level(), LogLevel::FATAL);
}

TEST(LogCategory, HandsRecordsUpToTheThreshold) {
  LoggerDB db;
  LogCategory &root = db.category(""), &child = db.category("a");
  auto rootHandler = std::make_shared<TestLogHandler>(), childHandler = std::make_shared<TestLogHandler>();
  root.addHandler(rootHandler);
  // Adding one handler six times attaches it six times: a record then reaches it six times, but a
  // FATAL record flushes it once.
  for (int i = 0; i < 6; ++i) child.addHandler(childHandler);
  child.setPropagationThreshold(LogLevel::ERR);

  auto log = [&](LogLevel level, std::string text) {
    // With `true` submit() returns even after FATAL, so the flushes can be counted in this
    // process.
    child.submit(LogRecord(&child, level, "x", 1, "f", std::move(text)), true);
  };
  log(LogLevel::WARN, "below");
  EXPECT_THAT(childHandler->takeTexts(), ElementsAre("below", "below", "below", "below", "below", "below"));
  EXPECT_THAT(rootHandler->takeTexts(), IsEmpty());
  log(LogLevel::ERR, "at");
  EXPECT_THAT(rootHandler->takeTexts(), ElementsAre("at"));
  log(LogLevel::DFATAL, "");
  EXPECT_EQ(rootHandler->flushes, 0);
  log(LogLevel::FATAL, "");
  EXPECT_EQ(rootHandler->flushes, 1);
  EXPECT_EQ(childHandler->flushes, 1);
}

struct FailingHandler : TestLogHandler {
  void handle(const LogRecord&, const LogCategory*) override { throw std::runtime_error("full"); }
};

TEST(LogCategory, AFailingHandlerBecomesAWarning) {
  // Static, so that a lambda without captures can reach it.
  static std::string warning;
  LoggerDB::setWarningHandler([](TextRange, int, std::string&& message) { warning = std::move(message); });
  LoggerDB db;
  LogCategory& category = db.category("a");
  auto other = std::make_shared<TestLogHandler>();
  category.addHandler(std::make_shared<FailingHandler>());
  category.addHandler(other);
  category.submit(LogRecord(&category, LogLevel::INFO, "x", 1, "f", "text"), false);
  LoggerDB::setWarningHandler(nullptr);
  EXPECT_EQ(warning, "log handler for category \"a\" threw an error: std::runtime_error: full");
  EXPECT_THAT(other->takeTexts(), ElementsAre("text"));
}

TEST(LogCategory, TheReasonOfTheEndIsShownWithoutHandlersToo) {
  LoggerDB db;
  LogCategory& category = db.category("a");
  EXPECT_DEATH(category.submit(LogRecord(&category, LogLevel::FATAL, "a/x.cpp", 7, "f", "over"), false),
               "^FATAL:a/x.cpp:7: over\n$");
}

}  // namespace
}  // namespace tavrin
