/*
 * Checks the value types by what a caller can observe: names for error numbers, exceptions whose
 * copies stand alone, and payloads built from parts or joined from many fragments.
 */
#include "sorvel/transport/rocket/Types.h"

#include <gtest/gtest.h>

namespace sorvel::rocket {
namespace {

using tavrin::IOBuf;

TEST(RocketTypes, ErrorNames) {
  EXPECT_EQ(errorCodeName(ErrorCode::RESERVED), "RESERVED");
  EXPECT_EQ(errorCodeName(ErrorCode{0x102}), "CONNECTION_CLOSE");
  EXPECT_EQ(errorCodeName(ErrorCode{0xFFFFFFFF}), "RESERVED_EXT");
  EXPECT_EQ(errorCodeName(ErrorCode{0x300}), "UNKNOWN");
}

TEST(RocketTypes, ExceptionCopiesKeepTheirData) {
  RocketException first(ErrorCode::INVALID, "why");
  {
    // The copy holds its own clone, so moving the data out of it leaves `first` untouched.
    RocketException copy = first;
    EXPECT_EQ(copy.moveErrorData()->toString(), "why");
  }
  EXPECT_EQ(first.getErrorData()->toString(), "why");
  EXPECT_STREQ(first.what(), "RocketException");
  RocketException empty(ErrorCode::CANCELED);
  // A null buffer has to stay null in the copy; cloning without that check would dereference null.
  EXPECT_EQ(RocketException(empty).getErrorData(), nullptr);
}

TEST(RocketTypes, PayloadOfParts) {
  auto text = [](const char* text) { return text ? IOBuf::copyBuffer(text) : nullptr; };
  // Four pairs, with each part present or null. Even with both null, buffer() can be read and
  // gives "".
  for (const char* metadata : {"meta", static_cast<const char*>(nullptr)}) {
    for (const char* data : {"data", static_cast<const char*>(nullptr)}) {
      Payload payload = Payload::makeFromMetadataAndData(text(metadata), text(data));
      EXPECT_EQ(payload.metadataSize(), metadata ? 4u : 0u);
      EXPECT_EQ(payload.dataSize(), data ? 4u : 0u);
      EXPECT_EQ(payload.buffer()->toString(), std::string(metadata ? metadata : "") + (data ? data : ""));
    }
  }
}

// Fragments of any size join, and many small ones don't cost a buffer each.
TEST(RocketTypes, JoinsFragments) {
  Payload joined = Payload::makeCombined(IOBuf::copyBuffer("m"), 1);
  std::string expected = "m";
  for (size_t i = 0; i < 10000; ++i) {
    // Ten pieces of 5000 bytes stand among pieces of 0 to 6 bytes, so empty fragments are joined
    // too.
    std::string piece(i % 1000 == 0 ? 5000 : i % 7, static_cast<char>('a' + i % 26));
    // As the parser gives them: parts of a buffer that they share.
    auto shared = IOBuf::copyBuffer(piece + "next");
    // The clone shares its bytes with `shared`, and "next" lies right behind the trimmed end. An
    // append() that wrote in place into that room would change it.
    auto buffer = shared->clone();
    buffer->trimDataEnd(4);
    joined.append(Payload::makeFromData(std::move(buffer)));
    expected += piece;
    ASSERT_EQ(shared->toString(), piece + "next");
  }
  EXPECT_EQ(joined.buffer()->toString(), expected);
  EXPECT_EQ(joined.metadataSize(), 1u);
  EXPECT_EQ(joined.metadataAndDataSize(), expected.size());
  EXPECT_LT(joined.buffer()->countChainElements(), 50u);
}

}  // namespace
}  // namespace sorvel::rocket
