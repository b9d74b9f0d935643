/*
 * Keeps a tree in which levels flow down and records flow up. A new level spreads from
 * applyLevel() to the children that inherit and to the caches that log statements read. A record
 * visits the handlers of its category, then those of the ancestors as far as the thresholds let
 * it. The tree and its levels change under the database's lock, the handler lists under each
 * category's own.
 */
#include "tavrin/logging/LogCategory.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <exception>
#include <mutex>
#include <span>
#include <utility>

#include <fmt/format.h>

#include "tavrin/Exceptions.h"
#include "tavrin/logging/CategoryName.h"
#include "tavrin/logging/LogHandler.h"
#include "tavrin/logging/LogRecord.h"
#include "tavrin/logging/LoggerDB.h"

namespace tavrin {

LogCategory::LogCategory(LoggerDB* db)
    : effectiveLevel_(LogLevel::ERR), levelWord_(static_cast<uint32_t>(LogLevel::ERR)), parent_(nullptr), db_(db) {}

// Its own level starts at the maximum, so the lower of the two is always the parent's until
// someone sets another.
LogCategory::LogCategory(TextRange name, LogCategory* parent)
    : effectiveLevel_(parent->effectiveLevel()),
      levelWord_(static_cast<uint32_t>(LogLevel::MAX_LEVEL) | kInherit),
      parent_(parent),
      name_(CategoryName::canonical(name)),
      db_(parent->db_),
      nextSibling_(std::exchange(parent->firstChild_, this)) {}

void LogCategory::setLevel(LogLevel level, bool inherit) { db_->setCategoryLevel(*this, level, inherit); }

void LogCategory::applyLevel(LogLevel level, bool inherit) {
  level = std::clamp(level, LogLevel::NONE, LogLevel::MAX_LEVEL);
  // The root has nothing to inherit from, and the parent is read below only when this holds.
  inherit = inherit && parent_;
  uint32_t word = static_cast<uint32_t>(level) | (inherit ? kInherit : 0);
  if (levelWord_.exchange(word, std::memory_order_acq_rel) == word) return;
  // Inheriting can only lower a level: ERR under a parent at INFO gives INFO, while INFO under a
  // parent at WARN stays INFO.
  propagateEffectiveLevel(inherit ? std::min(level, parent_->effectiveLevel()) : level);
}

void LogCategory::propagateEffectiveLevel(LogLevel newLevel) {
  // When the effective level stays the same, nothing below can change either, so the whole subtree
  // is skipped.
  if (effectiveLevel_.exchange(newLevel, std::memory_order_acq_rel) == newLevel) return;
  for (std::atomic<LogLevel>* slot : levelCaches_) slot->store(newLevel, std::memory_order_release);
  for (LogCategory* child = firstChild_; child; child = child->nextSibling_) {
    if (child->levelInherits()) child->propagateEffectiveLevel(std::min(child->level(), newLevel));
  }
}

LogCategory::Handlers LogCategory::handlers() const {
  SharedHolder hold(handlersMutex_);
  return handlers_;
}

void LogCategory::addHandler(std::shared_ptr<LogHandler> handler) {
  std::lock_guard lock(handlersMutex_);
  handlers_.push_back(std::move(handler));
  hasHandlers_.store(true, std::memory_order_release);
}

LogCategory::Handlers LogCategory::replaceHandlers(Handlers handlers) {
  std::lock_guard lock(handlersMutex_);
  hasHandlers_.store(!handlers.empty(), std::memory_order_release);
  return std::exchange(handlers_, std::move(handlers));
}

// Handlers without an entry stay, and the number of handlers is unchanged, so hasHandlers_ remains
// right.
void LogCategory::substituteHandlers(
    const std::unordered_map<std::shared_ptr<LogHandler>, std::shared_ptr<LogHandler>>& changes) {
  std::lock_guard lock(handlersMutex_);
  for (auto& handler : handlers_) {
    if (auto change = changes.find(handler); change != changes.end()) handler = change->second;
  }
}

void LogCategory::deliverToHandlers(const LogRecord& record) {
  if (!hasHandlers_.load(std::memory_order_acquire)) return;

  // Handlers may log and change the configuration, so they are called without the lock.
  std::array<std::shared_ptr<LogHandler>, 5> few;
  Handlers many;
  std::span<std::shared_ptr<LogHandler>> receivers;
  {
    SharedHolder hold(handlersMutex_);
    // Up to five handlers are copied into the local array, which spares an allocation for each
    // record.
    if (handlers_.size() <= few.size()) {
      std::copy(handlers_.begin(), handlers_.end(), few.begin());
      receivers = std::span(few).first(handlers_.size());
    } else {
      receivers = many = handlers_;
    }
  }
  // An exception is caught for each handler, so one that fails doesn't keep the record from the
  // others.
  for (auto& handler : receivers) {
    try {
      handler->handle(record, this);
    } catch (const std::exception& error) {
      LoggerDB::reportInternalWarning(
          __FILE__, __LINE__,
          fmt::format("log handler for category \"{}\" threw an error: {}", name_, describeException(error).c_str()));
    }
  }
}

void LogCategory::submit(const LogRecord& record, bool suppressAbort) {
  LogCategory* category = this;
  category->deliverToHandlers(record);
  // The threshold is that of the category being left: with ERR set on "a.b", a WARN record from
  // "a.b.c" still reaches "a.b" but not "a".
  while (category->parent_ && record.level() >= category->propagationThreshold()) {
    category = category->parent_;
    category->deliverToHandlers(record);
  }
  if (record.level() < LogLevel::FATAL) return;

  // Flushing comes first because abort() runs no destructors, and it happens even when the abort
  // is suppressed.
  if (db_->flushHandlers() == 0) LoggerDB::writeLastWords(record.fileName(), record.line(), record.text());
  if (!suppressAbort) std::abort();
}

}  // namespace tavrin
