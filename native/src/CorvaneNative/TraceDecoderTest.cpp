/*
 * Writes small traces with protozero, decodes them and compares the samples as text. The helpers
 * build a message from the inside out, each returning a finished packet, so a chunk is just the
 * sum of such strings. The fixture's decoder lives for a whole test: names and last reported times
 * carry over from one read() to the next, and the order of the expectations matters.
 */
#include "CorvaneNative/TraceDecoder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <protozero/pbf_writer.hpp>

#include "sorvel/protocol/InputRig.h"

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
                                             // A field that the decoder doesn't know, which it has
                                             // to skip to reach the name.
                                             process.add_int32(1, 4711);
                                             if (name) process.add_string(6, name);
                                           }));
                       }));
  });
}
// A null name or a parent of 0 leaves that field out. The name goes into field 2 by default, or
// into field 10 for a static one. Field 8 marks the track as a counter by being there.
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
// The time is written behind the event, and the type behind the value, so the decoder passes only
// if it gathers all fields before it judges them.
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
  // Gives each sample as "time process/track value". Without a process, the text before the slash
  // is empty.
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
  // The sample at time 1 comes before its track's descriptor and is lost. The one at time 2 finds
  // both names, and the next chunk shows that they are remembered.
  EXPECT_THAT(read(sample(1, 2, 7) + process(1, "app") + counter(2, "fps", 1) + sample(2, 2, -5)),
              ElementsAre("2 app/fps -5"));
  EXPECT_THAT(read(sample(3, 2, 8)), ElementsAre("3 app/fps 8"));

  EXPECT_THAT(read(counter(3, "static", 0, 10) + sample(1, 3, 1)), ElementsAre("1 /static 1"));
  // A process without a name isn't stored, so its counter is reported as if it had no parent.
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

// As Perfetto's own SDK writes it: two threads of a program count three times each, and share a counter.
TEST_F(TraceDecoderTest, ReadsWhatProgramsRecord) {
  const std::string chunk = sorvel::protocol::test::bytes(
      "0a4240afbdfdf5a93a6802e2032f08a48af2c5fbe0acce5a28cae0f3c5fbe0acce5a221908eeea0110eeea012a0f636f6d2e6578616d706c"
      "652e61707018005002f804000a4540afbdfdf5a93a6802e2033208cae0f3c5fbe0acce5a1a2608eeea01120f636f6d2e6578616d706c652e"
      "617070320f636f6d2e6578616d706c652e61707018005002f804000a3340afbdfdf5a93a68025a0648011801500162190a0d080112097265"
      "6e646572696e67120808011204776f726b18005002f804000a3240b9f382f6a93a6802e2031f089b91ffe7e0cb93cdfa0128cae0f3c5fbe0"
      "acce5a12064672616d6573420018005002f804000a2240b9f382f6a93a68025a104804589b91ffe7e0cb93cdfa01f0010018005002f80400"
      "0a3140f5a583f6a93a6802e2031e0880a0fe9e809fb0a51b28cae0f3c5fbe0acce5a5206536861726564420018005002f804000a2840f5a5"
      "83f6a93a68025a1648045880a0fe9e809fb0a51be102000000000000000018005002f804000a1440ad97ecfaa93a68025a02480218005002"
      "f804000a1840febcecfaa93a68025a0648011801500118005002f804000a2240f4ceecfaa93a68025a104804589b91ffe7e0cb93cdfa01f0"
      "010118005002f804000a2840aedcecfaa93a68025a1648045880a0fe9e809fb0a51be102000000000000e03f18005002f804000a14408cd1"
      "d6ffa93a68025a02480218005002f804000a1840898bd7ffa93a68025a0648011801500118005002f804000a2240cba0d7ffa93a68025a10"
      "4804589b91ffe7e0cb93cdfa01f0010218005002f804000a2840baafd7ffa93a68025a1648045880a0fe9e809fb0a51be102000000000000"
      "f03f18005002f804000a1440bec3c284aa3a68025a02480218005002f804000a424097888df6a93a6802e2032f08ba8af2c5fbe0acce5a28"
      "cae0f3c5fbe0acce5a221908eeea0110f0ea012a0f636f6d2e6578616d706c652e61707018005003f804000a454097888df6a93a6802e203"
      "3208cae0f3c5fbe0acce5a1a2608eeea01120f636f6d2e6578616d706c652e617070320f636f6d2e6578616d706c652e61707018005003f8"
      "04000a334097888df6a93a68025a0648011801500162190a0d0801120972656e646572696e67120808011204776f726b18005003f804000a"
      "3040dbfc96f6a93a6802e2031d08e19e9cadafb6a0ee2228cae0f3c5fbe0acce5a12054f74686572420018005003f804000a2240dbfc96f6"
      "a93a68025a10480458e19e9cadafb6a0ee22f001e80718005003f804000a314087ba97f6a93a6802e2031e0880a0fe9e809fb0a51b28cae0"
      "f3c5fbe0acce5a5206536861726564420018005003f804000a284087ba97f6a93a68025a1648045880a0fe9e809fb0a51be1020000000000"
      "00000018005003f804000a1440fceb81fba93a68025a02480218005003f804000a1840c09482fba93a68025a0648011801500118005003f8"
      "04000a2240b5a682fba93a68025a10480458e19e9cadafb6a0ee22f001e90718005003f804000a2840e4b282fba93a68025a1648045880a0"
      "fe9e809fb0a51be102000000000000e03f18005003f804000a14408bc0edffa93a68025a02480218005003f804000a18409ee4edffa93a68"
      "025a0648011801500118005003f804000a2240b8f0edffa93a68025a10480458e19e9cadafb6a0ee22f001ea0718005003f804000a2840bd"
      "80eeffa93a68025a1648045880a0fe9e809fb0a51be102000000000000f03f18005003f804000a1440f9c0d784aa3a68025a024802180050"
      "03f80400");
  // Samples come in the order of the chunk, not of time: "Other" starts before the last "Frames"
  // but is a track of its own, so nothing holds it back. "Shared" has one last time for both
  // threads. Of the second thread's values just the final one is newer than 2004138448826, and so
  // 0 and 0.5 appear once.
  EXPECT_THAT(read(chunk),
              ElementsAre("2004118190521 com.example.app/Frames 0", "2004118196981 com.example.app/Shared 0",
                          "2004128311156 com.example.app/Frames 1", "2004128312878 com.example.app/Shared 0.5",
                          "2004138446923 com.example.app/Frames 2", "2004138448826 com.example.app/Shared 1",
                          "2004118519387 com.example.app/Other 1000", "2004128666421 com.example.app/Other 1001",
                          "2004138817592 com.example.app/Other 1002", "2004138819645 com.example.app/Shared 1"));
}

