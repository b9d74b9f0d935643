/*
 * Runs a client against random frames, once for each of 20,000 seeds. A single generator drives
 * both the server's bytes and the test's own choices, so the seed in a failure message names the
 * run to repeat. HostileServer builds mostly well-formed frames and damages some; the test
 * delivers them in two pieces, calls back into the client from its callbacks, then closes it and
 * counts the endings.
 */
#include <algorithm>
#include <optional>
#include <random>
#include <string>

#include <gtest/gtest.h>

#include "sorvel/transport/rocket/client/RocketClientTestBase.h"
#include "tavrin/logging/LoggerDB.h"

namespace sorvel::rocket {
namespace {

// A server that sends whatever it likes.
class HostileServer {
 public:
  explicit HostileServer(std::mt19937& random) : random_(random) {}

  // Yields one to twelve frames back to back, so the text is never empty and taking a remainder by
  // its size is defined. Truncation drops at least the last byte.
  std::string frames() {
    std::string all;
    for (int i = random_() % 12; i >= 0; --i) all += frame();
    // Now and then the stream gets out of step.
    if (random_() % 8 == 0) all[random_() % all.size()] ^= 1 << random_() % 8;
    if (random_() % 8 == 0) all.resize(random_() % all.size());
    return all;
  }

 private:
  // Repeated values are weights: with eight 10s among eleven entries, an ordinary frame has type
  // 10 in 8 of 11 cases.
  template <size_t N>
  int oneOf(const int (&values)[N]) {
    return values[random_() % N];
  }
  static void append(std::string& text, uint32_t value, int width) {
    while (width-- > 0) text += static_cast<char>(value >> 8 * width);
  }

  std::string frame() {
    bool odd = random_() % 16 == 0;
    int type = odd ? oneOf({8, 9, 63, 4, 1}) : oneOf({10, 10, 10, 10, 10, 10, 10, 10, 11, 12, 3});
    int flags = odd ? oneOf({0, 0x200, 0x3e0}) : oneOf({0x20, 0x20, 0x20, 0x20, 0x60, 0x40, 0xa0, 0xa0});
    bool ofConnection = type == 12 || type == 3 || random_() % 64 == 0;
    std::string body = bytes();
    if (random_() % 3 == 0) {
      flags |= 0x100;
      std::string size;
      // The factor sometimes falsifies the length: for a 5-byte record, 0 counts it all as data,
      // and 2 claims 10 bytes, reaching into what follows or past the frame's end.
      append(size, body.size() * oneOf({1, 1, 1, 1, 1, 0, 2}), 3);
      body = size + body + bytes();
    }
    std::string frame;
    append(frame, ofConnection ? 0 : oneOf({1, 3, 5, 7, 9, 11}), 4);
    // Type above the lower ten bits, flags within them: type 10 with 0x20 gives 0x2820, sent as 28
    // 20.
    append(frame, type << 10 | flags, 2);
    if (type == 11) append(frame, oneOf({0x1, 0x101, 0x102, 0x201, 0x202, 0x202, 0x202, 0x203}), 4);
    if (type == 8) append(frame, oneOf({-1, 0, 1, 1000}), 4);
    frame += body;
    std::string all;
    append(all, frame.size(), 3);
    return all + frame;
  }

  // Now and then a record.
  std::string bytes() {
    static const std::string records[] = {
        std::string("\x1c\x15\x10\x00\x00", 5),         // a setup response
        std::string("\x2c\x15\x02\x00\x00", 5),         // headers for stream 1
        std::string("\x3c\x15\x02\x00\x00", 5),         // overload
        std::string("\x25\x04\x00", 3),                 // compressed with zstd
        std::string("\x5c\x2c\x00\x00\x00", 5),         // an exception
        std::string("\xcc\x25\x02\x00\x00", 5),         // with a file
        std::string("\x18\x02no\x18\x04busy\x00", 10),  // an error's reason
        std::string(1, '\0'),                           // nothing
    };
    if (random_() % 8) return records[random_() % std::size(records)];
    std::string text(random_() % 40, '\0');
    for (char& byte : text) byte = static_cast<char>(random_());
    return text;
  }

  std::mt19937& random_;
};

struct RocketClientFuzzTest : RocketClientTestBase {};

// No peer can crash the client, or leave a caller without his one ending.
TEST_F(RocketClientFuzzTest, SurvivesHostileServers) {
  tavrin::LoggerDB::get().setCategoryLevel("", tavrin::LogLevel::FATAL, false);
  for (unsigned seed = 0; seed < 20'000; ++seed) {
    std::mt19937 random(seed);
    HostileServer server(random);
    connect();
    transport->writesAtOnce = random() % 4 != 0;
    Stream first(*this, "first"), second(*this, "second");
    Sink producer(*this, "sink");
    stream(first, random() % 3, std::chrono::hours(random() % 2));
    call("call a");
    stream(second, 1, {}, std::chrono::hours(1));
    sink(producer);
    call("call b");
    if (random() % 16) turn();
    for (StreamId id : {1, 5, 7}) {
      if (random() % 4) answer(id, "", kNext);
    }

    for (int round = 0; round < 6 && client->transport(); ++round) {
      // The action is drawn now but runs inside a later callback, so the client is re-entered
      // while still at work. Values 6 to 11 do nothing.
      onNextEvent = [&, act = random() % 12] {
        if (act == 0) first.cancel();
        if (act == 1) second.cancel();
        if (act == 2) producer.fail(tavrin::exception_wrapper(std::runtime_error("bad")));
        if (act == 3 && first.server) first.server->onStreamRequestN(1);
        if (act == 4) client->closeNow(transport::TTransportException("enough"));
        if (act == 5 && producer.server) producer.server->onSinkNext(element("e"));
      };
      std::string bytes = server.frames();
      size_t cut = random() % (bytes.size() + 1);
      transport->deliver(tavrin::IOBuf::copyBuffer(bytes.substr(0, cut)));
      // The first piece may have torn the connection down, and the client owns the transport.
      if (client->transport()) transport->deliver(tavrin::IOBuf::copyBuffer(bytes.substr(cut)));
      if (random() % 2) turn();
      if (client->transport() && transport->pendingWrites() && random() % 2) {
        transport->endWrite(random() % 4 ? SIZE_MAX : random() % 100);
      }
    }
    // The handler refers to this run's streams and must not act during the final close or outlive
    // them.
    onNextEvent = nullptr;
    client->closeNow(transport::TTransportException("over"));
    ASSERT_TRUE(first.ended && second.ended && producer.ended) << "seed " << seed;
    ASSERT_EQ(std::count_if(heard.begin(), heard.end(), [](auto& line) { return line.starts_with("call "); }), 2)
        << "seed " << seed;
    // The fixture serves all seeds: without this, the second run would count four call endings
    // instead of two.
    heard.clear();
  }
}

}  // namespace
}  // namespace sorvel::rocket
