/*
 * Tests the in-memory, buffering and framing transports through their public calls. Small helpers
 * turn literals into byte pointers, results into strings and exceptions into their messages. The
 * buffering and framing tests run over a fake wire whose log shows where one write ends and the
 * next begins. Within a test the steps build on each other: what one step leaves unread or unsent
 * is what the next one meets.
 */
#include "sorvel/transport/TBufferTransports.h"

#include <gtest/gtest.h>

#include "sorvel/protocol/InputRig.h"

namespace sorvel::transport {
namespace {

using protocol::test::bytes;
using protocol::test::hex;

const uint8_t* data(std::string_view text) { return reinterpret_cast<const uint8_t*>(text.data()); }
void write(TTransport& transport, std::string_view text) {
  transport.write(data(text), static_cast<uint32_t>(text.size()));
}
// The text is cut to the count answered, so a short read shows as a shorter string and the end of
// the stream as an empty one.
std::string read(TTransport& transport, uint32_t length) {
  std::string text(length, '\0');
  text.resize(transport.read(reinterpret_cast<uint8_t*>(text.data()), length));
  return text;
}
// Checks the type here and answers the message for the caller to compare. Other kinds of
// exceptions pass through.
std::string errorOf(TTransportException::Type type, auto&& function) {
  try {
    function();
  } catch (const TTransportException& exception) {
    EXPECT_EQ(exception.getType(), type);
    return exception.what();
  }
  return "no error";
}

TEST(MemoryBuffer, GrowsAndStartsAnew) {
  TMemoryBuffer buffer(0);
  write(buffer, "a");
  write(buffer, "bcd");
  EXPECT_EQ(buffer.writeEnd(), 4u);
  uint32_t length = 2;
  // Asking for 2 bytes answers the whole window, and the length is raised to 4 to say so.
  EXPECT_EQ(*buffer.borrow(nullptr, &length), 'a');
  EXPECT_EQ(length, 4u);
  buffer.consume(3);
  write(buffer, "efg");  // makes room by moving what is unread
  EXPECT_EQ(buffer.writeEnd(), 4u);
  EXPECT_EQ(read(buffer, 10), "defg");
  EXPECT_EQ(read(buffer, 10), "");
  EXPECT_EQ(buffer.readEnd(), 4u);
  EXPECT_EQ(buffer.writeEnd(), 0u);

  std::copy_n("xyz", 3, buffer.ensureCanWrite(3));
  buffer.wroteBytes(3);
  std::string text = "w";
  EXPECT_EQ(buffer.readAppendToString(text, 2), 2u);
  EXPECT_EQ(text, "wxy");
}

TEST(MemoryBuffer, Errors) {
  TMemoryBuffer buffer(8);
  write(buffer, "12345");
  uint8_t out[8];
  // The failed readAll has still taken the 5 bytes, which is why the consume below finds nothing
  // at hand.
  EXPECT_EQ(errorOf(TTransportException::END_OF_FILE, [&] { buffer.readAll(out, 8); }),
            "No more data to read. Attempted blocking readAll for 8 bytes, but only able to fetch 5");
  EXPECT_EQ(errorOf(TTransportException::INVALID_ARGUMENTS, [&] { buffer.consume(1); }),
            "consume did not follow a borrow.");
  EXPECT_EQ(errorOf(TTransportException::UNKNOWN, [&] { buffer.wroteBytes(9); }),
            "Client wrote more bytes than size of buffer.");
  // Sums that don't fit 32 bits
  write(buffer, "12345");
  // 5 unread bytes and 4294967293 more make 4294967298, which would wrap to 2 in 32 bits and seem
  // to fit.
  EXPECT_EQ(errorOf(TTransportException::UNKNOWN, [&] { buffer.ensureCanWrite(UINT32_MAX - 2); }),
            "Buffer size exceeded maximum (2GB)");

  TMemoryBuffer external(data("abc"), 3);
  EXPECT_EQ(read(external, 5), "abc");
  // Ending the read must not turn the caller's bytes into room for writing.
  external.readEnd();
  EXPECT_EQ(errorOf(TTransportException::UNKNOWN, [&] { write(external, "x"); }),
            "Insufficient space in external MemoryBuffer");
  EXPECT_EQ(errorOf(TTransportException::INVALID_ARGUMENTS, [] { TMemoryBuffer(nullptr, 1); }),
            "TMemoryBuffer given null buffer with non-zero size.");
}

TEST(MemoryBuffer, ObservedBytesStay) {
  auto buffer = std::make_unique<TMemoryBuffer>(4);
  write(*buffer, "abcd");
  auto observer = TMemoryBuffer::observe(*buffer);
  auto second = TMemoryBuffer::observe(*buffer);
  EXPECT_EQ(read(*buffer, 4), "abcd");
  buffer->readEnd();
  // The first four bytes are still observed, so these must go elsewhere although the writer has
  // read everything.
  write(*buffer, "efgh");
  EXPECT_EQ(read(*observer, 9), "abcd");
  observer.reset();
  EXPECT_EQ(read(*buffer, 9), "efgh");
  buffer.reset();
  EXPECT_EQ(read(*second, 9), "abcd");
}

// Hands out its input in pieces and tells each write apart.
struct Wire : TTransport {
  bool isOpen() override { return true; }
  uint32_t read(uint8_t* buffer, uint32_t length) override {
    length = static_cast<uint32_t>(std::min({size_t{length}, piece, input.size()}));
    input.copy(reinterpret_cast<char*>(buffer), length);
    input.erase(0, length);
    return length;
  }
  void write(const uint8_t* buffer, uint32_t length) override {
    output += std::string(reinterpret_cast<const char*>(buffer), length) + '|';
  }
  void flush() override { output += '.'; }

