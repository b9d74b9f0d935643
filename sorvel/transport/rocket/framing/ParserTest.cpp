/*
 * Runs Parser in its three modes against a small owner that records frames and the reason for
 * closing. Generated streams, sound or damaged, are cut into random reads, and the results are
 * compared with the input or between the modes. Fixed rows of hex bytes pin down the error
 * messages, and a counting memory resource shows when buffers are given back. The generator starts
 * from a fixed seed and its draws depend on their order, so adding or moving a draw changes all
 * data after it.
 */
#include "sorvel/transport/rocket/framing/Parser.h"

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

#include <gtest/gtest.h>

#include "sorvel/transport/rocket/framing/FrameRig.h"

namespace sorvel::rocket {
namespace {

using protocol::test::bytes;
using protocol::test::hex;
using tavrin::IOBuf;

constexpr ParserMode kModes[] = {ParserMode::STRATEGY, ParserMode::ALLOCATING, ParserMode::ALIGNED};

// The owner that Parser needs: it has handleFrame() and close(), and is a DelayedDestruction,
// hence the Ptr type with its own deleter. With readFrames, a frame is told as text by
// tellFrame(), and what that throws reaches Parser, which closes the connection; without, the raw
// bytes are recorded.
struct Connection : tavrin::DelayedDestruction {
  using Ptr = std::unique_ptr<Connection, Destructor>;

  Connection(ParserMode mode, bool readFrames, std::shared_ptr<std::pmr::memory_resource> memory = nullptr)
      : parser(*this, std::move(memory), mode), readFrames(readFrames) {}

  void handleFrame(std::unique_ptr<IOBuf> frame) {
    // Cloned first, since the next line may move the frame away.
    kept.push_back(frame->clone());
    frames.push_back(readFrames ? test::tellFrame(std::move(frame)) : frame->toString());
  }
  void close(tavrin::exception_wrapper reason) {
    auto* exception = reason.get<transport::TTransportException>();
    // Only the first reason counts. It is written as the number of the exception type, a space and
    // the message, as in "0 std::out_of_range: underflow".
    if (closed.empty()) closed = fmt::format("{} {}", static_cast<int>(exception->getType()), exception->what());
  }

  // As a socket does: it fills the buffer offered as far as it can, and stops when the connection is closed.
  void receive(std::string_view input) {
    while (!input.empty() && closed.empty()) {
      void* buffer;
      size_t room;
      parser.getReadBuffer(&buffer, &room);
      // An empty buffer on an open connection would keep this loop going forever.
      ASSERT_GT(room, 0u);
      size_t size = std::min(room, input.size());
      std::memcpy(buffer, input.data(), size);
      input.remove_prefix(size);
      parser.onDataRead(size);
    }
  }

  Parser<Connection> parser;
  bool readFrames;
  std::vector<std::string> frames;
  std::vector<std::unique_ptr<IOBuf>> kept;  // what a handler keeps is never touched again
  std::string closed;
};

// Makes the same sequence in each run, so a failure can be repeated.
class Generator {
 public:
  // A sound frame of a random type, without its length.
  std::string frame() {
    constexpr FrameType kTypes[] = {
        FrameType::KEEPALIVE,       FrameType::REQUEST_RESPONSE, FrameType::REQUEST_FNF, FrameType::REQUEST_STREAM,
        FrameType::REQUEST_CHANNEL, FrameType::REQUEST_N,        FrameType::CANCEL,      FrameType::PAYLOAD,
        FrameType::ERROR,           FrameType::METADATA_PUSH,    FrameType::EXT};
    FrameType type = kTypes[below(std::size(kTypes))];
    bool metadata = below(2);
    // The type sits above ten bits of flags, and 0x100 says that metadata follows. Type 10 with
    // metadata gives 0x2800 + 0x100, the bytes 29 00.
    std::string result = number(below(100), 4) + number(static_cast<uint64_t>(type) << 10 | (metadata ? 0x100 : 0), 2);
    // The shortest frame, nothing but the six bytes of the header.
    if (type == FrameType::CANCEL) return result;
    if (type == FrameType::KEEPALIVE) result += number(0, 8);
    bool split = type == FrameType::REQUEST_RESPONSE || type == FrameType::REQUEST_FNF || type == FrameType::PAYLOAD;
    // The types not named here carry four more bytes before metadata and data.
    if (!split && type != FrameType::KEEPALIVE && type != FrameType::METADATA_PUSH) result += number(below(100), 4);
    if (type == FrameType::REQUEST_N) return result;
    if (metadata) {
      size_t size = anySize();
      // Metadata is preceded by its own three-byte size; data has none and runs to the end of the
      // frame.
      result += number(size, 3) + content(size);
    }
    return result + content(anySize());
  }
  // Writes the highest byte first: number(300, 3) shifts by 16, 8 and 0 and gives 00 01 2c.
  std::string number(uint64_t value, size_t width) {
    std::string result;
    while (width-- != 0) result += static_cast<char>(value >> 8 * width);
    return result;
  }
  // From 0 to limit - 1; the limit must not be 0.
  size_t below(size_t limit) { return random_() % limit; }

