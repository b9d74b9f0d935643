#include "CorvaneNative/TraceDecoder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <protozero/pbf_writer.hpp>

namespace {

using protozero::pbf_writer;
using testing::ElementsAre;

template <typename Write>
std::string message(Write&& write) {
  std::string bytes;
  pbf_writer writer(bytes);
  write(writer);
  return bytes;
}
template <typename Write>
std::string packet(Write&& write) {
  return message([&](pbf_writer& trace) { trace.add_message(1, message(write)); });
}

std::string process(uint64_t uuid, const char* name) {
  return packet([&](pbf_writer& packet) {
    packet.add_message(60, message([&](pbf_writer& track) {
                         track.add_uint64(1, uuid);
                         track.add_message(3, message([&](pbf_writer& process) {
                                             process.add_int32(1, 4711);
                                             if (name) process.add_string(6, name);
                                           }));
                       }));
  });
}
std::string counter(uint64_t uuid, const char* name, uint64_t parent = 0, uint32_t nameField = 2) {
  return packet([&](pbf_writer& packet) {
    packet.add_message(60, message([&](pbf_writer& track) {
                         track.add_uint64(1, uuid);
                         if (parent) track.add_uint64(5, parent);
                         if (name) track.add_string(nameField, name);
                         track.add_message(8, std::string());
                       }));
  });
}
template <typename Write>
std::string event(uint64_t time, uint64_t uuid, Write&& writeValue, int type = 4, bool otherClock = false) {
  return packet([&](pbf_writer& packet) {
    packet.add_message(11, message([&](pbf_writer& event) {
                         writeValue(event);
                         event.add_uint64(11, uuid);
                         event.add_int32(9, type);
                       }));
    packet.add_uint64(8, time);
    if (otherClock) packet.add_uint32(58, 6);
  });
}
std::string sample(uint64_t time, uint64_t uuid, int64_t value, int type = 4, bool otherClock = false) {
  return event(
      time, uuid, [&](pbf_writer& event) { event.add_int64(30, value); }, type, otherClock);
}

struct TraceDecoderTest : testing::Test {
  std::vector<std::string> read(const std::string& chunk, int64_t spacing = 0) {
    std::vector<std::string> samples;
    decoder.processTraceChunk(chunk, spacing, [&](int64_t time, const auto& track, const auto& process, double value) {
      std::ostringstream text;
      text << time << ' ' << process << '/' << track << ' ' << value;
      samples.push_back(text.str());
    });
    return samples;
  }
  TraceDecoder decoder;
};

TEST_F(TraceDecoderTest, ReportsTheCountersThatItKnows) {
  EXPECT_THAT(read(sample(1, 2, 7) + process(1, "app") + counter(2, "fps", 1) + sample(2, 2, -5)),
              ElementsAre("2 app/fps -5"));
  EXPECT_THAT(read(sample(3, 2, 8)), ElementsAre("3 app/fps 8"));

  EXPECT_THAT(read(counter(3, "static", 0, 10) + sample(1, 3, 1)), ElementsAre("1 /static 1"));
  EXPECT_THAT(read(process(4, nullptr) + counter(5, "orphan", 4) + sample(1, 5, 1)), ElementsAre("1 /orphan 1"));
  auto both = [](pbf_writer& event) {
    event.add_double(44, 0.5);
    event.add_int64(30, 9);
  };
  EXPECT_THAT(read(event(9, 2, both)), ElementsAre("9 app/fps 0.5"));

  // Nameless track, other clock, no counter, no value.
  EXPECT_THAT(read(counter(6, nullptr) + sample(9, 6, 1) + sample(10, 2, 1, 4, true) + sample(10, 2, 1, 1) +
                   event(10, 2, [](pbf_writer&) {})),
              ElementsAre());
}

TEST_F(TraceDecoderTest, SpacesTheSamplesOfATrack) {
  std::string chunk = counter(1, "c");
  for (int i = 1; i <= 9; ++i) chunk += sample(i * 300, 1, i);
  EXPECT_THAT(read(chunk, 1000), ElementsAre("1200 /c 4", "2400 /c 8"));
  EXPECT_THAT(read(sample(2400, 1, 1) + sample(2399, 1, 1) + sample(2500, 1, 2)), ElementsAre("2500 /c 2"));
  // A negative spacing lets older ones through; times far apart wrap.
  EXPECT_THAT(read(sample(2450, 1, 3) + sample(2300, 1, 4), -100), ElementsAre("2450 /c 3"));
  EXPECT_THAT(read(sample(uint64_t{1} << 63, 1, 5)), ElementsAre("-9223372036854775808 /c 5"));

  // Tracks of the same name in the same process share a spacing, others don't, whatever their names join to.
  EXPECT_THAT(read(process(10, "a") + process(11, "ab") + counter(12, "bc", 10) + counter(13, "c", 11) +
                       counter(14, "c", 11) + sample(5, 12, 1) + sample(5, 13, 2) + sample(6, 14, 3),
                   3),
              ElementsAre("5 a/bc 1", "5 ab/c 2"));
}

TEST_F(TraceDecoderTest, LearnsAllNamesWhenTheCallbackThrows) {
  std::string chunk = counter(1, "a") + sample(5, 1, 1) + sample(6, 1, 2) + process(2, "app") + counter(3, "b", 2);
  int calls = 0;
  EXPECT_THROW(decoder.processTraceChunk(chunk, 0, [&](auto&&...) { throw ++calls; }), int);
  EXPECT_EQ(calls, 1);
  EXPECT_THAT(read(sample(5, 1, 1) + sample(5, 3, 2)), ElementsAre("5 /a 1", "5 app/b 2"));
}

TEST_F(TraceDecoderTest, ReadsWhatItCanOfDamagedChunks) {
  const std::string names = process(1, "app") + counter(2, "fps", 1);
  const std::string chunk = names + sample(1, 2, 1) + sample(2, 2, 2);
  for (size_t length = 0; length <= chunk.size(); ++length) {
    TraceDecoderTest::decoder = {};
    // Copied, so that AddressSanitizer sees reads behind the end.
    size_t samples = read(std::string(chunk.data(), length)).size();
    EXPECT_EQ(samples, length < names.size() ? 0 : (length - names.size()) / sample(1, 2, 1).size()) << length;
  }
  std::string damaged = chunk;
  for (char& byte : damaged) {
    for (char bit = 1; bit; bit = static_cast<char>(bit << 1)) {
      byte ^= bit;
      read(damaged);
      byte ^= bit;
    }
  }
}

}  // namespace
