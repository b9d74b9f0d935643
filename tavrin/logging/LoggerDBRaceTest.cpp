/*
 * Exercises LoggerDB from several threads at once. One test logs on the process-wide database
 * while configurations are applied, reset and refused; another detaches all handlers while a
 * second thread keeps attaching them; the last asks for the process-wide instance from four
 * threads. The first changes state shared by the whole process, so it saves the configuration and
 * puts it back after its threads are joined.
 */
#include "tavrin/logging/LoggerDB.h"

#include <atomic>
#include <stdexcept>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <gtest/gtest.h>

#include "tavrin/logging/Log.h"
#include "tavrin/logging/StandardLogHandlerFactory.h"
#include "tavrin/logging/StreamHandlerFactory.h"

namespace tavrin {
namespace {

// Writes to a file that is always full, so that every batch becomes a warning.
struct FullFileFactory : LogHandlerFactory {
  struct WriterFactory : StreamHandlerFactory::WriterFactory {
    std::shared_ptr<LogWriter> newWriter() override {
      FileWriterBuilder builder;
      builder.acceptOption("max_buffer_size", "10000");  // whoever replaces a handler waits for what is buffered
      // Opening /dev/full succeeds, but each write to it fails for lack of space.
      return builder.newWriter(File(::open("/dev/full", O_WRONLY)));
    }
  };
  TextRange typeName() const override { return "full"; }
  std::shared_ptr<LogHandler> newHandler(const HandlerConfig::Options& options) override {
    WriterFactory writerFactory;
    return StandardLogHandlerFactory::buildHandler(typeName(), &writerFactory, options);
  }
};

// Handlers are replaced while they are in use, and the writers' own threads log too: one may be the last to hold a
// writer.
TEST(LoggerDBRace, ConfigurationsChangeWhileThreadsLog) {
  LoggerDB& db = LoggerDB::get();
  db.addHandlerFactory(std::make_unique<FullFileFactory>(), true);
  static std::atomic<int> warnings;
  LoggerDB::setWarningHandler([](TextRange, int, std::string&&) {
    // Only every second warning logs again, since that line may itself end in the full file and
    // cause another warning.
    if (++warnings % 2) TAVRIN_LOG(WARNING) << "a warning";
  });
  const LoggingConfig before = db.currentConfig();
  LoggingConfig config;
  config.handlers.emplace("full", HandlerConfig("full"));
  CategoryConfig category(LogLevel::INFO, true, {"full"});
  // Keeps everything below FATAL away from the root's handlers.
  category.propagationThreshold = LogLevel::FATAL;
  config.categories.emplace("tavrin.logging", category);
  LoggingConfig bad = config;
  // No handler is called "none", so the update is refused, and the category "bad" must not appear.
  bad.categories.emplace("bad", CategoryConfig(LogLevel::INFO, true, {"none"}));
  db.applyConfigUpdate(config);

  std::atomic<bool> done{false};
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&, i] {
      while (!done) {
        TAVRIN_LOG(INFO) << "line of " << i;
        TAVRIN_VLOG(1) << "mostly off";
        // Asks for up to 100 different categories, so that new ones turn up while configurations
        // walk through them.
        db.category("tavrin.logging." + std::to_string(warnings % 100));
      }
    });
  }
  for (int round = 0; round < 100; ++round) {
    config.categories.at("tavrin.logging").level = round % 2 ? LogLevel::INFO : debugLevel(1);
    // Rounds 0, 10, 20 and so on reset, the other 90 update. Resets fall on even rounds, so they
    // set debugLevel(1).
    round % 10 ? db.applyConfigUpdate(config) : db.applyConfigReset(config);
    EXPECT_THROW(db.applyConfigUpdate(bad), std::invalid_argument);
    EXPECT_EQ(db.currentConfig().categories.count("bad"), 0);
  }
  done = true;
  for (auto& thread : threads) thread.join();
  EXPECT_GT(warnings, 0);
  LoggerDB::setWarningHandler(nullptr);
  db.applyConfigReset(before);
}

TEST(LoggerDBRace, WhatDetachesAllHandlersMissesNone) {
  for (int round = 0; round < 100; ++round) {
    LoggerDB db;
    db.installDefaults();
    std::thread thread([&] {
      for (int i = 0; i < 20; ++i) {
        try {
          db.applyConfigUpdate(
              {{}, {{std::to_string(i), CategoryConfig(LogLevel::INFO, true, std::vector<std::string>{"default"})}}});
        } catch (const std::invalid_argument&) {
          // After the detaching nothing holds "default" any more, so the next update finds the
          // name unknown and the thread ends. An update that came earlier had its handler detached
          // with the rest.
          return;
        }
      }
    });
    while (!db.findCategory("3")) std::this_thread::yield();
    db.detachAllHandlers();
    thread.join();
    EXPECT_EQ(db.flushHandlers(), 0);
  }
}

TEST(LoggerDBRace, ThereIsOneForAll) {
  std::vector<std::thread> threads;
  std::atomic<LoggerDB*> first{nullptr};
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      LoggerDB *db = &LoggerDB::get(), *known = nullptr;
      // The first thread stores its pointer; for the others the exchange fails and puts the stored
      // pointer into `known`, to be compared with their own.
      EXPECT_TRUE(first.compare_exchange_strong(known, db) || known == db);
    });
  }
  for (auto& thread : threads) thread.join();
}

}  // namespace
}  // namespace tavrin
