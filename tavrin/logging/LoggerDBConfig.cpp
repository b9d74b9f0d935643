/*
 * Applies a LoggingConfig to the categories of a LoggerDB, and reads the present state back as
 * one. An update or a reset first resolves handlers by name, which is where a bad configuration is
 * refused, then locks the categories, changes them, and last sorts out which handlers no category
 * holds. An Application carries what one change collects from step to step. Wherever both locks
 * are needed, the one on the handlers is taken before the one on the categories. The database
 * refers to handlers weakly by name; the categories keep them alive.
 */
#include <exception>
#include <stdexcept>
#include <unordered_set>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "tavrin/Exceptions.h"
#include "tavrin/logging/CategoriesLock.h"
#include "tavrin/logging/HandlerWriters.h"
#include "tavrin/logging/LoggerDB.h"

namespace tavrin {
namespace {

// Being noreturn, it lets a caller go on as if its check had held: after it, a null pointer or an
// end iterator is ruled out.
template <typename... Args>
[[noreturn]] void refuse(fmt::format_string<Args...> message, Args&&... args) {
  throw std::invalid_argument(fmt::format(message, std::forward<Args>(args)...));
}

}  // namespace

// What a configuration works with until it is in force. It outlives the locks: whoever lets go of a handler last may
// wait for its output.
struct LoggerDB::Application {
  // prepareHandlers() has made sure of the names.
  void setHandlers(LogCategory& category, const std::vector<std::string>& names) {
    LogCategory::Handlers chosen;
    for (auto& name : names) chosen.push_back(handlers.at(name));
    // The former list is kept, not dropped, so that releaseUnusedHandlers() can look through it.
    released.push_back(category.replaceHandlers(std::move(chosen)));
  }

