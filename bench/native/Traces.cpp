#include <string>

#include "CorvaneNative/TraceDecoder.h"
#include "Trace.pb.h"
#include "bench/Comparison.h"

namespace {

using bench::State;

constexpr int kTracks = 20;
constexpr int kSamples = 1000;

std::string descriptors() {
  trace::Trace chunk;
  auto* process = chunk.add_packet()->mutable_trackdescriptor();
  process->set_uuid(1);
  process->mutable_process()->set_name("com.example.app");
  for (int i = 0; i < kTracks; ++i) {
    auto* track = chunk.add_packet()->mutable_trackdescriptor();
    track->set_uuid(0x9e3779b97f4a7c15 * (i + 1));
    track->set_parentuuid(1);
    track->set_name("counter " + std::to_string(i));
    track->mutable_counter();
  }
  return chunk.SerializeAsString();
}

std::string samples() {
  trace::Trace chunk;
  for (int i = 0; i < kSamples; ++i) {
    auto* packet = chunk.add_packet();
    packet->set_timestamp(5'000'000'000'000 + i * 500'000ull);
    auto* event = packet->mutable_trackevent();
    event->set_type(4);
    event->set_trackuuid(0x9e3779b97f4a7c15 * (i % kTracks + 1));
    if (i % 2) {
      event->set_value(i * 1000);
    } else {
      event->set_doublevalue(i / 3.0);
    }
  }
  return chunk.SerializeAsString();
}

// Down to the samples' names, at most one sample of a counter in 100 ms.
void readWithOurs(State& state) {
  TraceDecoder decoder;
  auto callback = [](int64_t, const std::string&, const std::string&, double value) {
    benchmark::DoNotOptimize(value);
  };
  decoder.processTraceChunk(descriptors(), 0, callback);
  const std::string chunk = samples();
  for (auto _ : state) decoder.processTraceChunk(chunk, 100'000'000, callback);
  state.SetItemsProcessed(state.iterations() * kSamples);
}

// Only into messages, whose memory is used again.
void readWithProtobuf(State& state) {
  const std::string chunk = samples();
  trace::Trace message;
  for (auto _ : state) {
    if (!message.ParseFromString(chunk)) state.SkipWithError("the chunk can't be parsed");
    benchmark::DoNotOptimize(message);
  }
  state.SetItemsProcessed(state.iterations() * kSamples);
}

const bench::Comparisons rows = {
    {"read a trace's sample", "protobuf, parsing alone", 3, 0, readWithOurs, readWithProtobuf},
};

}  // namespace
