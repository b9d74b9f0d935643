/*
 * Walks a chunk packet by packet, learns names from track descriptors and reports the counter
 * events that are far enough apart. The fields of a message are gathered first and judged
 * afterwards, since they may come in any order. What was learned stays in the maps between chunks,
 * so a descriptor serves the samples behind it and those of later chunks, but none before it. Text
 * is viewed in place and copied just when a name is stored.
 */
#include "CorvaneNative/TraceDecoder.h"

#include <exception>
#include <optional>

#include <protozero/pbf_reader.hpp>

namespace {

using Reader = protozero::pbf_reader;

// Fields of the trace's messages, each with the type that it is written in. With another type it is skipped.
constexpr uint32_t number(uint32_t field) { return protozero::tag_and_type(field, protozero::pbf_wire_type::varint); }
constexpr uint32_t real(uint32_t field) { return protozero::tag_and_type(field, protozero::pbf_wire_type::fixed64); }
constexpr uint32_t bytes(uint32_t field) {
  return protozero::tag_and_type(field, protozero::pbf_wire_type::length_delimited);
}

namespace Trace {
// The field number and wire type make one constant to switch on: field 1 with type 2 is 1 << 3 | 2
// = 10.
constexpr uint32_t kPacket = bytes(1);
}
namespace Packet {
constexpr uint32_t kTimestamp = number(8);
constexpr uint32_t kTrackEvent = bytes(11);
constexpr uint32_t kTimestampClockId = number(58);
constexpr uint32_t kTrackDescriptor = bytes(60);
}  // namespace Packet
namespace Descriptor {
constexpr uint32_t kUuid = number(1);
constexpr uint32_t kName = bytes(2);
constexpr uint32_t kProcess = bytes(3);
constexpr uint32_t kParentUuid = number(5);
constexpr uint32_t kCounter = bytes(8);
constexpr uint32_t kStaticName = bytes(10);
}  // namespace Descriptor
namespace Process {
constexpr uint32_t kName = bytes(6);
}
namespace Event {
constexpr uint32_t kType = number(9);
constexpr uint32_t kTrackUuid = number(11);
constexpr uint32_t kValue = number(30);
constexpr uint32_t kDoubleValue = real(44);
constexpr uint64_t kTypeCounter = 4;
}  // namespace Event

std::string_view view(Reader& reader) {
  protozero::data_view found = reader.get_view();
  return {found.data(), found.size()};
}

// Has each field read, which must consume or skip it. Ends quietly where the message is damaged.
template <typename Read>
void readFields(std::string_view message, Read&& read) {
  // Each nested message gets a reader and a catch of its own. Damage inside one therefore ends
  // that one alone: its parent goes on behind it, and the fields read before the damage still
  // count.
  Reader reader(message.data(), message.size());
  try {
    while (reader.next()) read(reader);
  } catch (const protozero::exception&) {
  }
}

}  // namespace

// Flattened: a trace is many tiny fields, and the calls that read them would take a fifth of the time.
[[gnu::flatten]] void TraceDecoder::processTraceChunk(std::string_view chunk, int64_t spacing,
                                                      const SampleCallback& callback) {
  // An exception of the callback is held here rather than thrown through readFields(), which would
  // swallow it if it were protozero's, and would otherwise leave the names further on unlearned.
  // The time of a sample is noted after its callback returned, so one that threw can be reported
  // again from a later chunk.
  std::exception_ptr failure;
  auto report = [&](uint64_t time, const CounterTrack& track, double value) {
    if (failure) return;
    try {
      callback(static_cast<int64_t>(time), track.name, track.process, value);
      *track.lastReported = time;
    } catch (...) {
      failure = std::current_exception();
    }
  };
  readFields(chunk, [&](Reader& trace) {
    if (trace.tag_and_type() != Trace::kPacket) return trace.skip();
    std::optional<uint64_t> time;
    std::optional<std::string_view> event, descriptor;
    bool otherClock = false;
    readFields(view(trace), [&](Reader& packet) {
      switch (packet.tag_and_type()) {
        case Packet::kTimestamp:
          time = packet.get_uint64();
          break;
        case Packet::kTrackEvent:
          event = view(packet);
          break;
        case Packet::kTimestampClockId:
          otherClock = true;
          packet.skip();
          break;
        case Packet::kTrackDescriptor:
          descriptor = view(packet);
          break;
        default:
          packet.skip();
      }
    });
    if (descriptor) learn(*descriptor);
    // A packet that names a clock at all is passed over, whichever it is, as its time can't be
    // compared with the others.
    if (time && event && !otherClock) readEvent(*time, *event, spacing, report);
  });
  if (failure) std::rethrow_exception(failure);
}

