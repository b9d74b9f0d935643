/*
 * Runs known pairs of bytes and text in both directions, with exact, missing and excess padding,
 * and then texts that must decode to nothing.
 */
#include "sorvel/util/Base64.h"

#include <gtest/gtest.h>

#include "tavrin/TextRange.h"

namespace sorvel::util {
namespace {

TEST(Base64, Vectors) {
  // The lengths 0 to 6 cover each possible remainder of a group. The last row reaches the end of
  // the alphabet: ff fe fd gives 63, 63, 59 and 61.
  const std::pair<const char*, const char*> rows[] = {{"", ""},
                                                      {"f", "Zg=="},
                                                      {"fo", "Zm8="},
                                                      {"foo", "Zm9v"},
                                                      {"foob", "Zm9vYg=="},
                                                      {"fooba", "Zm9vYmE="},
                                                      {"foobar", "Zm9vYmFy"},
                                                      {"\xff\xfe\xfd", "//79"}};
  for (std::pair<std::string_view, std::string_view> row : rows) {
    auto [bytes, text] = row;
    EXPECT_EQ(base64Encode(tavrin::TextRange(bytes).bytes()), text);
    EXPECT_EQ(base64Decode(text)->toString(), bytes);
    EXPECT_EQ(base64Decode(text.substr(0, text.find('=')))->toString(), bytes) << "without padding";
    EXPECT_EQ(base64Decode(std::string(text) + "==")->toString(), bytes) << "with too much";
  }
  // A lone character, a space, padding in the middle and a foreign character. Valid groups before
  // the bad one are dropped as well.
  for (const char* empty : {"Z", "Zm9v Zm9v", "Zm=v", "Zm9vZ*8="}) {
    EXPECT_TRUE(base64Decode(empty)->empty()) << empty;
  }
}

}  // namespace
}  // namespace sorvel::util
