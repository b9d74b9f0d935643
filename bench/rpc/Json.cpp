/*
 * Compares writing and reading one fixed document through the simple JSON protocol with
 * JSON.stringify and JSON.parse. The native side works in this process; the other side is a child
 * running Node.js, which gets the document's text once inside its script and then waits on a pipe.
 * One byte sent asks for a batch of jobs and one byte back reports it done, so both sides do the
 * same number of jobs in an iteration.
 */
#include <cstdio>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include <sys/wait.h>
#include <unistd.h>

#include "bench/Comparison.h"
#include "sorvel/metadata/Record-inl.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"

namespace bench {
namespace {

using sorvel::SimpleJSONProtocolReader;
using sorvel::SimpleJSONProtocolWriter;
using tavrin::IOBuf;

// A hundred samples of performance counters, as a client would store them.
struct Sample : sorvel::Record<Sample> {
  std::string process = "com.example.application:renderer";
  std::string note = "first line\nsecond \"line\"";
  int32_t processId = 12345;
  int64_t time = 1'700'000'000'123;
  double load = 0.8125;
  double temperature = 41.7;
  bool foreground = true;
  std::vector<int32_t> cores = {1800000, 1800000, 2400000, 300000};

  static constexpr auto fields() {
    return sorvel::fieldList(
        "Sample", sorvel::field<1>("process", &Sample::process), sorvel::field<2>("note", &Sample::note),
        sorvel::field<3>("processId", &Sample::processId), sorvel::field<4>("time", &Sample::time),
        sorvel::field<5>("load", &Sample::load), sorvel::field<6>("temperature", &Sample::temperature),
        sorvel::field<7>("foreground", &Sample::foreground), sorvel::field<8>("cores", &Sample::cores));
  }
};
struct Document : sorvel::Record<Document> {
  std::vector<Sample> samples;
  static constexpr auto fields() {
    return sorvel::fieldList("Document", sorvel::field<1>("samples", &Document::samples));
  }
};

// Built on first use and shared by both sides. Samples differ a little: number 1 has processId
// 12346, load 0.40625 and temperature 41.8.
const Document& document() {
  static const Document result = [] {
    Document document;
    for (int i = 0; i < 100; ++i) {
      Sample& sample = document.samples.emplace_back();
      sample.processId += i;
      sample.load /= i + 1;
      sample.temperature += i / 10.0;
    }
    return document;
  }();
  return result;
}

std::unique_ptr<IOBuf> write(const Document& document) {
  tavrin::IOBufQueue queue;
  SimpleJSONProtocolWriter writer(&queue);
  document.write(writer);
  writer.flush();
  return queue.move();
}

// One pipe round trip is spread over this many jobs, which keeps its cost small beside theirs.
constexpr int kRounds = 100;  // between two questions to Node.js

void writeJson(State& state) {
  for (auto _ : state) {
    for (int i = 0; i < kRounds; ++i) benchmark::DoNotOptimize(write(document()));
  }
  state.SetItemsProcessed(state.iterations() * kRounds);
}
void readJson(State& state) {
  auto text = write(document());
  text->coalesceChain();
  for (auto _ : state) {
    for (int i = 0; i < kRounds; ++i) {
      SimpleJSONProtocolReader reader(text.get());
      // A new document each round, so samples from the round before don't pile up or lend their
      // memory.
      Document read;
      read.read(reader);
      benchmark::DoNotOptimize(read);
    }
  }
  state.SetItemsProcessed(state.iterations() * kRounds);
}

// A Node.js that holds the document and does a job kRounds times for each byte it gets, then answers with one.
class Node {
 public:
  Node() {
    int toChild[2], fromChild[2];
    if (pipe(toChild) || pipe(fromChild)) throw std::runtime_error("no pipe for Node.js");
    child_ = fork();
    if (child_ == 0) {
      dup2(toChild[0], 0);
      dup2(fromChild[1], 1);
      // The child must not keep the write end of its own input, or it would never see the end of
      // input when the parent closes in_.
      for (int fd : {toChild[0], toChild[1], fromChild[0], fromChild[1]}) close(fd);
      // Writing the text as a JSON string makes it a valid JavaScript literal, with its quotes and
      // line breaks escaped. In the script, 119 is the code of 'w'; another byte means parsing.
      std::string script = "const text = " + quoted(write(document())->toString()) + R"(;
        const fs = require('fs'), value = JSON.parse(text), byte = Buffer.alloc(1);
        while (fs.readSync(0, byte, 0, 1)) {
          const job = byte[0] === 119 ? () => JSON.stringify(value) : () => JSON.parse(text);
          for (let i = 0; i < )" +
                           std::to_string(kRounds) +
                           R"(; ++i) globalThis.kept = job();
          fs.writeSync(1, byte);
        })";
      // Returns only if node can't be started. The child then leaves at once, and run sees a
      // failed write or an empty read.
      execlp("node", "node", "-e", script.c_str(), nullptr);
      _exit(1);
    }
    // With its copies of the child's ends closed, the parent gets an end of file rather than a
    // hang if the child dies.
    close(toChild[0]);
    close(fromChild[1]);
    in_ = toChild[1];
    out_ = fromChild[0];
  }
  // Closing in_ ends the script's read loop, so it has to come before waiting for the child.
  ~Node() {
    close(in_);
    close(out_);
    waitpid(child_, nullptr, 0);
  }

  void run(State& state, char job) {
    for (auto _ : state) {
      // The reply overwrites job with the same byte, so the next iteration asks for the same work.
      if (::write(in_, &job, 1) != 1 || ::read(out_, &job, 1) != 1) return state.SkipWithError("Node.js is gone");
    }
    state.SetItemsProcessed(state.iterations() * kRounds);
  }

 private:
  static std::string quoted(const std::string& text) {
    tavrin::IOBufQueue queue;
    SimpleJSONProtocolWriter writer(&queue);
    writer.writeString(text);
    writer.flush();
    return queue.move()->toString();
  }

  pid_t child_;
  int in_;
  int out_;
};

// The child is started by the first benchmark that needs it and is shared by the other.
Node& node() {
  static Node node;
  return node;
}

const Comparisons rows = {
    {"JSON: write 100 records", "JSON.stringify of Node.js", 1, 1, writeJson, [](State& s) { node().run(s, 'w'); }},
    {"JSON: read 100 records", "JSON.parse of Node.js", 1, 1, readJson, [](State& s) { node().run(s, 'r'); }},
};

}  // namespace
}  // namespace bench
