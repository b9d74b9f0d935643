/*
 * Checks the printed text exactly, down to spaces and line ends. shown() runs a callback on a
 * fresh writer and returns what it wrote, so cases share no state. They cover nesting and options,
 * then the shortening and escaping of strings.
 */
#include "sorvel/protocol/DebugProtocol.h"

#include <gtest/gtest.h>

#include "sorvel/protocol/InputRig.h"
#include "tavrin/String.h"

namespace sorvel::protocol {
namespace {

static_assert(Writer<DebugProtocolWriter>);

std::string shown(auto&& write, DebugProtocolWriter::Options options = {}) {
  tavrin::IOBufQueue queue;
  DebugProtocolWriter writer(options);
  writer.setOutput(&queue);
  write(writer);
  // Comes before move(), so that nothing written is still held in the writer's cache.
  writer.flush();
  auto chain = queue.move();
  return chain ? chain->toString() : "";
}

void writeExample(DebugProtocolWriter& w) {
  w.writeStructBegin("Foo");
  w.writeFieldBegin("a", TType::I32, 1);
  w.writeI32(5);
  w.writeFieldBegin("c", TType::LIST, 3);
  w.writeListBegin(TType::I16, 2);
  w.writeI16(1);
  w.writeI16(-2);
  w.writeListEnd();
  // Code 7 has no name and the id is negative, which covers the "unknown(7)" fallback and signed
  // ids.
  w.writeFieldBegin("m", static_cast<TType>(7), -4);
  w.writeMapBegin(TType::BYTE, TType::SET, 1);
  w.writeByte(-1);
  w.writeSetBegin(TType::DOUBLE, 2);
  w.writeDouble(0.1);
  w.writeFloat(0.1f);
  w.writeSetEnd();
  w.writeMapEnd();
  w.writeFieldStop();
  w.writeStructEnd();
}

TEST(DebugProtocol, Layout) {
  // A top-level struct ends at its brace; the added newline matches the last one in the raw
  // string.
  EXPECT_EQ(shown(writeExample) + '\n', tavrin::stripCommonIndent(R"(
    Foo {
      1: a (i32) = 5,
      3: c (list) = list<i16>[2] {
        [0] = 1,
        [1] = -2,
      },
      -4: m (unknown(7)) = map<byte,set>[1] {
        0xff -> set<double>[2] {
          0.1,
          0.1,
        },
      },
    }
    )"));
  // Message and struct indent by 2 each, so the field stands at 4. The element has no "[0] = " in
  // front.
  EXPECT_EQ(shown(
                [](auto& w) {
                  w.writeMessageBegin("f", MessageType::EXCEPTION, 1);
                  w.writeStructBegin("S");
                  w.writeFieldBegin("l", TType::LIST, 1);
                  w.writeListBegin(TType::BOOL, 1);
                  w.writeBool(true);
                  w.writeListEnd();
                  w.writeStructEnd();
                  w.writeMessageEnd();
                },
                {.skipListIndices = true, .omitFieldIds = true, .omitFieldTypes = true}),
            "(exn) f(S {\n    l = list<bool>[1] {\n      true,\n    },\n  })\n");
}

TEST(DebugProtocol, LongTextsAreShortened) {
  auto text = [](size_t size, int64_t limit) {
    return shown([&](auto& w) { w.writeString(std::string(size, 'x')); }, {.stringLimit = limit});
  };
  auto expected = [](size_t size, std::string rest) { return '"' + std::string(size, 'x') + rest + '"'; };
  EXPECT_EQ(text(256, 256), expected(256, ""));
  // Above the limit, the text is cut to the smaller of the limit and 128: 128 here, 10 in the next
  // case. Exactly 256 isn't above it.
  EXPECT_EQ(text(300, 256), expected(128, "[...](300)"));
  EXPECT_EQ(text(20, 10), expected(10, "[...](20)"));
  EXPECT_EQ(text(300, 0), expected(300, ""));
  // The text of both buffers stands in one pair of quotes; the null chain adds nothing, not even
  // quotes.
  EXPECT_EQ(shown([](auto& w) {
              w.writeBinary(*test::chainOf({"a\n", "\x01"}));
              w.writeBinary(std::unique_ptr<tavrin::IOBuf>());
            }),
            R"("a\n\001")");
}

}  // namespace
}  // namespace sorvel::protocol
