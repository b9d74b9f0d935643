/*
 * Checks what formatToString() gives for the choice of arguments, the syntax of fields, integers,
 * texts and floating-point numbers. formatted() turns a result and a thrown message alike into a
 * string, so one kind of comparison covers success and failure, and bad() builds the message that
 * names the faulty field. Whole messages are compared, so a reworded one fails here. Random
 * integers are also held against the fmt library, which must write the same for the formats tried.
 */
#include "tavrin/Format.h"

#include <cmath>
#include <limits>
#include <random>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "tavrin/Conv.h"

namespace tavrin {
namespace {

// The text, or the message of what was thrown.
template <typename... Args>
std::string formatted(const char* format, const Args&... args) {
  // The type of the exception is lost here; a test that cares about it has to call
  // formatToString() itself.
  try {
    return formatToString(format, args...);
  } catch (const std::exception& e) {
    return e.what();
  }
}

// The field must be repeated exactly as it stands between the braces: bad("0:*", "x") gives
// "invalid format argument {0:*}: x".
std::string bad(const std::string& field, const std::string& problem) {
  return "invalid format argument {" + field + "}: " + problem;
}

TEST(Format, ChoosesArguments) {
  const char* mixed = "tavrin::format: may not have both default and explicit arg indexes";
  const char* single = "tavrin::format: single '}' in format string";
  const char* integral = "dynamic field width argument must be integral";
  EXPECT_EQ(formatted(""), "");
  EXPECT_EQ(formatted("plain"), "plain");
  EXPECT_EQ(formatted("{{}} a}}b"), "{} a}b");
  EXPECT_EQ(formatted("a}b"), single);
  EXPECT_EQ(formatted("a}{}", 1), single);
  EXPECT_EQ(formatted("x{"), "tavrin::format: '}' at end of format string");
  EXPECT_EQ(formatted("{0", 1), "tavrin::format: missing ending '}'");
  EXPECT_EQ(formatted("{} {}", 1, 2), "1 2");
  // A field with a colon but no index still takes its argument in turn, so it clashes with the
  // explicit indexes before it.
  EXPECT_EQ(formatted("{1} {0}{:}", 1, 2), mixed);
  EXPECT_EQ(formatted("{1} {0}", 1, 2), "2 1");
  EXPECT_EQ(formatted("{} {0}", 1, 2), mixed);
  // The maximum in the message is the number of arguments, not the last index: with two of them, 2
  // is already too high.
  EXPECT_EQ(formatted("{2}", 1, 2), bad("2", "argument index out of range, max=2"));
  EXPECT_EQ(formatted("{ 1 }", 1, 2), "2");
  EXPECT_EQ(formatted("{-1}", 1), bad("-1", "argument index must be non-negative"));
  EXPECT_EQ(formatted("{a}", 1), bad("a", "argument index must be integer"));
  // The star takes its width before the value is taken: 5 is the width and "abc" the value, which
  // leaves two spaces.
  EXPECT_EQ(formatted("{:*}|", 5, "abc"), "abc  |");
  EXPECT_EQ(formatted("{1:*0}|", 5, "abc"), "abc  |");
  EXPECT_EQ(formatted("{:*0}", 5, "abc"), bad(":*0", "cannot provide width arg index without value arg index"));
  EXPECT_EQ(formatted("{0:*}", 5, "abc"), bad("0:*", "cannot provide value arg index without width arg index"));
  // A text is handed on as width -1, and negative widths are refused, so a real -3 gets the same
  // message.
  EXPECT_EQ(formatted("{:*}", "abc", 5), bad(":*", integral));
  EXPECT_EQ(formatted("{:*}", -3, "abc"), bad(":*", integral));
  // The width uses up the only argument, so the value would be argument 1 of 1.
  EXPECT_EQ(formatted("{:*}", 5), bad(":*", "argument index out of range, max=1"));
}

TEST(Format, ReadsFields) {
  // The first < is the fill, because an alignment character follows it.
  EXPECT_EQ(formatted("{:<<5}", "ab"), "ab<<<");
  // The 0 before the width brings an alignment of its own, between sign and digits, which clashes
  // with the <.
  EXPECT_EQ(formatted("{:<05}", 1), bad(":<05", "alignment specified twice"));
  EXPECT_EQ(formatted("{:dd}", 1), bad(":dd", "extra characters in format string"));
  EXPECT_EQ(formatted("{0]}", "abc"), bad("0]", "unmatched ']'"));
  EXPECT_EQ(formatted("{0[2]}{0.2}", "abc"), "cc");
  EXPECT_EQ(formatted("{[2]}", "abc"), "c");
  EXPECT_EQ(formatted("{[x]}", "abc"), bad("[x]", "integer key required"));
  // The width is beyond int32_t, whose maximum is 2147483647. The number conversion throws its own
  // type, not BadFormatArg.
  EXPECT_THROW(formatToString("{:99999999999}", 1), ConversionError);

  // The constructor only stores the text; the other members hold their defaults until parse() has
  // run. The point behind the digits is the one that forces a decimal point.
  FormatFieldSpec field(":.3.");
  field.parse();
  EXPECT_EQ(field.precision, 3);
  EXPECT_TRUE(field.forceDecimalPoint);
}

TEST(Format, Integers) {
  EXPECT_EQ(formatted("{} {:+} {: } {:+}", 42, 42, 42, -42), "42 +42  42 -42");
  // Zero keeps its prefix too, hence 0x0 and 00.
  EXPECT_EQ(formatted("{0:x} {0:#X} {0:#o} {0:#b} {0:#B} {1:#x} {1:#o}", 255, 0),
            "ff 0XFF 0377 0b11111111 0B11111111 0x0 00");
  EXPECT_EQ(formatted("{:,} {:,} {:,}", 1234567, 123, std::numeric_limits<uint64_t>::max()),
            "1,234,567 123 18,446,744,073,709,551,615");
  // With 'c' the sign is written apart from the character: -65 becomes a minus and 'A', which is
  // 65.
  EXPECT_EQ(formatted("{:c} {:c} {}", 65, -65, 'A'), "A -A A");
  // The magnitude, 2 to the power of 63, doesn't fit int64_t, so negating the signed value would
  // overflow.
  EXPECT_EQ(formatted("{:#b}", std::numeric_limits<int64_t>::min()), "-0b1" + std::string(63, '0'));
  // When centering leaves an odd number of fill characters, the extra one goes right: "-42" in 6
  // columns has one star before it and two behind.
  EXPECT_EQ(formatted("{:06}|{:>6}|{:<6}|{:^7}|{:*^6}", -42, -42, -42, -42, -42),
            "-00042|   -42|-42   |  -42  |*-42**");
  // The width counts the prefix, and the zeros go behind it: 2 characters of prefix, 2 zeros, 2
  // digits.
  EXPECT_EQ(formatted("{:#06x}", 255), "0x00ff");
  EXPECT_EQ(formatted("{:300}", 1), std::string(299, ' ') + "1");

  EXPECT_EQ(formatted("{:+}", 1u), bad(":+", "sign specifications not allowed for unsigned values"));
  EXPECT_EQ(formatted("{:#d}", 1), bad(":#d", "base prefix not allowed with 'd' specifier"));
  EXPECT_EQ(formatted("{:,x}", 1), bad(":,x", "thousands separator (',') not allowed with 'x' specifier"));
  EXPECT_EQ(formatted("{:,n}", 1), bad(":,n", "cannot use ',' with the 'n' specifier"));
  EXPECT_EQ(formatted("{:.2}", 1), bad(":.2", "precision not allowed on integers"));
  EXPECT_EQ(formatted("{:q}", 1), bad(":q", "invalid specifier 'q'"));
  EXPECT_EQ(formatted("{0.1}", 1), bad("0.1", "index not allowed"));
}

TEST(Format, IntegersAsTheFmtLibraryWritesThem) {
  // The fixed seed gives the same values on each run, so a failure can be repeated.
  std::mt19937_64 random(1);
  for (int i = 0; i < 2000; ++i) {
    // The shift varies the magnitude and keeps the sign: by 0 all 64 bits stay, by 60 only -8 to 7
    // are left.
    auto value = static_cast<int64_t>(random()) >> random() % 64;
    for (const char* format : {"{}", "{:x}", "{:#X}", "{:o}", "{:#b}", "{:+}", "{:>30}", "{:<30}|", "{:030}"}) {
      ASSERT_EQ(formatToString(format, value), fmt::format(fmt::runtime(format), value)) << format;
      // The narrowed value is stored as int, the other one as a 64-bit type, so both
      // instantiations are tried.
      ASSERT_EQ(formatToString(format, static_cast<int32_t>(value)),
                fmt::format(fmt::runtime(format), static_cast<int32_t>(value)))
          << format;
    }
  }
}

TEST(Format, Texts) {
  EXPECT_EQ(formatted("{:5}|{:>5}|{:.2}|{:s}", "abc", std::string("abc"), TextRange("abc"), basic_tvstring("abc")),
            "abc  |  abc|ab|abc");
  EXPECT_EQ(formatted("{:=5}", "abc"), bad(":=5", "'='alignment only allowed on numbers"));
  EXPECT_EQ(formatted("{:+}", "abc"), bad(":+", "sign specifier only allowed on numbers"));
  EXPECT_EQ(formatted("{:d}", "abc"), bad(":d", "invalid specifier 'd'"));
  // A key picks one character, which is then formatted as an integer type: 'b' by default, 98 with
  // 'd'.
  EXPECT_EQ(formatted("{0[1]} {0[1]:d}", "abc"), "b 98");
  EXPECT_EQ(formatted("{0[3]}", "abc"), "index out of range");
  EXPECT_EQ(formatted("{0[-1]}", "abc"), "index out of range");
  // The first key yields a character, and that has nothing for the second key to index.
  EXPECT_EQ(formatted("{0.1.2}", "abc"), bad("0.1.2", "index not allowed"));
  // A byte counts as a signed character.
  EXPECT_EQ(formatted("{0[0]}", "\xe9"), "-\x17");

  const char* none = nullptr;
  EXPECT_EQ(formatted("{:>8}", none), "  (null)");
  EXPECT_EQ(formatted("{:s}", none), bad(":s", "invalid specifier 's'"));
  EXPECT_EQ(formatted("{0[0]}", none), "index out of range");
}

TEST(Format, FloatingPointNumbers) {
  const double infinity = std::numeric_limits<double>::infinity();
  // The rows pin the borders: 0.0001 is written plainly but 0.00001 with an exponent, 1e59 works
  // with 'f' but 1e60 fails, and a precision of 100 yields just 60 decimals. A plus is written for
  // infinity but not for nan.
  struct {
    const char* format;
    double value;
    std::string text;
  } cases[] = {
      {"{}", 1.5, "1.5"},
      {"{}", 1234567.0, "1.234567e+6"},
      {"{}", 0.0001, "0.0001"},
      {"{}", 0.00001, "1e-5"},
      {"{}", 0.1 + 0.2, "0.30000000000000004"},
      {"{:.0f}", 1.0, "1"},
      {"{:.0.f}", 1.0, "1."},
      {"{:%}", 0.25, "25.000000"},
      {"{:.2e}", 1234.0, "1.23e+3"},
      {"{:+}", infinity, "+inf"},
      {"{:F}", infinity, "INF"},
      {"{:+}", std::nan(""), "nan"},
      {"{:+08.2f}", 1.5, "+0001.50"},
      {"{:08.2f}", -1.5, "-0001.50"},
      {"{:.100f}", -1e59, "-99999999999999997168788049560464200849936328366177157906432." + std::string(60, '0')},
      {"{:f}", 1e60, bad(":f", "fixed double conversion failed")},
      {"{:#}", 1.0, bad(":#", "base prefix ('#') specifier only allowed on integers")},
      {"{:,}", 1.0, bad(":,", "thousands separator (',') only allowed on integers")},
  };
  for (auto& c : cases) EXPECT_EQ(formatted(c.format, c.value), c.text) << c.format;
}

}  // namespace
}  // namespace tavrin
