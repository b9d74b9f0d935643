/*
 * Measures what a log statement costs when switched off, and what lines cost until they are
 * flushed to a file. Both file benchmarks go through writeLines() and use the same path; each sets
 * up its logger once, on first use, and keeps it for later repetitions.
 */
#include <memory>
#include <string>

#include <glog/logging.h>
#include <unistd.h>

#include "bench/Comparison.h"
#include "tavrin/logging/AsyncFileWriter.h"
#include "tavrin/logging/GlogStyleFormatter.h"
#include "tavrin/logging/Log.h"
#include "tavrin/logging/LoggerDB.h"
#include "tavrin/logging/StandardLogHandler.h"

namespace bench {
namespace {

void oursOff(State& state) {
  for (auto _ : state) {
    TAVRIN_VLOG(5) << "never";
    // Tells the compiler that memory may have changed, so the test for the level can't be moved
    // out of the loop.
    benchmark::ClobberMemory();
  }
}
void theirsOff(State& state) {
  for (auto _ : state) {
    VLOG(5) << "never";
    benchmark::ClobberMemory();
  }
}

const std::string kLogFile = "/tmp/bench_logging." + std::to_string(::getpid());

// Lines that count are in the file: the threads write so many each and then wait for that.
template <typename Line, typename Flush>
void writeLines(State& state, Line line, Flush flush) {
  constexpr int kLines = 20'000;
  for (auto _ : state) {
    for (int i = 0; i < kLines; ++i) line(i);
    flush();
  }
  // Counts this thread's lines; the library adds up the threads, so four make 80,000 an iteration.
  state.SetItemsProcessed(state.iterations() * kLines);
  if (state.thread_index() == 0) ::unlink(kLogFile.c_str());
}

void oursToFile(State& state) {
  // Four threads arrive here at once; the static makes one of them add the handler while the
  // others wait, or lines would go to several handlers.
  static const auto writer = [] {
    auto result = std::make_shared<tavrin::AsyncFileWriter>(tavrin::TextRange(kLogFile));
    result->setBufferLimit(SIZE_MAX);
    tavrin::LogCategory& category = tavrin::LoggerDB::get().category(__FILE__);
    category.addHandler(std::make_shared<tavrin::StandardLogHandler>(
        tavrin::HandlerConfig(), std::make_shared<tavrin::GlogStyleFormatter>(false), result));
    category.setPropagationThreshold(tavrin::LogLevel::FATAL);
    return result;
  }();
  writeLines(
      state, [](int i) { TAVRIN_LOG(INFO) << "request " << i << " took " << 12 << " ms"; }, [] { writer->flush(); });
}
void theirsToFile(State& state) {
  static const bool ready = [] {
    google::InitGoogleLogging("bench");
    FLAGS_stderrthreshold = google::GLOG_FATAL;
    // Without the time in its name the file is kLogFile itself, the path that writeLines()
    // unlinks.
    FLAGS_timestamp_in_logfile_name = false;
    google::SetLogSymlink(google::GLOG_INFO, "");
    google::SetLogDestination(google::GLOG_INFO, kLogFile.c_str());
    return true;
  }();
  static_cast<void>(ready);
  writeLines(
      state, [](int i) { LOG(INFO) << "request " << i << " took " << 12 << " ms"; },
      [] { google::FlushLogFiles(google::GLOG_INFO); });
}

const Comparisons rows = {
    {"log statement, off", "glog VLOG", 1, 0, oursOff, theirsOff},
    {"log lines to a file, 4 threads", "glog", 3, 4, oursToFile, theirsToFile},
};

}  // namespace
}  // namespace bench
