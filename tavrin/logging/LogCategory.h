#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "tavrin/TextRange.h"
#include "tavrin/logging/LogLevel.h"
#include "tavrin/synchronization/ReadWriteMutex.h"

namespace tavrin {

class LogHandler;
class LogRecord;
class LoggerDB;

// A node in the tree of categories: "a.b" is the parent of "a.b.c", and the root has no name. Records go to its
// handlers and on to those of its ancestors. The database owns the categories; they stay where they are as long as it
// lives.
class LogCategory {
 public:
  // The root.
  explicit LogCategory(LoggerDB* db);
  // Follows its parent's level. Only the database makes categories, with its own lock held.
  LogCategory(TextRange name, LogCategory* parent);
  LogCategory(const LogCategory&) = delete;
  LogCategory& operator=(const LogCategory&) = delete;

  const std::string& name() const { return name_; }
  LogCategory* parent() const { return parent_; }
  LoggerDB* db() const { return db_; }

  // The category's own level. While it inherits, the parent's counts too where that is lower.
  LogLevel level() const { return LogLevel{levelWord_.load(std::memory_order_acquire) & ~kInherit}; }
  bool levelInherits() const { return levelWord_.load(std::memory_order_acquire) & kInherit; }
  // What statements go by.
  LogLevel effectiveLevel() const { return effectiveLevel_.load(std::memory_order_acquire); }
  void setLevel(LogLevel level, bool inherit);

  // Records at or above it go on to the parent.
  LogLevel propagationThreshold() const { return propagationThreshold_.load(std::memory_order_acquire); }
  void setPropagationThreshold(LogLevel level) { propagationThreshold_.store(level, std::memory_order_release); }

  using Handlers = std::vector<std::shared_ptr<LogHandler>>;
  Handlers handlers() const;
  void addHandler(std::shared_ptr<LogHandler> handler);
  // Returns those that were there: the last owner of a handler may wait for its output, so nobody should let go of
  // one with a lock held.
  Handlers replaceHandlers(Handlers handlers);
  void clearHandlers() { replaceHandlers({}); }
  // Old to new, in place.
  void substituteHandlers(const std::unordered_map<std::shared_ptr<LogHandler>, std::shared_ptr<LogHandler>>& changes);

  // Hands the record to the handlers, up the tree. One of level FATAL ends the process once all handlers have flushed,
  // unless `suppressAbort`.
  void submit(const LogRecord& record, bool suppressAbort);
  void deliverToHandlers(const LogRecord& record);

  // For the database, with its lock held.
  void applyLevel(LogLevel level, bool inherit);
  // Keeps the slot at the effective level from now on.
  void registerLevelCache(std::atomic<LogLevel>* slot) { levelCaches_.push_back(slot); }

 private:
  static constexpr uint32_t kInherit = 0x80000000;

  void propagateEffectiveLevel(LogLevel level);

  std::atomic<LogLevel> propagationThreshold_{LogLevel::NONE};
  std::atomic<LogLevel> effectiveLevel_;
  std::atomic<uint32_t> levelWord_;  // the level, and kInherit
  LogCategory* const parent_;
  const std::string name_;
  LoggerDB* const db_;

  mutable ReadWriteMutex handlersMutex_;
  Handlers handlers_;
  std::atomic<bool> hasHandlers_{false};  // lets records pass most categories without the lock

  // These change only with the database's lock held.
  LogCategory* firstChild_ = nullptr;  // the newest
  LogCategory* nextSibling_ = nullptr;
  std::vector<std::atomic<LogLevel>*> levelCaches_;
};

}  // namespace tavrin
