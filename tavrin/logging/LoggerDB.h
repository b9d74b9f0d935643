#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

#include "tavrin/Function.h"
#include "tavrin/TextRange.h"
#include "tavrin/logging/CategoryName.h"
#include "tavrin/logging/LogCategory.h"
#include "tavrin/logging/LogHandler.h"
#include "tavrin/logging/LogRecordBuilder.h"
#include "tavrin/logging/LoggingConfig.h"
#include "tavrin/synchronization/ReadWriteMutex.h"

namespace tavrin {

struct ContextCallbackList;

// All log categories, and the handlers that configurations gave them. Any thread may use it, handlers included.
//
// Locks are taken in this order: handlersMutex_, categoriesMutex_, a category's own. Handlers are called, and let go
// of, with none of them held. A fork's child may log where the process had one thread, those of asynchronous handlers
// aside. Locks that other threads held stay taken there for ever: such a child should leave through _exit().
class LoggerDB {
 public:
  // The process's own. The first request makes it and sets it up to write INFO and above to standard error. It is never
  // destroyed: when the process ends it only lets go of its handlers, except the one that it began with.
  static LoggerDB& get();

  // Another one, for itself: the root at INFO, no handlers and no factories.
  LoggerDB();
  LoggerDB(const LoggerDB&) = delete;
  LoggerDB& operator=(const LoggerDB&) = delete;
  ~LoggerDB();
  // The factory of type "stream", and the handler "default" for the root. The environment variable GLOG_v turns verbose
  // lines on, up to its number.
  void installDefaults();

  // Makes the category, and its ancestors, when there is none of that name.
  LogCategory& category(TextRange name);
  // Null when there is none.
  LogCategory* findCategory(TextRange name);
  void setCategoryLevel(TextRange name, LogLevel level, bool inherit);
  void setCategoryLevel(LogCategory& category, LogLevel level, bool inherit);

  // Throw std::range_error: one of the type is there already and not to be replaced, or there is none to remove.
  // Handlers stay when their factory goes.
  void addHandlerFactory(std::unique_ptr<LogHandlerFactory> factory, bool replace);
  void removeHandlerFactory(TextRange typeName);

  // An update changes what the configuration names; a reset takes all other categories back to their beginnings too.
  // Both throw std::invalid_argument and then have changed nothing. They wait for what asynchronous handlers that they
  // replaced or removed still have to write, except on a writer's thread.
  void applyConfigUpdate(const LoggingConfig& config);
  void applyConfigReset(const LoggingConfig& config);
  // Without the categories that are as they begin; and with them.
  LoggingConfig currentConfig() { return snapshotConfig(false); }
  LoggingConfig currentFullConfig() { return snapshotConfig(true); }

  // Returns how many handlers there are. What replaced ones still have to write is waited for too.
  uint64_t flushHandlers();
  // Forgets all handlers and factories, and waits in the same way.
  void detachAllHandlers() { detachHandlers(false); }

  // At most 16, for good. Each says something for every record, or nothing; they run on the threads that log. Throws
  // std::length_error.
  void pushContextCallback(Function<std::string()> callback);
  // What they say, each with a blank before it.
  std::string contextText();

  // Troubles of the framework itself: a handler that threw, a file that can't be written. They go to the warning
  // handler or nowhere.
  using WarningHandler = void (*)(TextRange fileName, int line, std::string&& message);
  static void setWarningHandler(WarningHandler handler);
  static void reportInternalWarning(TextRange fileName, int line, std::string&& message);
  // False once there were 10 unhandled ones within 5 seconds; counts as one.
  static bool warningLimiterCheck();

  // For log statements: fill what they keep, once. The level is then kept up to date.
  static LogLevel cachedLevelForFile(std::atomic<LogLevel>& cache, TextRange categoryName);
  static LogLevel cachedLevelForFile(FileLevelAndCategory& file, TextRange categoryName);
  static LogCategory* categoryForFile(FileCategory& file, TextRange categoryName);
  // `category` may be null. When it is filled already, only reads its level.
  LogLevel bindLevelCache(TextRange categoryName, std::atomic<LogLevel>& cache, LogCategory** category);
  LogCategory* bindFileCategory(TextRange categoryName, FileCategory& file);

  // Whether this thread is making the database or holds its lock. What it logs then can't be delivered, as it would
  // wait for itself.
  static bool busyOnThisThread();
  // Straight to standard error: why the process ends.
  static void writeLastWords(TextRange fileName, uint32_t line, TextRange text);

 private:
  struct ProcessInstance;
  struct Application;
  using NamedHandlers = std::unordered_map<std::string, std::weak_ptr<LogHandler>>;

  static LoggerDB* create();
  void detachForExit();
  void detachHandlers(bool keepDefault);

  LogCategory& categoryLocked(TextRange name);
  LogCategory& createCategoryLocked(TextRange name, LogCategory& parent);

  void prepareHandlers(const LoggingConfig& config, Application& application);
  void releaseUnusedHandlers(Application& application);
  LoggingConfig snapshotConfig(bool allCategories);

  // The keys are the categories' own names.
  std::unordered_map<TextRange, std::unique_ptr<LogCategory>, CategoryName::Hash, CategoryName::Equal> categories_;
  ReadWriteMutex categoriesMutex_;

  std::unordered_map<std::string, std::unique_ptr<LogHandlerFactory>> factories_;
  NamedHandlers handlers_;  // the categories own them
  ReadWriteMutex handlersMutex_;

  std::atomic<ContextCallbackList*> contextCallbacks_{nullptr};
  std::mutex contextCallbacksMutex_;  // for who adds one
};

}  // namespace tavrin
