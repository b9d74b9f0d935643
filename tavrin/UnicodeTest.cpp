/*
 * Checks decoding and encoding of UTF-8 against each other and against fixed bytes. Bad sequences
 * are decoded in both error modes, and a sweep over three-byte inputs counts what is accepted.
 */
#include "tavrin/Unicode.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace tavrin {
namespace {

// `used` receives the number of bytes the cursor moved; it stays unset when decoding throws.
uint32_t decode(std::string_view text, bool skipOnError, size_t* used = nullptr) {
  auto* begin = reinterpret_cast<const unsigned char*>(text.data());
  auto* cursor = begin;
  uint32_t code = utf8ToCodePoint(cursor, begin + text.size(), skipOnError);
  if (used) *used = cursor - begin;
  return code;
}

TEST(Unicode, InvalidSequences) {
  struct {
    std::string_view text;
    const char* error;
  } cases[] = {
      {"\xc0\x80", "i=1 d=0"},
      {"\xed\xa0\x80", "i=2 d=55296"},
      {"\xf4\x90\x80\x80", "encoding exceeds max unicode code point"},
      {"\xe2\x82", "encoding length maxed out"},
      {"\xf8\x88\x80\x80\x80", "encoding length maxed out"},
      {"\xc3(", "i=1 tmp=40"},
      {"\x80", "i=0 d=128"},
  };
  for (auto& c : cases) {
    EXPECT_THAT([&] { decode(c.text, false); },
                testing::ThrowsMessage<std::runtime_error>(std::string("tavrin::utf8ToCodePoint ") + c.error));
    size_t used = 0;
    EXPECT_EQ(decode(c.text, true, &used), 0xfffdu);
    EXPECT_EQ(used, 1u);
  }
}

// What is accepted encodes to the same bytes, and there is as much of it as there are characters.
TEST(Unicode, AcceptsExactlyTheCharactersOfTwoAndThreeBytes) {
  size_t accepted[4] = {};
  std::string text(3, '\0');
  // Runs through the leads c0 to ef with every pair of following bytes.
  for (uint32_t bytes = 0xc00000; bytes < 0xf00000; ++bytes) {
    for (int i = 0; i < 3; ++i) text[i] = static_cast<char>(bytes >> (16 - 8 * i));
    size_t used;
    const uint32_t code = decode(text, true, &used);
    // No lead in this range stands for a character by itself, so a single byte used means the
    // input was refused.
    if (used == 1) continue;
    ++accepted[used];
    char encoded[4] = {};
    encodeUtf8(code).copy(encoded, 4);
    ASSERT_EQ(std::string_view(encoded, used), std::string_view(text).substr(0, used)) << std::hex << bytes;
  }
  // A two-byte character leaves the third byte unread, so it is met once for each of that byte's
  // 256 values.
  EXPECT_EQ(accepted[2], (0x800u - 0x80) * 256);
  // Takes off the 0x800 values that need fewer bytes and the 0x800 surrogates.
  EXPECT_EQ(accepted[3], 0x10000u - 0x800 - 0x800);
}

TEST(Unicode, Encodes) {
  EXPECT_EQ(encodeUtf8(0), std::string(1, '\0'));
  EXPECT_EQ(encodeUtf8(0xe9), "\xc3\xa9");
  EXPECT_EQ(encodeUtf8(0xd800), "\xed\xa0\x80");
  EXPECT_EQ(encodeUtf8(0x10ffff), "\xf4\x8f\xbf\xbf");
  EXPECT_EQ(encodeUtf8(0x110000), "");
  EXPECT_EQ(decode("\xf0\x9f\x98\x80", false), 0x1f600u);
}

}  // namespace
}  // namespace tavrin
