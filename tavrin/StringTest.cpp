/*
 * Checks the string functions against literal results, with inputs placed on the edges where the
 * code changes its path: the inline printf buffer, whole words in lowercasing, full and short dump
 * lines. Several cases pass arguments that lie in the string being written. Others check that
 * errno survives, or which exception a failed parse throws.
 */
#include "tavrin/String.h"

#include <cerrno>
#include <cstring>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tavrin/Conv.h"

namespace tavrin {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// A vertical tab isn't among the trimmed characters, so it also shields the blank before it.
TEST(String, Trims) {
  EXPECT_EQ(trimLeadingSpace(" \t\r\nab "), "ab ");
  EXPECT_EQ(trimTrailingSpace(" ab \v"), " ab \v");
  EXPECT_EQ(trimTrailingSpace(" ab \n"), " ab");
  EXPECT_EQ(trimLeadingSpace(" \t"), "");
  EXPECT_EQ(trimTrailingSpace(" \t"), "");
}

TEST(String, PrintsIntoStrings) {
  EXPECT_EQ(printfToString("%d-%s", 7, "x"), "7-x");
  // 127 is the longest result that fits the inline buffer with its null; 128 is the first to take
  // the heap buffer.
  for (int length : {127, 128, 5000}) EXPECT_EQ(printfToString("%*d", length, 1), std::string(length - 1, ' ') + "1");
  // The arguments may lie in the string that is written.
  std::string text(200, 'a');
  assignPrintf(&text, "%s-x", text.c_str());
  EXPECT_EQ(text, std::string(200, 'a') + "-x");
  // The argument is the "-x" at the end of the very string that grows.
  appendPrintf(&text, "%s", text.c_str() + 200);
  EXPECT_EQ(text, std::string(200, 'a') + "-x-x");
}

TEST(String, Splits) {
  // A one-character delimiter is passed on to the char overload, so this lambda exercises both.
  auto split = [](TextRange delimiter, TextRange text, bool ignoreEmpty = false) {
    std::vector<TextRange> pieces;
    splitByDelimiter(delimiter, text, pieces, ignoreEmpty);
    return pieces;
  };
  EXPECT_THAT(split(",", "a,b,"), ElementsAre("a", "b", ""));
  EXPECT_THAT(split(",", "a,b,", true), ElementsAre("a", "b"));
  EXPECT_THAT(split(",", ""), ElementsAre(""));
  EXPECT_THAT(split(",", "", true), IsEmpty());
  EXPECT_THAT(split("::", "a::b"), ElementsAre("a", "b"));
  // The match is taken at the first colon, which leaves a single one as the last piece.
  EXPECT_THAT(split("::", ":::"), ElementsAre("", ":"));
  EXPECT_THAT(split("", "abc"), ElementsAre("abc"));

  TextRange pieces[] = {"a", "b", "c"};
  EXPECT_EQ(joinWithDelimiter(", ", pieces, pieces + 3), "a, b, c");
  EXPECT_EQ(joinWithDelimiter(", ", pieces, pieces + 1), "a");
  EXPECT_EQ(joinWithDelimiter(", ", pieces, pieces), "");
}

TEST(String, EscapesAndLowersCase) {
  std::string out = ">";
  // The size is given because the text contains a null, where a plain literal would end. The ">"
  // already in `out` shows that the function appends.
  escapeCString(TextRange("a\t\"?\\\0\xffz", 8), out);
  EXPECT_EQ(out, ">a\\t\\\"\\?\\\\\\000\\377z");

  std::string all;
  for (int c = 0; c < 256; ++c) all += static_cast<char>(c);
  std::string lowered = all;
  for (char& c : lowered) {
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c + 32);
  }
  // Nine starts shift the text against the eight-byte words, and the lengths lie on both sides of
  // one word. The furthest end, 8 + 247 = 255, stays within the 256 bytes. The comparison also
  // covers the bytes before and behind the range.
  for (size_t start = 0; start < 9; ++start) {
    for (size_t length : {0, 1, 7, 8, 9, 100, 247}) {
      std::string text = all;
      lowercaseAsciiInPlace(text.data() + start, length);
      EXPECT_EQ(text, all.substr(0, start) + lowered.substr(start, length) + all.substr(start + length));
    }
  }
  const char* text = "abcabc";
  EXPECT_EQ(memrchr(text, 'b', 6), text + 4);
  EXPECT_EQ(memrchr(nullptr, 'b', 0), nullptr);
}

