#pragma once

#include <functional>
#include <initializer_list>
#include <string>

#include <benchmark/benchmark.h>

namespace bench {

using benchmark::State;

// One job, done by ours and by a named alternative. Both are Google Benchmark functions; where an iteration holds many
// operations, SetItemsProcessed() tells how many.
struct Comparison {
  std::string job;
  std::string alternative;
  double aim = 0;   // how many times as fast as the alternative ours should be; 0: no aim
  int threads = 0;  // run the function at once, by the clock on the wall; 0: one, by its own processor time
  std::function<void(State&)> ours;
  std::function<void(State&)> theirs;
};

// A global of this type adds its rows to the program's table.
struct Comparisons {
  Comparisons(std::initializer_list<Comparison> rows);
};

}  // namespace bench