// Rare, so kept out of the flattened loop.
[[gnu::noinline]] void TraceDecoder::learn(std::string_view trackDescriptor) {
  std::optional<uint64_t> uuid, parent;
  std::optional<std::string_view> name, staticName, process;
  bool isCounter = false;
  readFields(trackDescriptor, [&](Reader& field) {
    switch (field.tag_and_type()) {
      case Descriptor::kUuid:
        uuid = field.get_uint64();
        break;
      case Descriptor::kName:
        name = view(field);
        break;
      case Descriptor::kProcess:
        process = view(field);
        break;
      case Descriptor::kParentUuid:
        parent = field.get_uint64();
        break;
      case Descriptor::kCounter:
        isCounter = true;
        field.skip();
        break;
      case Descriptor::kStaticName:
        staticName = view(field);
        break;
      default:
        field.skip();
    }
  });
  if (!uuid) return;
  if (process) {
    std::optional<std::string_view> processName;
    readFields(*process, [&](Reader& field) {
      if (field.tag_and_type() != Process::kName) return field.skip();
      processName = view(field);
    });
    if (processName) processNames_[*uuid] = *processName;
  }
  if (!name) name = staticName;
  if (!isCounter || !name) return;
  // The parent must have been learned as a process by now, and is looked up one level up. If it
  // comes later, the track keeps an empty process name until its own descriptor is read again.
  auto owner = parent ? processNames_.find(*parent) : processNames_.end();
  CounterTrack track{std::string(*name), owner == processNames_.end() ? "" : owner->second, nullptr};
  // The pointer stays valid because a std::map never moves its nodes and nothing is erased. A new
  // entry starts at 0. The key is a pair so that process "a" with track "bc" and process "ab" with
  // track "c" stay apart.
  track.lastReported = &lastReported_[{track.process, track.name}];
  counterTracks_.insert_or_assign(*uuid, std::move(track));
}

// The first sample of a track is measured against time 0, so with a spacing of 1000 one at 900 is
// dropped and one at 1200 is reported.
template <typename Report>
void TraceDecoder::readEvent(uint64_t time, std::string_view trackEvent, int64_t spacing, const Report& report) {
  uint64_t type = 0;
  std::optional<uint64_t> uuid;
  std::optional<double> value, doubleValue;
  readFields(trackEvent, [&](Reader& field) {
    switch (field.tag_and_type()) {
      case Event::kType:
        type = field.get_uint64();
        break;
      case Event::kTrackUuid:
        uuid = field.get_uint64();
        break;
      case Event::kValue:
        value = static_cast<double>(field.get_int64());
        break;
      case Event::kDoubleValue:
        doubleValue = field.get_double();
        break;
      default:
        field.skip();
    }
  });
  // The double wins over the integer, in whichever order they were written.
  if (doubleValue) value = doubleValue;
  if (type != Event::kTypeCounter || !uuid || !value) return;
  auto track = counterTracks_.find(*uuid);
  // Samples of an unknown track are dropped, not kept until its descriptor comes.
  if (track == counterTracks_.end()) return;
  // The device's times may be anything: their difference wraps.
  if (static_cast<int64_t>(time - *track->second.lastReported) > spacing) report(time, track->second, *value);
}