TEST(String, DumpsBytes) {
  // Each of the 13 missing bytes takes three blanks and the middle gap one more: 40.
  EXPECT_EQ(renderHexDump("ABC", 3),
            "00000000  41 42 43" + std::string(40, ' ') + "  |ABC" + std::string(13, ' ') + "|\n");
  // 17 bytes spill one onto a second line, and 0x7f, just past the printable range, shows as a
  // dot.
  EXPECT_EQ(renderHexDump("0123456789abcde\x7f?", 17),
            "00000000  30 31 32 33 34 35 36 37  38 39 61 62 63 64 65 7f  |0123456789abcde.|\n"
            "00000010  3f" +
                std::string(46, ' ') + "  |?" + std::string(15, ' ') + "|\n");
  EXPECT_EQ(renderHexDump("", 0), "");
  const uint8_t bytes[] = {0x00, 0xab, 0xff};
  EXPECT_EQ(hexlify(bytes), "00abff");
}

TEST(String, DescribesErrors) {
  // A value other than the one described, so an overwritten errno would show.
  errno = EBADF;
  EXPECT_EQ(errnoDescription(ENOENT), "No such file or directory");
  EXPECT_EQ(errnoDescription(99999), "Unknown error 99999");
  EXPECT_EQ(errno, EBADF);
}

TEST(String, StripsTheCommonIndent) {
  EXPECT_EQ(stripCommonIndent("\n  a\n   b\n  "), "a\n b\n");
  // The empty middle line must not hinder the removal of the tab.
  EXPECT_EQ(stripCommonIndent("\ta\n\n\tb"), "a\n\nb");
  EXPECT_EQ(stripCommonIndent("  "), "");
  // "x" has no indent, so nothing is cut and the blank middle line keeps its two blanks.
  EXPECT_EQ(stripCommonIndent("x\n  \n\n"), "x\n  \n\n");
}

TEST(String, NumbersWithUnits) {
  // Zero falls through to the closing "s " entry, and 5400 / 3600 gives 1.5 hours.
  struct {
    double value;
    UnitScale scale;
    bool addSpace;
    const char* text;
  } written[] = {
      {1536, UnitScale::BytesBinary, false, "1.5kB"}, {1536, UnitScale::BytesBinary, true, "1.5 kB"},
      {0, UnitScale::Seconds, false, "0s "},          {0.0015, UnitScale::Seconds, false, "1.5ms"},
      {-2048, UnitScale::CountBinary, false, "-2k"},  {5400, UnitScale::HoursMinutesSeconds, false, "1.5h "},
  };
  for (auto& c : written) EXPECT_EQ(formatWithUnit(c.value, c.scale, c.addSpace), c.text);

  // The same "10kB" is read on two scales, and "10" without a suffix is valid where the table has
  // a blank one.
  struct {
    const char* text;
    UnitScale scale;
    double value;
  } read[] = {
      {"10kB", UnitScale::BytesDecimal, 10000}, {"10kB", UnitScale::BytesBinary, 10240},
      {"1da", UnitScale::SiPrefixes, 10},       {"10", UnitScale::CountDecimal, 10},
      {"10s ", UnitScale::Seconds, 10},         {"10ms", UnitScale::Seconds, 0.01},
  };
  for (auto& c : read) EXPECT_DOUBLE_EQ(parseWithUnit(TextRange(c.text), c.scale), c.value) << c.text;
  // The table spells seconds as "s " with its blank, so a bare "s" at the end matches nothing.
  EXPECT_THAT([] { parseWithUnit(TextRange("10s"), UnitScale::Seconds); },
              testing::ThrowsMessage<std::invalid_argument>("Unable to parse suffix \"s\""));
  // Here "k" is accepted as the suffix, and the "x" behind it causes the error.
  EXPECT_THROW(parseWithUnit(TextRange("3 k x"), UnitScale::CountDecimal), ConversionError);
  EXPECT_THROW(parseWithUnit(TextRange("x"), UnitScale::CountDecimal), ConversionError);
}

}  // namespace
}  // namespace tavrin