TEST_F(TraceDecoderTest, SpacesTheSamplesOfATrack) {
  std::string chunk = counter(1, "c");
  // The times run from 300 to 2700. The first above 1000 is 1200; 2100 is just 900 later, so 2400
  // follows, and 2700 is too close again.
  for (int i = 1; i <= 9; ++i) chunk += sample(i * 300, 1, i);
  EXPECT_THAT(read(chunk, 1000), ElementsAre("1200 /c 4", "2400 /c 8"));
  // With a spacing of 0 a sample must be strictly newer: 2400 - 2400 is 0 and 2399 - 2400 is -1,
  // so both are dropped.
  EXPECT_THAT(read(sample(2400, 1, 1) + sample(2399, 1, 1) + sample(2500, 1, 2)), ElementsAre("2500 /c 2"));
  // A negative spacing lets older ones through; times far apart wrap.
  EXPECT_THAT(read(sample(2450, 1, 3) + sample(2300, 1, 4), -100), ElementsAre("2450 /c 3"));
  // The last time is now 2450, set back from 2500: -50 is more than -100, while 2300 - 2450 = -150
  // is not. From there 2^63 - 2450 still fits in int64_t as a positive number, so the sample
  // passes, though its own time turns negative when cast.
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
  // The first sample throws 1, and the second must not be offered, so calls stays at 1. The
  // descriptors behind them are still learned.
  EXPECT_THROW(decoder.processTraceChunk(chunk, 0, [&](auto&&...) { throw ++calls; }), int);
  EXPECT_EQ(calls, 1);
  // Time 5 of "a" is reported now because the callback that threw left its last time at 0. The
  // name "app" came behind the throw.
  EXPECT_THAT(read(sample(5, 1, 1) + sample(5, 3, 2)), ElementsAre("5 /a 1", "5 app/b 2"));
}

TEST_F(TraceDecoderTest, ReadsWhatItCanOfDamagedChunks) {
  const std::string names = process(1, "app") + counter(2, "fps", 1);
  const std::string chunk = names + sample(1, 2, 1) + sample(2, 2, 2);
  for (size_t length = 0; length <= chunk.size(); ++length) {
    // A fresh decoder for each length, or names and times from a longer or shorter run would
    // change the count.
    TraceDecoderTest::decoder = {};
    // Copied, so that AddressSanitizer sees reads behind the end.
    size_t samples = read(std::string(chunk.data(), length)).size();
    // A packet that is cut off gives no sample, so whole ones are counted. Both samples are
    // equally long, as their values differ in one byte, which lets one size divide the rest.
    // Lengths within the names are treated apart because the unsigned difference would wrap.
    EXPECT_EQ(samples, length < names.size() ? 0 : (length - names.size()) / sample(1, 2, 1).size()) << length;
  }
  std::string damaged = chunk;
  for (char& byte : damaged) {
    // Flips one bit at a time, eight for each byte, until the shift leaves 0 in a char. The second
    // XOR restores the byte. No samples are expected here: the decoder just has to get through
    // without throwing or reading out of bounds.
    for (char bit = 1; bit; bit = static_cast<char>(bit << 1)) {
      byte ^= bit;
      read(damaged);
      byte ^= bit;
    }
  }
}

}  // namespace
