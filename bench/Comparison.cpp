/*
 * Collects the rows that Comparisons objects add before main() starts, then runs those whose job
 * contains the wanted text and prints a line for each. A row becomes two Google Benchmark entries,
 * whose runs a Collector gathers as nanoseconds; run() pairs them turn by turn and prints the
 * median ratio beside the aim. The names "ours" and "theirs" tie run() to Collector and must stay
 * the same in both.
 */
#include "bench/Comparison.h"

#include <algorithm>
#include <cstdio>
#include <string_view>
#include <vector>

// The main function of every benchmark program: [part of a job's name] [--benchmark_...]
//
// The two sides of a row take turns, several times, so that whatever else the machine does hits both. The ratio is the
// median over the turns.
namespace bench {
namespace {

// Built on first use, since the globals that add rows are constructed in other source files, in an
// order the language leaves open.
std::vector<Comparison>& comparisons() {
  static std::vector<Comparison> rows;
  return rows;
}

// Nanoseconds an operation, a turn.
class Collector : public benchmark::BenchmarkReporter {
 public:
  bool ReportContext(const Context&) override { return true; }
  void ReportRuns(const std::vector<Run>& runs) override {
    for (const Run& run : runs) {
      // Repetitions also yield aggregates such as mean and deviation, which would count as extra
      // turns.
      if (run.run_type != Run::RT_Iteration) continue;
      if (run.error_occurred) std::fprintf(stderr, "%s: %s\n", run.benchmark_name().c_str(), run.error_message.c_str());
      // A rate stands for many operations per iteration: 50,000,000 items a second become 1e9 /
      // 50,000,000 = 20 ns.
      auto items = run.counters.find("items_per_second");
      double time = run.run_name.time_type.empty() ? run.GetAdjustedCPUTime() : run.GetAdjustedRealTime();
      (run.run_name.function_name == "ours" ? ours : theirs)
          .push_back(items == run.counters.end() ? time : 1e9 / items->second);
    }
  }

  std::vector<double> ours, theirs;
};

// Takes a copy, as nth_element reorders it. An even number gives the upper middle: of four values,
// the third smallest.
double median(std::vector<double> values) {
  if (values.empty()) return 0;
  auto middle = values.begin() + values.size() / 2;
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

std::string asTime(double nanoseconds) {
  const char* unit = "ns";
  for (const char* next : {"us", "ms", "s"}) {
    if (nanoseconds < 1000) break;
    nanoseconds /= 1000;
    unit = next;
  }
  char text[32];
  std::snprintf(text, sizeof text, "%.3g %s", nanoseconds, unit);
  return text;
}

void run(const Comparison& row) {
  benchmark::ClearRegisteredBenchmarks();
  for (auto [name, function] : {std::pair("ours", &row.ours), std::pair("theirs", &row.theirs)}) {
    auto* registered = benchmark::RegisterBenchmark(name, *function);
    if (row.threads) registered->Threads(row.threads)->UseRealTime();
  }
  Collector times;
  benchmark::RunSpecifiedBenchmarks(&times);

  std::vector<double> ratios;
  for (size_t turn = 0; turn < std::min(times.ours.size(), times.theirs.size()); ++turn) {
    // 30 ns against 20 ns gives 1.5: above 1, ours is faster.
    ratios.push_back(times.theirs[turn] / times.ours[turn]);
  }
  const double ratio = median(ratios);
  std::printf("%-46s %9s   %-34s %9s %8.2f", row.job.c_str(), asTime(median(times.ours)).c_str(),
              row.alternative.c_str(), asTime(median(times.theirs)).c_str(), ratio);
  if (row.aim) std::printf(" %6.2f%s", row.aim, ratio < row.aim ? "  missed" : "");
  std::printf("\n");
  std::fflush(stdout);
}

}  // namespace

Comparisons::Comparisons(std::initializer_list<Comparison> rows) {
  comparisons().insert(comparisons().end(), rows.begin(), rows.end());
}

}  // namespace bench

int main(int argc, char** argv) {
  std::vector<char*> arguments = {argv[0]};
  for (const char* standard :
       {"--benchmark_repetitions=9", "--benchmark_enable_random_interleaving=true", "--benchmark_min_time=0.05"}) {
    arguments.push_back(const_cast<char*>(standard));
  }
  // The caller's flags come last, so they override the standard ones; Initialize() then removes
  // what it knows, which leaves the wanted text at index 1.
  arguments.insert(arguments.end(), argv + 1, argv + argc);
  int count = static_cast<int>(arguments.size());
  benchmark::Initialize(&count, arguments.data());
  const std::string_view wanted = count > 1 ? arguments[1] : "";

  std::printf("%-46s %9s   %-34s %9s %8s %6s\n", "job", "ours", "alternative", "theirs", "ratio", "aim");
  for (const bench::Comparison& row : bench::comparisons()) {
    if (row.job.find(wanted) != std::string::npos) bench::run(row);
  }
}