 private:
  size_t anySize() {
    // A limit of 1 always gives 0, so empty parts are common. The largest gives up to 19999 bytes,
    // far more than the queue's usual buffer of 4096.
    constexpr size_t kLimits[] = {1, 5, 300, 300, 20000};
    return below(kLimits[below(std::size(kLimits))]);
  }
  std::string content(size_t size) {
    std::string result(size, 0);
    for (char& c : result) c = static_cast<char>(random_());
    return result;
  }

  std::minstd_rand random_{1};
};

TEST(Parser, GivesTheSameFramesHoweverTheyArrive) {
  Generator generator;
  std::vector<std::string> frames;
  std::string stream;
  for (int i = 0; i < 200; ++i) {
    frames.push_back(generator.frame());
    stream += generator.number(frames.back().size(), 3) + frames.back();
  }
  for (ParserMode mode : kModes) {
    // From single bytes, which split even the length, to reads that may hold the whole stream with
    // many frames.
    for (size_t largestRead : {size_t{1}, size_t{10}, size_t{3000}, stream.size()}) {
      SCOPED_TRACE(fmt::format("mode {} reads up to {}", static_cast<int>(mode), largestRead));
      Connection::Ptr connection(new Connection(mode, false));
      for (std::string_view rest = stream; !rest.empty();) {
        size_t size = std::min(rest.size(), 1 + generator.below(largestRead));
        // Where the mode allows it, about a quarter of the pieces arrive as ready buffers, mixed
        // with ordinary reads on the same connection.
        if (connection->parser.canTakeBuffers() && generator.below(4) == 0) {
          connection->parser.readBufferAvailable(IOBuf::copyBuffer(rest.substr(0, size)));
        } else {
          connection->receive(rest.substr(0, size));
        }
        rest.remove_prefix(size);
      }
      EXPECT_TRUE(connection->frames == frames);
      // Compared only after the whole stream has passed, so a later read that wrote into an
      // earlier frame would show.
      for (size_t i = 0; i < frames.size(); ++i) ASSERT_EQ(hex(connection->kept[i].get()), hex(frames[i]));
      EXPECT_EQ(connection->closed, "");
    }
  }
}

// What no frame reader accepts closes the connection, in every mode after the same frames.
TEST(Parser, SurvivesDamage) {
  Generator generator;
  for (int round = 0; round < 1000; ++round) {
    std::string stream;
    for (int i = 0; i < 4; ++i) {
      std::string frame = generator.frame();
      stream += generator.number(frame.size(), 3) + frame;
    }
    // Up to three bytes among the first 60 change, which can hit lengths and headers of early
    // frames. A changed length shifts where all later frames seem to begin. With no change the
    // stream stays sound.
    for (size_t changes = generator.below(4); changes != 0; --changes) {
      stream[generator.below(std::min<size_t>(stream.size(), 60))] = static_cast<char>(generator.below(256));
    }
    Connection::Ptr connections[3];
    for (ParserMode mode : kModes) {
      // The value of the mode is the index, so the names bound below must stand in the order of
      // the enumeration.
      auto& connection = connections[static_cast<size_t>(mode)];
      connection.reset(new Connection(mode, true));
      connection->receive(stream);
    }
    auto& [strategy, allocating, aligned] = connections;
    ASSERT_EQ(strategy->frames, allocating->frames);
    ASSERT_EQ(strategy->closed, allocating->closed);
    // This one also refuses metadata that is longer than its frame.
    ASSERT_LE(aligned->frames.size(), strategy->frames.size());
    ASSERT_TRUE(std::equal(aligned->frames.begin(), aligned->frames.end(), strategy->frames.begin()));
    // Fewer frames are allowed only if the aligned parser has closed the connection.
    ASSERT_TRUE(!aligned->closed.empty() || aligned->frames.size() == strategy->frames.size());
  }
}

TEST(Parser, ClosesItsOwner) {
  // Input in hex, beginning with the three-byte length; an empty text in frames means that none is
  // expected.
  struct Row {
    const char* input;
    ParserMode mode;
    const char* frames;
    const char* closed;
  };
  // In the row with length 8, the header takes 6 bytes and leaves 2, too few for the 3 of a
  // metadata size. With length 5 even the header does not fit.
  const Row rows[] = {
      // The frame before it still counts.
      {"000006 00000001 2400 000006 00000001 2810", ParserMode::STRATEGY, "type 9 stream 1 cancel 1",
       "0 std::runtime_error: received invalid flags 16"},
      {"000000", ParserMode::STRATEGY, "", "0 std::out_of_range: underflow"},
      {"000000", ParserMode::ALLOCATING, "", "0 std::out_of_range: underflow"},
      {"000005 00000001 2400", ParserMode::ALIGNED, "",
       "0 std::runtime_error: frame ends after 5 bytes of a part that has 6"},
      {"000008 00000001 2900 0000", ParserMode::ALIGNED, "",
       "0 std::runtime_error: frame ends after 2 bytes of a part that has 3"},
      {"00000a 00000001 2900 000002 6d", ParserMode::ALIGNED, "",
       "0 std::runtime_error: frame ends after 1 bytes of a part that has 2"},
      {"000006 00000001 0800", ParserMode::ALIGNED, "", "0 std::runtime_error: Parsed unexpected frame type: 2"},
      // Empty parts are parts.
      {"000009 00000001 2900 000000", ParserMode::ALIGNED, "type 10 stream 1 flags 100 payload 0+0 ", ""},
  };
  for (const Row& row : rows) {
    SCOPED_TRACE(row.input);
    Connection::Ptr connection(new Connection(row.mode, true));
    connection->receive(bytes(row.input));
    EXPECT_EQ(connection->frames, row.frames[0] ? std::vector<std::string>{row.frames} : std::vector<std::string>());
    EXPECT_EQ(connection->closed, row.closed);
  }

  // Behind such a frame nothing is one any more. (An aligned parser takes no bytes then.)
  for (ParserMode mode : {ParserMode::STRATEGY, ParserMode::ALLOCATING}) {
    Connection::Ptr connection(new Connection(mode, true));
    connection->receive(bytes("000006 00000001 2810"));
    // Lets receive() go on, as it stops once a reason is recorded. The sound frame that follows
    // must then be ignored by the parser itself.
    connection->closed.clear();
    connection->receive(bytes("000006 00000001 2400"));
    EXPECT_TRUE(connection->frames.empty());
  }

  Connection::Ptr ended(new Connection(ParserMode::STRATEGY, true));
  ended->parser.readEOF();
  // The leading number is the exception type, here END_OF_FILE.
  EXPECT_TRUE(ended->closed.starts_with("4 Channel got EOF. Check for server")) << ended->closed;
  Connection::Ptr failed(new Connection(ParserMode::STRATEGY, true));
  failed->parser.readErr(tavrin::AsyncSocketException(tavrin::AsyncSocketException::NETWORK_ERROR, "cable cut"));
  EXPECT_TRUE(failed->closed.starts_with("15 ") && failed->closed.find("cable cut") != std::string::npos)
      << failed->closed;
  for (ParserMode mode : {ParserMode::ALLOCATING, ParserMode::ALIGNED}) {
    Connection::Ptr handed(new Connection(mode, true));
    EXPECT_FALSE(handed->parser.canTakeBuffers());
    // Handed over although the parser declines buffers: append() throws, and the owner must see
    // that as a close, as nothing may leave a noexcept callback.
    handed->parser.readBufferAvailable(IOBuf::copyBuffer("x"));
    EXPECT_NE(handed->closed.find("readBufferAvailable"), std::string::npos) << handed->closed;
  }
}

// The frames own their memory, which goes back to where it came from, also after the connection.
TEST(Parser, UsesTheMemoryGiven) {
  // Counts the bytes in use. The count returns to zero only if each buffer is given back with the
  // size it was allocated with.
  struct Counting : std::pmr::memory_resource {
    size_t* bytes;
    explicit Counting(size_t* bytes) : bytes(bytes) {}
    void* do_allocate(size_t size, size_t) override { return *bytes += size, ::operator new(size); }
    void do_deallocate(void* place, size_t size, size_t) override { *bytes -= size, ::operator delete(place); }
    bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }
  };
  // Declared first, so that it outlives the connection and the frame, whose buffers still count
  // down through the pointer.
  size_t inUse = 0;
  Connection::Ptr connection(new Connection(ParserMode::ALLOCATING, false, std::make_shared<Counting>(&inUse)));
  connection->receive(bytes("000064") + std::string(100, 'x') + "yy");
  // The frame holds 3 + 100 bytes. The "yy" behind it went into a new buffer of the smallest size,
  // which this expects to be 16.
  EXPECT_EQ(inUse, 103u + 16u);
  auto frame = std::move(connection->kept.at(0));
  connection.reset();
  // The connection's buffer is back, while the frame still holds its own and, through the deleter,
  // the resource too.
  EXPECT_EQ(inUse, 103u);
  EXPECT_EQ(frame->toString(), std::string(100, 'x'));
  frame.reset();
  EXPECT_EQ(inUse, 0u);
}

TEST(Parser, ModeNames) {
  EXPECT_EQ(stringToMode("strategy"), ParserMode::STRATEGY);
  EXPECT_EQ(stringToMode("allocating"), ParserMode::ALLOCATING);
  EXPECT_EQ(stringToMode("aligned"), ParserMode::ALIGNED);
  // Another spelling is an unknown name and falls back to the default.
  EXPECT_EQ(stringToMode("Aligned"), ParserMode::STRATEGY);
}

}  // namespace
}  // namespace sorvel::rocket
