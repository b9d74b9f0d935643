/*
 * Checks how LoggerDB takes configurations, what it reports about itself and how it treats
 * handlers, factories and callbacks. Tests on the fixture start from a database with the defaults
 * installed; the others start from an empty one and add the factories they need. Most apply a
 * change and then compare the configuration read back, or the exact text of a refusal. The
 * databases are local to each test, but the warning handler and the GLOG_v variable belong to the
 * process, so the tests that set them also clear them.
 */
#include "tavrin/logging/LoggerDB.h"

#include <chrono>
#include <cstdlib>
#include <functional>
#include <stdexcept>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tavrin/logging/AsyncLogWriter.h"
#include "tavrin/logging/StandardLogHandler.h"
#include "tavrin/logging/TestLogHandler.h"

namespace tavrin {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// The handler that installDefaults() is expected to make, compared with its type and all its
// options.
const HandlerConfig kToStderr("stream", {{"stream", "stderr"}, {"async", "false"}});

CategoryConfig withHandlers(LogLevel level, std::vector<std::string> names) { return {level, false, std::move(names)}; }

// The database as the process gets it, and what a change to it does.
class LoggerDBConfigTest : public ::testing::Test {
 protected:
  LoggerDBConfigTest() { db.installDefaults(); }

  void update(LoggingConfig config) { db.applyConfigUpdate(config); }
  // Returns a reference of its own, so a replaced handler stays alive and its address can't be
  // taken by the new one while the two are compared.
  std::shared_ptr<LogHandler> rootHandler() { return db.category("").handlers().at(0); }
  // Gives the text of the refusal, or an empty string if the configuration was accepted. It
  // compares the full configurations, so that a category created before the refusal would show as
  // well.
  std::string refusal(const LoggingConfig& config) {
    const LoggingConfig before = db.currentFullConfig();
    std::string message;
    try {
      db.applyConfigUpdate(config);
    } catch (const std::invalid_argument& error) {
      message = error.what();
    }
    const LoggingConfig after = db.currentFullConfig();
    EXPECT_EQ(before.handlers, after.handlers);
    EXPECT_EQ(before.categories, after.categories);
    return message;
  }

