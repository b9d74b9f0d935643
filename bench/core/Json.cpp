/*
 * Times reading and writing JSON against Node.js, and drawing a random number against
 * std::mt19937. Both JSON sides work on the same generated text: ours gets it from document(),
 * Node.js from a temporary file that DocumentFile writes and removes. Node.js times itself and
 * prints seconds, which runInNode() passes on as a rate, so that starting the process isn't
 * counted.
 */
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>

#include <unistd.h>

#include "bench/Comparison.h"
#include "tavrin/Random.h"
#include "tavrin/json/json.h"
#include "tavrin/portability/RetryingCalls.h"

namespace bench {
namespace {

// 1 MB of what services send each other: a list of records with names, numbers and a few lists.
const std::string& document() {
  static const std::string text = [] {
    std::mt19937 random(1);
    tavrin::dynamic::Array records;
    // Adds up the records' own lengths; the commas and brackets of the list come on top, so the
    // text ends up a little over 1,000,000 bytes.
    for (size_t size = 0; size < 1'000'000; size += tavrin::toJson(records.back()).size()) {
      tavrin::dynamic::Array samples;
      for (int i = 0; i < 8; ++i) samples.push_back(random() % 100000 / 64.0);
      records.push_back(tavrin::dynamic::Object{
          {"id", random()},
          {"name", "com.example.process." + std::to_string(random() % 1000)},
          {"description", std::string(random() % 100, 'x') + " says \"hello\"\n"},
          {"active", random() % 2 == 0},
          {"parent", nullptr},
          {"position", tavrin::dynamic::Object{{"x", random() % 1080}, {"y", random() % 2400}}},
          {"samples", std::move(samples)},
      });
    }
    return tavrin::toJson(records);
  }();
  return text;
}

void readJson(State& state) {
  const std::string& text = document();
  for (auto _ : state) benchmark::DoNotOptimize(tavrin::parseJsonText(text));
}

void writeJson(State& state) {
  const tavrin::dynamic value = tavrin::parseJsonText(document());
  for (auto _ : state) benchmark::DoNotOptimize(tavrin::toJson(value));
}

class DocumentFile {
 public:
  DocumentFile() {
    // mkstemp() replaces the X's in path_ itself, so path() names the file that was made.
    const int fd = ::mkstemp(path_);
    if (tavrin::writeAllRetrying(fd, document().data(), document().size()) < 0) std::perror(path_);
    ::close(fd);
  }
  ~DocumentFile() { std::remove(path_); }
  const char* path() const { return path_; }

 private:
  char path_[32] = "/tmp/bench-json-XXXXXX";
};

// Node.js does the job a number of times, the compiler warm, and tells how long one took.
void runInNode(State& state, const std::string& job) {
  const DocumentFile file;
  // The first run(30) warms up, the second is timed: 90 ms are 9e7 ns, and 9e7 / 30e9 = 0.003 s a
  // job. The shell gets the script in double quotes, so it may hold only single ones.
  const std::string script =
      "const text = require('fs').readFileSync(process.argv[1], 'utf8'), value = JSON.parse(text);"
      "const run = n => { const start = process.hrtime.bigint(); while (n--) " +
      job + "; return Number(process.hrtime.bigint() - start); }; run(30); console.log(run(30) / 30e9)";
  double seconds = 0;
  for (auto _ : state) {
    FILE* node = ::popen(("node -e \"" + script + "\" " + file.path()).c_str(), "r");
    const bool measured = node && std::fscanf(node, "%lf", &seconds) == 1;
    if (node) ::pclose(node);
    if (!measured) return state.SkipWithError("Node.js failed");
  }
  // Collector turns the rate back into time: 0.003 s give 333.3 a second, and 1e9 / 333.3 is about
  // 3,000,000 ns.
  state.counters["items_per_second"] = 1 / seconds;
}
void readInNode(State& state) { runInNode(state, "JSON.parse(text)"); }
void writeInNode(State& state) { runInNode(state, "JSON.stringify(value)"); }

template <typename Generator>
void drawNumbers(State& state) {
  Generator generator;
  for (auto _ : state) benchmark::DoNotOptimize(generator());
}

const Comparisons rows = {
    {"JSON read, 1 MB", "Node.js JSON.parse", 0.33, 1, readJson, readInNode},
    {"JSON written, 1 MB", "Node.js JSON.stringify", 0.33, 1, writeJson, writeInNode},
    {"random number", "std::mt19937", 1.43, 0, drawNumbers<tavrin::ThreadLocalPRNG>, drawNumbers<std::mt19937>},
};

}  // namespace
}  // namespace bench
