#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <utility>

// Time in nanoseconds, counter track, its process (empty when unknown), value.
using SampleCallback =
    std::function<void(int64_t time, const std::string& track, const std::string& process, double value)>;

// Reads the counters' samples out of a Perfetto trace that comes in chunks, each of whole packets.
class TraceDecoder {
 public:
  TraceDecoder() = default;
  // Moved, never copied: its tables point into each other.
  TraceDecoder(TraceDecoder&&) = default;
  TraceDecoder& operator=(TraceDecoder&&) = default;

  // Calls back for each sample that lies more than the spacing, in nanoseconds, after the last one reported of the
  // same process and track. What the callback throws is thrown on after the whole chunk was searched for names, and no
  // other sample of it is reported. Damaged bytes end the reading of the message that they are in.
  void processTraceChunk(std::string_view chunk, int64_t spacing, const SampleCallback& callback);

 private:
  struct CounterTrack {
    std::string name;
    std::string process;
    uint64_t* lastReported;  // shared by tracks of the same names
  };

  void learn(std::string_view trackDescriptor);
  template <typename Report>
  void readEvent(uint64_t time, std::string_view trackEvent, int64_t spacing, const Report& report);

  // Trees, not hash tables: numbers that a device chose to collide can't make them slow.
  std::map<uint64_t, std::string> processNames_;
  std::map<uint64_t, CounterTrack> counterTracks_;
  std::map<std::pair<std::string, std::string>, uint64_t> lastReported_;
};