  std::string input, output;
  // Less than the 4 bytes of a frame's length, so that reading one takes more than one call.
  size_t piece = 3;
};

TEST(BufferedTransport, ReadsAndWritesInLargerPieces) {
  auto wire = std::make_shared<Wire>();
  TBufferedTransport transport(wire, 8, 4);
  write(transport, "12");
  write(transport, "345");       // fills the buffer, keeps the rest
  write(transport, "abcdefgh");  // too long to gather
  write(transport, "x");
  transport.flush();
  // 34 completes the first four bytes and 5 stays behind. The long write first pushes out the 5 to
  // keep the order, then goes to the wire in one piece.
  EXPECT_EQ(wire->output, "1234|5|abcdefgh|x|.");

  wire->input = "abcdefg";
  EXPECT_EQ(read(transport, 2), "ab");
  transport.putBack(data("123"), 3);
  // The first read fetched abc and left c, so 123c is at hand; the wire isn't asked for more.
  EXPECT_EQ(read(transport, 8), "123c");
  transport.putBack(data("c"), 1);
  // 1 byte at hand and 8 more make 9, over the read size of 8. The refused call leaves c in place
  // for the readAll below.
  EXPECT_EQ(errorOf(TTransportException::INVALID_ARGUMENTS, [&] { transport.putBack(data("12345678"), 8); }),
            "TBufferedTransport called with oversize buf");
  std::string all(5, '\0');
  transport.readAll(reinterpret_cast<uint8_t*>(all.data()), 5);
  EXPECT_EQ(all, "cdefg");
}

TEST(FramedTransport, LengthsInFront) {
  auto wire = std::make_shared<Wire>();
  TFramedTransport transport(wire, 4, 6);
  transport.setBufferReclaimThreshold(1);
  for (const char* frame : {"ab", "", "cdefghijk"}) {
    write(transport, frame);
    transport.flush();
  }
  // An empty message sends no frame but still flushes, hence 2e twice in a row. The limit of 6
  // doesn't stop the 9 bytes written.
  EXPECT_EQ(hex(wire->output), hex(bytes("00000002 6162 7c 2e 2e 00000009 636465666768696a6b 7c 2e")));

  wire->input = bytes("00000006 616263646566 00000000 00000001 67 00000007");
  EXPECT_EQ(read(transport, 4), "abcd");
  EXPECT_EQ(read(transport, 4), "ef");
  // The 6 bytes of the frame and the 4 of its length.
  EXPECT_EQ(transport.readEnd(), 10u);
  // The empty frame answers 0 bytes, as the end of the stream would, though g still follows.
  EXPECT_EQ(read(transport, 4), "");
  EXPECT_EQ(read(transport, 4), "g");
  EXPECT_EQ(errorOf(TTransportException::UNKNOWN, [&] { read(transport, 1); }), "Frame size exceeded maximum");
  wire->input.clear();
  EXPECT_EQ(read(transport, 1), "");
  wire->input = bytes("0000");
  EXPECT_EQ(errorOf(TTransportException::END_OF_FILE, [&] { read(transport, 1); }),
            "No more data to read after partial frame header.");
}

}  // namespace
}  // namespace sorvel::transport
