/*
 * Compares a mutex that takes the critical section as a function with std::mutex, each guarding
 * sixteen counters of its own that eight threads update.
 */
#include <mutex>

#include "bench/Comparison.h"
#include "tavrin/synchronization/DistributedMutex.h"

namespace bench {
namespace {

// A section of some 20 ns on shared data.
struct Counters {
  void touch() {
    // DoNotOptimize() on every store keeps the sixteen updates from being merged or skipped.
    for (int& counter : values) benchmark::DoNotOptimize(counter = counter * 5 + 1);
  }
  int values[16] = {};
};

void distributedMutex(State& state) {
  static tavrin::DistributedMutex mutex;
  static Counters counters;
  for (auto _ : state) mutex.lockCombining([] { counters.touch(); });
}
void standardMutex(State& state) {
  static std::mutex mutex;
  static Counters counters;
  for (auto _ : state) {
    std::lock_guard lock(mutex);
    counters.touch();
  }
}

const Comparisons rows = {
    {"short critical section, 8 threads", "std::mutex", 1.5, 8, distributedMutex, standardMutex},
};

}  // namespace
}  // namespace bench