  std::unordered_map<std::string, std::shared_ptr<LogHandler>> handlers;  // the living ones and the new ones
  std::unordered_map<std::shared_ptr<LogHandler>, std::shared_ptr<LogHandler>> replacements;  // old to new
  std::vector<LogCategory::Handlers> released;
  // As the last member it is destroyed first, while the lists above still hold the same handlers.
  detail::ReleasedHandlers unused;  // those that no category has any more
};

// Writes only into the application, so a refusal leaves the names and categories of the database
// as they were. The caller holds handlersMutex_, which guards the names and factories read here.
void LoggerDB::prepareHandlers(const LoggingConfig& config, Application& application) {
  for (auto& [name, handler] : handlers_) {
    // A name whose handler has died is left out and counts as unknown from here on.
    if (auto living = handler.lock()) application.handlers.emplace(name, std::move(living));
  }
  for (auto& [name, given] : config.handlers) {
    auto found = application.handlers.find(name);
    std::shared_ptr<LogHandler> old = found == application.handlers.end() ? nullptr : found->second;
    HandlerConfig wanted = given;
    // Without a type, the given options are laid over the present ones: a stream handler with
    // "stream" and "async", given only "log_thread_name", ends up with three. With a type, the
    // given options stand alone.
    if (!given.type) {
      if (!old) refuse("cannot update unknown log handler \"{}\"", name);
      wanted = old->config();
      if (!wanted.type) refuse("existing log handler \"{}\" is missing type information", name);
      wanted.merge(given);
    }
    auto factory = factories_.find(*wanted.type);
    if (factory == factories_.end()) refuse("unknown log handler type \"{}\"", *wanted.type);

    std::shared_ptr<LogHandler> handler;
    try {
      handler =
          old ? factory->second->reconfigureHandler(old, wanted.options) : factory->second->newHandler(wanted.options);
    } catch (const std::exception& error) {
      refuse("error {} log handler \"{}\": {}", old ? "updating" : "creating", name, describeException(error).c_str());
    }
    // A factory may hand back the old handler itself; then no category needs a substitute.
    if (old && old != handler) application.replacements.emplace(std::move(old), handler);
    application.handlers[name] = std::move(handler);
  }
  for (auto& [name, category] : config.categories) {
    if (!category.handlers) continue;
    for (auto& handler : *category.handlers) {
      if (!application.handlers.contains(handler)) {
        refuse("unknown log handler \"{}\" configured for log category \"{}\"", handler, name);
      }
    }
  }
}

void LoggerDB::applyConfigUpdate(const LoggingConfig& config) {
  // Declared before the locks, so that it is destroyed after them.
  Application application;
  std::lock_guard handlersLock(handlersMutex_);
  prepareHandlers(config, application);

  detail::ExclusiveCategories categoriesLock(categoriesMutex_);
  // A replaced handler may sit in categories that the configuration doesn't name, so all are
  // visited.
  if (!application.replacements.empty()) {
    for (auto& [name, category] : categories_) category->substituteHandlers(application.replacements);
  }
  for (auto& [name, wanted] : config.categories) {
    LogCategory& category = categoryLocked(name);
    if (wanted.handlers) application.setHandlers(category, *wanted.handlers);
    category.applyLevel(wanted.level, wanted.inherit);
    category.setPropagationThreshold(wanted.propagationThreshold);
  }
  releaseUnusedHandlers(application);
}

void LoggerDB::applyConfigReset(const LoggingConfig& config) {
  Application application;
  std::lock_guard handlersLock(handlersMutex_);
  prepareHandlers(config, application);

  detail::ExclusiveCategories categoriesLock(categoriesMutex_);
  std::unordered_map<const LogCategory*, const CategoryConfig*> named;
  // categoryLocked() can add categories, so this must be over before the loop below walks the map.
  // The key is the category, not the name, because "a/b" and "a.b" lead to the same one.
  for (auto& [name, wanted] : config.categories) named.emplace(&categoryLocked(name), &wanted);

  const CategoryConfig rootDefault(LogLevel::INFO, false), otherDefault(LogLevel::FATAL, true);
  for (auto& [name, category] : categories_) {
    auto found = named.find(category.get());
    // Only the root has no parent. Neither default has a list of handlers, so a category that
    // isn't named loses its handlers below.
    const CategoryConfig& wanted = found != named.end() ? *found->second
                                   : category->parent() ? otherDefault
                                                        : rootDefault;
    category->applyLevel(wanted.level, wanted.inherit);
    category->setPropagationThreshold(wanted.propagationThreshold);
    application.setHandlers(*category, wanted.handlers.value_or(std::vector<std::string>()));
  }
  releaseUnusedHandlers(application);
}

// Only names of handlers that a category holds are kept.
void LoggerDB::releaseUnusedHandlers(Application& application) {
  std::unordered_set<const LogHandler*> attached;
  for (auto& [name, category] : categories_) {
    // The lists in force are held too, which keeps the bare pointers in the set valid.
    application.released.push_back(category->handlers());
    for (auto& handler : application.released.back()) attached.insert(handler.get());
  }
  // Substitution doesn't hand back the old handlers, so they are added here. A new handler that no
  // category took is in none of these lists and simply goes with the application.
  for (auto& [old, replacement] : application.replacements) application.released.push_back({old});
  for (auto& handlers : application.released) {
    for (auto& handler : handlers) {
      if (!attached.contains(handler.get())) application.unused.handlers.insert(handler);
    }
  }
  NamedHandlers kept;
  for (auto& [name, handler] : application.handlers) {
    if (attached.contains(handler.get())) kept.emplace(name, handler);
  }
  handlers_ = std::move(kept);
}

LoggingConfig LoggerDB::snapshotConfig(bool allCategories) {
  LoggingConfig config;
  // Holds each handler by reference, and is declared before the locks so that these references are
  // dropped after them.
  std::unordered_map<std::shared_ptr<LogHandler>, std::string> names;
  SharedHolder handlersLock(handlersMutex_);
  for (auto& [name, handler] : handlers_) {
    auto living = handler.lock();
    if (!living) continue;
    config.handlers.emplace(name, living->config());
    names.emplace(std::move(living), name);
  }

  int anonymous = 0;
  auto nameOf = [&](const std::shared_ptr<LogHandler>& handler) -> const std::string& {
    auto [known, isNew] = names.try_emplace(handler);
    if (isNew) {
      // Skips names in use: if "anonymousHandler1" is taken, the first handler without a name
      // becomes "anonymousHandler2".
      do {
        known->second = fmt::format("anonymousHandler{}", ++anonymous);
      } while (handlers_.contains(known->second));
      config.handlers.emplace(known->second, handler->config());
    }
    return known->second;
  };
  detail::SharedCategories categoriesLock(categoriesMutex_);
  for (auto& [name, category] : categories_) {
    std::vector<std::string> handlers;
    for (auto& handler : category->handlers()) handlers.push_back(nameOf(handler));
    CategoryConfig state(category->level(), category->levelInherits(), std::move(handlers));
    state.propagationThreshold = category->propagationThreshold();
    // The short form leaves out categories that are as a new one begins: FATAL, inheriting, no
    // handlers, threshold NONE.
    if (allCategories || state != CategoryConfig(LogLevel::FATAL, true, std::vector<std::string>())) {
      config.categories.emplace(name, std::move(state));
    }
  }
  return config;
}

void LoggerDB::addHandlerFactory(std::unique_ptr<LogHandlerFactory> factory, bool replace) {
  std::string type = factory->typeName().str();
  std::lock_guard lock(handlersMutex_);
  auto [place, isNew] = factories_.try_emplace(std::move(type));
  if (!isNew && !replace) {
    throw std::range_error(fmt::format("a LogHandlerFactory for the type \"{}\" already exists", place->first));
  }
  // The former factory, if any, moves into the parameter and is destroyed after the lock is
  // released.
  place->second.swap(factory);
}

// Handlers already built stay, but a later configuration that gives this type, or changes such a
// handler's options, is refused.
void LoggerDB::removeHandlerFactory(TextRange typeName) {
  std::lock_guard lock(handlersMutex_);
  if (factories_.erase(typeName.str()) == 0) {
    throw std::range_error(fmt::format("no LogHandlerFactory for type \"{}\" found", typeName));
  }
}

}  // namespace tavrin
