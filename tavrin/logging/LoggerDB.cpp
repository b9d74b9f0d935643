/*
 * Keeps the tree of log categories, binds log statements to it, and lets go of handlers in an
 * order that can't deadlock. A statement's first call goes through get() to a binding under the
 * exclusive lock; later ones read only an atomic that the category keeps up to date. Code that may
 * log, such as flushes and destructors of handlers, runs after the locks are released. A thread
 * that is inside the database is marked busy, and its statements turn back before they reach a
 * lock. Context callbacks are read without a lock.
 */
#include "tavrin/logging/LoggerDB.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <exception>
#include <set>
#include <stdexcept>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "tavrin/Exceptions.h"
#include "tavrin/ScopeGuard.h"
#include "tavrin/detail/StaticSingletonManager.h"
#include "tavrin/logging/CategoriesLock.h"
#include "tavrin/logging/HandlerWriters.h"
#include "tavrin/logging/IntervalLimiter.h"
#include "tavrin/logging/LogOutput.h"
#include "tavrin/logging/StreamHandlerFactory.h"

namespace tavrin {

// Filled up to the end, and never changed below it.
struct ContextCallbackList {
  // An array of fixed size, since readers walk through it without a lock and the slots must not
  // move when one is added.
  std::array<Function<std::string()>, 16> slots;
  std::atomic<Function<std::string()>*> end{slots.data()};
};

struct LoggerDB::ProcessInstance {
  // A bare pointer, so the end of this holder leaves the database alone.
  LoggerDB* db = create();
};

namespace {
std::atomic<LoggerDB::WarningHandler> warningHandler{nullptr};

// Used to install the handler and, by comparison, to recognise it in detachHandlers(). One that
// was configured otherwise doesn't count as the default.
HandlerConfig defaultHandler() { return HandlerConfig("stream", {{"stream", "stderr"}, {"async", "false"}}); }
}  // namespace

LoggerDB& LoggerDB::get() { return *detail::StaticSingletonManagerWithRtti::create<ProcessInstance>().db; }

LoggerDB* LoggerDB::create() {
  // A statement that runs while the database is being made would call get() again and wait for
  // itself.
  detail::BusyScope busy;
  auto db = std::make_unique<LoggerDB>();
  db->installDefaults();
  // Registered when the defaults are in place, and released only after that: if something throws
  // before, the half-made database is freed.
  std::atexit([] { get().detachForExit(); });
  return db.release();
}

LoggerDB::LoggerDB() {
  auto root = std::make_unique<LogCategory>(this);
  root->applyLevel(LogLevel::INFO, false);
  // std::move() is only a cast here, so name() may be read in the same call, whichever argument
  // comes first.
  categories_.emplace(root->name(), std::move(root));
}

LoggerDB::~LoggerDB() { delete contextCallbacks_.load(std::memory_order_relaxed); }

// Flushes first, as letting go alone may not be the end of a handler. Destroying handlers and
// factories can log once more; the default handler, still at the root, takes that.
void LoggerDB::detachForExit() {
  flushHandlers();  // a thread that still logs may hold one until the process is gone
  detachHandlers(true);
  detail::flushHandlerWriters();  // what came meanwhile
}

void LoggerDB::installDefaults() {
  // Comes first, because the configuration below needs this factory to make its "stream" handler.
  addHandlerFactory(std::make_unique<StreamHandlerFactory>(), false);
  LoggingConfig config;
  config.handlers.emplace("default", defaultHandler());
  // Verbose lines are asked for as ever.
  const char* verbosity = std::getenv("GLOG_v");
  // "3" gives 3 and "5000" gives 999; "-1" and text without a number give 0, which leaves the
  // level at INFO.
  int number = verbosity ? std::clamp(std::atoi(verbosity), 0, 999) : 0;
  config.categories.emplace("", CategoryConfig(number ? debugLevel(number) : LogLevel::INFO, false, {"default"}));
  applyConfigUpdate(config);
}

LogCategory& LoggerDB::category(TextRange name) {
  // Exclusive even when the category exists, since the search may have to add it and its
  // ancestors.
  detail::ExclusiveCategories lock(categoriesMutex_);
  return categoryLocked(name);
}

LogCategory* LoggerDB::findCategory(TextRange name) {
  detail::SharedCategories lock(categoriesMutex_);
  auto found = categories_.find(name);
  return found == categories_.end() ? nullptr : found->second.get();
}

void LoggerDB::setCategoryLevel(TextRange name, LogLevel level, bool inherit) {
  detail::ExclusiveCategories lock(categoriesMutex_);
  categoryLocked(name).applyLevel(level, inherit);
}

void LoggerDB::setCategoryLevel(LogCategory& category, LogLevel level, bool inherit) {
  detail::ExclusiveCategories lock(categoriesMutex_);
  category.applyLevel(level, inherit);
}

LogCategory& LoggerDB::categoryLocked(TextRange name) {
  if (auto found = categories_.find(name); found != categories_.end()) return *found->second;
  // Climbs until it meets a category that exists, at the latest the root from the constructor,
  // then makes the missing ones from the top down. The parent's reference holds while the map
  // grows, because the map only owns pointers.
  return createCategoryLocked(name, categoryLocked(CategoryName::parentOf(name)));
}

LogCategory& LoggerDB::createCategoryLocked(TextRange name, LogCategory& parent) {
  auto category = std::make_unique<LogCategory>(name, &parent);
  return *categories_.emplace(category->name(), std::move(category)).first->second;
}

LogLevel LoggerDB::bindLevelCache(TextRange categoryName, std::atomic<LogLevel>& cache, LogCategory** category) {
  detail::ExclusiveCategories lock(categoriesMutex_);
  // Already bound, perhaps by a thread that held the lock before this one; then there is nothing
  // to register.
  if (category && *category) return (*category)->effectiveLevel();
  LogCategory& found = categoryLocked(categoryName);
  // Has to be set before the level is stored: whoever sees a level there takes the category as
  // filled.
  if (category) *category = &found;
  // Another thread may have come first.
  if (cache.load(std::memory_order_relaxed) == LogLevel::UNINITIALIZED) {
    // Only once for each cache, under the same lock as level changes, so no change can fall
    // between registering and storing.
    found.registerLevelCache(&cache);
    cache.store(found.effectiveLevel(), std::memory_order_release);
  }
  return found.effectiveLevel();
}

LogCategory* LoggerDB::bindFileCategory(TextRange categoryName, FileCategory& file) {
  detail::ExclusiveCategories lock(categoriesMutex_);
  // Looked at again under the lock, so of several threads that come at once only the first fills
  // it.
  if (!file.ready.load(std::memory_order_relaxed)) {
    file.category = &categoryLocked(categoryName);
    file.ready.store(true, std::memory_order_release);
  }
  return file.category;
}

LogLevel LoggerDB::cachedLevelForFile(std::atomic<LogLevel>& cache, TextRange categoryName) {
  // Relaxed is enough, as no other data hangs on this level.
  LogLevel level = cache.load(std::memory_order_relaxed);
  if (level != LogLevel::UNINITIALIZED) return level;
  // The highest value there is, so ordinary levels stay below it. It isn't stored, so the
  // statement asks again next time.
  return busyOnThisThread() ? LogLevel{UINT32_MAX} : get().bindLevelCache(categoryName, cache, nullptr);
}

LogLevel LoggerDB::cachedLevelForFile(FileLevelAndCategory& file, TextRange categoryName) {
  // Pairs with the release in bindLevelCache(): a thread that sees the level also sees the
  // category beside it.
  LogLevel level = file.level.load(std::memory_order_acquire);
  if (level != LogLevel::UNINITIALIZED) return level;
  return busyOnThisThread() ? LogLevel{UINT32_MAX} : get().bindLevelCache(categoryName, file.level, &file.category);
}

LogCategory* LoggerDB::categoryForFile(FileCategory& file, TextRange categoryName) {
  return busyOnThisThread() ? nullptr : get().bindFileCategory(categoryName, file);
}

uint64_t LoggerDB::flushHandlers() {
  // A set, so a handler that several categories share is flushed and counted once. It also keeps
  // the handlers alive after the lock is gone.
  std::set<std::shared_ptr<LogHandler>> handlers;
  {
    detail::SharedCategories lock(categoriesMutex_);
    for (auto& [name, category] : categories_) {
      for (auto& handler : category->handlers()) handlers.insert(std::move(handler));
    }
  }
  for (auto& handler : handlers) {
    // One that throws must not keep the others from being flushed. It is still counted.
    try {
      handler->flush();
    } catch (...) {
      reportInternalWarning(
          __FILE__, __LINE__,
          fmt::format("log handler threw an error: {}", describeException(std::current_exception()).c_str()));
    }
  }
  // Writers whose handlers were replaced are in no category any more.
  detail::flushHandlerWriters();
  return handlers.size();
}

void LoggerDB::detachHandlers(bool keepDefault) {
  // These go without the locks.
  decltype(factories_) factories;
  // Declared before the locks and so destroyed after them, the handlers first and then the
  // factories. Their destructors may log, which needs the locks free.
  detail::ReleasedHandlers released;

  std::lock_guard handlersLock(handlersMutex_);
  factories.swap(factories_);
  handlers_.clear();
  // Shared is enough: the map stays as it is, and only the categories' own lists change.
  detail::SharedCategories categoriesLock(categoriesMutex_);
  for (auto& [name, category] : categories_) {
    LogCategory::Handlers kept;
    // Only the root has no parent, so the default handler is kept there and nowhere else.
    if (keepDefault && !category->parent()) {
      kept = category->handlers();
      std::erase_if(kept, [](auto& handler) { return handler->config() != defaultHandler(); });
    }
    for (auto& handler : category->replaceHandlers(std::move(kept))) released.handlers.insert(std::move(handler));
  }
}

void LoggerDB::pushContextCallback(Function<std::string()> callback) {
  std::lock_guard lock(contextCallbacksMutex_);
  ContextCallbackList* list = contextCallbacks_.load(std::memory_order_relaxed);
  // Made with the first callback. Until then contextText() finds null and is done.
  if (!list) contextCallbacks_.store(list = new ContextCallbackList, std::memory_order_release);
  Function<std::string()>* end = list->end.load(std::memory_order_relaxed);
  // The seventeenth is refused before anything has changed.
  if (end == list->slots.data() + list->slots.size()) {
    throw std::length_error("Exceeding limit for the number of pushed context callbacks.");
  }
  *end = std::move(callback);
  // After the slot is filled: a reader that sees the new end must find the callback complete.
  list->end.store(end + 1, std::memory_order_release);
}

std::string LoggerDB::contextText() {
  std::string text;
  ContextCallbackList* list = contextCallbacks_.load(std::memory_order_acquire);
  // One that logs isn't asked about that.
  static constinit thread_local bool asking = false;
  // The order matters. Without a list the flag isn't touched, as the guard that takes it back is
  // only made below.
  if (!list || std::exchange(asking, true)) return text;
  // Also for exceptions that aren't std::exception: they leave this function, and the thread would
  // otherwise never be asked again.
  auto done = makeGuard([] { asking = false; });
  // Read once, so a callback that is added meanwhile waits for the next record.
  Function<std::string()>* end = list->end.load(std::memory_order_acquire);
  for (auto* callback = list->slots.data(); callback != end; ++callback) {
    try {
      std::string piece = (*callback)();
      // Pieces "a", "" and "b" become " a b".
      if (!piece.empty()) text += " " + piece;
    } catch (const std::exception& error) {
      text += fmt::format("[error:{}]", describeException(error).c_str());
    }
  }
  return text;
}

void LoggerDB::setWarningHandler(WarningHandler handler) { warningHandler.exchange(handler); }

void LoggerDB::reportInternalWarning(TextRange fileName, int line, std::string&& message) {
  WarningHandler handler = warningHandler.load();
  if (!handler) {
    // Only counts the warning; the message is dropped.
    warningLimiterCheck();
    return;
  }
  // It may log, into what has just failed.
  static constinit thread_local bool reporting = false;
  // For this thread only. Another one may report at the same time, and a warning that arises
  // inside the handler is dropped instead of calling it for ever.
  if (std::exchange(reporting, true)) return;
  try {
    handler(fileName, line, std::move(message));
  } catch (...) {
    // There is nobody else to tell.
  }
  reporting = false;
}

bool LoggerDB::warningLimiterCheck() {
  // One for the whole process. Of 12 calls within 5 seconds the first 10 return true.
  static constinit IntervalLimiter limiter(10, std::chrono::seconds(5));
  return limiter.check();
}

bool LoggerDB::busyOnThisThread() { return detail::loggerBusy; }

void LoggerDB::writeLastWords(TextRange fileName, uint32_t line, TextRange text) {
  // Put together first, so that the line goes out as one message. It needs neither the database
  // nor its locks, and so works on a busy thread too.
  std::string words = fmt::format("FATAL:{}:{}: {}\n", fileName, line, text);
  iovec message{words.data(), words.size()};
  // Leaves standard error open, and waits up to a second for a slow reader, so a process that is
  // ending isn't held for good.
  detail::LogOutput(File(STDERR_FILENO, false), std::chrono::seconds(1)).write({&message, 1});
}

}  // namespace tavrin
