/*
 * Compares TraceDecoder with a reader built on protobuf's generated classes, on the same made-up
 * trace. One chunk describes a process and its counter tracks, another holds the samples; each
 * reader gets the first before the timing starts and then reads the second again and again. Both
 * hand the samples to the same callback, so that the work is alike.
 */
#include <cstdint>
#include <string>
#include <unordered_map>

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
    // The product wraps around modulo 2^64. The factor is odd, so no two tracks share a uuid;
    // samples() has to use the same formula.
    track->set_uuid(0x9e3779b97f4a7c15 * (i + 1));
    track->set_parentuuid(1);
    track->set_name("counter " + std::to_string(i));
    // Only touching the message makes has_counter() true; the protobuf reader below ignores a
    // track without it.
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
    // Each track gets 50 of the 1000 samples. As kTracks is even, a track's values are either all
    // integers or all doubles.
    event->set_trackuuid(0x9e3779b97f4a7c15 * (i % kTracks + 1));
    if (i % 2) {
      event->set_value(i * 1000);
    } else {
      event->set_doublevalue(i / 3.0);
    }
  }
  return chunk.SerializeAsString();
}

constexpr int64_t kSpacing = INT64_MIN;  // all samples are reported, each time that the chunk is read
void take(int64_t, const std::string&, const std::string&, double value) { benchmark::DoNotOptimize(value); }

void readWithOurs(State& state) {
  TraceDecoder decoder;
  const SampleCallback callback = take;
  decoder.processTraceChunk(descriptors(), kSpacing, callback);
  const std::string chunk = samples();
  for (auto _ : state) decoder.processTraceChunk(chunk, kSpacing, callback);
  state.SetItemsProcessed(state.iterations() * kSamples);
}

// The same samples come out. One message serves for all chunks, which saves some of its allocations.
void readWithProtobuf(State& state) {
  struct Track {
    std::string name, process;
    uint64_t lastReported = 0;
  };
  std::unordered_map<uint64_t, std::string> processes;
  std::unordered_map<uint64_t, Track> tracks;
  trace::Trace message;
  const SampleCallback callback = take;
  auto read = [&](const std::string& chunk) {
    if (!message.ParseFromString(chunk)) state.SkipWithError("the chunk can't be parsed");
    for (const trace::Packet& packet : message.packet()) {
      if (packet.has_trackdescriptor()) {
        const trace::TrackDescriptor& track = packet.trackdescriptor();
        if (track.has_process()) processes[track.uuid()] = track.process().name();
        // Copies the process name, so the process has to be described ahead of its tracks; an
        // unknown parent gives an empty name.
        if (track.has_counter()) tracks[track.uuid()] = {track.name(), processes[track.parentuuid()]};
      }
      const trace::TrackEvent& event = packet.trackevent();
      if (event.type() != 4 || packet.timestampclockid()) continue;
      auto track = tracks.find(event.trackuuid());
      if (track == tracks.end()) continue;
      auto& [name, process, lastReported] = track->second;
      const uint64_t time = packet.timestamp();
      // When the chunk is read again, time jumps back: for the first track, from sample 980 to
      // sample 0, the difference is -490,000,000. That is still above INT64_MIN, so the sample is
      // reported.
      if (static_cast<int64_t>(time - lastReported) <= kSpacing) continue;
      callback(static_cast<int64_t>(time), name, process,
               event.has_value() ? static_cast<double>(event.value()) : event.doublevalue());
      lastReported = time;
    }
  };
  read(descriptors());
  const std::string chunk = samples();
  for (auto _ : state) read(chunk);
  state.SetItemsProcessed(state.iterations() * kSamples);
}

const bench::Comparisons rows = {
    {"read a trace's sample", "protobuf", 3, 0, readWithOurs, readWithProtobuf},
};

}  // namespace