  LoggerDB db;
};

TEST_F(LoggerDBConfigTest, BeginsWithInfoOnStandardError) {
  db.category("a.b");
  LoggingConfig config = db.currentConfig();
  EXPECT_THAT(config.handlers, ElementsAre(std::pair("default", kToStderr)));
  // "a.b" is missing here because it is still as it began.
  EXPECT_THAT(config.categories, ElementsAre(std::pair("", withHandlers(LogLevel::INFO, {"default"}))));
  // The root, "a" and "a.b": asking for a category also makes its parents.
  EXPECT_THAT(db.currentFullConfig().categories, SizeIs(3));

  // Has to be set before installDefaults() and is removed right after it, so that no later
  // database sees it.
  setenv("GLOG_v", "5", 1);
  LoggerDB verbose;
  verbose.installDefaults();
  unsetenv("GLOG_v");
  EXPECT_EQ(verbose.category("").level(), debugLevel(5));
}

TEST_F(LoggerDBConfigTest, AnUpdateChangesOnlyWhatItNames) {
  auto old = rootHandler();
  // Has no type, so the option is added to the two that "default" has, which makes the three
  // expected below.
  update({{{"default", HandlerConfig(std::nullopt, {{"log_thread_name", "1"}})}},
          {{"a/b", CategoryConfig(LogLevel::WARN, true)}, {"c", withHandlers(LogLevel::ERR, {"default", "default"})}}});
  EXPECT_NE(rootHandler(), old);
  EXPECT_EQ(rootHandler()->config().options.size(), 3);
  // A category may name the same handler twice and then holds it twice.
  EXPECT_THAT(db.category("c").handlers(), ElementsAre(rootHandler(), rootHandler()));
  // Set as "a/b" and read as "a.b": both spellings name one category.
  EXPECT_EQ(db.category("a.b").level(), LogLevel::WARN);
  EXPECT_EQ(db.category("").level(), LogLevel::INFO);

  // Nobody uses it, so it is forgotten.
  update({{{"idle", kToStderr}}, {}});
  EXPECT_THAT(db.currentConfig().handlers, SizeIs(1));
}

TEST_F(LoggerDBConfigTest, WhatIsRefusedChangesNothing) {
  const std::pair<LoggingConfig, const char*> cases[] = {
      {{{{"x", HandlerConfig()}}, {}}, "cannot update unknown log handler \"x\""},
      {{{{"default", HandlerConfig("file")}}, {}}, "unknown log handler type \"file\""},
      {{{{"default", kToStderr}}, {{"a", withHandlers(LogLevel::INFO, {"x"})}}},
       "unknown log handler \"x\" configured for log category \"a\""},
      {{{{"default", HandlerConfig("stream")}}, {}},
       "error updating log handler \"default\": std::invalid_argument: no stream name specified for stream handler"},
      {{{{"x", HandlerConfig("stream", {{"stream", "STDERR"}})}}, {}},
       "error creating log handler \"x\": std::invalid_argument: unknown stream \"STDERR\": expected one of stdout or "
       "stderr"},
  };
  for (auto& [config, message] : cases) EXPECT_EQ(refusal(config), message);
  // An empty entry is fine for a handler that exists, unlike the "x" of the first case.
  update({{{"default", HandlerConfig()}}, {}});
}

TEST_F(LoggerDBConfigTest, AResetTakesTheRestBackToTheBeginning) {
  // Neither this handler nor the threshold is named in the reset below, so both must go.
  db.category("c").addHandler(rootHandler());
  db.category("c").setPropagationThreshold(LogLevel::ERR);
  CategoryConfig wanted(LogLevel::WARN, false);
  wanted.propagationThreshold = LogLevel::ERR;
  db.applyConfigReset({{}, {{"a/b", wanted}}});
  EXPECT_EQ(db.category("a.b").level(), LogLevel::WARN);
  EXPECT_EQ(db.category("a.b").propagationThreshold(), LogLevel::ERR);
  EXPECT_THAT(db.category("").handlers(), IsEmpty());
  LoggingConfig config = db.currentConfig();
  EXPECT_THAT(config.handlers, IsEmpty());
  // The root and "a.b". "a" and "c" are as new categories are, so the short form omits them.
  EXPECT_EQ(config.categories.size(), 2);
  EXPECT_EQ(config.categories.at(""), withHandlers(LogLevel::INFO, {}));
}

TEST_F(LoggerDBConfigTest, NamesHandlersThatCameOtherwise) {
  auto handler = std::make_shared<TestLogHandler>(HandlerConfig("test"));
  db.category("a").addHandler(handler);
  // One handler in two categories gets one name and is flushed once, which gives the two handlers
  // and two flushes expected below, "default" included.
  db.category("b").addHandler(handler);
  LoggingConfig config = db.currentConfig();
  EXPECT_EQ(config.handlers.at("anonymousHandler1"), HandlerConfig("test"));
  EXPECT_THAT(config.handlers, SizeIs(2));
  EXPECT_EQ(db.flushHandlers(), 2);
  db.detachAllHandlers();
  EXPECT_EQ(db.flushHandlers(), 0);
  // The factories went with the handlers, so even "stream" is unknown now.
  EXPECT_EQ(refusal({{{"x", kToStderr}}, {}}), "unknown log handler type \"stream\"");
}

struct TestFactory : LogHandlerFactory {
  TextRange typeName() const override { return "test"; }
  std::shared_ptr<LogHandler> newHandler(const HandlerConfig::Options& options) override {
    return std::make_shared<TestLogHandler>(HandlerConfig("test", options));
  }
};

TEST(LoggerDB, HasOneFactoryOfAType) {
  LoggerDB db;
  auto add = [&](bool replace) { db.addHandlerFactory(std::make_unique<TestFactory>(), replace); };
  // An empty string means that the action didn't throw; exceptions of other types pass through and
  // fail the test.
  auto messageOf = [](auto action) -> std::string {
    try {
      action();
    } catch (const std::range_error& error) {
      return error.what();
    }
    return "";
  };
  add(false);
  EXPECT_EQ(messageOf([&] { add(false); }), "a LogHandlerFactory for the type \"test\" already exists");
  add(true);
  db.removeHandlerFactory("test");
  EXPECT_EQ(messageOf([&] { db.removeHandlerFactory("test"); }), "no LogHandlerFactory for type \"test\" found");
}

struct SlowFactory : LogHandlerFactory {
  struct Writer : AsyncLogWriter {
    // Called here because writeBatch() can still be reached; in the base class's destructor this
    // override would be gone.
    ~Writer() override { cleanup(); }
    bool isTerminal() const override { return false; }
    void flush() override {
      ++flushes;
      AsyncLogWriter::flush();
    }
    void writeBatch(std::vector<std::string>& batch, size_t) override {
      // Slow enough that a change which didn't wait would return before the text is written.
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      written += batch.at(0);
    }
  };
  TextRange typeName() const override { return "slow"; }
  std::shared_ptr<LogHandler> newHandler(const HandlerConfig::Options&) override {
    // Does without a formatter because the test writes to the writer directly and never calls
    // handle().
    return std::make_shared<StandardLogHandler>(HandlerConfig("slow"), nullptr, std::make_shared<Writer>());
  }
  static inline std::string written;
  static inline int flushes;
};

// What is logged next must not overtake what they still have to write. Once for all their categories is enough.
TEST(LoggerDB, HandlersThatGoAreWaitedFor) {
  LoggerDB db;
  db.addHandlerFactory(std::make_unique<SlowFactory>(), false);
  const CategoryConfig category = withHandlers(LogLevel::INFO, {"a"});
  // Both categories share the handler, so flushing once per category would count two.
  const LoggingConfig config{{{"a", HandlerConfig("slow")}}, {{"", category}, {"x", category}}};
  const std::function<void()> changes[] = {[&] { db.applyConfigUpdate(config); }, [&] { db.applyConfigReset({}); },
                                           [&] { db.detachAllHandlers(); }};
  for (auto& change : changes) {
    db.applyConfigUpdate(config);
    auto handler = db.category("").handlers().at(0);  // as a thread that logs holds it
    SlowFactory::written.clear();
    // Cleared only after the update above, which may itself have flushed the handler of the
    // previous round.
    SlowFactory::flushes = 0;
    static_cast<StandardLogHandler&>(*handler).writer()->write(std::string("x"), 0);
    change();
    // The test still holds the handler, so the text can't have been written by the writer's
    // destructor.
    EXPECT_EQ(SlowFactory::written, "x");
    EXPECT_EQ(SlowFactory::flushes, 1);
  }
}

TEST(LoggerDB, AWarningHandlerMayThrow) {
  static int warnings;
  // Set again on each run, as a static keeps its value when the test is repeated in one process.
  warnings = 0;
  LoggerDB::setWarningHandler([](TextRange, int, std::string&& message) {
    ++warnings;
    throw std::runtime_error(message);
  });
  // The second call shows that the handler is still in place after it has thrown.
  for (int i = 0; i < 2; ++i) LoggerDB::reportInternalWarning("x", 1, "message");
  LoggerDB::setWarningHandler(nullptr);
  EXPECT_EQ(warnings, 2);
}

TEST(LoggerDB, RecordsCarryWhatTheCallbacksSay) {
  LoggerDB db;
  EXPECT_EQ(db.contextText(), "");
  db.pushContextCallback([] { return "a"; });
  db.pushContextCallback([] { return ""; });
  db.pushContextCallback([]() -> std::string { throw std::runtime_error("x"); });
  // The inner call yields nothing while the outer one runs; otherwise the callbacks would call
  // each other without end.
  db.pushContextCallback([&] { return "b" + db.contextText(); });  // as when it logs
  // A text gets a space before it, an empty one leaves no trace, and an exception appears in
  // brackets without stopping the rest.
  EXPECT_EQ(db.contextText(), " a[error:std::runtime_error: x] b");
  // Twelve more after the first four make 16, which is the limit: the next one is refused.
  for (int i = 4; i < 16; ++i) db.pushContextCallback([] { return ""; });
  EXPECT_THROW(db.pushContextCallback([] { return "c"; }), std::length_error);
  EXPECT_EQ(db.contextText(), " a[error:std::runtime_error: x] b");
}

}  // namespace
}  // namespace tavrin
