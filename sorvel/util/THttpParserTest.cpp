/*
 * Checks an HTTP client parser against response streams, the limit on message size and the request
 * headers that it builds. Responses go through one decoder, which copies input into the room that
 * the parser lends, drains the body after a finished message and turns the outcome into a text;
 * the table compares that text by way of expectSameSplit. The size test drives the parser directly
 * and throws the body away piece by piece. The request test looks at the returned buffer and at
 * the exceptions.
 */
#include "sorvel/util/THttpParser.h"

#include <gtest/gtest.h>

#include "sorvel/protocol/InputRig.h"

namespace sorvel::util {
namespace {

using protocol::test::Decoder;
using protocol::test::expectSameSplit;

// Feeds each buffer of the input by itself and tells all messages.
const Decoder kResponses = [](const tavrin::IOBuf& input) {
  THttpClientParser parser;
  transport::TMemoryBuffer body(0);
  parser.setDataBuffer(&body);
  std::string result;
  for (tavrin::ByteRange bytes : input) {
    while (!bytes.empty()) {
      uint8_t* buffer;
      size_t size;
      parser.getReadBuffer(&buffer, &size);
      // The parser decides how much room it lends, so one buffer of the input may take several
      // rounds; the smaller size keeps the copy inside both.
      size = std::min(size, bytes.size());
      std::copy_n(bytes.data(), size, buffer);
      bytes = bytes.subspan(size);
      // One piece may finish several messages. The call with 0 goes on with bytes that the parser
      // has already; without it the second of two responses in one buffer would wait for input
      // that doesn't come.
      for (bool complete = parser.readDataAvailable(size); complete;
           complete = parser.unparsedSize() && parser.readDataAvailable(0)) {
        result += '[';
        // Drained here, or this body would show up again inside the next message's brackets.
        body.readAppendToString(result, UINT32_MAX);
        result += ']';
        if (parser.connectionClosedByServer()) result += "closed";
        auto own = parser.readHeaders().find("own");
        if (own != parser.readHeaders().end()) result += own->second;
      }
    }
  }
  return result + (parser.getMinBytesRequired() ? " needs " + std::to_string(parser.getMinBytesRequired()) : "");
};

TEST(HttpParser, Responses) {
  using namespace std::string_literals;
  const std::string ok = "HTTP/1.1 200 OK\r\n";
  // The stream, and the decoder's text for it. "closed" stays set for a second response, while an
  // interim 100 leaves neither its headers nor its close behind. Chunks win over the
  // Content-Length of 99, and their sizes are hexadecimal: "C " announces the 12 bytes of ", wide
  // world". The suffix s keeps what follows the NUL. The decoder catches nothing, so "throws"
  // comes from expectSameSplit.
  const std::pair<std::string, std::string> rows[] = {
      {ok + "content-length:   12\r\nown: first\r\nown: second\r\n\r\nhello, world", "[hello, world]first"},
      {ok + "Content-Length: 5\r\nConnection: close\r\n\r\nhello" + ok + "Content-Length: 2\r\n\r\nhi",
       "[hello]closed[hi]closed"},
      {"HTTP/1.1 100 Continue\r\nown: interim\r\nConnection: close\r\n\r\n" + ok +
           "own: final\r\nContent-Length: 1\r\n\r\nx",
       "[x]final"},
      {ok + "Content-Length: 12\r\n\r\nhello", " needs 7"},
      {ok + "Content-Length: 0\r\n\r\n", "[]"},
      {ok + "\r\n", "[]"},
      {ok + "Transfer-Encoding: chunked\r\nContent-Length: 99\r\n\r\n5;ext=1\r\nhello\r\nC \r\n, wide "
            "world\r\n0\r\nlast: 1\r\n\r\n",
       "[hello, wide world]"},
      {ok + "own: a\r\nTransfer-Encoding: chunked\r\n\r\n1\r\nx\r\n0\r\n\r\n" + ok + "Content-Length: 2\r\n\r\nhi" +
           ok + "\r\n",
       "[x]a[hi][]"},
      {ok + "nul\0: x\r\nContent-Length: 1\r\n\r\nx"s, "[x]"},
      {ok + "Transfer-Encoding: chunked\r\n\r\nhello\r\n", "throws Bad chunk size: hello"},
      {ok + "Transfer-Encoding: chunked\r\n\r\n4\r\nhello\r\n", "throws A chunk is longer than announced"},
      {ok + "Content-Length: -1\r\n", "throws Bad content length: -1"},
      {"HTTP/1.1 404 Not Found\r\n", "throws Bad Status: HTTP/1.1 404 Not Found"},
      {"HTTP/1.1 200\r\n", "throws Bad Status: HTTP/1.1 200"},
      {"HTTP\r\n", "throws Bad Status: HTTP"},
  };
  for (const auto& [input, expected] : rows) EXPECT_EQ(expectSameSplit(kResponses, input), expected) << input;
  std::string large(100'000, 'x');
  EXPECT_EQ(kResponses(*tavrin::IOBuf::copyBuffer(ok + "own: " + large + "\r\nContent-Length: 100000\r\n\r\n" + large)),
            '[' + large + ']' + large);
}

// Each message may have 2 GB, headers included.
TEST(HttpParser, LargestMessage) {
  THttpClientParser parser;
  transport::TMemoryBuffer body;
  parser.setDataBuffer(&body);
  uint8_t* buffer;
  size_t size;
  auto start = [&](std::string header) {
    parser.getReadBuffer(&buffer, &size);
    std::ranges::copy(header, buffer);
    EXPECT_FALSE(parser.readDataAvailable(header.size()));
  };
  // Whatever the buffer holds; what was read isn't kept.
  auto receive = [&](size_t length) {
    bool complete = false;
    // Subtracts what was really handed over. A true result means that the message ended exactly
    // with the last piece.
    for (; length != 0; length -= size) {
      parser.getReadBuffer(&buffer, &size);
      size = std::min(size, length);
      complete = parser.readDataAvailable(size);
      body.resetBuffer();
    }
    return complete;
  };
  start("HTTP/1.1 200 OK\r\nContent-Length: 2000000000\r\n\r\n");
  EXPECT_TRUE(receive(2'000'000'000));
  // The body alone is 2^31 - 1 bytes, so the headers push the message over the limit. The first
  // 2'000'000'000 bytes still pass; the remaining 147'483'647 must throw.
  start("HTTP/1.1 200 OK\r\nContent-Length: 2147483647\r\n\r\n");
  EXPECT_FALSE(receive(2'000'000'000));
  EXPECT_THROW(receive(147'483'647), transport::TTransportException);
}

TEST(HttpParser, Requests) {
  THttpClientParser parser("host", "/path", "agent");
  StringMap extra{{"c", "d"}};
  auto request = parser.constructHeader(tavrin::IOBuf::copyBuffer("body"), {{"a", "b"}}, &extra);
  EXPECT_EQ(
      request->toString(),
      "POST /path HTTP/1.1\r\nHost: host\r\nContent-Type: application/x-sorvel\r\nAccept: application/x-sorvel\r\n"
      "User-Agent: agent\r\nContent-Length: 4\r\na: b\r\nc: d\r\n\r\nbody");

  // A lone CR or LF is refused as well as the pair, in a header's name and value, in the host and
  // in the path.
  for (std::string bad : {"a\r\nb", "a\nb", "a\rb"}) {
    EXPECT_THROW(parser.constructHeader(nullptr, {{bad, "b"}}), transport::TTransportException);
    EXPECT_THROW(parser.constructHeader(nullptr, {{"b", bad}}), transport::TTransportException);
    EXPECT_THROW(THttpClientParser(bad).constructHeader(nullptr), transport::TTransportException);
    EXPECT_THROW(THttpClientParser("", bad).constructHeader(nullptr), transport::TTransportException);
  }
  try {
    parser.constructHeader(nullptr, {{"k", "v\r\n"}});
  } catch (const transport::TTransportException& exception) {
    // The raw string holds backslashes and letters: the message shows the value's two line end
    // bytes in escaped form.
    EXPECT_STREQ(exception.what(), R"(HTTP Headers cannot contain \r\n. Header: k:v\r\n)");
  }
}

}  // namespace
}  // namespace sorvel::util
