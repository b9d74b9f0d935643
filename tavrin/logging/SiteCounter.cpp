/*
 * Keeps a map from address to counter for each thread, behind one pthread key made at first use.
 */
#include "tavrin/logging/SiteCounter.h"

#include <memory>
#include <unordered_map>

#include <pthread.h>

#include "tavrin/Exceptions.h"

namespace tavrin {
namespace {

using Counters = std::unordered_map<const void*, uint64_t>;

pthread_key_t makeKey() {
  pthread_key_t key;
  if (int error = pthread_key_create(&key, [](void* counters) { delete static_cast<Counters*>(counters); })) {
    throwSystemErrorWithCode(error, "making the key of the site counters");
  }
  return key;
}

}  // namespace

// A native key: its destructor runs again when another thread-local's destructor counts once more.
uint64_t& perThreadSiteCounter(const void* site) {
  static const pthread_key_t key = makeKey();
  auto* counters = static_cast<Counters*>(pthread_getspecific(key));
  if (!counters) {
    auto fresh = std::make_unique<Counters>();
    pthread_setspecific(key, fresh.get());
    counters = fresh.release();
  }
  // A site seen for the first time begins at 0. The reference stays valid when further sites are
  // added, because an unordered_map doesn't move its elements.
  return (*counters)[site];
}

}  // namespace tavrin
