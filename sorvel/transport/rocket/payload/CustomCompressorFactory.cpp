/*
 * Keeps the one compressor factory of the process in a registry under a mutex. A registered
 * factory stays until it is unregistered by its name. Lookups share ownership, so a factory that
 * was found outlives its removal.
 */
#include "sorvel/transport/rocket/payload/CustomCompressorFactory.h"

#include <mutex>
#include <utility>

namespace sorvel::rocket {

namespace {

struct Registry {
  std::mutex mutex;  // guards both
  std::string name;
  std::shared_ptr<const CustomCompressorFactory> factory;
};

Registry& registry() {
  static auto* registry = new Registry;  // connections may ask until the process ends
  return *registry;
}

}  // namespace

bool registerCustomCompressorFactory(std::shared_ptr<const CustomCompressorFactory> factory) {
  // Asked before the lock, so that the application's code doesn't run under the mutex.
  std::string name = factory->compressorName();
  std::lock_guard lock(registry().mutex);
  if (registry().factory) return false;
  registry().name = std::move(name);
  registry().factory = std::move(factory);
  return true;
}

bool unregisterCustomCompressorFactory(std::string_view name) {
  std::shared_ptr<const CustomCompressorFactory> removed;  // may go outside the lock
  std::lock_guard lock(registry().mutex);
  if (registry().name != name) return false;
  removed.swap(registry().factory);
  // The name stays behind after a removal, so a second call for it gets this far and finds null.
  return removed != nullptr;
}

std::shared_ptr<const CustomCompressorFactory> findCustomCompressorFactory(std::string_view name) {
  std::lock_guard lock(registry().mutex);
  return registry().name == name ? registry().factory : nullptr;
}

}  // namespace sorvel::rocket
